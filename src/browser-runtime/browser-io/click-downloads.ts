import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText, textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/types.js';
import type { RuntimeEvent } from '../events/event-bus.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { DownloadInfo } from '../watchdogs/watchdog-types.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

const START_WINDOW_MS = 600;
const COMPLETE_WINDOW_MS = 30_000;
/** A download that has told nothing for so long has stopped. */
const STALLED_MS = 5000;
const MOVING = new Set(['progressing', 'inprogress', 'in_progress']);
const FAILED = new Set(['cancelled', 'interrupted']);

/** What became of a download by the time that a click is reported. */
interface WatchedDownload {
  url: string;
  fileName: string;
  path: string;
  receivedBytes: number;
  totalBytes: number;
  state: string;
  /** How many events of the tab's downloads there were. */
  events: number;
  completed: boolean;
  /** Milliseconds since the epoch. */
  lastUpdateMs?: number | null;
  timedOut?: true;
  stalled?: boolean;
  progressPercent?: number | null;
  message?: string;
}

/** One of the three, by how the download ended. */
export interface ClickDownloadInfo {
  /** Of a page that was printed to a file, nothing is told about the way there. */
  download?: Partial<WatchedDownload>;
  downloadInProgress?: WatchedDownload;
  downloadTimeout?: WatchedDownload;
}

export interface DownloadWatcher {
  /** To be asked after the press. Null when nothing is being downloaded. */
  finish(): Promise<ClickDownloadInfo | null>;
  dispose(): void;
}

/** An element that an observation has listed, or one that was found at a place. */
type PrintCandidate = Partial<Pick<ObservedElement, 'attributes'>> & { onclick?: unknown };

interface DownloadPayload {
  id?: unknown;
  state?: unknown;
  done?: unknown;
  download?: Partial<DownloadInfo>;
}

