import { setTimeout as sleep } from 'node:timers/promises';
import { quorDeepActiveElementInfo } from '../../../base/active-element.page.js';
import { insertAtFocus } from '../../../base/insert-text.page.js';
import { withShift } from '../../../base/shifted-keys.js';
import type { Browser } from '../browser.js';
import type { Page } from '../page/page.js';
import { nextFrameDrawn } from '../page/painting.page.js';
import { ProtocolError, type ProtocolSession } from '../protocol/connection.js';
import { callText, evaluate, evaluateApart } from '../protocol/page-script.js';
import { CLIENT_PRESSURE, ClientKeys } from './client-input.js';
import { Glass } from './glass.js';
import { type Keyboard, LONGEST_PRESS } from './keyboard.js';
import { LostFocus } from './lost-focus.js';

const KEYS = new Set(['Input.dispatchKeyEvent', 'Input.insertText', 'Input.imeSetComposition']);
const POINTERS = new Set(['Input.dispatchMouseEvent', 'Input.dispatchTouchEvent', 'Input.dispatchDragEvent']);
/** Among the modifiers of a key event. */
const SHIFT = 8;
const MOST_TRIES = 3;
/** In milliseconds, from a Tab into a frame of another site to the news of it. */
const LATEST_FOCUS = 100;
/** In milliseconds. A page that is not shown may draw none. */
const LATEST_SELECTION = 100;
/** In milliseconds. A page that hangs draws none. */
const LATEST_PICTURE = 1000;

type Params = Record<string, unknown>;

/** A command that is on its way. */
interface Sent {
  answer: Promise<unknown>;
}

/** Brings the input of a page's protocol client into that page, whoever has the window's keyboard. */
export class PageInput {
  readonly keys = new ClientKeys();
  readonly glass: Glass;
  readonly lostFocus: LostFocus;
  readonly #page: Page;
  readonly #keyboard: Keyboard;
  /** The frame of another site that has the page's focus; it takes keys by itself. */
  #focusedFrame: ProtocolSession | null = null;
  #focusTold = () => {};
  /** How often the person has taken the page. */
  #claims = 0;
  #documentBegan = 0;
  readonly #unanswered = new Set<(result: unknown) => void>();
  #sent: Promise<unknown> = Promise.resolve();
  #keysDone: Promise<unknown> = Promise.resolve();
  #pointerDone: Promise<unknown> = Promise.resolve();

