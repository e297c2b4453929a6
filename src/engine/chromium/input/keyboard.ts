import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser } from '../browser.js';
import type { HostServer } from '../host/host-server.js';
import type { Page } from '../page/page.js';
import type { ReportSource } from '../page/world-reports.js';
import { evaluate } from '../protocol/page-script.js';
import type { Letter } from './late-press.page.js';
import { PressQueue } from './press-queue.js';
import type { InputReport } from './watch-input.page.js';

/** After so many milliseconds without a key the person is not typing. */
const PAUSE = 500;
/** Less than quick fingers take from one key to the next, in milliseconds. */
const BETWEEN_KEYS = 25;
/** The person may have left a word, a list or a drag half done: clients wait no longer for them. In milliseconds. */
const PATIENCE = 10_000;
const LIST_PAUSE = 200;
/** So long after a click, in milliseconds, a list may be about to open. */
const OPENING_MS = 300;
/** A drag that ends in another page is told by both, within so many milliseconds. */
const SAME_RELEASE = 100;
/** Until then a page has heard that the keyboard has gone on, in milliseconds. */
const CLAIM_PAUSE = 100;
/** A page that hangs or gives way to another does not tell when it has got the keyboard. In milliseconds. */
const LATEST_ANSWER = 1000;
/** A person holds no button for longer, and a key is heard again by then. In milliseconds. */
export const LONGEST_PRESS = 1000;
/** So long after it has moved a claim comes from before, in milliseconds. */
const LATEST_CLAIM = 1000;
/** So far apart, in milliseconds, the clocks of two pages can be. */
const CLOCKS = 1;
/** In milliseconds. By then the person has seen that what they type goes elsewhere. */
const LATEST_PRESS = 2000;
/** More than anybody types while a press is on its way. */
const MOST_KEYS = 50;

interface TypedKey {
  at: number;
  stamp: number;
  source: ReportSource;
  /** The page did not have the keyboard. */
  isAstray: boolean;
}

/**
 * The window's one keyboard. It belongs to the page that the person uses, but Chromium hands it to any page in which a
 * mouse button goes down.
 */
export class Keyboard {
  /** Whose all keys are that no client sends. */
  owner: Page | null = null;
  /** The owner while it is hidden between two documents. */
  #unseen: Page | null = null;
  readonly #browser: Browser;
  /** When it moved last, by the system's clock, as the next times are. */
  #movedAt = 0;
  #typedAt = 0;
  /** The person's last keys, wherever they went. */
  #keys: TypedKey[] = [];
  /** Where the person has used a key or a button last, and since when all keys belong into that page. */
  #used: { page: Page; source: ReportSource } | null = null;
  #ownedSince = 0;
  /** By code, as a key can go up with another name. */
  readonly #lastPresses = new Map<string, { at: number; pageId: number | undefined }>();
  #isComposing = false;
  #composed: { at: number; source: ReportSource } | null = null;
  /** Whether the person holds a mouse button: a press by protocol would spoil a drag and drop that begins just then. */
  #isHeld = false;
  /** When the person's last press was; what pages tell of one may be late. */
  #pressedAt = 0;
  #clickedAt = 0;
  /** When the person used a key or a button last. */
  #actedAt = 0;
  /** Loans under way, and when the last one ended. */
  #lending = 0;
  #lentUntil = 0;
  #waiting: (() => void)[] = [];
  readonly #presses: PressQueue;

  constructor(browser: Browser, server: HostServer) {
    this.#browser = browser;
    this.#presses = new PressQueue(browser.host, server, browser.connection);
  }

  movedTo(page: Page | null): void {
    this.#movedAt = Date.now();
    const before = this.owner;
    if (before === page) return;
    this.owner = page;
    this.#ownedSince = this.#movedAt;
    // The other page no longer tells of an end.
    this.#isComposing = false;
    this.#isHeld = false;
    before?.inputFocus.notice();
    before?.focusChanged(false);
    page?.focusChanged(true);
  }

