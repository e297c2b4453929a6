import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { GlassEvent, GlassReport } from '../host/glass.page.js';
import type { Host } from '../host/host.js';
import type { Page } from '../page/page.js';
import { evaluateApart } from '../protocol/page-script.js';
import { CLIENT_PRESSURE } from './client-input.js';

interface Place {
  x: number;
  y: number;
}

/** By this the page tells it from a move of the person's. */
const SENT = { force: 0.5, tangentialPressure: CLIENT_PRESSURE };
/** A client that has held a mouse button for so long without a move, in milliseconds, has forgotten it. */
const LONGEST_HOLD = 10_000;
/** What the page sees of a press so long after it, in milliseconds, is another one. Keys wait no longer for it either. */
const LATEST_PRESS = 1000;

/**
 * A page has one pointer, and while its client uses that, the person's only crosses the glass above the page: no menu
 * closes and no drag ends. Once the person's pointer stays or does something, it is the page's again.
 */
export class Glass {
  readonly #page: Page;
  readonly #host: Host;
  #raised: Promise<unknown> | null = null;
  #rests = false;
  #holding: NodeJS.Timeout | undefined;
  /** The press that was passed on last, until the page has seen it. */
  #pressed: GlassReport | null = null;
  #delivered: Promise<unknown> = Promise.resolve();
  /** When the person last let go of a button in the page itself. */
  #releasedAt = 0;
  /** How far from the pointer's place the page last saw it. If that stays, the window's measures are not what they seem. */
  #missing: Place = { x: 0, y: 0 };

  constructor(page: Page, host: Host) {
    this.#page = page;
    this.#host = host;
    page.debugger.on('detach', () => {
      this.holds(false);
      this.#lift();
    });
  }

  /** Before the client moves the pointer. Resolves once the person's is no longer in the page. */
  async raise(): Promise<void> {
    if (!this.#page.surface.shown) return;
    this.#rests &&= this.#holding !== undefined;
    this.#raised ??= this.#host.ask('raiseGlass', this.#page.id).catch(() => {});
    await this.#raised;
  }

  /** Whether the client holds a mouse button down. */
  holds(on: boolean): void {
    clearTimeout(this.#holding);
    this.#holding = on ? setTimeout(() => this.holds(false), LONGEST_HOLD).unref() : undefined;
    if (!on && this.#rests) this.#lift();
  }

  hear(report: GlassReport): void {
    const { event } = report;
    if (!event) {
      this.#rests = true;
      if (!this.#holding) this.#lift();
      return;
    }
    if (event.type === 'mouseMoved' && !event.buttons) {
      // The pointer's last moves may have gone to the host page alone.
      if (this.#page.surface.fills) this.#moveOn(event, report.at);
      return;
    }
    if (event.type === 'mousePressed' && event.tangentialPressure !== CLIENT_PRESSURE) this.#pressed = report;
    this.#passOn(event);
    if (event.type === 'mouseWheel' || event.type === 'mouseReleased') this.#lift();
  }

  releaseSeen(at: number): void {
    this.#releasedAt = at;
  }

  /** A press that was passed on may come after its release, which has found the way by itself: that has to come again. */
  pressSeen(): void {
    const pressed = this.#pressed;
    this.#pressed = null;
    if (!pressed || this.#releasedAt < pressed.at || Date.now() - pressed.at > LATEST_PRESS) return;
    this.#passOn({ ...pressed.event!, type: 'mouseReleased', buttons: 0 });
  }

  /** Keys would overtake the press that they follow. */
  type(event: Protocol.Input.DispatchKeyEventRequest): void {
    this.#delivered.then(() => this.#page.run((session) => session.post('Input.dispatchKeyEvent', event)));
  }

  /**
   * Below other views Chromium asks the host page whom the pointer meets. Moves that come meanwhile become one, which has
   * the place of the first in the page and that of the last in the window: the pointer has stopped short, and goes on.
   */
  restSeen({ seen, isSelecting, at }: { seen: Place; isSelecting: boolean; at: number }, inWindow: Place): void {
    const zoom = this.#page.getZoomFactor();
    const before = this.#missing;
    const missing = { x: inWindow.x - seen.x * zoom, y: inWindow.y - seen.y * zoom };
    this.#missing = missing;
    const isFar = ({ x, y }: Place) => Math.hypot(missing.x - x, missing.y - y) >= 2;
    if (!isFar({ x: 0, y: 0 }) || !isFar(before)) return;
    const held = isSelecting ? ({ button: 'left', buttons: 1 } as const) : {};
    this.#moveOn({ type: 'mouseMoved', ...inWindow, modifiers: 0, ...held }, at);
  }

  /** Unless the page, which is the window's own, has seen the pointer go on since. */
  async #moveOn(move: GlassEvent, at: number): Promise<void> {
    const { targetId } = this.#page;
    const hasStopped = this.#page.ask((session) => evaluateApart(session, targetId, `quorHasStoppedBy(${at})`));
    // One whose document has gone hears of the pointer from Chromium.
    if (await hasStopped.catch(() => false)) this.#passOn({ ...move, ...SENT });
  }

  #passOn(event: GlassEvent): void {
    const zoom = this.#page.getZoomFactor();
    const passed = { ...event, x: event.x / zoom, y: event.y / zoom };
    const answer = this.#page.ask((session) => session.send('Input.dispatchMouseEvent', passed)).catch(() => {});
    if (event.type !== 'mousePressed') return;
    this.#delivered = Promise.race([answer, sleep(LATEST_PRESS, undefined, { ref: false })]);
  }

  #lift(): void {
    if (!this.#raised) return;
    this.#raised = null;
    this.#rests = false;
    this.#host.ask('liftGlass', this.#page.id).catch(() => {});
  }
}