/** A click can bring a file in place of a page. */
export const clickDownloadOperations = {
  /** Listens from now on, so that a download is heard that begins during the press. */
  _createDownloadWatcher(entry: WorkbenchEntry, params: Record<string, unknown> = {}): DownloadWatcher {
    const { eventBus } = this;
    if ((params.waitForDownload ?? params.wait_for_download) === false) {
      return { finish: async () => null, dispose: () => {} };
    }
    const startMs = this._coerceTimeout(
      params.downloadStartTimeoutMs ?? params.download_start_timeout_ms,
      START_WINDOW_MS,
    );
    const completeMs = this._coerceTimeout(
      params.downloadCompleteTimeoutMs ?? params.download_complete_timeout_ms,
      COMPLETE_WINDOW_MS,
    );
    const tabId = entry.id || 'main';
    const heard: RuntimeEvent[] = [];
    let hasStarted = false;
    let completion: RuntimeEvent | undefined;
    const completed = new AbortController();
    const hear = (event: RuntimeEvent) => {
      const { id, done, download } = event.payload as DownloadPayload;
      // The watchdog's own downloads have nothing to do with the click.
      if (id !== tabId || download?.autoDownload === true) return;
      heard.push(event);
      const isUpdate = event.type === EVENT_TYPES.DOWNLOAD_UPDATED;
      hasStarted ||= !isUpdate || Boolean(download);
      if (!isUpdate || !done) return;
      completion = event;
      completed.abort();
    };
    const stops = [EVENT_TYPES.DOWNLOAD_STARTED, EVENT_TYPES.DOWNLOAD_UPDATED].map((type) => eventBus.on(type, hear));
    const dispose = () => {
      for (const stop of stops.splice(0)) stop();
    };
    const finish = async () => {
      await sleep(startMs);
      if (hasStarted && !completion) await sleep(completeMs, null, { signal: completed.signal }).catch(() => {});
      dispose();
      return hasStarted ? outcome(completion ?? heard.at(-1)!, heard.length, Boolean(completion)) : null;
    };
    return { finish, dispose };
  },

  /** Adds to the click's result what it has downloaded. */
  async _applyClickDownloadMetadata<Result extends object>(
    result: Result,
    watcher?: DownloadWatcher | null,
  ): Promise<Result & ClickDownloadInfo> {
    return Object.assign(result, await watcher?.finish());
  },

  _isPrintRelatedElement({ attributes = {}, onclick }: PrintCandidate): boolean {
    return textOf(attributes.onclick || attributes.onClick || onclick)
      .toLowerCase()
      .includes('print');
  },

  /** In place of a click on a button that prints, nobody would answer its dialog. Null when it is to be clicked after all. */
  async _handlePrintButtonClick(entry: WorkbenchEntry, element: PrintCandidate, sessionId?: string) {
    return this._isPrintRelatedElement(element) ? this._savePrint(entry, { sessionId }) : null;
  },

  /** Null when there is no file. */
  async _savePrint(
    entry: WorkbenchEntry,
    { sessionId, timeoutMs }: { sessionId?: string | undefined; timeoutMs?: number },
  ) {
    entry.runningPrints = (entry.runningPrints ?? 0) + 1;
    try {
      const request = { printBackground: true, preferCSSPageSize: true };
      const { data } = await entry.client.send('Page.printToPDF', request, sessionId, timeoutMs);
      if (!data) return null;
      const title = entry.webContents.getTitle() || 'print';
      const path = await this._saveDownload(Buffer.from(data, 'base64'), title, 'pdf', 'print');
      const { size } = await stat(path);
      const facts = { fileSize: size, fileType: 'pdf', mimeType: 'application/pdf', autoDownload: false };
      const [url, fileName] = [this._visibleUrl(entry), basename(path)];
      const download: DownloadInfo = {
        url,
        filename: fileName,
        savePath: path,
        receivedBytes: size,
        totalBytes: size,
        ...facts,
      };
      entry.watchdog._recordDownload('done', download, 'completed');
      this.eventBus.emit(EVENT_TYPES.DOWNLOAD_STARTED, { id: entry.id, download });
      const end = { id: entry.id, state: 'completed', done: true, download };
      this.eventBus.emit(EVENT_TYPES.DOWNLOAD_UPDATED, end);
      return {
        pdfGenerated: true,
        pdf_generated: true,
        path,
        download: { url, fileName, path, ...facts, completed: true },
      };
    } catch (error) {
      this.log(`[browser-runtime] print-to-pdf fallback: ${errorText(error)}`);
      return null;
    } finally {
      entry.runningPrints -= 1;
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ClickDownloadOperations = typeof clickDownloadOperations;

function outcome({ payload, timestamp }: RuntimeEvent, events: number, hasEnded: boolean): ClickDownloadInfo {
  const { download = {}, state: told } = payload as DownloadPayload;
  const state = textOf(told);
  const receivedBytes = Number(download.receivedBytes) || 0;
  const totalBytes = Number(download.totalBytes) || 0;
  const facts = {
    url: textOf(download.url),
    fileName: textOf(download.filename),
    path: textOf(download.savePath),
    receivedBytes,
    totalBytes,
    state,
    events,
  };
  if (hasEnded) return { download: { ...facts, completed: !FAILED.has(state) } };
  const unfinished = { ...facts, lastUpdateMs: timestamp, completed: false, timedOut: true } as const;
  if (MOVING.has(state.toLowerCase()) && Date.now() - timestamp < STALLED_MS) {
    const progressPercent = totalBytes > 0 ? (receivedBytes / totalBytes) * 100 : null;
    return { downloadInProgress: { ...unfinished, stalled: false, progressPercent } };
  }
  const message =
    receivedBytes > 0
      ? 'Download timed out after receiving partial data; check the downloads folder or wait and retry.'
      : 'Download timed out without progress data; it may have stalled or failed to start.';
  return { downloadTimeout: { ...unfinished, stalled: true, message } };
}