  constructor(page: Page, browser: Browser) {
    const { keyboard, host } = browser;
    this.#page = page;
    this.#keyboard = keyboard;
    this.lostFocus = new LostFocus(page, browser);
    this.glass = new Glass(page, host);
    page.run((session) =>
      session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.parentId) return;
        this.#focusedFrame = null;
        this.lostFocus.removed(page.targetId);
        this.#documentBegan = Date.now();
        this.#answerLost();
      }),
    );
  }

  /**
   * A key or button that goes up may have gone down between two documents, and Chromium hands that to neither, or one
   * of which nothing more is heard.
   */
  get isNewDocument(): boolean {
    return Date.now() - this.#documentBegan < LONGEST_PRESS;
  }

  /** The page's focus has moved, within its own process (null) or into a frame of another. */
  focusMoved(frame: ProtocolSession | null): void {
    this.#focusedFrame = frame;
    this.#focusTold();
  }

  /** The person takes the page: what its client has asked for and the page has not got is refused. */
  claim(): void {
    this.#claims += 1;
  }

  /** Where the page hears a key again that was held back from it. */
  async wayFor(session: ProtocolSession, isRoot: boolean): Promise<ProtocolSession> {
    const opened = isRoot ? await this.#page.entrance.opened?.catch(() => null) : null;
    return opened ?? session;
  }

  /** Chromium answers for a document, and forgets to once that has given way to the next. */
  async #answerLost(): Promise<void> {
    const waiting = [...this.#unanswered];
    if (!waiting.length) return;
    // What has reached the new document is answered by then.
    await this.#hearAll();
    for (const answer of waiting) answer({});
  }

  /** Resolves once everything has arrived that the page, or a frame of another site, has told by now. */
  async #hearAll(frame: ProtocolSession | null = null): Promise<void> {
    const ask = (session: ProtocolSession) => session.send('Runtime.evaluate', { expression: '0' });
    await (frame ? ask(frame) : this.#page.ask(ask)).catch(() => {
      // It has gone, and tells no more.
    });
  }

  #sendTo(session: ProtocolSession, method: string, params: Params): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#unanswered.add(resolve);
      session
        .sendAny(method, params)
        .then(resolve, reject)
        .finally(() => this.#unanswered.delete(resolve));
    });
  }

  /** Commands are sent in the order given, without waiting for each other's answers. */
  async send(method: string, params: Params, session: ProtocolSession, isRoot: boolean): Promise<unknown> {
    const events = gestureEvents(method, params, this.#page.getZoomFactor());
    if (events) {
      await Promise.all(events.map((event) => this.send('Input.dispatchMouseEvent', event, session, isRoot)));
      return {};
    }
    const isKey = KEYS.has(method);
    if (!isKey && !POINTERS.has(method)) return session.sendAny(method, params);
    const claims = this.#claims;
    const assertFree = () => {
      if (claims !== this.#claims && !endsPress(params)) throw new ProtocolError('The person has taken the page');
    };
    // Keys and the pointer take two ways into the page, where one could overtake the other.
    const before = [this.#sent, isKey ? this.#pointerDone : this.#keysDone, this.#page.inputFocus.act()];
    const sent = Promise.all(before).then(() => {
      if (!isKey) return this.#point(method, params, session, assertFree);
      if (isRoot) return this.#type(method, params, session, assertFree);
      assertFree();
      return this.#press(session, method, params, session);
    });
    this.#sent = sent.catch(() => {});
    const answer = sent.then((command) => command.answer);
    if (isKey) this.#keysDone = Promise.allSettled([this.#keysDone, answer]);
    else this.#pointerDone = Promise.allSettled([this.#pointerDone, answer]);
    const result = await answer;
    // With the next picture a page learns where it stands, and what is selected in it.
    if (params.type === 'mouseWheel') await drawn(session, LATEST_PICTURE);
    if (selects(params)) await drawn(session, LATEST_SELECTION);
    return result;
  }

  async #type(method: string, params: Params, session: ProtocolSession, assertFree: () => void): Promise<Sent> {
    if (this.#focusedFrame?.ended) this.#focusedFrame = null;
    const frame = this.#focusedFrame;
    if (frame) assertFree();
    if (frame) return this.#press(frame, method, params, frame);
    // One character is like a key. Compositions, and longer text beyond the reach of scripts, only come to where the
    // keyboard is.
    const isCharacter = method === 'Input.insertText' && /^.$/u.test(String(params.text));
    const way = isCharacter || method === 'Input.dispatchKeyEvent' ? await this.#enter() : null;
    if (way) assertFree();
    if (way && isCharacter)
      return this.#press(way, 'Input.dispatchKeyEvent', { type: 'char', text: params.text }, null);
    if (way) return this.#press(way, method, params, null);
    if (method === 'Input.insertText') {
      assertFree();
      if (await this.#insert(String(params.text))) return { answer: Promise.resolve({}) };
    }
    return this.#keyboard.lendForText(this.#page, () => {
      assertFree();
      return this.#press(session, method, params, null).answer;
    });
  }

  /** Without the keyboard. Answers whether that could be. */
  async #insert(text: string): Promise<boolean> {
    const expression = callText(insertAtFocus, text, quorDeepActiveElementInfo);
    try {
      return (await this.#page.ask((session) => evaluateApart(session, this.#page.targetId, expression))) === true;
    } catch {
      // The document has gone, or is about to.
      return false;
    }
  }

  /** `frame` is that of another site which gets the key, null when it lies in the page's own process. */
  #press(way: ProtocolSession, method: string, params: Params, frame: ProtocolSession | null): Sent {
    const command = asFromKeyboard(params);
    const answer = this.#sendTo(way, method, command).catch((error) => {
      // The key has led to another document.
      if (way.ended) return {};
      throw error;
    });
    const isRelease = command.type === 'keyUp';
    if (!isRelease && command.type !== 'keyDown' && command.type !== 'rawKeyDown') return { answer };
    const key = String(command.key ?? '');
    // Nobody is interested in releases in other documents.
    const heard = () => (isRelease && !this.isNewDocument ? Promise.resolve() : this.#hearAll(frame));
    this.keys.sent({ key, isRelease }, answer, heard);
    if (isRelease || key !== 'Tab' || !this.#page.inputFocus.hasForeignFrames) return { answer };
    // It may have led into a frame that takes the next key.
    const told = new Promise<void>((resolve) => {
      this.#focusTold = resolve;
      setTimeout(resolve, LATEST_FOCUS);
    });
    return { answer: answer.then((result) => told.then(() => result)) };
  }

  /** The document can change while the way into it is being opened. */
  async #enter(): Promise<ProtocolSession | null> {
    for (let left = MOST_TRIES; ; left -= 1) {
      try {
        return await this.#page.entrance.open();
      } catch (error) {
        if (this.#page.isDestroyed()) throw error;
        if (left === 1) return null;
      }
    }
  }

  async #point(method: string, params: Params, session: ProtocolSession, assertFree: () => void): Promise<Sent> {
    await Promise.all([this.#page.painting.forPointer(), this.glass.raise()]);
    const command = () => {
      assertFree();
      return this.#sendTo(session, method, markedAsClients(method, params));
    };
    const release = () => this.glass.holds(false);
    if (isPress(params)) {
      await this.lostFocus.beforePress();
      this.glass.holds(true);
      const lent = this.#keyboard.lend(this.#page, command);
      lent.catch(release);
      return lent;
    }
    const answer = command();
    if (endsPress(params)) answer.then(release, release);
    return { answer };
  }
}

function asFromKeyboard(params: Params): Params {
  const { type, text, key, modifiers } = params;
  return {
    ...params,
    // Only after a raw one does Chromium withhold the character that the page has refused.
    ...(type === 'keyDown' && !text && { type: 'rawKeyDown' }),
    // Pages that write by the key would else write "a" for "A".
    ...(typeof key === 'string' && Number(modifiers) & SHIFT && { key: withShift(key) }),
  };
}

/** Whether the key can select text. Editors that keep a selection of their own would let the next key act on the old one. */
function selects({ type, key, modifiers }: Params): boolean {
  const isDown = type === 'keyDown' || type === 'rawKeyDown';
  return isDown && Boolean(modifiers) && (modifiers !== SHIFT || String(key).length > 1);
}

function isPress({ type }: Params): boolean {
  return type === 'mousePressed' || type === 'touchStart';
}

async function drawn(session: ProtocolSession, limitMs: number): Promise<void> {
  const next = evaluate(session, callText(nextFrameDrawn)).catch(() => {});
  await Promise.race([next, sleep(limitMs, undefined, { ref: false })]);
}

/** Always follows a press, or the page would wait for it. */
function endsPress({ type }: Params): boolean {
  return type === 'mouseReleased' || type === 'touchEnd' || type === 'keyUp';
}

function markedAsClients(method: string, params: Params): Params {
  // The one is that of every mouse.
  const marked = { force: 0.5, tangentialPressure: CLIENT_PRESSURE };
  if (method === 'Input.dispatchMouseEvent') return { ...params, ...marked };
  if (method !== 'Input.dispatchTouchEvent') return params;
  return { ...params, touchPoints: (params.touchPoints as object[]).map((point) => ({ ...point, ...marked })) };
}

/** Chromium's own gestures act on the window, where the person's page may lie at that place. */
function gestureEvents(method: string, params: Params, zoom: number): Params[] | null {
  const { x, y, xDistance = 0, yDistance = 0 } = params as Record<string, number>;
  if (method === 'Input.synthesizeScrollGesture') {
    // The wheel is not told in the page's own pixels, as places are.
    return [{ type: 'mouseWheel', x, y, deltaX: -xDistance * zoom, deltaY: -yDistance * zoom }];
  }
  if (method !== 'Input.synthesizeTapGesture') return null;
  return ['mousePressed', 'mouseReleased'].map((type) => ({ type, x, y, button: 'left', clickCount: 1 }));
}
