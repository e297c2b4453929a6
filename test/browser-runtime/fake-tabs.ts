/*
 * Runs the real browser runtime over fake pages, so that tests can follow its tabs without a
 * browser. The fakes keep the handlers that the runtime installs and give fixed answers, while a
 * page's address and its destroyed state are plain fields for a test to change. Opening a tab
 * stores a page under its id, and the runtime finds it there through the view lookup.
 */
import { type BrowserRuntimeOptions, ElectronBrowserRuntime } from '../../src/browser-runtime/index.js';
import { TypedEmitter } from '../../src/engine/chromium/protocol/emitter.js';
import type {
  PermissionCheckHandler,
  PermissionRequestHandler,
  SessionEvents,
  WebContents,
  WebContentsEvents,
  WindowOpenHandler,
} from '../../src/engine/contract.js';
import { FakeDebugger } from './cdp/fake-page.js';

/** Does nothing by itself; it only holds what is installed on it. */
export class FakeSession extends TypedEmitter<SessionEvents> {
  permissionRequest: PermissionRequestHandler | null = null;
  permissionCheck: PermissionCheckHandler | null = null;

  setPermissionRequestHandler = (handler: PermissionRequestHandler | null) => {
    this.permissionRequest = handler;
  };
  setPermissionCheckHandler = (handler: PermissionCheckHandler | null) => {
    this.permissionCheck = handler;
  };
}

/** A page whose debugger answers every command at once. */
export class FakePage extends TypedEmitter<WebContentsEvents> {
  readonly debugger = new FakeDebugger();
  session = new FakeSession();
  url = 'http://site/';
  isGone = false;

  constructor() {
    super();
    // Every command gets an empty object, so code that awaits an answer goes on but finds no data
    // in it.
    this.debugger.respond = () => ({});
  }

  isDestroyed = () => this.isGone;
  isCrashed = () => false;
  isLoading = () => false;
  getURL = () => this.url;
  getTitle = () => 'Title';
  openHandler: WindowOpenHandler | null = null;
  setWindowOpenHandler = (handler: WindowOpenHandler | null) => {
    this.openHandler = handler;
  };
}

/** A runtime over tabs that have no browser, and all that it publishes. */
export function startTabs(options: BrowserRuntimeOptions = {}) {
  const pages = new Map<string, FakePage>();
  const events: { type: string; payload: Record<string, unknown> }[] = [];
  const runtime = new ElectronBrowserRuntime({
    operatingVisuals: false,
    // Looks the tab up anew on each call, so replacing or deleting a page in the map takes effect
    // at once. The given options are spread after this and can replace it.
    getView: (tabId) => {
      const page = pages.get(tabId);
      return page ? { webContents: page as unknown as WebContents } : null;
    },
    ...options,
  });
  // The method is taken off its object, so it has to be called with the bus as its receiver.
  // Events published while the runtime was being constructed are not recorded.
  const { emit } = runtime.eventBus;
  runtime.eventBus.emit = (type, payload) => {
    const event = emit.call(runtime.eventBus, type, payload as never);
    // Recorded after the delivery, so an event that a handler publishes stands before the one that
    // caused it.
    events.push(event as never);
    return event as never;
  };
  /** Gives the tab a new page, and the runtime's record for it. */
  const open = (tabId: string, session = new FakeSession()) => {
    // The page is in the map before the tab is registered, so a lookup during registration finds
    // it. Tabs share a session only if the same one is passed in.
    const page = new FakePage();
    page.session = session;
    pages.set(tabId, page);
    return runtime.registerWorkbench(tabId);
  };
  return { runtime, pages, events, open };
}
