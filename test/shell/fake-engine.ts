/*
 * Plays the engine for tests of shell code, with plain objects whose state a test can change at
 * will. `fakeEngine` notes calls in one ordered list and passes events to listeners through
 * `raise`, while `fakeWindow` gives a window and its page. The returned objects are the live ones,
 * so a field set or a window pushed later is what the code under test sees next. The casts cover
 * only the members written here; code that calls a different one fails at run time.
 */
import { EventEmitter } from 'node:events';
import type { App, BrowserWindow, Engine, EngineEvent, IpcEvent, WebContents } from '../../src/engine/contract.js';

/**
 * The flag is read through a getter, so it has to be read from the event after the listeners have
 * run. A copy taken earlier stays false.
 */
export function cancellable(): EngineEvent {
  let defaultPrevented = false;
  return {
    preventDefault: () => {
      defaultPrevented = true;
    },
    get defaultPrevented() {
      return defaultPrevented;
    },
  };
}

/** A window with a loaded page; set the fields to play other states. */
export function fakeWindow() {
  const page = {
    url: 'file:///ui/index.html',
    loading: false,
    crashed: false,
    destroyed: false,
    sent: [] as unknown[][],
    mainFrame: { url: 'file:///ui/index.html' },
    getURL: () => page.url,
    isLoadingMainFrame: () => page.loading,
    isCrashed: () => page.crashed,
    isDestroyed: () => page.destroyed,
    // Keeps the whole argument list as one entry: `send('a', 1)` adds `['a', 1]`.
    send: (...message: unknown[]) => {
      page.sent.push(message);
    },
  };
  const window = {
    webContents: page as unknown as WebContents,
    calls: [] as string[],
    minimized: false,
    visible: true,
    // Window and page share one flag, so they are destroyed together.
    isDestroyed: () => page.destroyed,
    isMinimized: () => window.minimized,
    isVisible: () => window.visible,
    // These three only note the call. `minimized` and `visible` keep their values until the test
    // changes them.
    restore: () => window.calls.push('restore'),
    show: () => window.calls.push('show'),
    focus: () => window.calls.push('focus'),
  };
  // Passing undefined gives the main frame as well, so a message without a frame needs an explicit
  // null.
  const from = (senderFrame: unknown = page.mainFrame): IpcEvent =>
    ({ sender: page, senderFrame }) as unknown as IpcEvent;
  return { page, window, asWindow: window as unknown as BrowserWindow, from };
}

/** An application whose calls are noted in order. `raise` gives the event to the listeners. */
export function fakeEngine(options: { lock?: boolean; argv?: string[]; defaultApp?: boolean; appPath: string }) {
  const calls: unknown[][] = [];
  const note =
    (name: string) =>
    (...args: unknown[]) => {
      calls.push([name, ...args]);
    };
  const events = new EventEmitter();
  const power = new EventEmitter();
  const windows: BrowserWindow[] = [];
  const paths: Record<string, string> = { userData: options.appPath };
  // `Object.assign` returns the emitter itself, so listeners added on `app` are the ones that
  // `raise` reaches through `events`.
  const app = Object.assign(events, {
    isPackaged: false,
    defaultApp: options.defaultApp ?? false,
    resourcesPath: '',
    execPath: '/opt/engine',
    argv: options.argv ?? ['/opt/engine'],
    requestSingleInstanceLock: () => {
      // Notes the `userData` folder as it is at this moment, which shows whether `setPath` came
      // before the lock.
      calls.push(['lock', paths.userData]);
      return options.lock ?? true;
    },
    quit: note('quit'),
    getAppPath: () => options.appPath,
    getVersion: () => '1.2.3',
    getPath: (name: string) => paths[name],
    setPath: (name: string, folder: string) => {
      paths[name] = folder;
    },
    disableHardwareAcceleration: note('disableHardwareAcceleration'),
    commandLine: { appendSwitch: note('appendSwitch') },
    setName: note('setName'),
    setAppUserModelId: note('setAppUserModelId'),
    setAboutPanelOptions: () => {},
    setAsDefaultProtocolClient: (...args: unknown[]) => {
      calls.push(['protocol client', ...args]);
      return true;
    },
  });
  const engine = {
    app: app as unknown as App,
    powerMonitor: power,
    crashReporter: { start: () => {} },
    BrowserWindow: { getAllWindows: () => windows },
  } as unknown as Engine;
  // Emitting is synchronous, so the returned event already shows a `preventDefault` made directly
  // in a listener. Power events do not pass here; a test emits them on `power`.
  const raise = (name: string, ...args: unknown[]) => {
    const event = cancellable();
    events.emit(name, event, ...args);
    return event;
  };
  return { engine, calls, windows, power, raise };
}