  /** A page says that it has the focus, perhaps of a moment that has passed. */
  claimedBy(page: Page): void {
    if (page === this.owner) return;
    setTimeout(async () => {
      if (page === this.owner || !(await page.inputFocus.hasKeyboard())) return;
      // A press has moved it there in the meantime, perhaps into a frame, which would lose the focus to the page.
      if (page === this.owner) return;
      // One that got the keyboard for the first time takes it once more, by then from another.
      if (this.owner && Date.now() - this.#movedAt < LATEST_CLAIM) this.give(this.owner);
      // A few clicks tell no more than this.
      else this.movedTo(page);
    }, CLAIM_PAUSE).unref();
  }

  /**
   * The person no longer sees the page. The one that is shown in its place gets the keyboard, else the window's own, unless the
   * page only waits for its next document.
   */
  left(page: Page): void {
    if (this.owner !== page) return;
    const { x, y, width, height } = page.surface.bounds;
    // The shell may show the next one, or this one again, within the same turn.
    setImmediate(() => {
      if (this.owner !== page || (page.surface.shown && !page.isDestroyed())) return;
      const shown = [...this.#browser.pages.values()].filter(({ surface }) => surface.shown);
      const next = shown.find(({ surface: { fills, bounds } }) => {
        return !fills && bounds.x === x && bounds.y === y && bounds.width === width && bounds.height === height;
      });
      if (!next && page.surface.level !== null && !page.isDestroyed()) {
        this.#unseen = page;
        return;
      }
      const heir = next ?? shown.find(({ surface }) => surface.fills);
      if (heir) heir.focus();
      else this.movedTo(null);
    });
  }

  /** Chromium takes the keyboard from what is not displayed. */
  appeared(page: Page): void {
    if (this.#unseen !== page) return;
    this.#unseen = null;
    if (this.owner === page) page.focus();
  }

  /** The person has pressed a key, or an input method has begun or ended a word. */
  heard({ code, isComposing, at, stamp }: Extract<InputReport, { report: 'typing' }>, source: ReportSource): void {
    this.#typedAt = at;
    this.#keep({ at, stamp, source, isAstray: false });
    if (this.owner) this.#used = { page: this.owner, source };
    this.#lastPresses.set(code, { at, pageId: this.owner?.id });
    this.#actedAt = at;
    this.#isComposing = isComposing;
    if (isComposing) this.#composed = { at, source };
    this.#look();
  }

  /**
   * A page that does not have the keyboard, or only while it is lent, tells of a key of the person. Answers whether that has
   * only gone astray.
   */
  heardElsewhere({ at, stamp }: Extract<InputReport, { report: 'typing' }>, source: ReportSource): boolean {
    this.#keep({ at, stamp, source, isAstray: true });
    const wasLent = this.#lending > 0 || at < this.#lentUntil;
    const isAstray = wasLent || at < this.#pressedAt + LONGEST_PRESS;
    if (isAstray) this.#bringLetters(false);
    return isAstray;
  }

  #keep(key: TypedKey): void {
    this.#keys = [...this.#keys.slice(1 - MOST_KEYS), key];
  }

  /**
   * Chromium can take its time with a press, and what the person types after it goes elsewhere meanwhile: `isPressed` tells
   * that one has just arrived, and all later keys that were told before it belong there.
   */
  async #bringLetters(isPressed: boolean): Promise<void> {
    const to = this.#used;
    if (!to || to.page !== this.owner) return;
    const now = Date.now();
    // Keys of the future are older than the last change of the system's clock.
    const isLate = ({ at }: TypedKey) => at > this.#ownedSince + CLOCKS && at <= now;
    const late = this.#keys.filter((key) => isLate(key) && (isPressed || key.isAstray));
    if (!late.length) return;
    this.#keys = this.#keys.filter((key) => !late.includes(key));
    const call = ({ session, contextId }: ReportSource, member: string, ...args: unknown[]) =>
      evaluate(session, `quorLetters.${member}(...${JSON.stringify(args)})`, { contextId });
    const letters: Letter[] = [];
    try {
      if (!(await call(to.source, 'isWelcome', late[0]!.at))) return;
      for (let left = late; left.length; ) {
        const { source } = left[0]!;
        const stamps = left.filter((key) => isSame(key.source, source)).map(({ stamp }) => stamp);
        left = left.filter((key) => !isSame(key.source, source));
        letters.push(...((await call(source, 'giveUp', stamps, isSame(source, to.source))) as Letter[]));
      }
      if (letters.length) await call(to.source, 'insert', letters);
      // News of a press before them may yet come.
      for (const { at, stamp } of letters) this.#keep({ at, stamp, source: to.source, isAstray: false });
    } catch {
      // One of the documents has gone, and what was typed in it.
    }
  }

  /** Whether the key that goes up in the page went down in another. */
  comesFromElsewhere(code: string, page: Page): boolean {
    const press = this.#lastPresses.get(code);
    return press !== undefined && press.pageId !== page.id && Date.now() - press.at < LONGEST_PRESS;
  }

  /** The person has pressed a mouse button. The news of it may arrive after the keyboard was lent, or given elsewhere. */
  pressed(page: Page, { at, opensList }: { at: number; opensList: boolean }, source: ReportSource): void {
    const wasLent = this.#lending > 0 || at < this.#lentUntil;
    const isNew = page !== this.owner;
    // Whoever gave it elsewhere meanwhile did not know of this.
    if (at >= this.#pressedAt && page.surface.shown) {
      this.movedTo(page);
      this.#ownedSince = at;
      this.#used = { page, source };
      if (Date.now() - at < LATEST_PRESS) this.#bringLetters(true);
    }
    this.#pressedAt = Math.max(at, this.#pressedAt);
    this.#isHeld = true;
    this.#actedAt = at;
    if (!wasLent || this.owner !== page) return;
    // It went to another page since.
    if (isNew) page.inputFocus.takeKeyboard();
    // Sooner than anybody chooses from it.
    if (opensList) setTimeout(() => page.inputFocus.reopenList(), OPENING_MS / 2);
  }

  /** Whether the button that goes up in the page has been heard going down. */
  isReleasedIn(page: Page): boolean {
    return this.#isHeld || (page !== this.owner && Date.now() - this.#clickedAt < SAME_RELEASE);
  }

  released(): void {
    this.#isHeld = false;
    this.#clickedAt = Date.now();
    this.#actedAt = this.#clickedAt;
    this.#look();
  }

  /**
   * Sends a press into a page, which takes the keyboard there, and has it taken back before the next key. Resolves once
   * it has been sent.
   */
  async lend<T>(page: Page, press: () => Promise<T>): Promise<{ answer: Promise<T> }> {
    const { answer } = await this.#lend(page, press, (owner, send) =>
      this.#presses.together(
        () => this.#calm(owner),
        () => {
          const sent = this.#isBusy() ? null : send();
          if (!sent) owner.inputFocus.endLoan();
          return sent;
        },
      ),
    );
    const composed = this.#composed;
    const isWriting = composed && Date.now() - composed.at < PATIENCE;
    return { answer: isWriting ? this.#announced(composed.source, answer) : answer };
  }

