/*
 * Plays the updater's part against a plain HTTP feed. A check fetches the release and keeps it, a
 * download takes its first file and keeps the bytes once the digest fits, and the installation
 * writes them while the application quits. The calls need that order, as each builds on what the
 * one before has stored.
 */
import { createHash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import type { App, UpdateInfo, Updater } from '../../src/engine/contract.js';

/** What the feed's `latest.json` says. */
export interface Release extends UpdateInfo {
  files: { url: string; sha256: string }[];
}

/**
 * An updater over a feed of files. An installer is a file that gets written to `installed` once the application has
 * quit, if its digest is the one that the feed names.
 */
export class FeedUpdater extends EventEmitter implements Updater {
  autoDownload = true;
  autoInstallOnAppQuit = true;
  logger: unknown = null;
  readonly #app: App;
  readonly #feed: string;
  readonly #installed: string;
  #release: Release | null = null;
  #installer: Buffer | null = null;

  constructor(app: App, feed: string, installed: string) {
    super();
    this.#app = app;
    this.#feed = feed;
    this.#installed = installed;
  }

  getFeedURL(): string {
    return this.#feed;
  }

  async checkForUpdates() {
    try {
      this.#release = JSON.parse((await this.#get('latest.json')).toString()) as Release;
      return { updateInfo: this.#release };
    } catch (error) {
      // A failure is both raised as an event and thrown, so listeners and the caller each learn of
      // it.
      this.emit('error', error);
      throw error;
    }
  }

  async downloadUpdate(): Promise<void> {
    const [file] = this.#release!.files;
    this.emit('download-progress', { percent: 42.6 });
    const installer = await this.#get(file!.url);
    // Compared before anything is stored, so a wrong file never becomes the installer.
    if (createHash('sha256').update(installer).digest('hex') !== file!.sha256) {
      throw new Error('The installer is not the one that was released');
    }
    this.#installer = installer;
  }

  quitAndInstall(_silent: boolean, runAfter: boolean): void {
    // With the old file gone, one found later was written by this quit.
    rmSync(this.#installed, { force: true });
    // Written synchronously, because the process doesn't wait for pending work once it quits.
    this.#app.on('quit', () => writeFileSync(this.#installed, `${this.#installer}, then start: ${runAfter}`));
    this.#app.quit();
  }

  async #get(path: string): Promise<Buffer> {
    const response = await fetch(`${this.#feed}/${path}`);
    if (!response.ok) throw new Error(`The feed answered ${response.status}`);
    return Buffer.from(await response.arrayBuffer());
  }
}
