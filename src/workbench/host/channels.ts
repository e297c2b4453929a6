/*
 * Turns the UI page's browser requests into calls on the host: its tab manager and session
 * projector, and the functions for the surface, navigation, overlays and thumbnails. Request data
 * arrives as unknown, so ids and addresses are made into text and rectangles go through `rectOf`
 * before the host sees them. Nothing is remembered here between requests, as the state lives in
 * the host. Hiding and closing can be refused while the agent is operating, and the answer then
 * carries `blocked: 'operating'`.
 */
import { textOf } from '../../base/text.js';
import { fieldsOf, type RequestHandlers } from '../../bridge/index.js';
import type { PersistedTabsState, SurfaceRect } from '../model/index.js';
import { handleBrowserControlState } from './control-pins.js';
import { setOverviewLiveTiles } from './overlay/overview-tiles.js';
import { hideBrowserScrim, showBrowserScrim } from './overlay/scrim.js';
import { captureBrowserThumbnail, captureOverviewBrowserThumbnail } from './overlay/thumbnails.js';
import { reconciledSnapshot } from './presentation.js';
import {
  canHide,
  detachBrowserSurface,
  hideAllBrowserViews,
  presentBrowserSurface,
  setBrowserViewBounds,
  setBrowserViewVisible,
} from './primary-surface.js';
import { browserViewNav, getBrowserViewNavState, getBrowserViewUrl, navigateBrowserView } from './user-navigation.js';
import type { BrowserWorkbench } from './workbench.js';

/**
 * The `satisfies` at the end of the table checks it against these names, while each handler keeps
 * its own narrower return type for callers.
 */
type BrowserChannel = Extract<keyof RequestHandlers, `quor:browser:${string}`>;

