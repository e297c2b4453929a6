import { rmSync } from 'node:fs';
import { copyFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { giveName, numberedPaths, shortened } from '../../../base/free-names.js';
import type { DownloadEvents, DownloadItem } from '../../contract.js';
import type { Browser } from '../browser.js';
import { createCancellableEvent, createEvent, TypedEmitter } from '../protocol/emitter.js';

const CHROMIUM_LIST = 'chrome://downloads';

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
    // Chromium asks before it closes a window that would end a download. Whoever stays is shown its own list of downloads,
    // in a browser window that has no place here.
    const endList = ({ targetInfo: { url, targetId } }: Protocol.Target.TargetInfoChangedEvent) => {
      if (url.startsWith(CHROMIUM_LIST)) root.post('Target.closeTarget', { targetId });
    };
    root.on('Target.targetCreated', endList);
    root.on('Target.targetInfoChanged', endList);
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
        if (path) item.saveOver(path);
        else cancel();
      }, cancel);
    }
  }
}

class Item extends TypedEmitter<DownloadEvents> implements DownloadItem {
  readonly #url: string;
  readonly #name: string;
  /** Where Chromium writes it. */
  readonly #file: string;
  readonly #forget: () => void;
  #savePath = '';
  #mayReplace = false;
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

  /** The user has chosen this place, and agreed to replace what lies there. */
  saveOver(path: string): void {
    this.#mayReplace = true;
    this.setSavePath(path);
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
    else if (!this.#isWhole) {
      this.#isWhole = true;
      if (this.#savePath) void this.#finish();
    }
  }

  cancel(): void {
    this.#end('cancelled');
  }

  async #finish(): Promise<void> {
    const folder = dirname(this.#savePath);
    // Into the right folder first: from another disk it has to be copied, and nobody may take a part for the file.
    const moved = join(folder, `.${basename(this.#file)}.part`);
    try {
      await rename(this.#file, moved).catch(async (error: NodeJS.ErrnoException) => {
        if (error.code !== 'EXDEV') throw error;
        await copyFile(this.#file, moved);
      });
      if (this.#mayReplace) await rename(moved, this.#savePath);
      else await this.#takeFreeName(moved, folder);
      this.#end('completed');
    } catch {
      // A full disk or a folder that has gone: the listener hears that there is no file.
      await rm(moved, { force: true }).catch(() => {});
      this.#end('interrupted');
    }
  }

  /** Since the place was chosen, somebody else may have put a file there. */
  async #takeFreeName(file: string, folder: string): Promise<void> {
    for (const path of numberedPaths(folder, basename(this.#savePath))) {
      if (!(await giveName(file, path))) continue;
      this.#savePath = path;
      return;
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
