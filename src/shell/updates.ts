/*
 * Answers the page's two update requests, to check for a release and to apply it. Both get the
 * updater through getAutoUpdater, which loads it once and keeps it. A check only reports; applying
 * looks the release up again, then either downloads it and schedules the restart, or hands the
 * user an address or command to follow. Each step of applying goes through emitUpdateProgress,
 * which logs it and sends it to the windows, while the request itself is answered once at the end.
 */
import { errorText } from '../base/text.js';
import type { RequestHandlers, UpdateApplyResult, UpdateProgress, UpdateStatus } from '../bridge/index.js';
import type { Engine, UpdateInfo, Updater } from '../engine/contract.js';
import { PRODUCT_SITE } from './vendor.js';

/** macOS replaces only signed applications, so there the user installs by hand. */
const MAC_IN_PLACE_UPDATE = false;
/** The page gets its answer, and the user reads it, before everything closes. */
const INSTALL_DELAY_MS = 400;
const DEV_BUILD_COMMAND = 'git pull（开发构建不使用应用内更新）';

type CheckResult = Awaited<ReturnType<Updater['checkForUpdates']>>;

/**
 * isPackaged is asked again at each check and apply. Without a platform, process.platform decides
 * how an update is installed.
 */
export interface UpdateOptions {
  engine: Pick<Engine, 'app' | 'shell' | 'BrowserWindow'>;
  isPackaged(): boolean;
  log(text: string): void;
  platform?: NodeJS.Platform;
}

/** Installs the next release when the user asks for it, and never by itself. */
export class Updates {
  readonly #options: UpdateOptions;
  /** Made at the first use. A failed try is forgotten. */
  #updater: Promise<Updater | null> | null = null;
  /**
   * Set before the first await in applyUpdates, so a second call is refused even while the updater
   * is still loading.
   */
  #updateInFlight = false;
  /**
   * Set just before quitAndInstall, when the apply request has long been answered. Until then a
   * failed step rejects and applyUpdates reports it; an 'error' event that was reported as well
   * would reach the page twice.
   */
  #isInstalling = false;

  constructor(options: UpdateOptions) {
    this.#options = options;
  }

  /**
   * Rejections become ordinary answers here. A second apply is refused outside the try of
   * applyUpdates, so its refusal comes through this catch and sends no 'error' progress into the
   * update that is still running.
   */
  get handlers(): Pick<RequestHandlers, 'quor:updates:check' | 'quor:updates:apply'> {
    return {
      'quor:updates:check': () =>
        this.checkUpdates().catch((error) => ({
          supported: true,
          error: 'check-failed',
          message: errorText(error),
          fetchedAt: Date.now(),
        })),
      'quor:updates:apply': () =>
        this.applyUpdates().catch((error) => ({ ok: false, error: 'apply-failed', message: errorText(error) })),
    };
  }

  /**
   * Downloads nothing. `behind` is a flag and not a count of releases. With 1.2.0 running and
   * 1.3.0 on offer, behind is 1 and both targetVersion and targetSha are '1.3.0'; when nothing
   * newer is on offer, behind is 0 and targetSha is left out, though targetVersion still names the
   * release found.
   */
  async checkUpdates(): Promise<UpdateStatus> {
    const { engine, isPackaged } = this.#options;
    const unsupported = (reason: string, message: string) => ({
      supported: false,
      reason,
      message,
      fetchedAt: Date.now(),
    });
    if (!isPackaged()) {
      return unsupported('dev-build', '开发构建不使用应用内更新——直接更新源码检出即可。');
    }
    const updater = await this.getAutoUpdater();
    if (!updater) return unsupported('updater-unavailable', '更新组件不可用。');
    const result = await updater.checkForUpdates();
    // A check without a result gives an empty object, so the optional fields below are left out
    // instead of failing here. Release notes that are not a plain string are left out too.
    const { version, releaseNotes, releaseDate } = result?.updateInfo ?? ({} as Partial<UpdateInfo>);
    const isAvailable = this.#isAvailable(result);
    return {
      supported: true,
      behind: isAvailable ? 1 : 0,
      currentVersion: engine.app.getVersion(),
      ...(version && { targetVersion: version }),
      ...(version && isAvailable && { targetSha: version }),
      ...(typeof releaseNotes === 'string' && { releaseNotes }),
      ...(releaseDate && { releaseDate }),
      commits: [],
      fetchedAt: Date.now(),
    };
  }

