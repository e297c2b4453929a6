import { errorText } from '../../../base/text.js';
import {
  createFaviconDocumentGate,
  type FaviconDocumentGate,
  type FaviconInspection,
  resolveCurrentDocumentFavicon,
} from '../../model/index.js';
import { documentIcons } from './document-icons.page.js';
import { isErrorDocument, type TabPage } from './tab-page.js';

/** Keeps a tab's icon that of the document it shows: none while the next one loads, and never a late one. */
export class FaviconTracker {
  readonly #tab: TabPage;
  readonly #gate: FaviconDocumentGate;
  /** Only the latest report, with nothing invalidated since, may write. */
  #sequence = 0;
  /** The latest icon, with the document that it belongs to. */
  #latest: { favicon: string; documentRevision: number } | null = null;

  constructor(tab: TabPage) {
    this.#tab = tab;
    const { viewEpoch, documentRevision } = tab.options;
    this.#gate = createFaviconDocumentGate({ documentRevision, navigationEpoch: 0, viewEpoch });
  }

  /** Lets reports of the page's current document through. */
  bind(): void {
    const { documentRevision, navigationEpoch, options } = this.#tab;
    this.#gate.bind({ documentRevision, navigationEpoch, viewEpoch: options.viewEpoch });
  }

  /** The UI is told when the icon changed, with `forcePublish` in any case, and without `publish` by the caller. */
  invalidate({ publish = true, forcePublish = false } = {}): boolean {
    this.#sequence += 1;
    this.#gate.invalidate();
    const { host, options } = this.#tab;
    const { sessionId, tabId } = options;
    const liveChanged = host.faviconByView.delete(tabId);
    const { changed } = host.browserSessionController.patchTabMeta(sessionId, tabId, { favicon: '' });
    if (publish && changed) host._syncSessionTopology(sessionId, { source: 'page' });
    else if (publish && (forcePublish || liveChanged)) host.browserSessionProjector.emit(sessionId);
    return liveChanged || changed;
  }

  /** For a navigation that came to nothing, such as a download: the document is still there, and so is its icon. */
  restore(): void {
    this.bind();
    if (this.#latest?.documentRevision === this.#tab.documentRevision) this.#store(this.#latest.favicon);
  }

  reported(candidates: readonly string[]): void {
    const { host, options, page, presented } = this.#tab;
    this.#sequence += 1;
    const sequence = this.#sequence;
    const documentIdentity = {
      documentRevision: this.#tab.documentRevision,
      navigationEpoch: presented?.navigationEpoch ?? 0,
      viewEpoch: host.viewEpochById.get(options.tabId) ?? 0,
    };
    const isCurrent = () => sequence === this.#sequence && this.#showsDocument();
    if (!isCurrent() || !this.#gate.matches(documentIdentity)) return;
    resolveCurrentDocumentFavicon({
      candidates: candidates.map(String),
      documentIdentity,
      gate: this.#gate,
      inspectDocument: () => page.executeJavaScript(`(${documentIcons})()`, true) as Promise<FaviconInspection>,
      isCurrent,
    }).then(
      ({ accepted, favicon }) => {
        if (accepted) this.#store(favicon);
      },
      (error) => host._browserLog(`favicon inspection failed for ${options.tabId}: ${errorText(error)}`),
    );
  }

  #showsDocument(): boolean {
    const { isCurrent, page, presented } = this.#tab;
    return isCurrent && !page.isDestroyed() && !!presented && !presented.error && !isErrorDocument(page.getURL());
  }

  #store(favicon: string): void {
    const { host, options, documentRevision } = this.#tab;
    const { sessionId, tabId } = options;
    this.#latest = { favicon, documentRevision };
    const before = host.faviconByView.get(tabId) ?? '';
    if (favicon) host.faviconByView.set(tabId, favicon);
    else host.faviconByView.delete(tabId);
    const { changed } = host.browserSessionController.patchTabMeta(sessionId, tabId, { favicon });
    if (changed || before !== favicon) host.browserSessionProjector.emit(sessionId);
  }
}
