import { errorText, textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { NavigationCommand, NavigationTransaction } from '../runtime-options.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

const TOP_LEVEL_CDP_NAVIGATION_METHODS = new Set(['Page.navigate', 'Page.reload', 'Page.navigateToHistoryEntry']);

export interface CommandAnswer {
  /** Null when the shell keeps no account of navigations. */
  transaction: NavigationTransaction | null;
  result: unknown;
}

/**
 * The agent's way to another document. The shell accepts each navigation before it is sent, and its transaction ends
 * when the user or a newer navigation takes the tab: from then on the older one publishes nothing.
 */
export const navigationCommandOperations = {
  /** Throws once the navigation is no longer its tab's. */
  _assertNavigationTransactionCurrent(transaction: NavigationTransaction | null): unknown {
    return transaction ? this.assertNavigationCurrent?.(transaction) : undefined;
  },

  _isTopLevelCdpNavigationMethod(method: unknown): boolean {
    return TOP_LEVEL_CDP_NAVIGATION_METHODS.has(textOf(method).trim());
  },

  /** Whether the tab's account was this navigation's. */
  _releaseNavigationTransaction(transaction: NavigationTransaction | null): boolean {
    try {
      return transaction ? (this.releaseNavigation?.(transaction) ?? false) : false;
    } catch (error) {
      this.log(`navigation transaction release failed: ${errorText(error)}`);
      return false;
    }
  },

  /** Resolves once the navigation has been sent and its command answered. */
  async _runNavigationCommand(command: NavigationCommand, { requireCoordinator = false } = {}): Promise<CommandAnswer> {
    if (!this.runNavigationCommand && requireCoordinator) throw unmanaged(command.method);
    const answer = this.runNavigationCommand ? await this.runNavigationCommand(command) : await command.execute();
    const { transaction, result } = unpackNavigationCommandResult(answer);
    try {
      this._assertNavigationTransactionCurrent(transaction);
    } catch (error) {
      this._releaseNavigationTransaction(transaction);
      throw error;
    }
    return { transaction, result };
  },

  /** A navigation that the agent asked for by its protocol command. */
  async _runTopLevelCdpNavigation(
    entry: WorkbenchEntry,
    method: string,
    params: Record<string, unknown> = {},
    sessionId?: string,
  ): Promise<unknown> {
    const name = textOf(method).trim();
    if (!this.runNavigationCommand) throw unmanaged(name);
    const assertAllowed = this._entryActionLease(entry, {}, 'cdp');
    const command: NavigationCommand = {
      method: name,
      sessionId: this._sessionIdForEntry(entry),
      tabId: String(entry.id),
      webContents: entry.webContents,
      url: await rawTarget(this, entry, name, params),
      source: 'agent',
      execute: () => {
        assertAllowed();
        return entry.client.sendAny(name, params, sessionId);
      },
    };
    const { transaction, result } = await this._runNavigationCommand(command, { requireCoordinator: true });
    this._releaseNavigationTransaction(transaction);
    return result;
  },

  /** What the tab shows as its address. */
  _visibleUrl(entry: WorkbenchEntry, fallback: unknown = ''): string {
    try {
      return entry.webContents.getURL() || textOf(fallback);
    } catch {
      return textOf(fallback);
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type NavigationCommandOperations = typeof navigationCommandOperations;

function unmanaged(method: string): BrowserRuntimeError {
  const message = `Top-level raw CDP ${method} requires the managed navigation command`;
  return new BrowserRuntimeError('NAVIGATION_COORDINATOR_UNAVAILABLE', message);
}

function unpackNavigationCommandResult(value: unknown): CommandAnswer {
  if (!isRecord(value) || !isRecord(value.transaction)) return { transaction: null, result: value };
  return { transaction: value.transaction, result: value.result };
}

async function rawTarget(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  method: string,
  params: Record<string, unknown>,
): Promise<string> {
  if (method === 'Page.navigate') return textOf(params.url).trim();
  if (method !== 'Page.navigateToHistoryEntry') return runtime._visibleUrl(entry, 'about:blank');
  const { entries } = await entry.client.send('Page.getNavigationHistory');
  const url = entries.find(({ id }) => id === Number(params.entryId))?.url;
  if (url) return url;
  const message = `Navigation history entry was not found: ${textOf(params.entryId)}`;
  throw new BrowserRuntimeError('HISTORY_ENTRY_NOT_FOUND', message);
}
