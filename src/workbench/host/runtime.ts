/*
 * Ties the agent's browser runtime to the workbench. The runtime is built once, with callbacks
 * that read the workbench's maps and drive its controllers, and a server is started in front of it
 * on demand. Events come back through one handler, which first brings the workbench up to date and
 * then passes them to the UI. The runtime, the server's promise and the finished server are kept
 * on the workbench; the quit clears the two server fields, and a start still under way recognises
 * the quit by that.
 */
import { errorText, textOf } from '../../base/text.js';
import {
  ElectronBrowserRuntime,
  EVENT_TYPES,
  type RuntimeEvent,
  startBrowserRuntimeServer,
  type TabController,
} from '../../browser-runtime/index.js';
import type { NavigationTransaction } from '../model/index.js';
import { _publishBrowserOperatingState } from './operating-state.js';
import { syncSessionBackgroundThrottling } from './throttling.js';
import type { BrowserWorkbench } from './workbench.js';

export type RunningServer = Awaited<ReturnType<typeof startBrowserRuntimeServer>>;

/** What happens in the runtime and the UI shows; nothing else of it leaves the shell. */
export const FORWARDED_BROWSER_EVENTS = [
  EVENT_TYPES.NAVIGATION_STARTED,
  EVENT_TYPES.NAVIGATION_COMPLETED,
  EVENT_TYPES.NAVIGATION_FAILED,
  EVENT_TYPES.CONTROL_STATE,
  EVENT_TYPES.ACTION_STARTED,
  EVENT_TYPES.ACTION_COMPLETED,
  EVENT_TYPES.ACTION_FAILED,
  EVENT_TYPES.CAPTCHA_DETECTED,
  EVENT_TYPES.CAPTCHA_CLEARED,
  EVENT_TYPES.DIALOG_OPENED,
  EVENT_TYPES.DIALOG_CLOSED,
  EVENT_TYPES.DOWNLOAD_STARTED,
  EVENT_TYPES.DOWNLOAD_UPDATED,
  EVENT_TYPES.TAB_CREATED,
  EVENT_TYPES.TAB_CLOSED,
  EVENT_TYPES.TAB_ACTIVATED,
  EVENT_TYPES.SELECTOR_INVALIDATED,
  EVENT_TYPES.OBSERVE_REQUIRED,
  EVENT_TYPES.BROWSER_CONTEXT_UPDATED,
  EVENT_TYPES.RENDER_PROCESS_GONE,
  EVENT_TYPES.RENDER_PROCESS_UNRESPONSIVE,
  EVENT_TYPES.RENDER_PROCESS_RESPONSIVE,
  EVENT_TYPES.USER_INTERVENED,
] as const;

/** The one runtime of this process, built on first use. */
export function ensureBrowserRuntime(host: BrowserWorkbench): ElectronBrowserRuntime {
  // The field is set only after the constructor has returned, so a constructor that throws leaves
  // it null and the next call builds anew.
  if (host.browserRuntime) return host.browserRuntime;
  const { browserNavigationController: navigation, browserSessionController: sessions, options } = host;
  const runtime = new ElectronBrowserRuntime({
    getView: (tabId) => {
      const id = textOf(tabId) || 'main';
      // A view can still be registered after its page was destroyed; the runtime gets null for it.
      // The assertion holds because `livePage` has just found the view in the same map.
      return host.livePage(id) ? host.browserViews.get(id)! : null;
    },
    getViewEpoch: (tabId) => host.viewEpochById.get(textOf(tabId)) ?? 0,
    resolveActiveTab: (sessionId) => sessions.activeTabId(sessionId),
    createPagePopup: (request) => host.browserPopupController.create(request),
    // `waitForResult` comes after the spread, so it overrides whatever the command itself says.
    runNavigationCommand: (command) => navigation.run({ ...command, waitForResult: true }),
    assertNavigationCurrent: (transaction) => navigation.assertCurrent(transaction as NavigationTransaction),
    releaseNavigation: (transaction) => navigation.release(transaction as NavigationTransaction),
    log: (text) => host._browserLog(text),
    downloadsPath: options.engine.app.getPath('downloads'),
    operatingVisuals: process.env.ELECTRON_BROWSER_OPERATING_VISUALS !== '0',
    postClickSettle: process.env.ELECTRON_BROWSER_POST_CLICK_SETTLE !== '0',
    // When no tab is named, the session's active one is renewed. Throttling is worked out anew at
    // the start and at the end of an action, since either can change whether the session counts as
    // operating.
    onActionActivity: (sessionId, tabId, active) => {
      const reason = active ? 'agent-action-active' : 'agent-action-finished';
      host._touchMaterializedView(tabId || host.activeViewId(sessionId), reason);
      syncSessionBackgroundThrottling(host, sessionId);
    },
    onOperatingStateChange: (sessionId, tabId, active) => {
      const reason = active ? 'agent-operating-started' : 'agent-operating-finished';
      host._touchMaterializedView(tabId || host.activeViewId(sessionId), reason);
      _publishBrowserOperatingState(host, sessionId, active);
      syncSessionBackgroundThrottling(host, sessionId);
    },
    tabController: tabControllerOf(host),
  });
  host.browserRuntime = runtime;
  // Reached once per runtime because of the early return above; a second subscription would send
  // the UI each event twice.
  for (const type of FORWARDED_BROWSER_EVENTS) {
    runtime.eventBus.on(type, (event) => _handleBrowserRuntimeEvent(host, event));
  }
  return runtime;
}

