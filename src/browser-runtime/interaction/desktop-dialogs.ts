import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { callText } from '../../base/page-script.js';
import type { DownloadWatcher } from '../browser-io/click-downloads.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { catchPrinting } from './print-watch.page.js';

/** A page could ask without end. */
const MOST_PRINTS = 5;
/** Each has to wait for those of all other tabs, and is saved also when the action no longer waits for it. */
const LONGEST_PRINT_MS = 600_000;
const LONGEST_WAIT_MS = 60_000;
const FILE_ASKED = 'The page asks for a file. No chooser was opened: give the file with upload, on this same element.';
/** What the pages call. */
const REPORT_BINDING = '__quorPrints';

interface DialogWatchOptions {
  /** What the agent acts on, if there is a page yet. */
  entry?: WorkbenchEntry | undefined;
  /** Where it clicks. */
  frame?: string | undefined;
  /** Of the element that it clicks; NaN for a place. */
  index?: number;
  /** Whether it presses keys, which are then no sign of the person. */
  byKeys?: boolean;
}

export const desktopDialogOperations = {
  /** From right before a click on: the files that it brings, by a download or because something wants to be printed. */
  _watchClickFiles(entry: WorkbenchEntry, params: Record<string, unknown>, sessionId?: string): DownloadWatcher {
    const { finish, dispose } = this._createDownloadWatcher(entry, params);
    entry.fileQuestion = null;
    const printed = this._watchDesktopDialogs(entry.sessionId, {
      entry,
      frame: sessionId,
      index: Number(params.index),
    });
    const asked = () => (entry.fileQuestion ? { message: FILE_ASKED } : {});
    return { finish: async () => ({ ...(await finish()), ...(await printed()), ...asked() }), dispose };
  },

  /**
   * For a while from an action of the agent on, its pages open no dialog of the desktop, which would hold up the whole window:
   * no file chooser, since files come by `upload`, and no printer's. What a tab's page, the next one in it or a tab that
   * opens in the session wants printed is saved as a file. Gives a function that tells of the first one, if it is there.
   */
  _watchDesktopDialogs(session: string, { entry, frame: clickedFrame, index, byKeys = false }: DialogWatchOptions) {
    const from = Date.now();
    const script = { report: REPORT_BINDING, from, until: from + this.clickPrintWatchMs, byKeys };
    const source = callText(catchPrinting, script);
    this._endDialogWatch.get(session)?.();
    const ends: (() => void)[] = [];
    const watch = ({ client }: WorkbenchEntry, frame?: string) => {
      const binding = client.send('Runtime.addBinding', { name: REPORT_BINDING }, frame);
      const added = client.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }, frame);
      const setChooserHeld = (enabled: boolean) =>
        client.send('Page.setInterceptFileChooserDialog', { enabled }, frame).catch(ignoreEnd);
      setChooserHeld(true);
      ends.push(() => {
        setChooserHeld(false);
        added.then((answer) => client.send('Page.removeScriptToEvaluateOnNewDocument', answer, frame)).catch(ignoreEnd);
      });
      Promise.all([binding, added]).catch(ignoreEnd);
    };
    if (entry) watch(entry);
    if (entry && clickedFrame) watch(entry, clickedFrame);

    const prints: ReturnType<typeof this._savePrint>[] = [];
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
        if (payload.method !== 'Page.fileChooserOpened' || payload.id !== entry?.id || index === undefined) return;
        const { backendNodeId } = payload.params as Protocol.Page.FileChooserOpenedEvent;
        const input = entry.client.send('DOM.resolveNode', { backendNodeId }, payload.sessionId);
        entry.fileQuestion = { index, input: input.then(({ object }) => object.objectId).catch(() => undefined) };
      }),
      this.eventBus.on(EVENT_TYPES.CDP_MESSAGE, ({ payload }) => {
        if (payload.method !== 'Runtime.bindingCalled' || payload.params.name !== REPORT_BINDING) return;
        const tab = tabOf(payload);
        if (!tab) return;
        const isSaved = prints.length < MOST_PRINTS;
        const print = isSaved ? this._savePrint(tab, { timeoutMs: LONGEST_PRINT_MS }) : Promise.resolve(null);
        prints.push(print);
        const expression = `dispatchEvent(new Event('afterprint'))`;
        const request = { expression, contextId: payload.params.executionContextId };
        print.then(() => tab.client.send('Runtime.evaluate', request, payload.sessionId)).catch(ignoreEnd);
      }),
    );
    const end = () => {
      for (const step of ends.splice(0)) step();
      if (this._endDialogWatch.get(session) === end) this._endDialogWatch.delete(session);
    };
    this._endDialogWatch.set(session, end);
    // What a page has asked for in its last moment may still be on its way.
    setTimeout(end, 2 * this.clickPrintWatchMs).unref();
    return async () => prints[0] && Promise.race([prints[0], sleep(LONGEST_WAIT_MS, null, { ref: false })]);
  },

  /** The person acts in the tab, and gets the dialogs that they ask for. */
  _giveBackDialogs({ sessionId, client }: WorkbenchEntry): void {
    const end = this._endDialogWatch.get(sessionId);
    if (!end) return;
    end();
    // The page may take this press for the agent's, and nobody would hear of what it wants printed.
    client.send('Runtime.evaluate', { expression: 'print = print.own ?? print' }).catch(ignoreEnd);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DesktopDialogOperations = typeof desktopDialogOperations;

/** The page has given way to another, or its tab has closed. */
function ignoreEnd(): void {}
