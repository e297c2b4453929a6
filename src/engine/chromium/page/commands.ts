import type { Protocol } from 'devtools-protocol';
import type { Browser } from '../browser.js';
import { withoutEntrance } from '../input/entrance-traces.js';
import { isStart, toOuter } from '../protocol/addresses.js';
import { ProtocolError, type ProtocolSession } from '../protocol/connection.js';
import { withoutStart } from './history.js';
import type { Page } from './page.js';
import { printToPdf } from './printing.js';
import { takeScreenshot } from './screenshot.js';

/** Of a request's body in a client's events, unless it asks for more. In bytes. */
const LARGEST_TOLD_BODY = 65_536;

/** What reaches no further than the partition's pages. */
const TARGET_COMMANDS = new Set(
  [
    'setDiscoverTargets',
    'setAutoAttach',
    'getTargetInfo',
    'getTargets',
    'attachToTarget',
    'detachFromTarget',
    'activateTarget',
    'closeTarget',
  ].map((name) => `Target.${name}`),
);

/**
 * Carries out the commands that mean something else on a view than on a page of its own. Some of them would reach
 * every other page, or reload the one that holds them all.
 */
export function translateCommand(
  page: Page,
  browser: Browser,
  method: string,
  params: Record<string, unknown>,
  session: ProtocolSession,
  isRoot: boolean,
): Promise<unknown> | undefined {
  const { navigation } = page;
  if (method === 'Page.handleJavaScriptDialog' && !page.dialog.isOpen) {
    return Promise.reject(new ProtocolError('No dialog is showing'));
  }
  if (method === 'Page.reload') return reload(page, params, session);
  if (method === 'Page.close') {
    page.destroy();
    return Promise.resolve({});
  }
  if (method.startsWith('Page.navigate')) browser.requests.frames.asksToLeave();
  if (method === 'Page.navigate' && isRoot) return navigate(page, params as never, session);
  if (method === 'Page.navigateToHistoryEntry') {
    return page.loads.whenFree().then(async () => {
      const result = await session.sendAny(method, params);
      await navigation.whenStarted();
      return result;
    });
  }
  if (method === 'Network.enable') {
    return session.sendAny(method, { maxPostDataSize: LARGEST_TOLD_BODY, ...params });
  }
  if (method.startsWith('Input.')) return page.input.send(method, params, session, isRoot);
  if (isRoot && method === 'Emulation.setDeviceMetricsOverride') page.emulatedViewport = params as never;
  if (isRoot && method === 'Emulation.clearDeviceMetricsOverride') page.emulatedViewport = null;
  if (isRoot && method === 'Network.setExtraHTTPHeaders') page.extraHeaders = (params.headers ?? {}) as never;
  // Both are refused for a frame.
  if (method === 'Page.captureScreenshot' && isRoot) {
    return page.painting.whole(() => takeScreenshot(page, browser.host, params, session));
  }
  if (/^Page\.(start|stop)Screencast$/.test(method)) page.painting.film(method === 'Page.startScreencast');
  if (method === 'Page.printToPDF' && isRoot) {
    return printToPdf(browser, { session, targetId: page.targetId, frames: page.frames.sessions }, params);
  }
  if (method.startsWith('Target.')) return targetCommand(page, browser, method, params);
  if (method === 'Browser.getVersion' || method.startsWith('SystemInfo.')) {
    return browser.connection.root.sendAny(method, params);
  }
  // The rest acts on the whole engine: a trace tells the address of every page.
  if (/^(Browser|Tracing)\./.test(method)) return Promise.reject(new ProtocolError('Not allowed'));
  return undefined;
}

async function navigate(
  page: Page,
  params: Protocol.Page.NavigateRequest,
  session: ProtocolSession,
): Promise<Protocol.Page.NavigateResponse> {
  const url = toOuter(params.url);
  if (url !== params.url) page.loads.expect(url);
  await page.loads.whenFree();
  const result = await session.send('Page.navigate', params);
  return result.errorText
    ? { ...result, errorText: `net::${page.navigationEvents.errorName(result.errorText, url)}` }
    : result;
}

