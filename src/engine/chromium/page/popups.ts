import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { WebPreferences, WindowOpenDetails } from '../../contract.js';
import type { Browser } from '../browser.js';
import type { HostReport } from '../host/host.page.js';
import type { HostServer } from '../host/host-server.js';
import type { RequestingPage } from '../partition/known-frames.js';
import { toOuter } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { ForgottenFrames, processOf } from './forgotten-frames.js';
import { Page } from './page.js';

const DISPOSITIONS: Record<string, WindowOpenDetails['disposition']> = {
  new_foreground_tab: 'foreground-tab',
  new_background_tab: 'background-tab',
  new_popup: 'new-window',
  new_window: 'new-window',
};

/** After that a process that doesn't answer is taken to wait for ever, in milliseconds. */
const PATIENCE = 1000;

type PopupReport = Extract<HostReport, { report: 'popup' }>;

/** A popup that isn't in its frame yet. */
interface Start {
  /** `isAlone` tells that it has lost its opener. */
  begin(isAlone: boolean): void;
  /** Resolves once the opener has done what it does with a new window at once. */
  filled: Promise<unknown>;
}

/**
 * Asks the shell about every window that a page wants to open. What a popup requests waits until it is in its frame: before,
 * that would pass by the host page. So a refused one leaves no trace either.
 */
export class Popups {
  readonly forgotten = new ForgottenFrames();
  readonly #browser: Browser;
  readonly #server: HostServer;
  /** Targets of new popups, by their opener, until their frame's request for a window comes. */
  readonly #targets: { openerId: string; targetId: string; event: Protocol.Page.WindowOpenEvent | undefined }[] = [];
  /** What the opener said of its latest window, by opener. */
  readonly #features = new Map<string, Protocol.Page.WindowOpenEvent>();
  /** By the popups' targets. */
  readonly #starts = new Map<string, Start>();
  /** By pages whose script has opened windows and has not ended yet: the targets of those. */
  readonly #opening = new WeakMap<RequestingPage, string[]>();

