import { callText } from '../../base/page-script.js';
import type { DownloadWatcher } from '../browser-io/click-downloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { catchPrinting } from './print-watch.page.js';

/** A page could ask without end. */
const MOST_PRINTS = 5;
/** What the pages call. */
const REPORT_BINDING = '__quorPrints';

export const printWatchOperations = {
  /** From right before a click on: the files that it brings, by a download or because something wants to be printed. */
  _watchClickFiles(entry: WorkbenchEntry, params: Record<string, unknown>, sessionId?: string): DownloadWatcher {
    const { finish, dispose } = this._createDownloadWatcher(entry, params);
    const printed = this._watchPrinting(entry, sessionId);
    return { finish: async () => ({ ...(await finish()), ...(await printed()) }), dispose };
  },

  /**
   * Saves as files what the page, the next one in its tab or a tab that it opens wants printed, also when that comes after the
   * click's answer. Gives a function that tells of the first file, if there is one by then.
   */
  _watchPrinting(entry: WorkbenchEntry, sessionId?: string) {
    const from = Date.now();
    const script = { report: REPORT_BINDING, from, until: from + this.clickPrintWatchMs };
    const source = callText(catchPrinting, script);
    const ends: (() => void)[] = [];
    const watch = ({ client }: WorkbenchEntry, frame?: string) => {
      const binding = client.send('Runtime.addBinding', { name: REPORT_BINDING }, frame);
      const added = client.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }, frame);
      ends.push(() => {
        added.then((answer) => client.send('Page.removeScriptToEvaluateOnNewDocument', answer, frame)).catch(ignoreEnd);
      });
      Promise.all([binding, added]).catch(ignoreEnd);
    };
    watch(entry);
    if (sessionId) watch(entry, sessionId);

    const prints: ReturnType<typeof this._handlePrintButtonClick>[] = [];
    const tabOf = ({ id }: { id: string }) => {
      const tab = this.workbenches.get(id);
      return tab?.sessionId === entry.sessionId ? tab : undefined;
    };
    ends.push(
      this.eventBus.on(EVENT_TYPES.WORKBENCH_REGISTERED, ({ payload }) => {
        const opened = tabOf(payload as { id: string });
        if (opened) watch(opened);
      }),
      this.eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
        if (payload.method !== 'Runtime.bindingCalled' || payload.params.name !== REPORT_BINDING) return;
        const tab = tabOf(payload);
        if (!tab) return;
        const isSaved = prints.length < MOST_PRINTS;
        const print = isSaved ? this._handlePrintButtonClick(tab, { onclick: 'print()' }) : Promise.resolve(null);
        prints.push(print);
        const expression = `dispatchEvent(new Event('afterprint'))`;
        const request = { expression, contextId: payload.params.executionContextId };
        print.then(() => tab.client.send('Runtime.evaluate', request, payload.sessionId)).catch(ignoreEnd);
      }),
    );
    const end = () => {
      for (const step of ends.splice(0)) step();
      if (this._endPrintWatch.get(entry.sessionId) === end) this._endPrintWatch.delete(entry.sessionId);
    };
    this._endPrintWatch.get(entry.sessionId)?.();
    this._endPrintWatch.set(entry.sessionId, end);
    // What a page has asked for in its last moment may still be on its way.
    setTimeout(end, 2 * this.clickPrintWatchMs).unref();
    return async () => prints[0];
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PrintWatchOperations = typeof printWatchOperations;

/** The page has given way to another, or its tab has closed. */
function ignoreEnd(): void {}