async function reload(page: Page, params: Record<string, unknown>, session: ProtocolSession): Promise<unknown> {
  // Nothing is there to load again.
  if (!page.getURL() && !page.isLoading()) return {};
  const ignoreCache = params.ignoreCache === true;
  if (ignoreCache) await session.send('Network.setCacheDisabled', { cacheDisabled: true });
  const started = page.navigation.whenStarted();
  page.reload();
  await started;
  if (ignoreCache) {
    page.navigation.whenIdle().then(() => session.post('Network.setCacheDisabled', { cacheDisabled: false }));
  }
  return {};
}

function targetCommand(
  page: Page,
  browser: Browser,
  method: string,
  params: Record<string, unknown>,
): Promise<unknown> | undefined {
  if (!TARGET_COMMANDS.has(method)) return Promise.reject(new ProtocolError('Not allowed'));
  const { targetId } = params as { targetId?: string };
  if (targetId !== undefined && targetId !== page.targetId) {
    const other = browser.pages.get(targetId);
    // Frames of other sites are targets too, and belong to this page.
    if (!isOwn(page, browser, targetId)) {
      return Promise.reject(new ProtocolError('No target with given id found'));
    }
    if (other && method === 'Target.closeTarget') {
      other.destroy();
      return Promise.resolve({ success: true });
    }
  } else if (method === 'Target.closeTarget') {
    page.destroy();
    return Promise.resolve({ success: true });
  }
  if (method === 'Target.activateTarget') {
    page.focus();
    return Promise.resolve({});
  }
  if (method === 'Target.getTargets') {
    return browser.connection.root.sendAny(method, params).then((result) => {
      const { targetInfos } = result as Protocol.Target.GetTargetsResponse;
      return {
        targetInfos: targetInfos
          .filter((info) => isOwn(page, browser, info.targetId))
          .map((info) => outerInfo(page, browser, info)),
      };
    });
  }
  return undefined;
}

/** Tells only of this partition's pages and their frames; null withholds an event. */
export function translateMessage(page: Page, browser: Browser, method: string, message: object): unknown {
  const params = withoutEntrance(page.entrance, method, message);
  if (!params) {
    const { sessionId, waitingForDebugger } = message as Partial<Protocol.Target.AttachedToTargetEvent>;
    // The client, who has asked for that wait, hears nothing of the frame and can't end it.
    if (waitingForDebugger) browser.connection.session(sessionId!).post('Runtime.runIfWaitingForDebugger');
    return null;
  }
  if (method === 'Page.getNavigationHistory') {
    return withoutStart(params as Protocol.Page.GetNavigationHistoryResponse);
  }
  if (method === 'Page.javascriptDialogOpening') {
    page.dialog.opened(params as Protocol.Page.JavascriptDialogOpeningEvent);
  }
  // By now the target may be nobody's any more.
  if (method === 'Target.targetDestroyed' || method === 'Target.targetCrashed') {
    return page.toldTargets.has((params as { targetId: string }).targetId) ? params : null;
  }
  const info = (params as { targetInfo?: Protocol.Target.TargetInfo }).targetInfo;
  if (!method.startsWith('Target.') || !info) return params;
  if (method !== 'Target.attachedToTarget' && !isOwn(page, browser, info.targetId)) return null;
  page.toldTargets.add(info.targetId);
  return { ...(params as object), targetInfo: outerInfo(page, browser, info) };
}

function outerInfo(page: Page, browser: Browser, info: Protocol.Target.TargetInfo): Protocol.Target.TargetInfo {
  const outer = {
    ...info,
    url: isStart(info.url) ? 'about:blank' : info.url,
    browserContextId: page.partition.name,
  };
  if (!browser.pages.has(info.targetId)) return outer;
  // Outside, a view is a page like any other, and lies in none. A new one is not even known as a view yet.
  const { parentId: _window, ...view } = outer;
  return { ...view, type: 'page' };
}

function isOwn(page: Page, browser: Browser, targetId: string): boolean {
  const other = browser.pages.get(targetId);
  return other ? other.partition === page.partition : browser.requests.frames.isIn(page, targetId);
}
