/*
 * Performs a drag with real pointer input: it looks up both elements, measures where they are,
 * then presses, moves in small steps and releases. Both indexes are resolved before anything is
 * touched, so a bad index ends the drag before the press. The lease check runs again before each
 * pointer step, because every wait in between gives the tab time to change.
 */
import { within } from '../../base/values.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { DragPointer } from './drag-pointer.js';

/** In CSS pixels; one move for each stretch, so that what follows the pointer can. */
const STRETCH = 25;
const [FEWEST_MOVES, MOST_MOVES] = [8, 60];
/** About a picture's time. */
const BETWEEN_MOVES_MS = 16;

export const dragOperations = {
  /** Takes hold of one element and lets go over another. */
  async drag(id: string, params: Record<string, unknown> = {}) {
    const entry = this.getWorkbench(id);
    const guard = this._entryActionLease(entry, params, 'drag');
    await this._prepare(entry);
    const find = (index: unknown) => this._elementForAction(entry, index, params._quorDecisionToken, 'drag');
    const source = await find(params.index ?? params.sourceIndex ?? params.source_index);
    const target = await find(params.targetIndex ?? params.target_index);
    // An empty session id becomes undefined, so that two elements of the tab's own page compare as
    // equal. Both points must count from one viewport, as the path is drawn between them.
    const sessionId = source.sessionId || undefined;
    if (sessionId !== (target.sessionId || undefined)) {
      throw new Error(`Element indexes ${source.index} and ${target.index} are in different browser targets`);
    }
    // The target is measured first and the source last, because measuring may scroll and the press
    // needs a fresh source point. This earlier target point serves only if measuring again after
    // the press fails.
    const expected = await this._livePoint(entry, target, 'drag');
    const { x, y, rect } = await this._livePoint(entry, source, 'drag');
    guard();
    await this._cursorTo(entry, x, y, sessionId, { click: true, w: rect?.width ?? 0, h: rect?.height ?? 0 });
    const pointer = new DragPointer(this, entry, sessionId, () => this._frameOrigin(entry, sessionId));
    try {
      guard();
      await pointer.move({ x, y });
      await this._markActingOn(entry.client, sessionId);
      guard();
      await pointer.press();
      // Finding the source may have scrolled the target away, and the press may have moved it.
      const to = await this._livePoint(entry, target, 'drag').catch(() => expected);
      // Missing or unreadable steps give NaN, which fails the comparison below, and so does 0.5,
      // which is floored to 0. The distance decides then: 500 pixels make 20 moves, while 100
      // pixels would make 4 and are raised to 8.
      const asked = Math.floor(Number(params.steps));
      const usual = Math.round(Math.hypot(to.x - x, to.y - y) / STRETCH);
      const steps = asked > 0 ? asked : within(FEWEST_MOVES, MOST_MOVES, usual);
      // Counting from 1 up to and including the last step makes the final move land exactly on the
      // target: from x 100 to 300 in 8 steps it goes 125, 150 and so on to 300.
      for (let step = 1; step <= steps; step += 1) {
        guard();
        await pointer.move({ x: x + ((to.x - x) * step) / steps, y: y + ((to.y - y) * step) / steps });
        await this._sleep(BETWEEN_MOVES_MS);
      }
      guard();
      await pointer.release();
      Object.assign(entry, { _lastMouseX: to.x, _lastMouseY: to.y });
      return { sourcePoint: { x, y }, targetPoint: { x: to.x, y: to.y } };
    } finally {
      // This runs after a failure too, when the button may still be down and the page may have
      // reacted already.
      await pointer.dispose();
      entry.selectorMap.clear('drag');
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DragOperations = typeof dragOperations;
