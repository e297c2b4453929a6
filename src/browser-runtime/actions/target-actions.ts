import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { CaptchaState, WorkbenchEntry } from '../workbench-entry.js';
import { isPersonNeeded } from './verification-gate.js';

type Params = Record<string, unknown>;

const CAPTCHA_TIMEOUT_MS = 60_000;
const CAPTCHA_POLL_MS = 1500;
const SHORTEST_POLL_MS = 100;
/** So that the end of the turn or of the tab is not noticed much later. */
const LONGEST_POLL_MS = 5000;

/** The targets beside a tab's own page, such as its frames of other sites, and the tests that only a person can pass. */
export const targetActionOperations = {
  async switchTarget(tabId: string, params: Params = {}) {
    const { entry, reference, targetId } = await findTarget(this, tabId, params, 'switchTarget');
    await entry.client.send('Target.activateTarget', { targetId });
    entry.focusTargetId = targetId;
    this._clearSelectorMap(entry, 'switch-target');
    return { targetId, tabId: reference };
  },

  async closeTarget(tabId: string, params: Params = {}) {
    const { entry, reference, targetId, type } = await findTarget(this, tabId, params, 'closeTarget');
    // Chromium would close the page that holds the frame, with all that the user has done in it.
    if (type === 'iframe') return { closed: false, targetId, tabId: reference };
    const { success } = await entry.client.send('Target.closeTarget', { targetId });
    this._clearSelectorMap(entry, 'close-target');
    return { closed: Boolean(success), targetId, tabId: reference };
  },

  /** Without a reference it tells of the tab's own page, and asks nobody. */
  async targetInfo(tabId: string, params: Params = {}) {
    if (!referenceOf(params)) {
      const { id, webContents } = this.getWorkbench(tabId);
      const page = { url: webContents.getURL(), title: webContents.getTitle(), type: 'page' };
      return { workbenchId: id, ...page, current: true, targetInfo: null };
    }
    const { entry, reference, targetId } = await findTarget(this, tabId, params, 'targetInfo');
    const { targetInfo } = await entry.client.send('Target.getTargetInfo', { targetId });
    const session = entry.targetManager.snapshot().sessions.find((attached) => attached.targetId === targetId);
    const { type, url, title } = targetInfo;
    return {
      workbenchId: entry.id,
      targetId,
      tabId: reference,
      type,
      url,
      title,
      attached: Boolean(session),
      sessionId: session?.sessionId ?? null,
      current: entry.focusTargetId === targetId,
      targetInfo,
    };
  },

  captchaState(tabId: string): CaptchaState {
    return structuredClone(this.getWorkbench(tabId).captchaState);
  },

  /** Looks from time to time whether the test is gone. Never observes, so the agent's decisions stay good. */
  async waitForCaptcha(tabId: string, params: Params = {}) {
    const entry = this.getWorkbench(tabId);
    const waited = isPersonNeeded(entry.captchaState);
    const ends = Date.now() + this._coerceTimeout(params.timeoutMs, CAPTCHA_TIMEOUT_MS);
    const asked = this._coerceTimeout(params.pollMs, CAPTCHA_POLL_MS);
    const pollMs = Math.min(Math.max(asked, SHORTEST_POLL_MS), LONGEST_POLL_MS);
    const session = this._sessionIdForEntry(entry);
    const turn = this._turnOfAction(session);
    while (isPersonNeeded(entry.captchaState) && Date.now() < ends) {
      await sleep(Math.min(pollMs, ends - Date.now()));
      // The user at work in the page is what this waits for, so a takeover doesn't end it.
      this._assertTurnLasts(session, turn, 'waitForCaptcha');
      if (entry.retired) throw new BrowserRuntimeError('WORKBENCH_RETIRED', `The page of tab ${tabId} has gone`);
      // A page that can't be read is still being worked on.
      await this._pollCaptchaState(entry).catch(() => {});
    }
    return {
      waited,
      cleared: !isPersonNeeded(entry.captchaState),
      captcha: structuredClone(entry.captchaState),
    };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type TargetActionOperations = typeof targetActionOperations;

function referenceOf(params: Params): unknown {
  return params.tabId ?? params.tab_id;
}

async function findTarget(
  runtime: ElectronBrowserRuntime,
  tabId: string,
  params: Params,
  action: string,
): Promise<{ entry: WorkbenchEntry; reference: unknown; targetId: string; type: string }> {
  const entry = runtime.getWorkbench(tabId);
  await runtime._prepare(entry);
  const reference = referenceOf(params);
  const found = entry.targetManager.resolveTarget(reference);
  if (!found || found.ambiguous) throw runtime._tabNotFoundError(reference, action);
  return { entry, reference, targetId: found.targetId, type: found.target.type };
}
