import type { Protocol } from 'devtools-protocol';
import type { WebPreferences, WindowOpenDetails } from '../../contract.js';
import type { Browser } from '../browser.js';
import type { HostReport } from '../host/host.page.js';
import { toOuter } from '../protocol/addresses.js';
import { Page } from './page.js';

const DISPOSITIONS: Record<string, WindowOpenDetails['disposition']> = {
  new_foreground_tab: 'foreground-tab',
  new_background_tab: 'background-tab',
  new_popup: 'new-window',
  new_window: 'new-window',
};

type PopupReport = Extract<HostReport, { report: 'popup' }>;

/**
 * Asks the shell about every window that a page wants to open. The popup's first request is held until then, so that
 * a refused one leaves no trace.
 */
export class Popups {
  readonly #browser: Browser;
  /** Targets of new popups, by their opener, until their frame's request for a window comes. */
  readonly #targets: { openerId: string; targetId: string }[] = [];
  /** What the opener said of its latest window, by opener. */
  readonly #features = new Map<string, Protocol.Page.WindowOpenEvent>();

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** A target that is no view yet: the page of a popup whose frame is to come. */
  targetCreated({ targetId, type, openerId, openerFrameId }: Protocol.Target.TargetInfo): void {
    const opener = openerId ?? openerFrameId;
    if (type !== 'other' || !opener) return;
    this.#browser.requests.hold(targetId);
    this.#targets.push({ openerId: opener, targetId });
  }

  opened(page: Page, event: Protocol.Page.WindowOpenEvent): void {
    this.#features.set(page.targetId, event);
  }

  /** A click with the middle button, Ctrl or Shift asks for a window whose target names no opener. */
  requested(page: Page, report: PopupReport): void {
    const index = this.#targets.findIndex(({ openerId }) => this.#browser.requests.frames.isIn(page, openerId));
    const [target] = index < 0 ? [] : this.#targets.splice(index, 1);
    this.#decide(page, report, target?.targetId ?? null);
  }

  #decide(opener: Page, { popup, url, name, disposition }: PopupReport, targetId: string | null): void {
    // Only scripts and links with an opener announce their features.
    const features = targetId ? this.#features.get(opener.targetId) : undefined;
    if (targetId) this.#features.delete(opener.targetId);
    const answer = opener.openHandler?.({
      url: toOuter(url || 'about:blank'),
      frameName: name,
      features: features?.windowFeatures.join(',') ?? '',
      disposition: DISPOSITIONS[disposition] ?? 'other',
      referrer: { url: opener.getURL(), policy: 'strict-origin-when-cross-origin' },
    });
    const refuse = () => {
      if (targetId) this.#browser.requests.refuse(targetId);
      this.#browser.host.order({ order: 'refuse', popup });
    };
    if (answer?.action !== 'allow' || !answer.createWindow) {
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
    const page = new Page(this.#browser, webPreferences, { opener, number: popup, targetId, url });
    let kept: unknown = null;
    try {
      kept = answer.createWindow({ ...answer.overrideBrowserWindowOptions, webPreferences, webContents: page });
    } catch {
      // An exception means the same as null: no window, and no error anywhere.
    }
    if (kept === page) {
      this.#browser.requests.release(targetId);
      return;
    }
    this.#browser.requests.refuse(targetId);
    page.destroy();
  }
}
