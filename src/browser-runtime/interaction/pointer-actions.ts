import type { Protocol } from 'devtools-protocol';
import type { ObservedElement } from '../dom/index.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { Point } from './coordinates.js';

type Params = Record<string, unknown>;
type Button = Protocol.Input.MouseButton;

const BUTTONS: readonly unknown[] = ['left', 'middle', 'right', 'back', 'forward'] satisfies Button[];

/** The agent's pointer where it is to do no more than a hand with a mouse. */
export const pointerActionOperations = {
  /** Leaves the pointer on the element, so that what opens there stays open. */
  async hover(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    const guard = this._entryActionLease(entry, params, 'hover');
    await this._prepare(entry);
    const element = await this._elementForAction(entry, params.index, params._quorDecisionToken, 'hover');
    const { x, y, rect, source } = await this._livePoint(entry, element, 'hover');
    const { sessionId } = element;
    guard();
    await this._cursorTo(entry, x, y, sessionId, { w: rect?.width ?? 0, h: rect?.height ?? 0 });
    await this._humanMouseTrajectory(entry, x, y, sessionId, null, guard);
    guard();
    await entry.client.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }, sessionId);
    return { x, y, ...(source && { clickPointSource: source }) };
  },

  /** Where the element is now, scrolled into view. */
  async _livePoint(entry: WorkbenchEntry, element: ObservedElement, action: string) {
    const { index, sessionId } = element;
    const point = element.backendNodeId
      ? await this._backendNodeClickGeometry(entry, element, sessionId).catch(() => null)
      : await this._resolveClickGeometry(entry, element, sessionId);
    if (point) return point;
    throw this._staleElementError(index, `Element index ${index} is not visible or has no bounding box`, action);
  },

  async mouse(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    const guard = this._entryActionLease(entry, params, 'mouse');
    await this._prepare(entry);
    const operation = firstText(params.operation).toLowerCase();
    if (operation === 'click') return this._mouseClick(entry, params, guard);
    if (operation === 'scroll' || operation === 'wheel') return this._mouseScroll(entry, params, guard);
    throw new Error('operation must be click or scroll');
  },

  async _mouseClick(entry: WorkbenchEntry, params: Params, guard: () => void) {
    const button = (firstText(params.button).toLowerCase() || 'left') as Button;
    if (!BUTTONS.includes(button)) throw new Error(`button must be one of ${BUTTONS.join(', ')}`);
    const place = await this._placeToClick(entry, params);
    if (!place) throw new Error('x and y are required');
    const { x, y } = place;
    guard();
    await this._cursorTo(entry, x, y, undefined, { click: true });
    const printed = this._watchDesktopDialogs(entry.sessionId, { entry });
    await this._dispatchClickSequence(entry, x, y, undefined, guard, null, button);
    entry.selectorMap.clear('click-coordinate');
    return { clickedCoordinate: true, x, y, button, ...(await printed()) };
  },

  /** Whatever lies under the pointer, by the first way that works. */
  async _mouseScroll(entry: WorkbenchEntry, params: Params, guard: () => void) {
    const { client } = entry;
    const { x, y } = await this._scrollPoint(entry, params);
    const deltaX = Number(params.deltaX ?? params.delta_x) || 0;
    const deltaY = Number(params.deltaY ?? params.delta_y) || 0;
    // Alone of the three, the wheel counts in pixels of the screen.
    const zoom = entry.webContents.getZoomFactor?.() || 1;
    const wheel = { type: 'mouseWheel', x, y, deltaX: deltaX * zoom, deltaY: deltaY * zoom } as const;
    const gesture = { x, y, xDistance: 0 - deltaX, yDistance: 0 - deltaY };
    const expression = `window.scrollBy(${deltaX}, ${deltaY})`;
    const ways: [method: string, scroll: () => Promise<unknown>][] = [
      ['mouseWheel', () => client.send('Input.dispatchMouseEvent', wheel)],
      ['synthesizeScrollGesture', () => client.send('Input.synthesizeScrollGesture', gesture)],
      ['javascript', () => client.send('Runtime.evaluate', { expression, returnByValue: true })],
    ];
    let method = '';
    for (const [at, [name, scroll]] of ways.entries()) {
      guard();
      try {
        await scroll();
        method = name;
        break;
      } catch (error) {
        // The next way may work.
        if (at === ways.length - 1) throw error;
      }
    }
    entry.selectorMap.clear('scroll');
    return { method };
  },

  /** The middle of the viewport unless the agent names a place. */
  async _scrollPoint(entry: WorkbenchEntry, params: Params): Promise<Point> {
    const given = this._coordinateFromParams(params);
    if (given) {
      return this._isNormalizedCoordinate(params) ? this._normalizedToCssPx(entry, given.x, given.y) : given;
    }
    const metrics = await entry.client.send('Page.getLayoutMetrics').catch(() => null);
    if (!metrics) return { x: this.mouseTrajectoryDefaultX, y: this.mouseTrajectoryDefaultY };
    const { width, height } = this._viewportFromLayoutMetrics(metrics);
    return { x: width / 2, y: height / 2 };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PointerActionOperations = typeof pointerActionOperations;
