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

interface PrintWatchOptions {
  /** What the agent acts on, if there is a page yet. */
  entry?: WorkbenchEntry | undefined;
  /** Where it clicks. */
  frame?: string | undefined;
  /** Whether it presses keys, which are then no sign of the person. */
  byKeys?: boolean;
}

export const printWatchOperations = {
  /** From right before a click on: the files that it brings, by a download or because something wants to be printed. */
  _watchClickFiles(entry: WorkbenchEntry, params: Record<string, unknown>, sessionId?: string): DownloadWatcher {
    const { finish, dispose } = this._createDownloadWatcher(entry, params);
    const printed = this._watchPrinting(entry.sessionId, { entry, frame: sessionId });
    return { finish: async () => ({ ...(await finish()), ...(await printed()) }), dispose };
  },

  /**
   * Saves as files what a tab's page, the next one in it or a tab that opens in the session wants printed, also when that comes
   * after the action's answer. Gives a function that tells of the first file, if there is one by then.
   */
  _watchPrinting(session: string, { entry, frame: clickedFrame, byKeys = false }: PrintWatchOptions) {
    const from = Date.now();
    const script = { report: REPORT_BINDING, from, until: from + this.clickPrintWatchMs, byKeys };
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
    if (entry) watch(entry);
    if (entry && clickedFrame) watch(entry, clickedFrame);

    const prints: ReturnType<typeof this._handlePrintButtonClick>[] = [];
    const tabOf = ({ id }: { id: string }) => {
      const tab = this.workbenches.get(id);
      return tab?.sessionId === session ? tab : undefined;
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
      if (this._endPrintWatch.get(session) === end) this._endPrintWatch.delete(session);
    };
    this._endPrintWatch.get(session)?.();
    this._endPrintWatch.set(session, end);
    // What a page has asked for in its last moment may still be on its way.
    setTimeout(end, 2 * this.clickPrintWatchMs).unref();
    return async () => prints[0];
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PrintWatchOperations = typeof printWatchOperations;

/** The page has given way to another, or its tab has closed. */
function ignoreEnd(): void {}
