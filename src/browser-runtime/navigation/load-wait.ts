import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../base/text.js';
import { within } from '../../base/values.js';
import { firstText } from '../rpc-request.js';
import type { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { NavigationTransaction } from '../runtime-options.js';
import type { DocumentState, WorkbenchEntry } from '../workbench-entry.js';
import {
  type FailureFacts,
  isAbortedNavigationFailure,
  isChromiumErrorPage,
  mainFrameNavigationFailure,
  navigationFailureError,
} from './failures.js';

const DEFAULT_BUDGET_MS = 15_000;
const QUIET = { standard: 600, least: 100, most: 5000 };
const NETWORK_IDLE = { standard: 300, least: 50, most: 5000 };
const IDLE_GRACE_MS = 3000;
const POLL_MS = 50;
/** What a page at work may take to answer, however little of the budget is left. */
const SHORTEST_LOOK_MS = 1000;
/** So long after the main frame has stopped loading, a document that has not come never will. */
const LAST_COMMIT_MS = 600;

type Params = Record<string, unknown>;

/** What a navigation knows when it begins to wait. */
export interface LoadWaitContext {
  transaction?: NavigationTransaction | null;
  /** Throws once the agent's turn has ended, which must not wait for a slow page. */
  assertAllowed?: () => void;
  defaultTimeoutMs?: number;
  /** The tab's document before the navigation was sent. */
  initialDocumentRevision?: number;
  /** Of the document that the protocol has announced. */
  loaderId?: string | null;
  /** A new document must come. */
  expectDocumentCommit?: boolean;
  /** How the dispatch failed, if it has by now. */
  dispatchError?: () => FailureFacts | null;
  /** Whether the engine has told that the page is loaded. */
  isLoaded?: () => boolean;
  previousUrl?: string;
  requestedUrl?: string;
}

/** Both forms are records of the same wait: without waiting, nothing is known of the page. */
export interface LoadWaitResult {
  waitUntil: string;
  loadCompleted: true | null;
  loadElapsedMs?: number;
  navigationStarted: true | null;
  documentStable: true | null;
  pageUsable: true | null;
  pageUsableElapsedMs?: number;
  networkIdle: boolean | null;
  /** The page can be used, but did not stop loading things in the time that it had for that. */
  networkIdleTimedOut: boolean | null;
  stableWindowMs: number;
  networkIdleMs: number;
  networkIdleTimeoutMs: number;
  readyState?: string;
  pendingRequests?: number;
  pendingRequestsTotal?: number;
  finalUrl: string;
  documentRevision: number;
  loaderId: string | null;
  settled?: boolean;
}

export const loadWaitOperations = {
  /**
   * Waits until the tab shows a page that can be used. Only a committed document counts as the new one: neither the
   * address nor the ready state tells it from the one before.
   */
  async _waitForLoad(
    entry: WorkbenchEntry,
    params: Params = {},
    navigation: LoadWaitContext = {},
  ): Promise<LoadWaitResult> {
    const { transaction = null, requestedUrl = '' } = navigation;
    const check = () => {
      this._assertNavigationTransactionCurrent(transaction);
      navigation.assertAllowed?.();
    };
    const documentNow = () => this._documentStateSnapshot(entry);
    check();
    const limits = limitsOf(this, params, navigation.defaultTimeoutMs);
    const { waitUntil, budgetMs, ...windows } = limits;
    const startedAt = Date.now();
    const elapsed = () => Date.now() - startedAt;

    let document = documentNow();
    const given = navigation.initialDocumentRevision;
    const initialRevision = given !== undefined && Number.isFinite(given) ? Math.max(0, given) : document.revision;
    const mustCommit =
      Boolean(navigation.loaderId || navigation.expectDocumentCommit) || document.revision > initialRevision;
    const loading = new LoadingWatch(entry);
    let expectsCommit = mustCommit || loading.hasBegun;
    const hasCommitted = () => !expectsCommit || document.revision > initialRevision;
    const watch = new Readiness((document.revision > initialRevision && document.committedAt) || startedAt, windows);

    /** Answers whether there is an error page whose failure the engine has not told yet. */
    const assertNotFailed = () => {
      const failure = mainFrameNavigationFailure(entry) ?? navigation.dispatchError?.();
      const validatedUrl = document.url || requestedUrl;
      if (failure && !isAbortedNavigationFailure(failure)) {
        throw navigationFailureError(failure, { requestedUrl, validatedUrl });
      }
      // An error page is a document like any other. One of an earlier navigation says nothing of this one.
      const errorPage = [document.url, this._visibleUrl(entry, document.url)].find(isChromiumErrorPage);
      if (!errorPage || !hasCommitted()) return false;
      if (isLoading(entry)) return true;
      const facts = { errorDescription: 'CHROME_ERROR_PAGE', validatedUrl: errorPage };
      throw navigationFailureError(facts, { requestedUrl, userRetryable: true });
    };
    /** Whether it is another document than at the last look; the page's readiness begins anew with it. */
    const lookAgain = () => {
      const latest = documentNow();
      const isNew = latest.revision !== document.revision;
      document = latest;
      if (isNew) watch.restart(latest.committedAt || Date.now());
      return isNew;
    };

    /** On a slow machine a new tab can show the document before its client hears of any. Answers whether that is so. */
    const hearOfDocument = async () => {
      if (!navigation.isLoaded?.()) return false;
      const { frameTree } = await entry.client.send('Page.getFrameTree');
      if (frameTree.frame.loaderId === document.loaderId) return false;
      entry.watchdog._frameNavigated(frameTree.frame, undefined);
      return true;
    };

    /** The server may have sent a file or nothing, or the page was stopped: the old document is still there. */
    const giveUpCommit = () => {
      const shown = this._visibleUrl(entry, document.url);
      if (mustCommit || (requestedUrl && !isSameAddress(shown, requestedUrl))) {
        const failure = { networkErrorCode: -2, errorDescription: 'ERR_FAILED', validatedUrl: requestedUrl };
        throw navigationFailureError(failure, { requestedUrl });
      }
      expectsCommit = false;
    };

    if (waitUntil === 'none') {
      assertNotFailed();
      return {
        waitUntil,
        loadCompleted: null,
        navigationStarted: null,
        documentStable: null,
        pageUsable: null,
        networkIdle: null,
        networkIdleTimedOut: null,
        ...named(windows),
        ...shownDocument(this, entry, document, navigation),
        // The tab still shows the page that it leaves.
        ...(!hasCommitted() && requestedUrl && { finalUrl: requestedUrl }),
      };
    }

    while (elapsed() < budgetMs) {
      check();
      lookAgain();
      const isHealthy = !assertNotFailed();
      if (!hasCommitted() && loading.isOver()) {
        if (await hearOfDocument()) continue;
        giveUpCommit();
      }
      if (isHealthy && hasCommitted()) {
        const readyState = await readyStateOf(entry, Math.max(budgetMs - elapsed(), SHORTEST_LOOK_MS));
        check();
        // The answer may be that of the document before.
        if (lookAgain() || assertNotFailed()) continue;
        watch.look(readyState, entry.watchdog.pendingSettleCount());
        if (watch.isOver(waitUntil === 'settle')) break;
      }
      const left = budgetMs - elapsed();
      if (left <= 0) break;
      await sleep(Math.min(POLL_MS, left));
      check();
    }
    check();
    lookAgain();
    assertNotFailed();
    if (watch.usableSince === null) {
      throw timeout(hasCommitted(), {
        loadElapsedMs: elapsed(),
        requestedUrl,
        shownUrl: document.revision > initialRevision ? document.url || this._visibleUrl(entry) : '',
      });
    }

    const result: LoadWaitResult = {
      waitUntil,
      loadCompleted: true,
      loadElapsedMs: elapsed(),
      navigationStarted: true,
      documentStable: true,
      pageUsable: true,
      pageUsableElapsedMs: watch.usableSince - startedAt,
      networkIdle: watch.isNetworkIdle,
      networkIdleTimedOut: waitUntil === 'settle' && !watch.isNetworkIdle,
      ...named(windows),
      readyState: watch.readyState,
      pendingRequests: watch.pendingRequests,
      pendingRequestsTotal: entry.watchdog.pendingRequests.size,
      ...shownDocument(this, entry, document, navigation),
      ...(waitUntil === 'settle' && { settled: watch.isNetworkIdle }),
    };
    // The new document has lost what tells the user of the agent at work. It comes back before anybody hears of the page.
    const session = this._sessionIdForEntry(entry);
    if (this._isControlActive(session)) {
      check();
      await this._queueOperatingReconcile(session).catch((error) => {
        this.log(`navigation visual reconcile failed for ${entry.id}: ${errorText(error)}`);
      });
    }
    check();
    return result;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type LoadWaitOperations = typeof loadWaitOperations;

function shownDocument(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { url, revision, loaderId }: DocumentState,
  navigation: LoadWaitContext,
) {
  return {
    finalUrl: runtime._visibleUrl(entry, url || navigation.previousUrl),
    documentRevision: revision,
    loaderId: loaderId || navigation.loaderId || null,
  };
}

interface Windows {
  /** So long the document has to stay the same. */
  stableMs: number;
  /** So long nothing is to be requested. */
  idleMs: number;
  /** So long a usable page is waited for until it requests nothing. */
  graceMs: number;
}

/** How far the present document has come. */
class Readiness {
  readyState = '';
  pendingRequests = 0;
  usableSince: number | null = null;
  isNetworkIdle = false;
  #idleSince: number | null = null;
  #stableSince: number;
  readonly #windows: Windows;

  constructor(stableSince: number, windows: Windows) {
    this.#stableSince = stableSince;
    this.#windows = windows;
  }

  restart(since: number): void {
    this.#stableSince = since;
    this.#idleSince = null;
    this.usableSince = null;
    this.isNetworkIdle = false;
  }

  look(readyState: string, pendingRequests: number): void {
    const now = Date.now();
    const { stableMs, idleMs } = this.#windows;
    this.readyState = readyState;
    this.pendingRequests = pendingRequests;
    const isReady = readyState === 'interactive' || readyState === 'complete';
    this.#idleSince = isReady && pendingRequests === 0 ? (this.#idleSince ?? now) : null;
    this.isNetworkIdle = this.#idleSince !== null && now - this.#idleSince >= idleMs;
    this.usableSince = isReady && now - this.#stableSince >= stableMs ? (this.usableSince ?? now) : null;
  }

  isOver(waitsForIdle: boolean): boolean {
    if (this.usableSince === null) return false;
    return !waitsForIdle || this.isNetworkIdle || Date.now() - this.usableSince >= this.#windows.graceMs;
  }
}

/** From the action's parameters, else the environment, which can change at any time. */
function limitsOf(runtime: ElectronBrowserRuntime, params: Params, defaultTimeoutMs = 0) {
  const {
    ELECTRON_BROWSER_NAVIGATE_WAIT_MS: budget,
    ELECTRON_BROWSER_DOCUMENT_STABLE_MS: quiet,
    ELECTRON_BROWSER_NETWORK_IDLE_WAIT_MS: grace,
  } = process.env;
  const budgetMs = runtime._coerceTimeout(
    params.waitTimeoutMs || params.wait_timeout_ms || budget,
    defaultTimeoutMs > 0 ? defaultTimeoutMs : DEFAULT_BUDGET_MS,
  );
  const idleMs = windowFrom(params.networkIdleMs ?? params.network_idle_ms, NETWORK_IDLE);
  const givenGrace = Number(params.networkIdleTimeoutMs ?? params.network_idle_timeout_ms ?? grace ?? IDLE_GRACE_MS);
  const graceMs = Number.isFinite(givenGrace) && givenGrace >= 0 ? givenGrace : IDLE_GRACE_MS;
  return {
    waitUntil: (firstText(params.waitUntil, params.wait_until) || 'settle').trim().toLowerCase(),
    budgetMs,
    stableMs: windowFrom(params.documentStableMs ?? params.document_stable_ms ?? quiet, QUIET),
    idleMs,
    graceMs: Math.max(Math.min(graceMs, budgetMs), idleMs),
  };
}

function windowFrom(value: unknown, { standard, least, most }: typeof QUIET): number {
  return within(least, most, Number(value) || standard);
}

function named({ stableMs, idleMs, graceMs }: Windows) {
  return { stableWindowMs: stableMs, networkIdleMs: idleMs, networkIdleTimeoutMs: graceMs };
}

function isLoading({ webContents }: WorkbenchEntry): boolean {
  try {
    return webContents.isLoadingMainFrame?.() ?? webContents.isLoading();
  } catch {
    return false;
  }
}

/** Tells when the main frame, having loaded something, has stopped for good. */
class LoadingWatch {
  hasBegun: boolean;
  #stoppedAt: number | null = null;
  readonly #entry: WorkbenchEntry;

  constructor(entry: WorkbenchEntry) {
    this.#entry = entry;
    this.hasBegun = isLoading(entry);
  }

  isOver(): boolean {
    if (isLoading(this.#entry)) {
      this.hasBegun = true;
      this.#stoppedAt = null;
    } else if (this.hasBegun) this.#stoppedAt ??= Date.now();
    return this.#stoppedAt !== null && Date.now() - this.#stoppedAt >= LAST_COMMIT_MS;
  }
}

function isSameAddress(one: string, other: string): boolean {
  return one === other || (URL.canParse(one) && URL.canParse(other) && new URL(one).href === new URL(other).href);
}

/** A page that hangs, or is about to leave, doesn't answer. One whose tab has closed never will. */
async function readyStateOf({ client }: WorkbenchEntry, timeoutMs: number): Promise<string> {
  const request = { expression: 'document.readyState', returnByValue: true };
  const answer = await client.send('Runtime.evaluate', request, undefined, timeoutMs).catch((error) => {
    if (client.closed) throw error;
  });
  return String(answer?.result?.value ?? '');
}

function timeout(
  hasCommitted: boolean,
  { loadElapsedMs, requestedUrl, shownUrl }: { loadElapsedMs: number; requestedUrl: string; shownUrl: string },
): BrowserRuntimeError {
  const phase = hasCommitted ? 'before the page became usable' : 'before the requested document committed';
  const facts = { errorDescription: `Navigation timed out ${phase}`, validatedUrl: shownUrl };
  const options = { code: 'NAVIGATION_TIMEOUT', requestedUrl, userRetryable: true } as const;
  return Object.assign(navigationFailureError(facts, options), { loadElapsedMs });
}