  async applyUpdates(): Promise<UpdateApplyResult> {
    if (this.#updateInFlight) throw new Error('已有更新正在进行。');
    this.#updateInFlight = true;
    try {
      const updater = await this.getAutoUpdater();
      // The await matters: without it a rejected install would pass by the catch below, and the
      // finally would clear the flag while the download still runs.
      return await (updater ? this.#install(updater) : this.#leaveToUser(DEV_BUILD_COMMAND));
    } catch (error) {
      return this.#fail('apply-failed', errorText(error));
    } finally {
      this.#updateInFlight = false;
    }
  }

  /** Null outside a packaged build, and when it can't be loaded. */
  async getAutoUpdater(): Promise<Updater | null> {
    if (!this.#options.isPackaged()) return null;
    // The promise is kept before it settles, so overlapping calls share one load and the listeners
    // are attached to the updater once.
    this.#updater ??= this.#loadUpdater();
    const updater = await this.#updater;
    if (!updater) this.#updater = null;
    return updater;
  }

  /**
   * The payload overrides the defaults but not the time, which is set last. A step that gives no
   * percent or error sends null for them, so the page gets the same fields at each stage.
   */
  emitUpdateProgress(payload: Partial<UpdateProgress>): void {
    const progress = { stage: 'idle', message: '', percent: null, error: null, ...payload, at: Date.now() };
    this.#log(`${progress.stage}: ${progress.message || progress.error}`);
    for (const window of this.#options.engine.BrowserWindow.getAllWindows()) {
      if (!window.isDestroyed() && !window.webContents.isDestroyed()) {
        window.webContents.send('quor:updates:progress', progress);
      }
    }
  }

  /**
   * Failures end as null and not as a rejection. getAutoUpdater relies on that: it forgets a null,
   * but a rejected promise would stay stored and fail each later call.
   */
  async #loadUpdater(): Promise<Updater | null> {
    const { app } = this.#options.engine;
    try {
      if (!app.loadUpdater) throw new Error('This engine has none');
      const updater = await app.loadUpdater();
      // With both switches off, a download starts only from #install, and simply quitting the
      // application installs nothing.
      updater.autoDownload = false;
      updater.autoInstallOnAppQuit = false;
      const log = (line: unknown) => this.#log(errorText(line));
      updater.logger = { debug: () => {}, info: log, warn: log, error: log };
      // An event that nobody hears would end the shell. Whoever asked gets the failure too, but when the installer
      // doesn't start, nobody asks any more.
      updater.on('error', (error) => {
        if (this.#isInstalling) this.#fail('apply-failed', errorText(error));
        this.#isInstalling = false;
      });
      updater.on('download-progress', (progress) => {
        // A percent that is not a number rounds to NaN and becomes 0; 41.6 becomes 42.
        const percent = Math.round(progress.percent) || 0;
        this.emitUpdateProgress({ stage: 'fetch', message: `正在下载更新… ${percent}%`, percent });
      });
      return updater;
    } catch (error) {
      this.#log(`updater unavailable: ${errorText(error)}`);
      return null;
    }
  }

  /**
   * Looks the release up itself, so it needs no earlier checkUpdates. A rejection from any awaited
   * step ends in the catch of applyUpdates. While the download is awaited, the 'download-progress'
   * listener sends the 'fetch' steps between 'prepare' and 'restart'.
   */
  async #install(updater: Updater): Promise<UpdateApplyResult> {
    const { engine, platform = process.platform } = this.#options;
    this.emitUpdateProgress({ stage: 'prepare', message: '正在获取最新版本信息…', percent: 0 });
    const result = await updater.checkForUpdates();
    if (!result?.updateInfo || !this.#isAvailable(result)) return this.#fail('no-update', '当前已是最新版本。');
    // Leaves before the download: the browser fetches the image, and the answer says `manual`
    // instead of `handedOff`.
    if (platform === 'darwin' && !MAC_IN_PLACE_UPDATE) {
      const address = diskImageAddress(updater, result.updateInfo);
      await engine.shell.openExternal(address);
      this.#log(`unsigned mac build; opened ${address} for manual install of v${result.updateInfo.version}`);
      return this.#leaveToUser(address);
    }
    await updater.downloadUpdate();
    this.emitUpdateProgress({ stage: 'restart', message: '正在安装新版本并重启…', percent: 100 });
    // The answer below goes out first. By the time this runs no caller is left to catch an error,
    // so it is caught here and sent as progress.
    setTimeout(() => {
      this.#isInstalling = true;
      try {
        updater.quitAndInstall(false, true);
      } catch (error) {
        this.#fail('apply-failed', errorText(error));
      }
    }, INSTALL_DELAY_MS);
    return { ok: true, handedOff: true };
  }

  /**
   * The updater's own verdict wins, even when it is false. Only when it gives none are the
   * versions compared, and then any difference counts, without regard to which is higher. No
   * result or no version means no update.
   */
  #isAvailable(result: CheckResult): boolean {
    const version = result?.updateInfo?.version;
    return result?.isUpdateAvailable ?? Boolean(version && version !== this.#options.engine.app.getVersion());
  }

  /**
   * The same text serves as progress message and as answer: a command to run or an address to
   * open.
   */
  #leaveToUser(command: string): UpdateApplyResult {
    this.emitUpdateProgress({ stage: 'manual', message: command });
    return { ok: true, manual: true, command };
  }

  #fail(error: string, message: string): UpdateApplyResult {
    this.emitUpdateProgress({ stage: 'error', error, message });
    return { ok: false, error, message };
  }

  #log(line: string): void {
    this.#options.log(`[updates] ${line}`);
  }
}

/** The release's disk image, or where the product's site offers it. */
function diskImageAddress(updater: Updater, { files = [] }: UpdateInfo): string {
  // Only the ending counts, in upper or lower case. With feed 'base//' and file 'App.dmg' the
  // result is 'base/App.dmg', as trailing slashes are cut before joining. If either the image or
  // the feed is lacking, the download page is used.
  const image = files.find(({ url }) => url.toLowerCase().endsWith('.dmg'));
  const feed = updater.getFeedURL()?.replace(/\/+$/, '');
  return image && feed ? `${feed}/${image.url}` : `${PRODUCT_SITE}/#download`;
}
