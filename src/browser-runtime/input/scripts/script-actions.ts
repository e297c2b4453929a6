/*
 * Runs JavaScript that the agent supplies, either in the page as a whole or on one indexed
 * element, and turns the answer into a value with its text. Page scripts go through `run`; element
 * calls get their element from `_elementForInput` and then go by backend node id, or through
 * `_callOnElement` when there is no such id. On both ways the permission function is obtained
 * first and asked again after the waiting, before the page is touched. Protocol answers pass
 * `resultOf`, which turns a script's exception into a thrown error.
 */
import type { Protocol } from 'devtools-protocol';
import { functionOfText } from '../../../base/page-script.js';
import { textOf } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import {
  elementFunctionDeclaration,
  fixJavascriptString,
  formatJavaScriptEvaluationResult,
  isArrowFunction,
  stringifyEvaluateValue,
  validateAndFixJavaScript,
} from './script-text.js';

type Params = Record<string, unknown>;

/**
 * Without `returnByValue` an object would come back as a handle with no value, and without
 * `awaitPromise` an async function would give its promise instead of the outcome.
 */
const BY_VALUE = { returnByValue: true, awaitPromise: true };

/** The agent's own scripts. They can do what the page's can, and nothing else. */
export const scriptActionOperations = {
  /** Calls a function that the agent has written. */
  async evaluate(tabId: string, params: Params = {}) {
    const script = withoutEnd(fixJavascriptString(params.expression));
    // Checked before the tab is contacted. `(() => 1)()` is refused, since its first bracket
    // closes before `()` and not before an arrow.
    if (!isArrowFunction(script)) {
      throw new Error('The expression must be an arrow function, such as () => document.title');
    }
    // Cutting the brackets off the JSON list leaves an argument list: `[1,"a"]` becomes `1,"a"`,
    // and an empty list becomes nothing.
    const values = JSON.stringify(listOf(params.args)).slice(1, -1);
    return evaluationOf(await run(this, tabId, params, 'evaluate', `(${script})(${values})`));
  },

  /** Runs a whole script; the answer has room for no more than a part of a long text. */
  async evaluateJavaScript(tabId: string, params: Params = {}) {
    const result = await run(this, tabId, params, 'evaluateJavaScript', validateAndFixJavaScript(params.code));
    // Inline pictures are taken out before the length is measured. A text of 20,001 characters
    // keeps its first 19,950, followed by the note.
    const { text, images, truncated } = formatJavaScriptEvaluationResult(plain(result));
    return { text, metadata: { images }, truncated };
  },

  /** Tells of one element, or calls a function of the agent with it as `this`. */
  async element(tabId: string, params: Params = {}) {
    const { entry, element, assertAllowed } = await this._elementForInput(tabId, params, 'element');
    assertAllowed();
    const { operation } = params;
    if (operation !== 'info' && operation !== 'attribute' && operation !== 'evaluate') {
      throw new Error('operation must be "info", "attribute" or "evaluate"');
    }
    // A missing id becomes NaN, which fails `> 0` just as zero does, so both take the way by
    // selector. Testing `<= 0` instead would let NaN through.
    const backendNodeId = Number(element.backendNodeId);
    if (!(backendNodeId > 0)) return this._elementBySelector(entry, element, params);
    if (operation !== 'evaluate') {
      const attributes = await attributesOf(entry, backendNodeId, element.sessionId);
      return operation === 'info' ? { backendNodeId, attributes } : attributeOf(attributes, params.name);
    }
    // `() => this.id` is sent as `function() { return this.id; }`, because an arrow function would
    // ignore the object that it is called on.
    const call = {
      functionDeclaration: elementFunctionDeclaration(withoutEnd(params.expression)),
      arguments: listOf(params.args).map((value) => ({ value })),
      ...BY_VALUE,
    };
    const answer = await this._usingResolvedBackendNode(entry, backendNodeId, element.sessionId, (objectId) =>
      entry.client.send('Runtime.callFunctionOn', { ...call, objectId }, element.sessionId),
    );
    return evaluationOf(resultOf(answer));
  },

  /** The same for an element that only the page's own list knows. */
  async _elementBySelector(entry: WorkbenchEntry, element: ObservedElement, params: Params) {
    if (params.operation !== 'evaluate') {
      const read = ({ attributes }: Element) =>
        Object.fromEntries(Array.from(attributes, ({ name, value }) => [name, value]));
      const attributes = await this._callOnElement(entry, element, read, []);
      return params.operation === 'info' ? { attributes } : attributeOf(attributes, params.name);
    }
    // Wrapping the awaited outcome in `value` gives it the shape that `evaluationOf` reads from
    // protocol answers.
    const apply = async (target: Element, declared: (...args: unknown[]) => unknown, args: unknown[]) => {
      return { value: await declared.apply(target, args) };
    };
    const declared = functionOfText(elementFunctionDeclaration(withoutEnd(params.expression)));
    return evaluationOf(await this._callOnElement(entry, element, apply, [declared, listOf(params.args)]));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ScriptActionOperations = typeof scriptActionOperations;

async function run(
  runtime: ElectronBrowserRuntime,
  tabId: string,
  params: Params,
  action: string,
  expression: string,
): Promise<Protocol.Runtime.RemoteObject> {
  const entry = runtime.getWorkbench(tabId);
  const assertAllowed = runtime._entryActionLease(entry, params, action);
  await runtime._prepare(entry);
  // Preparing the tab takes time, so permission is asked for again here, with nothing awaited
  // between this and sending the script.
  assertAllowed();
  return resultOf(await entry.client.send('Runtime.evaluate', { expression, ...BY_VALUE }));
}

/** Agents like to end a function as a statement, which can't be called. */
function withoutEnd(expression: unknown): string {
  // `() => 1;` would otherwise become `(() => 1;)()`, a syntax error.
  return textOf(expression).replace(/[;\s]+$/, '');
}

/** What a script gave, or its error as the page tells it. */
function resultOf({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse): Protocol.Runtime.RemoteObject {
  if (!exceptionDetails) return result;
  const { exception, text } = exceptionDetails;
  // Not only errors are thrown.
  const thrown = exception && 'value' in exception ? stringifyEvaluateValue(exception.value) : '';
  // An Error has a description with its stack; `throw 'no'` has only a value. `||` also passes
  // over empty texts, down to the protocol's general one.
  throw new Error(`JavaScript execution error: ${exception?.description || thrown || text}`);
}

/** NaN and its like have no JSON form, and come as texts. */
function plain(result: Protocol.Runtime.RemoteObject): { value?: unknown } {
  const { unserializableValue } = result;
  // The protocol leaves `value` out for these, so NaN would otherwise look like undefined.
  return unserializableValue === undefined ? result : { value: unserializableValue };
}

function evaluationOf(result: { value?: unknown }) {
  const { value } = plain(result as Protocol.Runtime.RemoteObject);
  return { value, text: stringifyEvaluateValue(value) };
}

async function attributesOf(
  { client }: WorkbenchEntry,
  backendNodeId: number,
  sessionId: string | undefined,
): Promise<Record<string, string>> {
  const find = () => client.send('DOM.pushNodesByBackendIdsToFrontend', { backendNodeIds: [backendNodeId] }, sessionId);
  const { nodeIds } = await find().catch(async (error) => {
    // Node ids can be handed out only after the document was requested in this session. That one
    // error is cured and tried once more; others go to the caller.
    if (!/document needs to be requested/i.test(error.message)) throw error;
    await client.send('DOM.getDocument', {}, sessionId);
    return find();
  });
  const { node } = await client.send('DOM.describeNode', { nodeId: nodeIds[0]! }, sessionId);
  const list = node.attributes ?? [];
  // The protocol lists names and values in turn: `['id', 'a', 'class', 'b']` becomes `{ id: 'a',
  // class: 'b' }`, with odd places skipped as names.
  return Object.fromEntries(list.flatMap((name, at) => (at % 2 ? [] : [[name, list[at + 1]!]])));
}

function attributeOf(attributes: Record<string, string>, name: unknown) {
  // An absent attribute gives null, an empty one its empty text. `hasOwn` keeps a name such as
  // `constructor` from finding an inherited member.
  return { value: Object.hasOwn(attributes, textOf(name)) ? attributes[textOf(name)] : null };
}

function listOf(args: unknown): unknown[] {
  // A single value outside a list counts as no arguments.
  return Array.isArray(args) ? args : [];
}
