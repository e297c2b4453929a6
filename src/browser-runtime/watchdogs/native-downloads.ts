import { basename, resolve } from 'node:path';
import { makeFolder } from '../../base/files.js';
import type { DownloadItem } from '../../engine/contract.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronWatchdog } from './electron-watchdog.js';
import { releasePath, reservePath } from './reserved-paths.js';
import type { DownloadInfo, DownloadPhase, DownloadRecord } from './watchdog-types.js';

const MAX_RECORDS = 100;
/** Of one download. One that never ends is told of three times a second. */
const MAX_STATES = 1000;
/** An address can hold the whole file, which nobody needs to read again and again. */
const LONGEST_DATA_ADDRESS = 1000;

/** Saves what a tab's page downloads without asking anybody, and keeps a record of it. */
export const nativeDownloadOperations = {
  /** Called inside the engine's event, for the tab whose page downloads. The place of the file is chosen before it returns. */
  _handleNativeDownload(item: DownloadItem): void {
    const { lifecycle, eventBus } = this;
    if (!this._isLifecycleActive(lifecycle)) return;
    const { id } = this.entry;
    const path = this._chooseSavePath(item);
    const started = this._downloadInfo(item);
    const { key } = this._recordDownload('started', started);
    eventBus.emit(EVENT_TYPES.DOWNLOAD_STARTED, { id, download: started });

    const follow = (phase: DownloadPhase, state: string) => {
      const isDone = phase === 'done';
      const isActive = this._isLifecycleActive(lifecycle);
      if (isDone || !isActive) dispose();
      if (!isActive) return;
      const download = this._downloadInfo(item);
      this._recordDownload(phase, download, state, key);
      eventBus.emit(EVENT_TYPES.DOWNLOAD_UPDATED, { id, state, download, ...(isDone && { done: true }) });
    };
    const onUpdated = (_event: unknown, state: string) => follow('updated', state);
    const onDone = (_event: unknown, state: string) => follow('done', state);
    const dispose = () => {
      this.downloadItemDisposers.delete(dispose);
      releasePath(path);
      item.removeListener('updated', onUpdated);
      item.removeListener('done', onDone);
    };
    item.on('updated', onUpdated);
    item.on('done', onDone);
    this.downloadItemDisposers.add(dispose);
  },

  /** Empty when there is no place for it; the engine then asks the user. */
  _chooseSavePath(item: DownloadItem): string {
    let path = '';
    try {
      const folder = this._downloadsPath();
      makeFolder(folder);
      path = reservePath(folder, basename(item.getFilename()) || 'download');
      item.setSavePath(path);
    } catch {
      // The download goes on all the same, and tells by itself where it lands.
    }
    return path;
  },

  /** Asked for each file: the settings may have changed. */
  _downloadsPath(): string {
    return resolve(this.entry.downloadsPath || process.env.ELECTRON_BROWSER_DOWNLOADS_PATH || 'downloads');
  },

  _downloadInfo(item: DownloadItem): DownloadInfo {
    const url = item.getURL();
    return {
      url: url.startsWith('data:') ? url.slice(0, LONGEST_DATA_ADDRESS) : url,
      filename: item.getFilename(),
      savePath: item.getSavePath(),
      receivedBytes: item.getReceivedBytes(),
      totalBytes: item.getTotalBytes(),
    };
  },

  _downloadKey({ url, filename, savePath }: Partial<DownloadInfo>): string {
    return [url, filename, savePath].join('|');
  },

  /** Adds to the record of that key, or else of that file, and makes one when there is none. */
  _recordDownload(phase: DownloadPhase, download: DownloadInfo, state = '', preferredKey = ''): DownloadRecord {
    const at = Date.now();
    const key = preferredKey || this._downloadKey(download);
    let record = this.downloads.find((each) => each.key === key);
    if (!record) {
      record = { key, startedAt: at, updatedAt: at, states: [], phase, state, download };
      this.downloads.push(record);
    }
    record.updatedAt = at;
    record.phase = phase;
    record.state = state || record.state;
    record.download = { ...record.download, ...download };
    record.states.push({ phase, state, at, download: record.download });
    // The first one stays: it tells how the download began.
    if (record.states.length > MAX_STATES) record.states.splice(1, 1);
    if (phase === 'done') record.doneAt = at;
    this.downloads.splice(0, this.downloads.length - MAX_RECORDS);
    return record;
  },

  /** Those that began or went on since then, oldest first. Milliseconds since the epoch. */
  downloadsSince(timestamp: unknown): Omit<DownloadRecord, 'key'>[] {
    const since = Number(timestamp) || 0;
    return this.downloads
      .filter(({ startedAt, updatedAt }) => startedAt >= since || updatedAt >= since)
      .map(({ key: _key, ...record }) => record);
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type NativeDownloadOperations = typeof nativeDownloadOperations;
