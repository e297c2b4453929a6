/*
 * Keeps the application's state from start to exit and turns it into events. `becomeReady` opens
 * the way for whoever waits in `whenReady`; `windowClosed` leads to `quit` unless a listener takes
 * over that decision. `quit` asks the listeners first, then closes the windows, and only then
 * announces the end and calls `exit`. `fail` takes the same way after destroying the windows.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { App, AppEvents, PathName, ProcessMetric, TestSettings } from '../../contract.js';
import type { InstanceLock } from '../desktop/instance-lock.js';
import { createCancellableEvent, createEvent, TypedEmitter } from '../protocol/emitter.js';
import type { Window } from '../window/window.js';
import { memoryOf } from './process-memory.js';

/** Listeners that hold a quit let it go on within this time, or not at all. */
const HELD_QUIT_MS = 10_000;

export interface AppParts {
  appPath: string;
  version: string;
  userData: string;
  settings: TestSettings;
  lock(userData: string): InstanceLock;
  record(name: string, ...args: unknown[]): void;
  windows: Set<Window>;
  processes(): { pid: number; type: string }[];
  /** Ends Chromium and then the process. */
  exit(code: number): void;
}

export class Application extends TypedEmitter<AppEvents> implements App {
  readonly defaultApp = false;
  readonly execPath = process.execPath;
  readonly argv: readonly string[] = process.argv;
  readonly switches: string[] = [];
  readonly commandLine = {
    // An empty value still counts as one: `('lang', 'de')` adds `--lang=de`, `('lang', '')` adds
    // `--lang=`, and `('lang')` adds `--lang`.
    appendSwitch: (name: string, value?: string) => {
      this.switches.push(value === undefined ? `--${name}` : `--${name}=${value}`);
    },
  };
  readonly #parts: AppParts;
  readonly #paths: Record<PathName, string>;
  #lock: InstanceLock | null = null;
  #ready = false;
  #ended = false;
  /**
   * True while `quit` or `fail` closes windows, so that `windowClosed` doesn't take the last of
   * them for a reason to quit.
   */
  #isQuitting = false;
  #exitCode = 0;
  /** Resolved unless this application is quitting: a start that came in between would be lost with it. */
  #isStaying = Promise.resolve();

  constructor(parts: AppParts) {
    super();
    this.#parts = parts;
    const home = homedir();
    // `crashDumps` is joined once, here: a later `setPath('userData', …)` doesn't move it.
    this.#paths = {
      userData: parts.userData,
      home,
      downloads: join(home, 'Downloads'),
      crashDumps: join(parts.userData, 'Crashpad'),
    };
  }

  get isPackaged(): boolean {
    return this.#parts.settings.isPackaged;
  }

  get resourcesPath(): string {
    return this.#parts.settings.resourcesPath;
  }

  /** Whether the process is to end, so that Chromium need not be started at all. */
  get hasEnded(): boolean {
    return this.#ended;
  }

  requestSingleInstanceLock(): boolean {
    // Made at the first call, with the `userData` path of that moment; a path set later doesn't
    // reach this lock.
    this.#lock ??= this.#parts.lock(this.#paths.userData);
    return this.#lock.acquire(async (argv, cwd) => {
      await this.#isStaying;
      this.whenReady().then(() => this.emit('second-instance', createEvent(), argv, cwd));
    });
  }

  releaseLock(): void {
    this.#lock?.release();
  }

  quit(): void {
    if (this.#ended) return;
    this.#isStaying = new Promise((resolve) => {
      const calledOff = () => {
        if (!this.#ended) resolve();
      };
      // Whoever awaits the promise goes on after this time if the quit came to nothing, and never
      // if it went through. Without `unref` the timer alone would keep the process alive.
      setTimeout(calledOff, HELD_QUIT_MS).unref();
    });
    const event = createCancellableEvent();
    this.emit('before-quit', event);
    // `emit` is synchronous, so a listener that calls `quit` itself may have brought it to its end
    // already.
    if (event.defaultPrevented || this.#ended) return;
    this.#isQuitting = true;
    // A copy, since closing can change the set. The first window that stays open calls off the
    // quit: if the second of three does, the first is gone and the third is never asked.
    for (const window of [...this.#parts.windows]) {
      window.close();
      if (!window.isDestroyed()) {
        this.#isQuitting = false;
        return;
      }
    }
    // Set before the events, so that a listener that calls `quit` again returns at once and `exit`
    // is called once.
    this.#ended = true;
    this.emit('will-quit', createCancellableEvent());
    this.emit('quit', createEvent());
    this.#parts.exit(this.#exitCode);
  }

  /** Chromium is missing or has ended: what is left is to quit, which the shell can use for its teardown. */
  fail(): void {
    this.#exitCode = 1;
    this.#isQuitting = true;
    for (const window of [...this.#parts.windows]) window.destroy();
    this.quit();
  }

  windowClosed(): void {
    if (this.#parts.windows.size || this.#isQuitting || this.#ended) return;
    if (this.listenerCount('window-all-closed')) this.emit('window-all-closed', createEvent());
    else this.quit();
  }

  becomeReady(): void {
    // Set before the event: `whenReady`, called from a listener of it, would otherwise wait for an
    // event that has passed.
    this.#ready = true;
    this.emit('ready', createEvent());
  }

  whenReady(): Promise<void> {
    if (this.#ready) return Promise.resolve();
    return new Promise((resolve) => this.once('ready', () => resolve()));
  }

  isReady(): boolean {
    return this.#ready;
  }

  getAppPath(): string {
    return this.#parts.appPath;
  }

  getVersion(): string {
    return this.#parts.version;
  }

  getLocale(): string {
    return Intl.DateTimeFormat().resolvedOptions().locale;
  }

  getPath(name: PathName): string {
    return this.#paths[name];
  }

  setPath(name: PathName, folder: string): void {
    this.#paths[name] = folder;
  }

  disableHardwareAcceleration(): void {
    this.commandLine.appendSwitch('disable-gpu');
  }

  setName(text: string): void {
    this.#parts.record('app.setName', text);
  }

  setAppUserModelId(text: string): void {
    this.#parts.record('app.setAppUserModelId', text);
  }

  setAboutPanelOptions(options: { applicationName: string; copyright: string }): void {
    this.#parts.record('app.setAboutPanelOptions', options);
  }

  setAsDefaultProtocolClient(scheme: string, exec?: string, args?: string[]): boolean {
    this.#parts.record('app.setAsDefaultProtocolClient', scheme, exec, args);
    return false;
  }

  getAppMetrics(): ProcessMetric[] {
    return this.#parts
      .processes()
      .map(({ pid, type }) => ({ pid, type, memory: { workingSetSize: memoryOf(pid) } }))
      .filter(({ memory }) => memory.workingSetSize > 0);
  }
}
