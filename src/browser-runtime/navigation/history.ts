/*
 * Moves a tab back, forward or to a fresh copy of its page, and answers once the wait for the
 * result is over. The three operations differ only in the preparing function they hand to the
 * shared routine, which describes the protocol command without sending it. That routine checks the
 * agent's right to act, has the command run as a managed navigation, waits for the page, and
 * reports start and outcome as events.
 */
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { NavigationTransaction } from '../runtime-options.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { clearMainFrameNavigationFailure, navigationFailureEventPayload } from './failures.js';
import type { LoadWaitContext } from './load-wait.js';

type Params = Record<string, unknown>;
type Action = 'back' | 'forward' | 'reload';

/** One move to another document, or to the same one again. */
interface Move {
  method: 'Page.navigateToHistoryEntry' | 'Page.reload';
  /**
   * Empty for a reload, which then takes the address that the tab shows.
   */
  url: string;
  send: () => Promise<unknown>;
  context?: LoadWaitContext;
}

export const historyOperations = {
  back(id: string, params: Params = {}) {
    return move(this, id, params, 'back', (entry) => stepInHistory(entry, -1));
  },

  forward(id: string, params: Params = {}) {
    return move(this, id, params, 'forward', (entry) => stepInHistory(entry, 1));
  },

  reload(id: string, params: Params = {}) {
    const ignoreCache = params.ignoreCache === true || params.ignore_cache === true;
    // A reload keeps its address, so only a new document proves it: if none commits, the wait
    // fails instead of accepting the old page.
    return move(this, id, params, 'reload', async ({ client }) => ({
      method: 'Page.reload',
      url: '',
      send: () => client.send('Page.reload', { ignoreCache }),
      context: { expectDocumentCommit: true },
    }));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type HistoryOperations = typeof historyOperations;

/** Null at the end of the history. */
async function stepInHistory({ client }: WorkbenchEntry, step: 1 | -1): Promise<Move | null> {
  const { currentIndex, entries = [] } = await client.send('Page.getNavigationHistory');
  // With three entries and the index at 0, a step of -1 reads entries[-1], which is undefined. An
  // index of -1 is refused first, or a step forward would find entry 0.
  const target = currentIndex >= 0 ? entries[currentIndex + step] : undefined;
  if (!target) return null;
  return {
    method: 'Page.navigateToHistoryEntry',
    url: target.url,
    send: () => client.send('Page.navigateToHistoryEntry', { entryId: target.id }),
  };
}

async function move(
  runtime: ElectronBrowserRuntime,
  id: string,
  params: Params,
  action: Action,
  prepare: (entry: WorkbenchEntry) => Promise<Move | null>,
): Promise<Record<string, unknown>> {
  const entry = runtime.getWorkbench(id);
  await runtime._prepare(entry);
  const assertAllowed = runtime._entryActionLease(entry, {}, action);
  assertAllowed();
  // A refusal up to here throws without any event, since the start has not been reported yet.
  runtime._assertEntryDecisionToken(entry, params, action);
  const report = (type: string, facts: object = {}) => runtime.eventBus.emit(type, { id: entry.id, action, ...facts });
  const flag = action === 'reload' ? 'reloaded' : action;
  report(EVENT_TYPES.ACTION_STARTED);

  let transaction: NavigationTransaction | null = null;
  try {
    const target = await prepare(entry);
    if (!target) {
      const result = { [flag]: false };
      report(EVENT_TYPES.ACTION_COMPLETED, { result });
      return result;
    }
    const previousUrl = runtime._visibleUrl(entry);
    const requestedUrl = target.url || previousUrl || 'about:blank';
    // Must be read before the command is sent: the wait takes a higher revision as proof of a new
    // document.
    const initialDocumentRevision = runtime._documentStateSnapshot(entry).revision;
    const answer = await runtime._runNavigationCommand({
      method: target.method,
      sessionId: runtime._sessionIdForEntry(entry),
      tabId: String(entry.id),
      webContents: entry.webContents,
      url: requestedUrl,
      source: 'agent',
      // Runs when the command is carried out, so the lease is checked again. The old failure is
      // cleared just before sending, or the wait would blame this navigation for it.
      execute: () => {
        assertAllowed();
        clearMainFrameNavigationFailure(entry);
        return target.send();
      },
    });
    transaction = answer.transaction;
    runtime._clearSelectorMap(entry, action);
    const context = { initialDocumentRevision, previousUrl, requestedUrl, transaction, assertAllowed };
    const loaded = await runtime._waitForLoad(entry, params, { ...context, ...target.context });
    assertAllowed();
    runtime._assertNavigationTransactionCurrent(transaction);
    const result = { [flag]: true, requestedUrl, ...loaded };
    report(EVENT_TYPES.ACTION_COMPLETED, { result });
    return result;
  } catch (error) {
    // Navigation failures carry the address themselves; other errors may have none.
    const { requestedUrl } = (error ?? {}) as { requestedUrl?: string };
    report(EVENT_TYPES.ACTION_FAILED, navigationFailureEventPayload(error, requestedUrl));
    throw error;
  } finally {
    // Still null if nothing was sent or the command threw, and releasing null does nothing.
    runtime._releaseNavigationTransaction(transaction);
  }
}