  constructor(browser: Browser, server: HostServer) {
    this.#browser = browser;
    this.#server = server;
    const { root } = browser.connection;
    root.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const isPopup = targetInfo.type === 'other' && targetInfo.openerId !== undefined;
      if (isPopup && waitingForDebugger) this.#holdAtStart(sessionId, targetInfo);
    });
    root.on('Target.targetDestroyed', ({ targetId }) => this.begin(targetId));
  }

  #holdAtStart(sessionId: string, target: Protocol.Target.TargetInfo): void {
    const { targetId, openerId, openerFrameId = openerId!, canAccessOpener } = target;
    const { connection, requests } = this.#browser;
    const session = connection.session(sessionId);
    if (!canAccessOpener) {
      requests.attached(session, target);
      const begin = () => session.post('Runtime.runIfWaitingForDebugger');
      this.#starts.set(targetId, { begin, filled: Promise.resolve() });
      return;
    }
    // `open()` waits in its own process until that is sure, and the popup's session doesn't reach it yet.
    session.post('Fetch.enable', {});
    const page = (requests.frames.get(openerFrameId) ?? requests.frames.get(openerId!))?.page;
    const opener = page?.frames.sessionOf(openerFrameId);
    // Frames that the opener puts into it are to be followed from their start.
    const followed = connection.root.send('Target.attachToTarget', { targetId, flatten: true }).then(
      (own) => void requests.attached(connection.session(own.sessionId), target),
      () => {
        // It has gone already.
      },
    );
    const filled = (opener && followed.then(() => this.#letGoOn(opener)))?.then(
      () => page && this.#opening.delete(page),
      () => {
        // The frame has gone.
      },
    );
    if (page) this.#opening.set(page, [...(this.#opening.get(page) ?? []), targetId]);
    // What is paused goes on as the session ends. To resume it could let another `open()` of its process return too early.
    const begin = (isAlone: boolean) => {
      // Chromium loads such a one itself as it gets its frame, and that load would wait for ever.
      if (isAlone) session.post('Runtime.runIfWaitingForDebugger');
      connection.root.post('Target.detachFromTarget', { sessionId });
    };
    this.#starts.set(targetId, { begin, filled: Promise.resolve(filled) });
  }

  /**
   * The page has gone to another document. In the process of the one before, `open()` may still wait, and all pages there
   * with it. Their frames are left alone: one that is told to go on while it comes can stay loading for good.
   */
  navigated(page: Page): void {
    const opened = this.#opening.get(page) ?? [];
    if (!this.#opening.delete(page)) return;
    for (const { frames } of this.#browser.pages.values()) {
      const session = frames.sessionOf();
      if (session) void this.#letGoOn(session).catch(() => {});
    }
    for (const targetId of opened) this.#endFrozen(targetId);
  }

  /**
   * Nothing reaches a page that is on its way to another site. If it opens a window just then, `open()` waits for good, and
   * unless another page of its process is there to let it go on, the popup never comes to life.
   */
  #endFrozen(targetId: string): void {
    const popup = this.#browser.pages.get(targetId);
    const session = popup?.frames.sessionOf();
    if (!session) return;
    const timer = setTimeout(() => {
      if (!popup!.navigation.hasStarted) popup!.giveUp();
    }, PATIENCE);
    const keep = () => clearTimeout(timer);
    processOf(session).then(keep, keep);
  }

  /** Resolves only after the script that has called `open()`. */
  #letGoOn(session: ProtocolSession): Promise<string> {
    session.post('Runtime.runIfWaitingForDebugger');
    const process = processOf(session);
    this.forgotten.scriptWaits(process);
    return process;
  }

  async #placed(targetId: string): Promise<void> {
    const { targetInfo } = await this.#browser.connection.root.send('Target.getTargetInfo', { targetId });
    this.begin(targetId, !targetInfo.canAccessOpener);
  }

  /** The popup is in its frame, or has gone. */
  begin(targetId: string, isAlone = false): void {
    this.#starts.get(targetId)?.begin(isAlone);
    this.#starts.delete(targetId);
  }

  /** Whether it is a popup on its way into its frame. */
  isComing({ targetId }: Page): boolean {
    return this.#starts.has(targetId);
  }

  /** A target that is no view yet: the page of a popup whose frame is to come. */
  targetCreated({ targetId, type, openerId, openerFrameId }: Protocol.Target.TargetInfo): void {
    const opener = openerId ?? openerFrameId;
    if (type !== 'other' || !opener) return;
    const pageId = this.#browser.requests.frames.get(opener)?.page.targetId ?? '';
    // Only scripts and links with an opener announce their windows.
    this.#targets.push({ openerId: opener, targetId, event: this.#features.get(pageId) });
    this.#features.delete(pageId);
  }

  announced(page: Page, event: Protocol.Page.WindowOpenEvent): void {
    this.#features.set(page.targetId, event);
  }

  /** A click with the middle button, Ctrl or Shift asks for a window whose target names no opener. */
  requested(page: Page, report: PopupReport): void {
    const own = this.#targets.filter(({ openerId }) => this.#browser.requests.frames.isIn(page, openerId));
    // Requests for several windows can come in another order than their targets.
    const url = report.url || 'about:blank';
    const target =
      own.find(({ event }) => event && (event.url || 'about:blank') === url) ??
      own.find(({ event }) => !event) ??
      own[0];
    if (target) this.#targets.splice(this.#targets.indexOf(target), 1);
    this.#decide(page, report, target?.targetId ?? null, target?.event);
  }

  #decide(
    opener: Page,
    { popup, url, name, disposition }: PopupReport,
    targetId: string | null,
    features: Protocol.Page.WindowOpenEvent | undefined,
  ): void {
    const handler = opener.isDestroyed() ? null : opener.openHandler;
    const answer = handler?.({
      url: toOuter(url || 'about:blank'),
      frameName: name,
      features: features?.windowFeatures.join(',') ?? '',
      disposition: DISPOSITIONS[disposition] ?? 'other',
      referrer: { url: opener.getURL(), policy: 'strict-origin-when-cross-origin' },
    });
    const refuse = () => {
      if (targetId) this.#browser.requests.refuseAll(targetId);
      this.#browser.host.order({ order: 'refuse', popup });
    };
    // Chromium as a whole would crash if a popup whose process has crashed were put into a frame.
    const hasCrashed = targetId !== null && this.#browser.requests.isStillborn(targetId);
    if (hasCrashed || answer?.action !== 'allow' || !answer.createWindow) {
      refuse();
      return;
    }
    const webPreferences: WebPreferences = {
      ...answer.overrideBrowserWindowOptions?.webPreferences,
      session: opener.partition,
    };
    if (!targetId) {
      refuse();
      try {
        // Without a page of the popup's own the shell loads the address itself.
        answer.createWindow({ ...answer.overrideBrowserWindowOptions, webPreferences });
      } catch {
        // As below.
      }
      return;
    }
    const isBlank = url === '' || url === 'about:blank';
    const filled = (isBlank && this.#starts.get(targetId)?.filled) || null;
    // The host page can be slow to carry out its orders, and a popup that has crashed meanwhile must not get its frame either.
    const { held } = this.#server;
    const path = `/${randomUUID()}`;
    held.set(path, (go) => {
      held.delete(path);
      go();
    });
    const page = new Page(this.#browser, webPreferences, { number: popup, path, targetId, url, filled });
    page.once('destroyed', () => held.delete(path));
    let kept: unknown = null;
    try {
      kept = answer.createWindow({ ...answer.overrideBrowserWindowOptions, webPreferences, webContents: page });
    } catch {
      // An exception means the same as null: no window, and no error anywhere.
    }
    if (kept !== page) {
      page.destroy();
      return;
    }
    const { host } = this.#browser;
    const placed = host.ask('attached', page.id).then(() => this.#placed(targetId));
    placed.catch(() => {
      // It has been closed meanwhile.
    });
  }
}
