import type { Protocol } from 'devtools-protocol';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { Point } from './coordinates.js';

const BUTTON = { button: 'left', clickCount: 1 } as const;

/**
 * A pointer that carries what a page lets it take. Chromium would make that a drag of the whole window, which gets in the
 * way of what the person drags.
 */
export class DragPointer {
  readonly #entry: WorkbenchEntry;
  readonly #sessionId: string | undefined;
  readonly #origin: Point;
  readonly #stopListening: () => void;
  #place: Point = { x: 0, y: 0 };
  #isDown = false;
  #carried: Protocol.Input.DragData | null = null;
  #hasEntered = false;

  /** `origin` is where the session's viewport begins in that of the tab's page. */
  constructor(runtime: ElectronBrowserRuntime, entry: WorkbenchEntry, sessionId: string | undefined, origin: Point) {
    this.#entry = entry;
    this.#sessionId = sessionId;
    this.#origin = origin;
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
    if (!this.#hasEntered) await this.#carry();
    if (this.#carried) await this.#drag('drop');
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
    if (!this.#hasEntered) await this.#drag('dragEnter');
    this.#hasEntered = true;
    await this.#drag('dragOver');
  }

  #intercept(enabled: boolean): Promise<unknown> {
    return this.#entry.client.send('Input.setInterceptDrags', { enabled });
  }

  #mouse(type: Protocol.Input.DispatchMouseEventRequest['type'], button: object): Promise<unknown> {
    return this.#entry.client.send('Input.dispatchMouseEvent', { type, ...this.#place, ...button }, this.#sessionId);
  }

  /** The page's own session drags for all its frames, and counts from its own viewport. */
  #drag(type: Protocol.Input.DispatchDragEventRequest['type']): Promise<unknown> {
    const place = { x: this.#place.x + this.#origin.x, y: this.#place.y + this.#origin.y };
    return this.#entry.client.send('Input.dispatchDragEvent', { type, ...place, data: this.#carried! });
  }
}
