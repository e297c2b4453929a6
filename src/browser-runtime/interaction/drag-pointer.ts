import type { Protocol } from 'devtools-protocol';
import { callText } from '../../base/page-script.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { drawAnew, nextCarriedOver } from './carried-over.page.js';
import type { Point } from './coordinates.js';

/** At a frame that goes on moving. */
const MOST_LOOKS = 5;
/** In milliseconds, until a frame of another site takes what is carried over it. */
const LATEST_ENTRY = 2000;
const BUTTON = { button: 'left', clickCount: 1 } as const;

/**
 * A pointer that carries what a page lets it take. Chromium would make that a drag of the whole window, which gets in the
 * way of what the person drags.
 */
export class DragPointer {
  readonly #entry: WorkbenchEntry;
  readonly #sessionId: string | undefined;
  readonly #findOrigin: () => Promise<Point>;
  readonly #stopListening: () => void;
  #place: Point = { x: 0, y: 0 };
  #origin: Point | null = null;
  #isDown = false;
  #carried: Protocol.Input.DragData | null = null;

  /** `findOrigin` tells where the session's viewport begins in that of the tab's page. */
  constructor(
    runtime: ElectronBrowserRuntime,
    entry: WorkbenchEntry,
    sessionId: string | undefined,
    findOrigin: () => Promise<Point>,
  ) {
    this.#entry = entry;
    this.#sessionId = sessionId;
    this.#findOrigin = findOrigin;
    this.#stopListening = runtime.eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
      if (payload.id === entry.id && payload.method === 'Input.dragIntercepted') this.#carried = payload.params.data;
    });
  }

  async press(): Promise<void> {
    await this.#intercept(true);
    this.#isDown = true;
    await this.#mouse('mousePressed', BUTTON);
  }

  async move(place: Point): Promise<void> {
    this.#place = place;
    // Without the button a page takes it for a pointer that only passes.
    if (!this.#carried) await this.#mouse('mouseMoved', this.#isDown ? { button: 'left' } : {});
    await this.#carry();
  }

  async release(): Promise<void> {
    if (this.#carried) {
      let isAwaited = true;
      this.#untilEntered().then(() => {
        isAwaited = false;
      });
      // A page scrolls to what is found in a frame of another site only after that has been found, and may be under way.
      let before: Point | null = null;
      for (let look = 0; isAwaited || (look < MOST_LOOKS && !isSame(before, this.#origin)); look += 1) {
        before = this.#origin;
        this.#origin = await this.#findOrigin();
        await this.#carry();
      }
      await this.#drag('drop');
    }
    this.#carried = null;
    await this.#mouse('mouseReleased', BUTTON);
    this.#isDown = false;
  }

  /** After a failure too: a button that stays down would hold up the whole window. */
  async dispose(): Promise<void> {
    try {
      if (this.#carried) await this.#drag('dragCancel');
      if (this.#isDown) await this.#mouse('mouseReleased', BUTTON);
      await this.#intercept(false);
    } catch {
      // The page has gone, and its pointer with it.
    } finally {
      this.#stopListening();
    }
  }

  async #carry(): Promise<void> {
    if (!this.#carried) return;
    // Chromium tells a frame nothing of what has entered beside it, so it enters anew with each move.
    await this.#drag('dragEnter');
    await this.#drag('dragOver');
  }

  /** Chromium can miss a frame that has come into view until its page is drawn once more. */
  async #showFrame(): Promise<void> {
    await this.#entry.client.send('Runtime.evaluate', { expression: callText(drawAnew) }).catch(() => {});
  }

  /** Or until the frame has gone, or won't be entered. */
  async #untilEntered(): Promise<void> {
    if (!this.#sessionId) return;
    const expression = callText(nextCarriedOver, LATEST_ENTRY);
    await this.#entry.client
      .send('Runtime.evaluate', { expression, awaitPromise: true }, this.#sessionId)
      .catch(() => {});
  }

  #intercept(enabled: boolean): Promise<unknown> {
    return this.#entry.client.send('Input.setInterceptDrags', { enabled });
  }

  #mouse(type: Protocol.Input.DispatchMouseEventRequest['type'], button: object): Promise<unknown> {
    return this.#entry.client.send('Input.dispatchMouseEvent', { type, ...this.#place, ...button }, this.#sessionId);
  }

  /** The page's own session drags for all its frames, and counts from its own viewport. */
  async #drag(type: Protocol.Input.DispatchDragEventRequest['type']): Promise<unknown> {
    if (!this.#origin) {
      if (this.#sessionId) await this.#showFrame();
      this.#origin = await this.#findOrigin();
    }
    const place = { x: this.#place.x + this.#origin.x, y: this.#place.y + this.#origin.y };
    return this.#entry.client.send('Input.dispatchDragEvent', { type, ...place, data: this.#carried! });
  }
}

function isSame(one: Point | null, other: Point | null): boolean {
  return one !== null && one.x === other?.x && one.y === other.y;
}