/** What the UI page may ask of the browser. A refusal that is to be expected is an answer, never a failed call. */
export function browserHandlers(host: BrowserWorkbench) {
  // Read once, when the table is built, so the host must already have its tab manager by then.
  // Other parts of the host, such as the projector, are looked up at each request.
  const { browserTabManager: tabs } = host;
  return {
    'quor:browser:create': async (request: unknown) => {
      const { id, url } = fieldsOf(request);
      const browserWorkbenchId = await tabs.createBrowserView(textOf(id), textOf(url));
      // A null id means that no view was created. The page then gets `ok: false` with the null
      // still in the answer.
      return { ok: browserWorkbenchId !== null, browserWorkbenchId };
    },
    'quor:browser:listTabs': (request: unknown) => ({
      ok: true as const,
      ...host.browserSessionProjector.tabsState(idOf(request)),
    }),
    'quor:browser:restoreTabs': async (request: unknown) => {
      const { id, state } = fieldsOf(request);
      return { ok: await tabs.restoreTabs(textOf(id), fieldsOf(state) as PersistedTabsState) };
    },
    'quor:browser:newTab': async (request: unknown) => {
      const { id, url } = fieldsOf(request);
      // An address whose text is empty opens about:blank. The manager answers null when it adds no
      // tab, and the page is told so as 'view-limit'.
      const tabId = await tabs.addTab(textOf(id), textOf(url) || 'about:blank', 'user');
      return tabId === null ? { ok: false, tabId, reason: 'view-limit' } : { ok: true, tabId };
    },
    'quor:browser:switchTab': (request: unknown) => {
      const { id, tabId } = fieldsOf(request);
      const ok = tabs.setActiveTab(textOf(id), textOf(tabId), 'user');
      // Who picks a page wants to use it. One that is still to appear must not take the keys later.
      const view = host.browserViews.get(textOf(tabId));
      // A refused switch leaves the focus where it was. The tab may have no view in the map, hence
      // the optional calls.
      if (ok && host.browserViewLifecycle.isVisible(view)) view?.webContents?.focus();
      return { ok };
    },
    'quor:browser:reorderTab': (request: unknown) => {
      const { id, tabId, toIndex } = fieldsOf(request);
      return { ok: tabs.reorderTab(textOf(id), textOf(tabId), toIndex as number) };
    },
    'quor:browser:closeTab': async (request: unknown) => {
      const { id, tabId } = fieldsOf(request);
      return handleBrowserCloseTab(host, textOf(id), textOf(tabId));
    },
    'quor:browser:destroy': async (request: unknown) => {
      const { id, reapPartition } = fieldsOf(request);
      // Only a literal true asks for the partition to be reaped. A missing flag, 1 or the string
      // "true" destroys the view without that request.
      return { ok: await host.destroyBrowserView(textOf(id), reapPartition === true) };
    },
    'quor:browser:hibernate': (request: unknown) => tabs.hibernateBrowserSession(idOf(request)),

    'quor:browser:setBounds': (request: unknown) => {
      const { id, rect } = fieldsOf(request);
      return { ok: setBrowserViewBounds(host, textOf(id), rectOf(rect)) };
    },
    'quor:browser:setVisible': (request: unknown) => {
      const { id, visible, reason: given } = fieldsOf(request);
      const sessionId = textOf(id);
      // The default has to be settled before the next line, because `canHide` judges by the reason
      // as well as the session.
      const reason = textOf(given) || 'layout';
      // A request to show skips this test. When `visible` is false and `canHide` says no, the
      // answer is `blocked` and the view's visibility is not touched.
      if (visible === false && !canHide(host, sessionId, reason)) return { ok: false, blocked: 'operating' as const };
      return { ok: setBrowserViewVisible(host, sessionId, Boolean(visible), reason) };
    },
    'quor:browser:present': (request: unknown) => {
      const { id, rect, ownerId } = fieldsOf(request);
      // `ownerId` is handed on exactly as the page sent it, both here and in detachSurface, so the
      // two see the same value for the same owner. A rectangle that is not an object arrives as
      // null.
      return presentBrowserSurface(host, textOf(id), rectOf(rect), ownerId);
    },
    'quor:browser:detachSurface': (request: unknown) => {
      const { id, reason, ownerId } = fieldsOf(request);
      return detachBrowserSurface(host, textOf(id), textOf(reason) || 'layout', ownerId);
    },
    'quor:browser:hideAll': (request: unknown) =>
      hideAllBrowserViews(host, textOf(fieldsOf(request).reason) || 'layout')
        ? { ok: true }
        : { ok: false, blocked: 'operating' as const },
    'quor:browser:presentationState': (request: unknown) => reconciledSnapshot(host, idOf(request)),

    'quor:browser:getUrl': (request: unknown) => ({ ok: true as const, url: getBrowserViewUrl(host, idOf(request)) }),
    'quor:browser:navigate': (request: unknown) => {
      const { id, url, clientRequestId, expectedTabId } = fieldsOf(request);
      return navigateBrowserView(host, textOf(id), textOf(url), { clientRequestId, expectedTabId });
    },
    'quor:browser:nav': (request: unknown) => browserViewNav(host, idOf(request), textOf(fieldsOf(request).op)),
    'quor:browser:navState': (request: unknown) => getBrowserViewNavState(host, idOf(request)),

    'quor:browser:controlState': (request: unknown) => handleBrowserControlState(host, idOf(request)),
    'quor:browser:overviewTiles': (request: unknown) => ({
      ok: setOverviewLiveTiles(host, fieldsOf(request).tiles),
    }),
    'quor:browser:scrim:show': (request: unknown) => ({
      ok: showBrowserScrim(host, rectOf(fieldsOf(request).rect)),
    }),
    'quor:browser:scrim:hide': () => ({ ok: hideBrowserScrim(host) }),
    'quor:browser:captureThumbnail': async (request: unknown) => ({
      ok: true as const,
      dataUrl: await captureBrowserThumbnail(host, idOf(request)),
    }),
    'quor:browser:captureOverviewThumbnail': async (request: unknown) => ({
      ok: true as const,
      dataUrl: await captureOverviewBrowserThumbnail(host, idOf(request)),
    }),
  } satisfies Pick<RequestHandlers, BrowserChannel>;
}

/** Closing the page that the agent works in would lose its work, so the user is refused. */
async function handleBrowserCloseTab(host: BrowserWorkbench, sessionId: string, tabId: string) {
  // The test is by session, not by tab: while the agent operates there, a request to close any of
  // the session's tabs is refused. Nothing is awaited between this reading and the call of
  // `removeTab`, so the answer cannot go stale before the removal starts.
  const operating = host.isSessionOperating(sessionId);
  host._browserLog(`[tabdiag] closeTab IPC id=${sessionId} tabId=${tabId} operating=${operating}`);
  if (operating) return { ok: false, blocked: 'operating' as const };
  const ok = await host.removeTab(sessionId, tabId);
  host._browserLog(`[tabdiag] closeTab IPC done tabId=${tabId} removeTab.ok=${ok}`);
  return { ok };
}

function idOf(request: unknown): string {
  return textOf(fieldsOf(request).id);
}

/** The fields are read as numbers at every use. */
function rectOf(value: unknown): SurfaceRect | null {
  // `typeof null` is 'object' too, so null passes through as null, while undefined, a number or a
  // string becomes null. An object comes back as the same object, neither copied nor checked for
  // its fields.
  return typeof value === 'object' ? (value as SurfaceRect | null) : null;
}