  /**
   * Sends text that reaches a page only with the keyboard. Text doesn't wait for the press that brings that, as later presses
   * do, and would go into the person's page.
   */
  lendForText<T>(page: Page, insert: () => Promise<T>): Promise<{ answer: Promise<T> }> {
    return this.#presses.apart(async () => {
      if (!this.owner || this.owner === page) await hasTaken(page);
      return this.#lend(page, insert, async (owner, send) => {
        await this.#afterKey(owner);
        this.#lending += 1;
        await hasTaken(page);
        this.#lending -= 1;
        const sent = send();
        // The person has gone elsewhere meanwhile.
        if (!sent && this.owner) this.handTo(this.owner);
        return sent;
      });
    });
  }

  /** What the pressed page says of its own fields can come after the keyboard has gone back. The person's has the last word. */
  async #announced<T>({ session, contextId }: ReportSource, answer: Promise<T>): Promise<T> {
    const result = await answer;
    const expression = 'quorAnnounceField()';
    const announced = session.send('Runtime.evaluate', { expression, contextId, awaitPromise: true }).catch(() => {
      // The document has gone, and the word with it.
    });
    await Promise.race([announced, sleep(LATEST_ANSWER, undefined, { ref: false })]);
    return result;
  }

  /** Has the host page give a page the focus for a moment. Answers whether it could: a hidden one can't. */
  refocus(page: Page): Promise<boolean> {
    const command = () => this.#browser.host.ask('refocus', page.id, (this.owner ?? page).id);
    return this.#presses.apart(async () => {
      const { answer } = await this.#lend(page, command, async (owner, send) => {
        await this.#afterKey(owner);
        return send();
      });
      const isFocused = (await answer) === true;
      if (this.owner) await this.give(this.owner);
      return isFocused;
    });
  }

  /** Nobody presses two keys at once, so the moment after one is safe, if its news comes in time. */
  async #afterKey(owner: Page): Promise<void> {
    const pause = () => Date.now() - this.#typedAt;
    for (;;) {
      if (pause() > PAUSE) await this.#calm(owner);
      if (pause() > PAUSE) return;
      await this.#news(PAUSE);
      if (!this.#isBusy() && pause() < BETWEEN_KEYS) return;
    }
  }

  async #lend<T>(
    page: Page,
    command: () => Promise<T>,
    carryOut: <R>(owner: Page, send: () => R) => Promise<R | null>,
  ): Promise<{ answer: Promise<T> }> {
    for (;;) {
      const { owner } = this;
      if (!owner || owner === page) return { answer: command() };
      const sent = await owner.inputFocus.unnoticed(() =>
        carryOut(owner, () => {
          // The person may have gone elsewhere by now, and all begins again.
          if (this.owner !== owner) return null;
          try {
            const answer = command();
            // It may fail before the caller gets it, who hears of that all the same.
            answer.catch(() => {});
            return { answer };
          } finally {
            this.handTo(owner);
          }
        }),
      );
      if (sent) return sent;
    }
  }

  /** As soon as the page answers, unless the keyboard is elsewhere by then. */
  async give(page: Page): Promise<void> {
    await page.inputFocus.answers();
    if (this.owner === page) this.handTo(page);
  }

  /** A press of the person that it crosses has it taken once more. */
  handTo(page: Page): void {
    this.#lending += 1;
    const taken = hasTaken(page);
    taken.then(() => {
      this.#lending -= 1;
      this.#lentUntil = Date.now();
    });
    page.inputFocus.endLoan(taken);
  }

  /** Without the keyboard Chromium breaks off a word and closes a list. */
  async #calm(owner: Page): Promise<void> {
    while (this.#isBusy() || (await owner.inputFocus.expectLoan()) || this.#isBusy()) {
      if (Date.now() - this.#actedAt > PATIENCE) {
        this.#isComposing = false;
        this.#isHeld = false;
        return;
      }
      await this.#news(LIST_PAUSE);
    }
  }

  #isBusy(): boolean {
    return this.#isComposing || this.#isHeld || Date.now() - this.#clickedAt < OPENING_MS;
  }

  #news(limit: number): Promise<void> {
    return new Promise((resolve) => {
      this.#waiting.push(resolve);
      setTimeout(resolve, limit);
    });
  }

  #look(): void {
    for (const look of this.#waiting.splice(0)) look();
  }
}

/** Resolves once the page has got the keyboard, or hangs. */
function hasTaken(page: Page): Promise<unknown> {
  return Promise.race([page.inputFocus.takeKeyboard(), sleep(LATEST_ANSWER, undefined, { ref: false })]);
}

function isSame(one: ReportSource, other: ReportSource): boolean {
  return one.session === other.session && one.contextId === other.contextId;
}
