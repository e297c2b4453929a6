/*
 * Takes a tab to an address and resolves with what it then shows. The public method watches for
 * downloads around the inner one, so that an address that turns out to be a file is told as such
 * in the error. The inner one prepares the tab, checks lease, decision token and address,
 * dispatches the load and then waits for it. The outcome of a native load comes in by two
 * variables that the wait reads through functions, because dispatching does not wait for the
 * document.
 */
import { textOf } from '../../base/text.js';
import type { ClickDownloadInfo } from '../browser-io/click-downloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { NavigationTransaction } from '../runtime-options.js';
import {
  clearMainFrameNavigationFailure,
  type FailureFacts,
  isAbortedNavigationFailure,
  navigationFailureError,
  navigationFailureEventPayload,
} from './failures.js';
import type { LoadWaitResult } from './load-wait.js';

const BUDGET_MS = 30_000;
/** The network's number for a load that ended without a document. */
const NO_DOCUMENT = -2;

export interface NavigationResult extends LoadWaitResult {
  /** What the tab shows now. */
  navigated: string;
  requestedUrl: string;
  errorText: null;
}

export const navigateOperations = {
  /** Opens an address in a tab, as if it had been typed, and resolves once its page can be used. */
  async navigate(id: string, url: unknown, params: Record<string, unknown> = {}): Promise<NavigationResult> {
    // Set up before anything is dispatched, since a download can begin while the navigation still
    // runs.
    const watcher = this._createDownloadWatcher(this.getWorkbench(id), params);
    try {
      return await this._navigate(id, url, params);
    } catch (error) {
      // The watcher's result is waited for on this one error only. The message is extended in
      // place, so the same error object goes on to the caller.
      if (hasNoDocument(error)) tellOfFile(error, await watcher.finish());
      throw error;
    } finally {
      watcher.dispose();
    }
  },

  async _navigate(id: string, url: unknown, params: Record<string, unknown>): Promise<NavigationResult> {
    const requestedUrl = textOf(url).trim();
    if (!requestedUrl) throw new Error('url is required');
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    const { webContents, client } = entry;
    const sessionId = this._sessionIdForEntry(entry);
    const assertAllowed = this._entryActionLease(entry, {}, 'navigate');
    assertAllowed();
    this._assertDecisionToken(sessionId, params, 'navigate');
    this._assertUrlAllowed(entry, requestedUrl, 'navigate');
    // What throws above here emits no event. Once the try block below is entered, a failure emits
    // NAVIGATION_FAILED with the same requested address.
    this.eventBus.emit(EVENT_TYPES.NAVIGATION_STARTED, { id: entry.id, url: requestedUrl, requestedUrl });

    // Both are read before the dispatch: afterwards they could already describe the new document,
    // and the wait would have nothing to compare with.
    const previousUrl = this._visibleUrl(entry);
    const initialDocumentRevision = this._documentStateSnapshot(entry).revision;
    const isNative = typeof webContents.loadURL === 'function';
    let loadError: FailureFacts | null = null;
    let isLoaded = false;
    const load = () => {
      // The address as it was checked: others may read an unusual spelling as another host.
      const address = URL.canParse(requestedUrl) ? new URL(requestedUrl).href : requestedUrl;
      // Settles only once the document has loaded, which may take longer than the navigation is waited for.
      webContents.loadURL(address).then(
        () => {
          isLoaded = true;
        },
        (error: FailureFacts) => {
          // An aborted load is not kept as an error, so the wait goes on without one.
          if (!isAbortedNavigationFailure(error)) loadError = error;
        },
      );
      return { dispatched: true, loaderId: null, transport: 'native-load-url' };
    };

    let transaction: NavigationTransaction | null = null;
    try {
      const answer = await this._runNavigationCommand({
        method: 'Page.navigate',
        sessionId,
        tabId: String(entry.id),
        webContents,
        url: requestedUrl,
        source: 'agent',
        // The lease is checked again because the command may run this later than the check above.
        // An old failure is cleared right before the dispatch, so that one found later belongs to
        // this load.
        execute: () => {
          assertAllowed();
          clearMainFrameNavigationFailure(entry);
          return isNative ? load() : client.send('Page.navigate', { url: requestedUrl, transitionType: 'address_bar' });
        },
      });
      transaction = answer.transaction;
      const { errorText, loaderId } = answer.result as { errorText?: string; loaderId?: string | null };
      // The protocol answers a failed navigation with a text instead of rejecting, so it is turned
      // into an error here.
      if (errorText) {
        throw navigationFailureError({ errorDescription: errorText }, { requestedUrl, validatedUrl: requestedUrl });
      }
      assertAllowed();
      this._clearSelectorMap(entry, 'navigation', { url: requestedUrl });
      const loaded = await this._waitForLoad(entry, params, {
        defaultTimeoutMs: BUDGET_MS,
        dispatchError: () => loadError,
        isLoaded: () => isLoaded,
        expectDocumentCommit: isNative && !staysInDocument(requestedUrl, previousUrl),
        initialDocumentRevision,
        previousUrl,
        loaderId: loaderId ?? null,
        requestedUrl,
        transaction,
        assertAllowed,
      });
      // The wait took time, in which the lease may have ended or another navigation may have taken
      // over; then no success is reported.
      assertAllowed();
      this._assertNavigationTransactionCurrent(transaction);
      // Without a wait the tab may still show the old address, so the wait's own value is taken.
      const navigated = loaded.waitUntil === 'none' ? loaded.finalUrl : this._visibleUrl(entry, requestedUrl);
      this.eventBus.emit(EVENT_TYPES.NAVIGATION_COMPLETED, { id: entry.id, url: navigated, requestedUrl, ...loaded });
      return { navigated, requestedUrl, errorText: null, ...loaded };
    } catch (error) {
      const failure = navigationFailureEventPayload(error, requestedUrl);
      this.eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, { id: entry.id, url: requestedUrl, ...failure });
      throw error;
    } finally {
      this._releaseNavigationTransaction(transaction);
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type NavigateOperations = typeof navigateOperations;

function hasNoDocument(error: unknown): error is BrowserRuntimeError {
  return error instanceof BrowserRuntimeError && error.details?.networkErrorCode === NO_DOCUMENT;
}

/** Who wanted a file would think that it hasn't come, and ask for it again and again. */
function tellOfFile(error: BrowserRuntimeError, info: ClickDownloadInfo | null): void {
  const { download, downloadInProgress, downloadTimeout } = info ?? {};
  const file = download ?? downloadInProgress ?? downloadTimeout;
  if (!file) return;
  const state = download?.completed
    ? 'was downloaded'
    : downloadInProgress
      ? 'is being downloaded'
      : 'did not arrive whole';
  error.message += `: it is no page but a file, which ${state} (${file.path || file.fileName})`;
}

/** A jump to a place in the page that is shown brings no new document. */
function staysInDocument(url: string, shownUrl: string): boolean {
  if (!URL.canParse(url) || !URL.canParse(shownUrl)) return false;
  // From /a#one to /a#two gives true. From /a#one to /a gives false: without a # the target is
  // loaded anew.
  const [target, shown] = [new URL(url).href, new URL(shownUrl).href];
  return target.includes('#') && target.split('#', 1)[0] === shown.split('#', 1)[0];
}
