import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { travelTime } from './travel-time.js';

/** One more move for each of these stretches. */
const PIXELS_PER_STEP = 90;
const LARGEST_BOW = 24;
/** A minimised window draws once a second, and its pages hear of a move no sooner. */
const LONGEST_ANSWER_MS = 250;

export type MouseButton = 'none' | 'left' | 'middle' | 'right' | 'back' | 'forward';

/** The agent's real pointer travels, so that a page sees it arrive. */
export const pointerTrajectoryOperations = {
  /** Where the tab's pointer went last; the middle of the viewport before its first move. */
  async _lastMousePoint(entry: WorkbenchEntry, sessionId?: string): Promise<{ x: number; y: number }> {
    const { _lastMouseX: lastX, _lastMouseY: lastY } = entry;
    if (Number.isFinite(lastX) && Number.isFinite(lastY)) return { x: lastX!, y: lastY! };
    const metrics = await entry.client.send('Page.getLayoutMetrics', undefined, sessionId).catch(() => null);
    const viewport = metrics?.cssVisualViewport ?? metrics?.layoutViewport ?? metrics?.visualViewport;
    const half = (length: number | undefined, otherwise: number) =>
      length !== undefined && Number.isFinite(length) && length > 0 ? length / 2 : otherwise;
    const x = half(viewport?.clientWidth, this.mouseTrajectoryDefaultX);
    const y = half(viewport?.clientHeight, this.mouseTrajectoryDefaultY);
    Object.assign(entry, { _lastMouseX: x, _lastMouseY: y });
    return { x, y };
  },

  /**
   * Moves the pointer to a point along a bowed path that starts and ends slowly. Only the guard, which throws once the
   * action may not go on, ends it early.
   */
  async _humanMouseTrajectory(
    entry: WorkbenchEntry,
    x: number,
    y: number,
    sessionId?: string,
    button?: MouseButton | null,
    decisionGuard?: (() => void) | null,
  ): Promise<void> {
    const target = { x: Math.max(0, Number(x) || 0), y: Math.max(0, Number(y) || 0) };
    decisionGuard?.();
    if (this.mouseTrajectory && entry.client) {
      const start = await this._lastMousePoint(entry, sessionId);
      decisionGuard?.();
      const [dx, dy] = [target.x - start.x, target.y - start.y];
      const distance = Math.hypot(dx, dy);
      const [fewest, most] = [this.mouseTrajectoryMinSteps, this.mouseTrajectoryMaxSteps];
      const steps = Math.min(most, Math.max(fewest, Math.round(fewest + distance / PIXELS_PER_STEP)));
      const pause = travelTime(distance, this.cursorGlideMaxMs) / steps;
      const normal = distance ? { x: -dy / distance, y: dx / distance } : { x: 0, y: 0 };
      const bow = Math.min(LARGEST_BOW, 0.06 * distance);

      for (let step = 1; step <= steps; step += 1) {
        decisionGuard?.();
        const t = step / steps;
        const eased = 10 * t ** 3 - 15 * t ** 4 + 6 * t ** 5;
        const aside = bow * Math.sin(Math.PI * t) + 2 * (this._seededJitter(2654 * step + 7) - 0.5);
        const event = {
          type: 'mouseMoved' as const,
          x: Math.max(0, start.x + eased * dx + aside * normal.x),
          y: Math.max(0, start.y + eased * dy + aside * normal.y),
          ...(button ? { button } : {}),
        };
        // The next one may arrive. Of a page that just gives way to another, no answer ever comes.
        const sent = entry.client.send('Input.dispatchMouseEvent', event, sessionId, LONGEST_ANSWER_MS).catch(() => {});
        // Whoever moves the pointer there does something at that place next, and waits for that.
        if (step < steps) await Promise.all([sent, this._sleep(pause)]);
      }
    }
    Object.assign(entry, { _lastMouseX: target.x, _lastMouseY: target.y });
  },

  /** From 0 up to 1, the same for the same seed. */
  _seededJitter(seed: number): number {
    let bits = Math.imul(seed, 2654435761) >>> 0;
    bits = (bits ^ (bits << 13)) >>> 0;
    bits ^= bits >>> 17;
    bits = (bits ^ (bits << 5)) >>> 0;
    return bits / 2 ** 32;
  },

  _sleep(ms?: number): Promise<void> {
    return ms ? new Promise((resolve) => setTimeout(resolve, ms)) : Promise.resolve();
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;
