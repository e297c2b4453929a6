import { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import { callText } from '../../base/page-script.js';
import { errorText, textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { evaluateValue } from './active-element.js';
import type { FieldClearResult } from './field-clearing.js';
import { goToEndOfField, selectFieldText } from './field-clearing.page.js';
import { type FocusTarget, type GivenFocus, giveFocus } from './focus.js';
import type { FrameworkEventReport } from './framework-events.page.js';
import type { ActionGuard, KeyClient } from './keys.js';
import type { AutocompleteTypingInfo, TypingReadback } from './readback.js';
import { hasNode, type TextInputResult, type TypedElement, type TypingMode } from './typing.js';

type Params = Record<string, unknown>;

/** What became of a text. The text itself stands in no result and in no event. */
export interface TypeResult {
  /** The element's index; null for whatever had the keyboard. */
  typed: number | null;
  target?: 'page';
  textLength: number;
  source?: string;
  selector?: string;
  typingMode: TypingMode | 'page';
  keyEvents: number;
  clear: FieldClearResult | null;
  retriedFirstChar: boolean;
  frameworkEvents: Partial<FrameworkEventReport>;
  readback?: TypingReadback;
  autocomplete?: AutocompleteTypingInfo & { waited: boolean; waitMs: number };
  x?: number;
  y?: number;
  clickPointSource?: string;
  focus?: { focused: true; method: GivenFocus['method'] };
  /** Why the text could not be typed into the element in the first place. */
  fallbackFrom?: string;
}

/** One text on its way into one element. */
interface Typing extends FocusTarget {
  text: string;
  params: Params;
}

export const typeOperations = {
  /**
   * Types into the element of an index, or without one into whatever has the keyboard. What fails for an element is tried
   * again after a click on it, but never goes to a control that the agent didn't mean.
   */
  async type(id: string, params: Params = {}): Promise<TypeResult> {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'type');
    const guard = throughSearches(entry, this._entryActionLease(entry, params, 'type'));
    const text = textOf(params.text);
    const { index, expectedLabel } = params;
    const publish = (type: string, facts: object) =>
      this.eventBus.emit(type, { id: entry.id, action: 'type', ...facts });
    const complete = (result: TypeResult) => {
      publish(EVENT_TYPES.ACTION_COMPLETED, { result });
      return result;
    };
    const fail = (failure: unknown): never => {
      publish(EVENT_TYPES.ACTION_FAILED, { error: errorText(failure) });
      throw failure;
    };

    if (index === undefined || index === null || Number(index) === 0) {
      publish(EVENT_TYPES.ACTION_STARTED, { index: 0 });
      const sessionId = textOf(params.sessionId ?? params.session_id) || undefined;
      return this._typeToPage(entry, text, sessionId, params).then(complete, fail);
    }

    const element =
      (params._resolvedElement as ObservedElement | undefined) ??
      (await this._elementForAction(entry, index, params._quorDecisionToken, 'type'));
    this._assertExpectedElement(element, params.expected ?? (expectedLabel ? { label: expectedLabel } : null), 'type');
    publish(EVENT_TYPES.ACTION_STARTED, { index: element.index });
    const typing = { entry, element, text, params, guard };
    try {
      return complete(await typeIntoElement(this, typing));
    } catch (failure) {
      const refusal = await focusByClick(this, typing).then(
        () => null,
        (error) => refusalOf(element, failure, error),
      );
      if (refusal) return fail(refusal);
      // The element record says how its value goes in; the page's own control doesn't.
      const isWhole = this._typingMode(params, element) === 'direct';
      const pageParams = isWhole ? { ...params, typingMode: 'direct' } : params;
      const typed = await this._typeToPage(entry, text, element.sessionId, pageParams).catch(() => fail(failure));
      return complete({ ...typed, fallbackFrom: errorText(failure) });
    } finally {
      await this._removeFocusRing(entry, element.sessionId);
    }
  },

  /** Types into whatever has the keyboard there. */
  async _typeToPage(
    entry: WorkbenchEntry,
    text: string,
    sessionId: string | undefined,
    params: Params,
  ): Promise<TypeResult> {
    const guard = this._entryActionLease(entry, params, 'type');
    guard();
    const { client } = entry;
    const clear = params.clear === true ? await this._clearActiveTextField(client, sessionId, guard, true) : null;
    const entered = await enterText(this, client, sessionId, { element: {}, text, params, guard });
    const frameworkEvents = await tellOfText(this, client, sessionId);
    if (params.preserveSelectorMap !== true) entry.selectorMap.clear('type');
    return {
      typed: null,
      target: 'page',
      textLength: text.length,
      typingMode: 'page',
      keyEvents: entered.keyEvents,
      clear,
      retriedFirstChar: false,
      frameworkEvents,
    };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type TypeOperations = typeof typeOperations;

/**
 * Pages that search as one types write each letter into their address. That is no other page, though what the agent has
 * seen of it no longer holds.
 */
function throughSearches({ webContents, selectorMap }: WorkbenchEntry, guard: ActionGuard): ActionGuard {
  const addressWithoutQuery = () => webContents.getURL().replace(/\?[^#]*/, '');
  const address = addressWithoutQuery();
  return () => {
    try {
      guard();
    } catch (error) {
      const { stateChanges } = (error as Partial<BrowserRuntimeError>).details ?? {};
      const isSearch =
        Array.isArray(stateChanges) &&
        stateChanges.every((change) => change === 'page-generation' || change === 'selector-generation') &&
        selectorMap.reason === 'navigation.in-page' &&
        addressWithoutQuery() === address;
      if (!isSearch) throw error;
    }
  };
}

async function typeIntoElement(runtime: ElectronBrowserRuntime, typing: Typing): Promise<TypeResult> {
  const { entry, element, text, params, guard } = typing;
  const { sessionId } = element;
  const isAdded = params.clear === false;
  const hadFocus = isAdded && (await runtime._elementHasFocus(entry, element, sessionId).catch(() => false));
  const { method, client, place } = await giveFocus(runtime, typing);
  guard();
  // A field that nobody has been in yet would take the text before its own.
  if (isAdded && !hadFocus) await evaluateValue(client, callText(goToEndOfField, quorDeepActiveElementInfo), sessionId);
  const clear = await makeRoom(runtime, client, typing);
  const entered = await enterText(runtime, client, sessionId, typing);
  // The page does the one after the other.
  const [frameworkEvents, readback] = await Promise.all([
    tellOfText(runtime, client, sessionId),
    runtime._readbackTypingResult(client, text, sessionId, params, element, guard),
  ]);
  const autocomplete = await runtime._settleAutocompleteTyping(element, params);
  if (params.preserveSelectorMap !== true) entry.selectorMap.clear('type');
  return {
    typed: element.index,
    textLength: text.length,
    ...(hasNode(element) ? { source: element.source ?? '' } : { selector: element.selector }),
    typingMode: entered.mode,
    keyEvents: entered.keyEvents,
    clear,
    retriedFirstChar: entered.retriedFirstChar ?? false,
    frameworkEvents,
    readback,
    autocomplete,
    ...place,
    focus: { focused: true, method },
  };
}

/** Null when the text goes beside the old one, or is assigned as a whole. */
async function makeRoom(
  runtime: ElectronBrowserRuntime,
  client: KeyClient,
  typing: Typing,
): Promise<FieldClearResult | null> {
  const { element, text, params } = typing;
  const mode = runtime._typingMode(params, element);
  if (params.clear === false || mode === 'direct') return null;
  // What is inserted at once takes the place of a selected text, which no framework can put back in between.
  const isReplaced =
    mode === 'fast' &&
    text !== '' &&
    (await evaluateValue(client, callText(selectFieldText, quorDeepActiveElementInfo), element.sessionId));
  return isReplaced ? { cleared: true, method: 'value' } : clearElement(runtime, client, typing);
}

async function clearElement(
  runtime: ElectronBrowserRuntime,
  client: KeyClient,
  typing: Typing,
): Promise<FieldClearResult> {
  const { entry, element, guard } = typing;
  const { sessionId } = element;
  const clear = () => runtime._clearActiveTextField(client, sessionId, guard, true);
  const isStillThere = async ({ method }: FieldClearResult) =>
    method === 'value' || runtime._elementHasFocus(entry, element, sessionId).catch(() => false);
  const first = await clear();
  if (await isStillThere(first)) return first;
  // The press has led the keyboard away, as the first one into a frame of another site may.
  await giveFocus(runtime, typing);
  const second = await clear();
  if (await isStillThere(second)) return second;
  throw new Error(`Element index ${element.index} lost the focus while it was being emptied`);
}

/** Into what has the keyboard. */
async function enterText(
  runtime: ElectronBrowserRuntime,
  client: KeyClient,
  sessionId: string | undefined,
  { element, text, params, guard }: { element: TypedElement; text: string; params: Params; guard: ActionGuard },
): Promise<TextInputResult> {
  const entered = await runtime._inputText(client, text, sessionId, params, element, guard);
  if (entered.mode === 'direct') {
    guard();
    await runtime._assignActiveElementValue(client, text, sessionId);
  }
  guard();
  return entered;
}

async function tellOfText(
  runtime: ElectronBrowserRuntime,
  client: KeyClient,
  sessionId: string | undefined,
): Promise<Partial<FrameworkEventReport>> {
  const report = runtime._triggerActiveElementInputEvents(client, sessionId);
  return report.catch((error) => ({ ok: false, error: errorText(error) }));
}

/** What covers the field is not pressed: the click then reaches the field by a script. */
async function focusByClick(runtime: ElectronBrowserRuntime, typing: Typing): Promise<void> {
  const { entry, element, params, guard } = typing;
  const { index, _quorDecisionToken } = params;
  guard();
  await runtime.click(entry.id, { index, _quorDecisionToken });
  const isFocused = await runtime._elementHasFocus(entry, element, element.sessionId).catch(() => false);
  if (!isFocused) throw new Error('focus retry did not focus the requested element');
  guard();
}

function refusalOf({ index }: ObservedElement, failure: unknown, focusError: unknown): Error {
  const message =
    `Failed to focus element ${index}; refusing to type into an unknown active element. ` +
    `Original error: ${errorText(failure)}. Focus retry: ${errorText(focusError)}`;
  const stale = [failure, focusError].find(
    (error): error is BrowserRuntimeError => (error as BrowserRuntimeError | null)?.code === 'STALE_ELEMENT_REFERENCE',
  );
  if (!stale) return new Error(message);
  return new BrowserRuntimeError(stale.code, message, { details: { ...stale.details, action: 'type', index } });
}
