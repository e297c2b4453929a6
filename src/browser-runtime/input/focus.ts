import { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import { insertAtFocus } from '../../base/insert-text.page.js';
import { callText } from '../../base/page-script.js';
import type { DebuggerClient } from '../cdp/debugger-client.js';
import type { ObservedElement } from '../dom/index.js';
import { boxFromOutside } from '../interaction/click-geometry.page.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { evaluateValue } from './active-element.js';
import { focusInView, holdsFocus, readFocusedField } from './focus.page.js';
import type { ActionGuard, KeyClient } from './keys.js';
import { hasNode, type TypedElement } from './typing.js';

export interface FocusResult {
  focused: number;
  backendNodeId?: number;
}

export const focusOperations = {
  /** Gives the keyboard to the element of an index. */
  async focus(id: string, params: Record<string, unknown> = {}): Promise<FocusResult> {
    const { entry, element, assertAllowed } = await this._elementForInput(id, params, 'focus');
    const { index, sessionId } = element;
    const backendNodeId = Number(element.backendNodeId);
    assertAllowed();
    if (hasNode(element)) {
      await entry.client.send('DOM.focus', { backendNodeId }, sessionId).catch((error) => {
        throw this._goneElementError(error, element, 'focus');
      });
    } else {
      await this._callForInput(entry, element, 'focus', focusInView, [boxFromOutside]);
    }
    if (!(await this._elementHasFocus(entry, element, sessionId))) {
      throw new BrowserRuntimeError('ELEMENT_NOT_FOCUSED', `Element index ${index} did not take the focus`, {
        details: { retryable: false, action: 'focus', index },
      });
    }
    return { focused: index, ...(hasNode(element) && { backendNodeId }) };
  },

  /** Whether the element or something in it has the keyboard. Fails when the page can't tell. */
  async _elementHasFocus(entry: WorkbenchEntry, element: TypedElement, sessionId?: string): Promise<boolean> {
    if (!hasNode(element) && !element.selector) return false;
    return (await this._callOnElement(entry, element, holdsFocus, [], { sessionId })) === true;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type FocusOperations = typeof focusOperations;

/** How an element got the keyboard. */
export interface GivenFocus {
  method: 'dom-focus' | 'mouse-click' | 'javascript-focus';
  /** Its scripts find the element when they look for what has the keyboard. */
  client: KeyClient;
  /** Where the user saw it. */
  place: { x?: number; y?: number; clickPointSource?: string };
}

export interface FocusTarget {
  entry: WorkbenchEntry;
  element: ObservedElement;
  guard: ActionGuard;
}

/** Before typing, while the user watches the drawn cursor go there. */
export async function giveFocus(runtime: ElectronBrowserRuntime, target: FocusTarget): Promise<GivenFocus> {
  return hasNode(target.element) ? focusNode(runtime, target) : focusListed(runtime, target);
}

async function focusNode(runtime: ElectronBrowserRuntime, { entry, element, guard }: FocusTarget): Promise<GivenFocus> {
  const { client } = entry;
  const { index, sessionId } = element;
  const node = { backendNodeId: Number(element.backendNodeId) };
  // Measured now: since the last look, another element may have come to where this one was.
  const measure = () => runtime._backendNodeClickGeometry(entry, element, sessionId).catch(() => null);
  let point = runtime.operatingVisuals ? await measure() : null;
  if (point) {
    const { width, height } = point.rect;
    await runtime._cursorTo(entry, point.x, point.y, sessionId, { focus: true, w: width, h: height });
  }
  try {
    guard();
    // A session takes its commands in order, and only the first two must succeed.
    const [, , focusedField, quick] = await Promise.all([
      client.send('DOM.scrollIntoViewIfNeeded', node, sessionId),
      client.send('DOM.focus', node, sessionId),
      evaluateValue(client, callText(readFocusedField, quorDeepActiveElementInfo), sessionId).catch(() => ''),
      point ?? measureAtOnce(runtime, entry, element).catch(() => null),
    ]);
    const reaching = focusedField === element.tag ? client : clientBeside(runtime, entry, element);
    return { method: 'dom-focus', client: reaching, place: placeOf(quick) };
  } catch {
    // Some things only give the keyboard to a part of them, when they are pressed.
  }
  point ??= await measure();
  if (!point) {
    const message = `Element index ${index} is stale or has no actionable geometry. Observe again and use a fresh element index.`;
    throw runtime._staleElementError(index, message, 'type');
  }
  const hit = await runtime._hitTestBackendNode(entry, element, point.x, point.y, sessionId);
  if (hit?.occluded) throw new Error(`Element index ${index} is covered by <${hit.hitTag}>`);
  await runtime._dispatchClickSequence(entry, point.x, point.y, sessionId, guard);
  const isFocused = await runtime._elementHasFocus(entry, element, sessionId).catch(() => false);
  if (!isFocused) throw new Error(`Mouse focus did not focus element index ${index}`);
  return { method: 'mouse-click', client: clientBeside(runtime, entry, element), place: placeOf(point) };
}

/** For a point that nobody presses, which need not wait until all stands still. */
async function measureAtOnce(runtime: ElectronBrowserRuntime, { client }: WorkbenchEntry, element: ObservedElement) {
  const { sessionId } = element;
  const [metrics, content] = await Promise.all([
    client.send('Page.getLayoutMetrics', undefined, sessionId),
    client.send('DOM.getContentQuads', { backendNodeId: Number(element.backendNodeId) }, sessionId),
  ]);
  return runtime._clickGeometryFromQuads(content.quads, runtime._viewportFromLayoutMetrics(metrics), 'contentQuads');
}

function placeOf(point: { x: number; y: number; source: string } | null): GivenFocus['place'] {
  return point ? { x: point.x, y: point.y, clickPointSource: point.source } : {};
}

async function focusListed(runtime: ElectronBrowserRuntime, target: FocusTarget): Promise<GivenFocus> {
  const { entry, element, guard } = target;
  const { sessionId } = element;
  guard();
  const box = await runtime._callOnElement(entry, element, focusInView, [boxFromOutside], { sessionId });
  const { left, top, width, height } = box;
  const middle = { x: Math.max(0, left + width / 2), y: Math.max(0, top + height / 2) };
  await runtime._cursorTo(entry, middle.x, middle.y, sessionId, { focus: true, w: width, h: height });
  return { method: 'javascript-focus', client: entry.client, place: {} };
}

/**
 * A client whose scripts run beside an element. Only there do they see what has the keyboard in a closed shadow tree, or in
 * a frame of another origin that shares its page's process.
 */
function clientBeside(runtime: ElectronBrowserRuntime, entry: WorkbenchEntry, element: ObservedElement): KeyClient {
  const { client } = entry;
  const run = (expression: string, sessionId?: string) =>
    runtime._usingResolvedBackendNode(entry, Number(element.backendNodeId), sessionId, (objectId) => {
      const functionDeclaration = `function () { const document = this.getRootNode(); return ${expression}; }`;
      return client.send('Runtime.callFunctionOn', { objectId, functionDeclaration, returnByValue: true }, sessionId);
    });
  const send = async (method: string, params: Record<string, unknown>, sessionId?: string) => {
    if (method === 'Runtime.evaluate') return run(String(params.expression), sessionId);
    // It would need the window's keyboard, and such an element loses the focus then.
    if (method === 'Input.insertText') {
      return run(callText(insertAtFocus, String(params.text), quorDeepActiveElementInfo), sessionId);
    }
    // What scripts measure there is no place in the page.
    if (method === 'Input.dispatchMouseEvent') throw new Error('No place to press is known');
    return client.sendAny(method, params, sessionId);
  };
  return { send: send as DebuggerClient['send'] };
}
