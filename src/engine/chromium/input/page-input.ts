import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { CLIENT_PRESSURE, ClientKeys } from './client-input.js';
import { Glass } from './glass.js';
import type { KeyEntrance } from './key-entrance.js';
import type { Keyboard } from './keyboard.js';

const KEYS = new Set(['Input.dispatchKeyEvent', 'Input.insertText', 'Input.imeSetComposition']);
const MOST_TRIES = 3;
const PRESSES = new Set(['mousePressed', 'touchStart']);

/** Brings the input of a page's protocol client into that page, whoever has the window's keyboard. */
export class PageInput {
  readonly #page: Page;
  readonly #entrance: KeyEntrance;
  readonly #keyboard: Keyboard;
  /** The frame of another site that has the page's focus; it takes keys by itself. */
  focusedFrame: ProtocolSession | null = null;
  #sent: Promise<void> = Promise.resolve();
  #keys: Promise<unknown> = Promise.resolve();
  #pointer: Promise<unknown> = Promise.resolve();
  readonly keys = new ClientKeys();
  readonly glass: Glass;

  constructor(page: Page, { keyboard, host }: Browser) {
    this.#page = page;
    this.#entrance = page.entrance;
    this.#keyboard = keyboard;
    this.glass = new Glass(page, host);
  }

  /** Where the page hears a key again that was held back from it. */
  async wayFor(session: ProtocolSession, isRoot: boolean): Promise<ProtocolSession> {
    return (isRoot && (await this.#entrance.opened)) || session;
  }

  /** Commands are sent in the order given, without waiting for each other's answers. */
  send(method: string, params: Record<string, unknown>, session: ProtocolSession, isRoot: boolean): Promise<unknown> {
    // Chromium's own gestures act on the window, where the person's page may lie at that place.
    if (method === 'Input.synthesizeScrollGesture' || method === 'Input.synthesizeTapGesture') {
      const { x, y, xDistance = 0, yDistance = 0 } = params as Record<string, number>;
      const click = { x, y, button: 'left', clickCount: 1 };
      const events =
        method === 'Input.synthesizeTapGesture'
          ? [
              { ...click, type: 'mousePressed' },
              { ...click, type: 'mouseReleased' },
            ]
          : [{ type: 'mouseWheel', x, y, deltaX: -xDistance, deltaY: -yDistance }];
      const sent = events.map((event) => this.send('Input.dispatchMouseEvent', event, session, isRoot));
      return Promise.all(sent).then(() => ({}));
    }
    let sent = () => {};
    const before = this.#sent;
    this.#sent = new Promise((resolve) => {
      sent = resolve;
    });
    const isKey = KEYS.has(method);
    // Keys and the pointer take two ways into the page, where one could overtake the other.
    const others = isKey ? this.#pointer : this.#keys;
    const answer = Promise.all([before, others, this.#page.inputFocus.act()])
      .then(() =>
        isKey && isRoot ? this.#press(method, params, session, sent) : this.#point(method, params, session, sent),
      )
      .finally(sent);
    const settled = Promise.allSettled([isKey ? this.#keys : this.#pointer, answer]);
    if (isKey) this.#keys = settled;
    else this.#pointer = settled;
    return answer;
  }

  async #press(
    method: string,
    params: Record<string, unknown>,
    session: ProtocolSession,
    sent: () => void,
  ): Promise<unknown> {
    if (this.focusedFrame?.ended) this.focusedFrame = null;
    // One character is like a key; longer text and compositions come only to where the keyboard is.
    const isCharacter = method === 'Input.insertText' && /^.$/u.test(params.text as string);
    const isKey = isCharacter || method === 'Input.dispatchKeyEvent';
    const way = this.focusedFrame ?? (isKey ? await this.#enter() : null);
    const send = async () => {
      const answer =
        way && isCharacter
          ? way.send('Input.dispatchKeyEvent', { type: 'char', text: params.text as string })
          : (way ?? session).sendAny(method, params);
      this.#follow(params, answer, this.focusedFrame);
      sent();
      try {
        return await answer;
      } catch (error) {
        // The key has led to another document.
        if (way?.ended) return {};
        throw error;
      }
    };
    // Tab past the last field takes the keyboard out of every page.
    return way && params.key !== 'Tab' ? send() : this.#keyboard.lend(this.#page, send, !way);
  }

  /** `session` is that of the frame which gets the key, null when it lies in the page's own process. */
  #follow(params: Record<string, unknown>, answer: Promise<unknown>, session: ProtocolSession | null): void {
    if (params.type !== 'keyDown' && params.type !== 'rawKeyDown') return;
    const ask = (asked: ProtocolSession) => asked.send('Runtime.evaluate', { expression: '0' });
    this.keys.sent(String(params.key), answer, () => (session ? ask(session) : this.#page.ask(ask)));
  }

  /** The document can change while the way into it is being opened. */
  async #enter(): Promise<ProtocolSession | null> {
    for (let left = MOST_TRIES; ; left -= 1) {
      try {
        return await this.#entrance.open();
      } catch (error) {
        if (this.#page.isDestroyed()) throw error;
        if (left === 1) return null;
      }
    }
  }

  async #point(
    method: string,
    params: { type?: string; touchPoints?: object[] },
    session: ProtocolSession,
    sent: () => void,
  ): Promise<unknown> {
    const { type = '' } = params;
    const usesPointer = !KEYS.has(method);
    if (usesPointer) await Promise.all([this.#page.painting.forPointer(), this.glass.raise()]);
    if (type === 'mousePressed') this.glass.holds(true);
    const marked = {
      ...params,
      ...(method === 'Input.dispatchMouseEvent' ? { force: CLIENT_PRESSURE } : {}),
      ...(params.touchPoints
        ? { touchPoints: params.touchPoints.map((point) => ({ ...point, force: CLIENT_PRESSURE })) }
        : {}),
    };
    const send = () => {
      const answer = session.sendAny(method, marked);
      this.#follow(params, answer, session);
      sent();
      const released = () => this.glass.holds(false);
      if (type === 'mouseReleased') answer.then(released, released);
      return answer;
    };
    return PRESSES.has(type) ? this.#keyboard.lend(this.#page, send) : send();
  }
}
