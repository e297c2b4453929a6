import { textOf } from '../../base/text.js';

/** What the controller needs of a native view: whether its page is alive and the one that is meant. */
interface NavigationView {
  readonly webContents?: { isDestroyed(): boolean } | undefined;
}

export interface NavigationControllerOptions {
  getView: (tabId: string) => NavigationView | null | undefined;
  /** The tab's view epoch, 0 when it has none. */
  getViewEpoch: (tabId: string) => number;
  sessions: {
    tabIds(sessionId: string): readonly string[];
    activeTabId(sessionId: string): string | null;
    sessionInstanceId(sessionId: string): number | null;
  };
}

export interface NavigationCommand<Result = unknown> {
  sessionId?: string;
  tabId?: string;
  /** The page that the caller acted on; it must be the tab's current one. */
  webContents?: object | null;
  url?: string;
  source?: string;
  clientRequestId?: unknown;
  expectedTabId?: string | null;
  /** Dispatches the navigation. Called once, at acceptance. */
  execute: () => Result | PromiseLike<Result>;
  waitForResult?: boolean;
}

export interface NavigationTransaction {
  /** Milliseconds since the Unix epoch. */
  readonly acceptedAt: number;
  readonly clientRequestId: unknown;
  readonly intentId: number;
  readonly requestedUrl: string;
  readonly sessionId: string;
  readonly sessionInstanceId: number | null;
  readonly source: 'agent';
  readonly tabId: string;
  readonly viewEpoch: number;
}

export type NavigationErrorCode =
  | 'missing-executor'
  | 'invalid-navigation-source'
  | 'empty-url'
  | 'unknown-tab'
  | 'tab-changed'
  | 'view-unavailable'
  | 'NAVIGATION_SUPERSEDED';

interface NavigationLease {
  intentId: number;
  sessionId: string;
  view: NavigationView;
}

type ValidCommand = Required<Pick<NavigationCommand, 'sessionId' | 'tabId' | 'url'>> & { view: NavigationView };

/**
 * One lease per tab for the agent's top-level navigations. A newer command, a user's action, another active tab or
 * another native view ends the currency of a transaction, so that the agent never acts on, or reports about, a page that
 * is no longer the one its command was accepted for. The user's own browsing does not pass through here.
 */
export class BrowserNavigationController {
  private readonly options: NavigationControllerOptions;
  private readonly leases = new Map<string, NavigationLease>();
  private lastIntentId = 0;

  constructor(options: NavigationControllerOptions) {
    if (typeof options?.getView !== 'function') throw new TypeError('getView is required');
    if (typeof options.getViewEpoch !== 'function') throw new TypeError('getViewEpoch is required');
    if (!options.sessions) throw new TypeError('sessions is required');
    this.options = options;
  }

  /** Refusals are thrown at once, before anything changes. A failure of `execute` reaches the caller unchanged. */
  run<Result>(
    command: NavigationCommand<Result> & { waitForResult: true },
  ): Promise<{ result: Result; transaction: NavigationTransaction }>;
  run(command: NavigationCommand & { waitForResult?: false }): NavigationTransaction & { ok: true };
  run(command: NavigationCommand): unknown {
    const { sessionId, tabId, url, view } = this.validate(command);
    const intentId = ++this.lastIntentId;
    const transaction: NavigationTransaction = Object.freeze({
      acceptedAt: Date.now(),
      clientRequestId: command.clientRequestId ?? null,
      intentId,
      requestedUrl: url,
      sessionId,
      sessionInstanceId: this.options.sessions.sessionInstanceId(sessionId),
      source: 'agent',
      tabId,
      viewEpoch: this.options.getViewEpoch(tabId),
    });
    // Recorded first: a cancellation raised while `execute` runs must find this lease.
    this.leases.set(tabId, { intentId, sessionId, view });

    let outcome: unknown;
    try {
      outcome = command.execute();
    } catch (error) {
      this.release(transaction);
      throw error;
    }
    const result = Promise.resolve(outcome).catch((error: unknown) => {
      this.release(transaction);
      throw error;
    });
    if (command.waitForResult) return result.then((value) => ({ result: value, transaction }));
    // The caller does not wait for the result; its failure has already dropped the lease.
    result.catch(() => {});
    return { ...transaction, ok: true };
  }

  /** True for no transaction: a navigation outside the controller can't be superseded here. */
  isCurrent(transaction: NavigationTransaction | null | undefined): boolean {
    if (!transaction) return true;
    const { intentId, sessionId, sessionInstanceId, tabId, viewEpoch } = transaction;
    const { getView, getViewEpoch, sessions } = this.options;
    const lease = this.leases.get(tabId);
    return (
      lease?.intentId === intentId &&
      sessions.sessionInstanceId(sessionId) === sessionInstanceId &&
      sessions.tabIds(sessionId).includes(tabId) &&
      sessions.activeTabId(sessionId) === tabId &&
      getView(tabId) === lease.view &&
      isPageAlive(lease.view) &&
      getViewEpoch(tabId) === viewEpoch
    );
  }

  assertCurrent<T extends NavigationTransaction | null | undefined>(transaction: T): T {
    if (!this.isCurrent(transaction)) {
      throw navigationError('NAVIGATION_SUPERSEDED', 'Navigation was superseded by a newer command');
    }
    return transaction;
  }

  cancelTab(tabId: string): boolean {
    return this.leases.delete(textOf(tabId));
  }

  /** Answers how many leases it dropped. */
  cancelSession(sessionId: string): number {
    const tabIds = [...this.leases]
      .filter(([, lease]) => lease.sessionId === textOf(sessionId))
      .map(([tabId]) => tabId);
    for (const tabId of tabIds) this.leases.delete(tabId);
    return tabIds.length;
  }

  /** Drops the transaction's lease, never that of a newer command. */
  release(transaction: NavigationTransaction | null | undefined): boolean {
    if (!transaction || this.leases.get(transaction.tabId)?.intentId !== transaction.intentId) return false;
    return this.leases.delete(transaction.tabId);
  }

  private validate(command: NavigationCommand): ValidCommand {
    const { source = 'agent', webContents, execute } = command;
    const [sessionId, tabId, url] = [textOf(command.sessionId), textOf(command.tabId), textOf(command.url)];
    const expectedTabId = textOf(command.expectedTabId);
    const { getView, sessions } = this.options;
    if (typeof execute !== 'function') throw navigationError('missing-executor', 'Navigation executor is missing');
    if (source !== 'agent') {
      throw navigationError('invalid-navigation-source', 'Only Agent commands use the navigation coordinator');
    }
    if (!url) throw navigationError('empty-url', 'Navigation URL is empty');
    if (!sessions.tabIds(sessionId).includes(tabId)) {
      throw navigationError('unknown-tab', `Navigation tab is no longer part of session: ${tabId}`);
    }
    if (expectedTabId && expectedTabId !== tabId) {
      throw navigationError('tab-changed', 'The active tab changed before navigation was accepted');
    }
    if (sessions.activeTabId(sessionId) !== tabId) {
      throw navigationError('tab-changed', 'The user changed tabs before Agent navigation started');
    }
    const view = getView(tabId);
    if (!view || !isPageAlive(view) || (webContents && webContents !== view.webContents)) {
      throw navigationError('view-unavailable', `Navigation view is unavailable: ${tabId}`);
    }
    return { sessionId, tabId, url, view };
  }
}

function isPageAlive(view: NavigationView): boolean {
  return view.webContents?.isDestroyed() === false;
}

function navigationError(code: NavigationErrorCode, message: string): Error {
  return Object.assign(new Error(message), { code });
}
