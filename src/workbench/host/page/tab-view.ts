import { installBrowserRequestGuard } from '../../../browser-runtime/index.js';
import type { WebContentsView } from '../../../engine/contract.js';
import type { TabViewOptions } from '../../model/index.js';
import { applyFitZoom, paneBounds, roundCorners } from '../pane.js';
import { partitionOf } from '../partitions.js';
import type { BrowserWorkbench } from '../workbench.js';
import { TabPage } from './tab-page.js';

/**
 * Builds a tab's native view, enters it into the registry and starts its first load. The only place where one is made.
 * Throws when there is no room, or when a step fails; then nothing of the view is left. The caller registers the tab with
 * the runtime.
 */
export function _createTabView(
  host: BrowserWorkbench,
  tabId: string,
  sessionId: string,
  url: string,
  options: TabViewOptions & { view?: WebContentsView } = {},
): WebContentsView {
  const { browserPresentation, browserResourceGovernor, browserTabManager, browserViewLifecycle } = host;
  if (!options.admitted) browserResourceGovernor.evictToAdmit();
  const { maxTotalViews } = host.limits;
  const closing = browserViewLifecycle.pendingViews().filter((view) => !host.overlayViews.has(view));
  if (host.browserViews.size + closing.length >= maxTotalViews) {
    throw new Error(`Browser view limit reached (${maxTotalViews})`);
  }
  const session = partitionOf(host, sessionId);
  installBrowserRequestGuard(session, host.options.protectedFiles);
  const view = options.view ?? newView(host, sessionId);

  const before = { epoch: host.viewEpochById.get(tabId), revision: host.documentRevisionByView.get(tabId) };
  const isKnown = before.epoch !== undefined || browserPresentation.tabSnapshot(sessionId, tabId) !== null;
  let isPresented = false;
  try {
    // The UI's placeholder shows until the page has painted.
    view.setBackgroundColor('#00000000');
    // A page without a ground of its own stands on the browser's: white, or dark where it wants that. Chromium takes it
    // over with the next document only, so it must be there before that.
    const giveGround = () => view.setBackgroundColor('#ffffffff');
    if (url && url !== 'about:blank') giveGround();
    else view.webContents?.once('did-start-navigation', giveGround);
    roundCorners(view);
    view.setVisible(false);

    const viewEpoch = (before.epoch ?? 0) + 1;
    const documentRevision = before.revision ?? 0;
    const initialUrl = url || 'about:blank';
    host.viewEpochById.set(tabId, viewEpoch);
    host.documentRevisionByView.set(tabId, documentRevision);
    isPresented = true;
    browserPresentation[isKnown ? 'replaceTabView' : 'registerTab']({
      workbenchId: sessionId,
      tabId,
      allowBlankReady: options.allowBlankReady ?? false,
      documentRevision,
      epoch: viewEpoch,
      url: initialUrl,
    });

    const page = new TabPage(host, view, {
      tabId,
      sessionId,
      viewEpoch,
      documentRevision,
      initialUrl,
      isAdopted: options.loadInitial === false,
    });
    // Laid out for its pane from the first byte, also when it loads behind another page.
    view.setBounds(paneBounds(host, sessionId));
    browserViewLifecycle.prepare(view);
    browserTabManager.registerView(tabId, view);
    browserResourceGovernor.touch(tabId, 'created');
    applyFitZoom(host, view);
    host.browserViewInitialLoads.set(view, page.start());
    return view;
  } catch (error) {
    browserTabManager.unregisterView(tabId, view);
    if (isPresented) browserPresentation.unregisterTab({ workbenchId: sessionId, tabId });
    browserResourceGovernor.forget(tabId);
    restore(host.viewEpochById, tabId, before.epoch);
    restore(host.documentRevisionByView, tabId, before.revision);
    for (const map of [host.faviconByView, host.lastUrlByView, host.viewCrashTimes]) map.delete(tabId);
    browserViewLifecycle.dispose(view);
    throw error;
  }
}

function newView(host: BrowserWorkbench, sessionId: string): WebContentsView {
  const { WebContentsView: View } = host.options.engine;
  return new View({
    webPreferences: {
      partition: `persist:quor-browser-${sessionId}`,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
      backgroundThrottling: !host.isSessionOperating(sessionId),
    },
  });
}

function restore(map: Map<string, number>, tabId: string, value: number | undefined): void {
  if (value === undefined) map.delete(tabId);
  else map.set(tabId, value);
}
