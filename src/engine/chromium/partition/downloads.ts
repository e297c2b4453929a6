import { rmSync } from 'node:fs';
import { copyFile, rename, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { DownloadEvents, DownloadItem } from '../../contract.js';
import type { Browser } from '../browser.js';
import { createCancellableEvent, createEvent, TypedEmitter } from '../protocol/emitter.js';

/** In bytes. Room is left for what tells files of one name apart. */
const LONGEST_NAME = 240;

type Progress = Protocol.Browser.DownloadProgressEvent;

/** Chromium writes each download under a name of its own; it is moved to its place once it is whole. */
export class Downloads {
  readonly #browser: Browser;
  readonly #folder: string;
  readonly #items = new Map<string, Item>();

  constructor(browser: Browser) {
    this.#browser = browser;
    this.#folder = join(browser.options.userData, 'Unfinished downloads');
    // What an earlier process did not finish is of no use to anyone.
    rmSync(this.#folder, { recursive: true, force: true });
    const { root } = browser.connection;
    root.on('Browser.downloadWillBegin', (event) => this.#began(event));
    root.on('Browser.downloadProgress', (progress) => this.#items.get(progress.guid)?.progress(progress));
    root.post('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: this.#folder,
      eventsEnabled: true,
    });
  }

  #began({ frameId, guid, url, suggestedFilename }: Protocol.Browser.DownloadWillBeginEvent): void {
    const { root } = this.#browser.connection;
    const page = [...this.#browser.pages.values()].find((each) => this.#browser.requests.frames.isIn(each, frameId));
    const file = join(this.#folder, guid);
    const name = shortened(suggestedFilename);
    const item = new Item(url, name, file, () => this.#items.delete(guid));
    this.#items.set(guid, item);
    const event = createCancellableEvent();
    (page?.partition ?? this.#browser.options.partition('')).emit('will-download', event, item, page);
    const cancel = () => {
      root.post('Browser.cancelDownload', { guid });
      item.cancel();
    };
    if (event.defaultPrevented) cancel();
    else if (!item.getSavePath()) {
      this.#browser.options.askWhereToSave(name).then((path) => {
        if (path) item.setSavePath(path);
        else cancel();
      }, cancel);
    }
  }
}

/** No file system here takes a longer name; the ending stays. */
function shortened(name: string): string {
  const ending = extname(name).slice(0, 32);
  let stem = name.slice(0, name.length - extname(name).length);
  while (Buffer.byteLength(stem + ending) > LONGEST_NAME) stem = [...stem].slice(0, -1).join('');
  return stem + ending;
}

class Item extends TypedEmitter<DownloadEvents> implements DownloadItem {
  readonly #url: string;
  readonly #name: string;
  /** Where Chromium writes it. */
  readonly #file: string;
  readonly #forget: () => void;
  #savePath = '';
  #received = 0;
  #total = 0;
  #isWhole = false;
  #isDone = false;

  constructor(url: string, name: string, file: string, forget: () => void) {
    super();
    this.#url = url;
    this.#name = name;
    this.#file = file;
    this.#forget = forget;
  }

  setSavePath(path: string): void {
    this.#savePath = path;
    if (this.#isWhole) void this.#finish();
  }

  getSavePath(): string {
    return this.#savePath;
  }

  getURL(): string {
    return this.#url;
  }

  getFilename(): string {
    return this.#name;
  }

  getReceivedBytes(): number {
    return this.#received;
  }

  getTotalBytes(): number {
    return this.#total;
  }

  progress({ receivedBytes, totalBytes, state }: Progress): void {
    this.#received = receivedBytes;
    this.#total = totalBytes;
    if (state === 'inProgress') this.emit('updated', createEvent(), 'progressing');
    else if (state === 'canceled') this.#end('interrupted');
    else {
      this.#isWhole = true;
      if (this.#savePath) void this.#finish();
    }
  }

  cancel(): void {
    this.#end('cancelled');
  }

  async #finish(): Promise<void> {
    try {
      await rename(this.#file, this.#savePath).catch(async (error: NodeJS.ErrnoException) => {
        if (error.code !== 'EXDEV') throw error;
        // The place is on another disk.
        await copyFile(this.#file, this.#savePath);
      });
      this.#end('completed');
    } catch {
      // A full disk or a folder that has gone: the listener hears that there is no file.
      this.#end('interrupted');
    }
  }

  #end(state: DownloadEvents['done'][1]): void {
    if (this.#isDone) return;
    this.#isDone = true;
    this.#forget();
    rm(this.#file, { force: true }).catch(() => {
      // The next start clears the folder.
    });
    this.emit('done', createEvent(), state);
  }
}
