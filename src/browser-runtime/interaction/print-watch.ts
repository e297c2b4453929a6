import { callText } from '../../base/page-script.js';
import type { DownloadWatcher } from '../browser-io/click-downloads.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { watchPrinting } from './print-watch.page.js';

/** So long after a click its page may think of printing. */
const WATCH_MS = 10_000;

export const printWatchOperations = {
  /** From right before a click on: the files that it brings, by a download or because the page wants to be printed. */
  _watchClickFiles(
    entry: WorkbenchEntry,
    params: Record<string, unknown>,
    sessionId?: string,
    element?: Partial<ObservedElement>,
  ): DownloadWatcher {
    const { finish, dispose } = this._createDownloadWatcher(entry, params);
    const printed = this._watchPrinting(entry, sessionId, element);
    return { finish: async () => ({ ...(await finish()), ...(await printed()) }), dispose };
  },

  /**
   * Saves as a file what the page wants printed, also when that comes after the click's answer. Gives a function that tells of
   * the file, if there is one by then.
   */
  _watchPrinting(entry: WorkbenchEntry, sessionId?: string, element?: Partial<ObservedElement>) {
    const timeoutMs = 2 * WATCH_MS;
    const expression = callText(watchPrinting, null, WATCH_MS);
    const request = { expression, awaitPromise: true, returnByValue: true };
    const isPrinting: Promise<unknown> = element
      ? this._callOnElement(entry, element, watchPrinting, [WATCH_MS], { sessionId, timeoutMs })
      : entry.client.send('Runtime.evaluate', request, sessionId, timeoutMs).then(({ result }) => result.value);
    let saving: ReturnType<typeof this._handlePrintButtonClick> | undefined;
    isPrinting.then(
      (isAsked) => {
        if (isAsked === true) saving = this._handlePrintButtonClick(entry, { onclick: 'print()' });
      },
      () => {
        // The page has given way to another.
      },
    );
    return async () => saving;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PrintWatchOperations = typeof printWatchOperations;