/** Every backend of this process gets the same server; a start that failed stays failed until the quit. */
export function ensureBrowserRuntimeServer(host: BrowserWorkbench): Promise<RunningServer> {
  // The promise is kept, not the server, so that calls made while the start is still running share
  // it instead of starting a second server.
  if (host.browserRuntimeServerPromise) return host.browserRuntimeServerPromise;
  // This callback runs after the assignment below at the earliest, so `started` is already in the
  // field unless something cleared it. If the quit came during the start, the field is null, the
  // comparison fails and the server is closed here.
  const started = startServer(host).then((server) => {
    // The quit may have come first, and then nobody else would close it.
    if (host.browserRuntimeServerPromise === started) host.browserRuntimeServerInfo = server;
    else closeServer(host, server);
    return server;
  });
  host.browserRuntimeServerPromise = started;
  return started;
}

/** When the agent has gone without ending them: the tabs are the user's again. */
export function endAgentTurns(host: BrowserWorkbench, reason: string): void {
  // Without a runtime the whole chain is skipped, the `catch` included; none is built just to end
  // turns.
  host.browserRuntime
    ?.endAllControl(reason)
    .catch((error) => host._browserLog(`ending the agent's turns failed: ${errorText(error)}`));
}

/** For the quit, which waits for neither. */
export function closeBrowserRuntime(host: BrowserWorkbench): void {
  // Both fields are cleared before anything closes. A server that is already up is closed from
  // here, one still starting by the callback of its start.
  const server = host.browserRuntimeServerInfo;
  host.browserRuntimeServerInfo = null;
  host.browserRuntimeServerPromise = null;
  if (server) closeServer(host, server);
  host.browserRuntime?.stop().catch((error) => host._browserLog(`runtime stop failed: ${errorText(error)}`));
}

/** Runs inside the runtime's own step: what it changes holds before the runtime goes on, and before the UI is told. */
export function _handleBrowserRuntimeEvent(host: BrowserWorkbench, { type, payload }: RuntimeEvent): void {
  const facts = payload as Record<string, unknown>;
  if (type === EVENT_TYPES.USER_INTERVENED) {
    // An agent's navigation that began before the takeover must not publish its result.
    const tabId = textOf(facts.tabId || facts.id);
    if (tabId) host.browserNavigationController.cancelTab(tabId);
  }
  // Used for control events only; a takeover's `id` may have been read as a tab id above.
  const sessionId = textOf(facts.id || facts.workbenchId);
  if (sessionId && type === EVENT_TYPES.CONTROL_STATE) followControl(host, sessionId, facts);
  host._sendBrowserEvent(type, payload);
}

function followControl(host: BrowserWorkbench, sessionId: string, facts: Record<string, unknown>): void {
  // Anything but a literal `true` counts as the end of control.
  const isActive = facts.active === true;
  const tabId = textOf(facts.activeTabId) || host.activeViewId(sessionId);
  host._touchMaterializedView(tabId, isActive ? 'agent-control-started' : 'agent-control-finished');
  // `flagSessionIntervention` falls back on this anchor when the UI names no tab, so it has to
  // outlast the turn for as long as the session still operates.
  if (isActive) host.anchorBySession.set(sessionId, tabId);
  // An action of the ended turn may still be running in the anchor.
  else if (!host.isSessionOperating(sessionId)) host.anchorBySession.delete(sessionId);
  syncSessionBackgroundThrottling(host, sessionId);
}

/**
 * Being async, it turns an error from building the runtime into a rejected promise, so the caller
 * never sees a synchronous throw.
 */
async function startServer(host: BrowserWorkbench): Promise<RunningServer> {
  const server = await startBrowserRuntimeServer({
    runtime: ensureBrowserRuntime(host),
    log: (text) => host._browserLog(text),
  });
  host._browserLog(`runtime rpc listening at ${server.url}`);
  return server;
}

/**
 * Not awaited: a close that fails is only logged.
 */
function closeServer(host: BrowserWorkbench, server: RunningServer): void {
  server.close().catch((error) => host._browserLog(`runtime rpc close failed: ${errorText(error)}`));
}

/**
 * The tab operations that the runtime may ask for. Opening and switching carry 'agent', which sets
 * them apart from the user's own calls to the tab manager.
 */
function tabControllerOf(host: BrowserWorkbench): TabController {
  const { browserTabManager: tabs, browserSessionController: sessions } = host;
  return {
    openTab: (sessionId, url) => tabs.addTab(sessionId, url, 'agent'),
    switchTab: (sessionId, tabId) => tabs.setActiveTab(sessionId, tabId, 'agent'),
    // Goes through the workbench and not straight to the tab manager, because `removeTab` first
    // cancels the tab's navigation.
    closeTab: (sessionId, tabId) => host.removeTab(sessionId, tabId),
    materializeTab: (sessionId, tabId) => tabs.ensureTabMaterialized(sessionId, tabId),
    resolveTab: (sessionId, reference) => sessions.resolveTabRef(sessionId, textOf(reference)),
  };
}
