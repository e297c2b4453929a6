import { errorText } from '../../../base/text.js';
import { sameNavigationUrl } from '../../model/index.js';
import { isErrorDocument, type TabPage } from './tab-page.js';

/** The longest that a document is held back for its first frame. */
const FALLBACK_MS = 500;

/** Names exactly one document of one view. */
interface DocumentReadyToken {
  readonly viewEpoch: number;
  readonly navigationEpoch: number;
  readonly documentRevision: number;
  readonly url: string;
  readonly key: string;
}

/**
 * Holds a new document back until the engine can show a frame of it, so that neither a blank nor the page before flashes
 * up. When none comes, the document is shown after a short while.
 */
export class FirstFrameFence {
  readonly #tab: TabPage;
  #armed: { key: string; timer: NodeJS.Timeout } | null = null;

  constructor(tab: TabPage) {
    this.#tab = tab;
  }

  cancel(): void {
    clearTimeout(this.#armed?.timer);
    this.#armed = null;
  }

  /** True when the page's current document is being waited for; for the same document nothing starts twice. */
  arm(): boolean {
    const token = this.#currentDocument();
    if (!token) return false;
    if (this.#armed?.key === token.key) return true;
    this.cancel();
    const { host, page, options } = this.#tab;
    this.#tab.ensureLoadSurfaceAttached();
    const fence = { key: token.key, timer: setTimeout(() => settle('timeout'), FALLBACK_MS).unref() };
    this.#armed = fence;
    const settle = (source: 'frame' | 'timeout') => {
      if (this.#armed !== fence) return;
      this.cancel();
      if (this.#markReady(token) && source === 'timeout') {
        host._browserLog(`browser first-frame fence timed out for ${options.tabId}; revealed at bounded fallback`);
      }
    };
    page.invalidate().then(
      () => settle('frame'),
      (error) => {
        if (this.#armed !== fence) return;
        host._browserLog(`browser first-frame capture failed for ${options.tabId}: ${errorText(error)}`);
      },
    );
    return true;
  }

  #currentDocument(): DocumentReadyToken | null {
    const tab = this.#tab;
    const { page, options, navigationEpoch, presented } = tab;
    if (!tab.isCurrent || page.isDestroyed() || !presented || presented.error) return null;
    const url = page.getURL();
    if (isErrorDocument(url) || tab.isServerFailure) return null;
    // A document whose commit nobody saw still gets a revision of its own.
    if (url && url !== 'about:blank' && tab.documentRevision <= options.documentRevision) {
      tab.documentRevision = options.documentRevision + 1;
    }
    const { documentRevision } = tab;
    if (presented.documentRevision !== documentRevision) {
      const document = { ...tab.address, navigationEpoch, documentRevision, url };
      if (!tab.host.browserPresentation.markCommitted(document)) return null;
    }
    const { viewEpoch } = options;
    const key = `${viewEpoch}:${navigationEpoch}:${documentRevision}`;
    return { viewEpoch, navigationEpoch, documentRevision, url, key };
  }

  /** The page may have moved on since the token was made; then the document that it names stays hidden. */
  #markReady({ viewEpoch, navigationEpoch, documentRevision, url }: DocumentReadyToken): boolean {
    const tab = this.#tab;
    const { page, presented } = tab;
    if (!tab.isCurrent || page.isDestroyed() || !presented || presented.error) return false;
    const isSameDocument =
      presented.epoch === viewEpoch &&
      presented.navigationEpoch === navigationEpoch &&
      presented.documentRevision === documentRevision &&
      tab.navigationEpoch === navigationEpoch &&
      tab.documentRevision === documentRevision;
    const currentUrl = page.getURL();
    if (!isSameDocument || isErrorDocument(currentUrl)) return false;
    if (currentUrl && url && !sameNavigationUrl(currentUrl, url)) return false;
    const document = { ...tab.address, navigationEpoch, documentRevision, url: currentUrl };
    if (!tab.host.browserPresentation.markReady(document)) return false;
    // It is shown while the page is already on its way to the next one.
    if (tab.documentEpoch < navigationEpoch && page.isLoading()) {
      tab.host.browserPresentation.markLoading({ ...tab.address, navigationEpoch });
    }
    tab.favicon.bind();
    tab.pushNavState();
    return true;
  }
}
