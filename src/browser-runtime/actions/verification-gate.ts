import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { CaptchaState } from '../workbench-entry.js';

type Fields = Record<string, unknown>;

/** They only read, change no page, or are how the agent and the user get past the test. */
const PASSING_ACTIONS = new Set([
  'observe',
  'captchaState',
  'waitForCaptcha',
  'acknowledgeIntervention',
  'flagIntervention',
  'beginControl',
  'controlState',
  'listTabs',
  'newTab',
  'switchTab',
  'closeTab',
  'setUrlPolicy',
  'targetInfo',
]);
/** They may leave the page, and are followed by a look at where they led. */
const LEAVING_ACTIONS = new Set(['navigate', 'back', 'search']);

export type Operation = () => unknown;

/**
 * Some pages test whether a person is there, and only a person can pass. Until then the agent's actions on the page are
 * held back: answered with a blocked result in place of an operation. A link is followed without a click.
 */
export function holdForVerification(
  runtime: ElectronBrowserRuntime,
  request: { tabId: string; action: string; params: Fields },
  operation: Operation,
): Operation | Fields {
  const { tabId, action, params } = request;
  const state = runtime.workbenches.get(tabId)?.captchaState;
  if (!isPersonNeeded(state) || PASSING_ACTIONS.has(action)) return operation;
  if (LEAVING_ACTIONS.has(action)) return () => thenLookAgain(runtime, tabId, operation);
  const url = action === 'click' ? escapeUrl(runtime, tabId, params.index) : null;
  if (!url) return { ok: false, blocked: 'human-verification', captchaState: structuredClone(state) };
  return async () => ({
    ...(await thenLookAgain(runtime, tabId, () => runtime.navigate(tabId, url))),
    clicked: params.index,
    clickConvertedToNavigation: true,
  });
}

/** Whether the page waits for something that only a person can do. */
export function isPersonNeeded(state: CaptchaState | undefined): state is CaptchaState {
  return Boolean(state?.detected && state.requiresUserInput);
}

async function thenLookAgain(runtime: ElectronBrowserRuntime, tabId: string, operation: Operation): Promise<Fields> {
  const result = (await operation()) as Fields;
  try {
    await runtime.observe(tabId, {});
  } catch {
    // The page has been left all the same. The state stays as it was, so that the next action is held back.
  }
  return { ...result, captchaState: structuredClone(runtime.workbenches.get(tabId)?.captchaState) };
}

/** Where a click on the element would lead, when it is an ordinary link out of the page. */
function escapeUrl(runtime: ElectronBrowserRuntime, tabId: string, index: unknown): string | null {
  const entry = runtime.workbenches.get(tabId);
  const element = typeof index === 'number' || typeof index === 'string' ? entry?.selectorMap.get(index) : null;
  if (!entry || element?.tag.toLowerCase() !== 'a') return null;
  const { download, target } = element.attributes;
  const page = entry.captchaState.url || entry.webContents.getURL();
  const link = element.href || element.attributes.href;
  if (!link || !URL.canParse(link, page)) return null;
  const url = new URL(link, page);
  const opensHere = !target || target.toLowerCase() === '_self';
  // An empty attribute asks for a download too.
  if (!/^https?:$/.test(url.protocol) || download !== undefined || !opensHere) return null;
  return withoutFragment(url.href) === withoutFragment(page) ? null : url.href;
}

function withoutFragment(url: string): string {
  return url.split('#', 1)[0]!;
}
