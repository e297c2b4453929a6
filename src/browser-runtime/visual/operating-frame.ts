import { callText } from '../../base/page-script.js';
import { sessionKey } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { drawOperatingFrame, hideOperatingVisuals, removeOperatingVisuals } from './operating-frame.page.js';
import { addStyleRules, createLayer } from './visual-style.page.js';

const CLEANUP_RETRY_MS = 100;
/** A page that hangs, shows a dialog or waits for its next document answers later, and the turn doesn't wait for it. */
const PAGE_ANSWER_MS = 1000;

/** Offsets are in a beam's own length or in viewport units. The ramps overlap, so that the corners cross-fade. */
const FRAME_RULES = `
@keyframes __quor_op_breathe { 0%, 100% { opacity: 0.4 } 50% { opacity: 1 } }
@keyframes __quor_op_beam_top {
  0% { transform: translate3d(-100%, 0, 0); opacity: 1 }
  24% { opacity: 1 }
  27%, 100% { transform: translate3d(100vw, 0, 0); opacity: 0 }
}
@keyframes __quor_op_beam_right {
  0%, 23% { transform: translate3d(0, -100%, 0); opacity: 0 }
  25%, 49% { opacity: 1 }
  52%, 100% { transform: translate3d(0, 100vh, 0); opacity: 0 }
}
@keyframes __quor_op_beam_bottom {
  0%, 48% { transform: translate3d(100%, 0, 0); opacity: 0 }
  50%, 74% { opacity: 1 }
  77%, 100% { transform: translate3d(-100vw, 0, 0); opacity: 0 }
}
@keyframes __quor_op_beam_left {
  0%, 73% { transform: translate3d(0, 100%, 0); opacity: 0 }
  75%, 98% { opacity: 1 }
  100% { transform: translate3d(0, -100vh, 0); opacity: 0 }
}
@media print { #__quor_operating_frame { display: none !important } }
@media (prefers-reduced-motion: reduce) { #__quor_operating_frame * { animation: none !important } }
`;

/** The frame of light round the page that the agent has. It belongs to the turn, not to single actions. */
export const operatingFrameOperations = {
  /**
   * Brings the session's pages in line with its turn, after the changes that were queued before. Tells whether the
   * active tab shows the frame.
   */
  _queueOperatingReconcile(id: string): Promise<boolean> {
    const session = sessionKey(id);
    const previous = this._operatingTransitions.get(session) ?? Promise.resolve();
    const reconcile = () => this._reconcileOperatingFrames(session);
    const transition = previous.then(reconcile, reconcile).finally(() => {
      if (this._operatingTransitions.get(session) === transition) this._operatingTransitions.delete(session);
    });
    this._operatingTransitions.set(session, transition);
    return transition;
  },

  /** What is wanted is read when a transition starts, so the last one that was queued decides. */
  async _reconcileOperatingFrames(session: string): Promise<boolean> {
    if (!this.operatingVisuals) return false;
    const activeTabId = this._activeTabId(session);
    const isWanted = this._isControlActive(session);
    const group = this.sessionTabs.get(session)?.tabs ?? [];
    const registered = [...this.workbenches.values()].filter((entry) => entry.sessionId === session);
    const tabIds = new Set([...(group.length ? group.map(String) : [session]), ...registered.map(({ id }) => id)]);

    let isReady = !isWanted;
    for (const tabId of tabIds) {
      const entry = this.workbenches.get(tabId);
      if (!entry) continue;
      const on = isWanted && tabId === activeTabId;
      if (!on && !entry._operating && !entry._operatingFrameScript) continue;
      const isDone = await this._applyOperatingFrame(entry, on);
      if (tabId === activeTabId) isReady = isDone;
      if (on || isDone || this._isControlActive(session)) continue;
      await this._sleep(CLEANUP_RETRY_MS);
      if (this.workbenches.get(tabId) === entry && !this._isControlActive(session)) {
        await this._applyOperatingFrame(entry, false);
      }
    }
    return isReady;
  },

  /** Draws or removes the frame of one tab. A removal that fails is tried again by the next transition. */
  async _applyOperatingFrame(entry: WorkbenchEntry, on: boolean): Promise<boolean> {
    if (!this.operatingVisuals || !entry.client) return true;
    const isCurrent = () => !entry.retired && this.workbenches.get(entry.id) === entry;
    if (!isCurrent()) return false;
    entry._operating = on;
    try {
      await entry.client.attach();
    } catch {
      // Developer tools hold the page, or it is gone.
      if (!on) await cleanUpWithoutDebugger(entry);
      return false;
    }
    if (!isCurrent()) return false;
    const outcome = outcomesWithin(PAGE_ANSWER_MS);
    await outcome(entry.client.send('Page.enable'));
    if (!isCurrent()) return false;

    if (on) {
      const source = this._operatingFrameCreateJs();
      const registration = registerFrameScript(entry, source).then(() => {
        // It came too late: the turn has ended.
        if (!entry._operating) this._queueOperatingReconcile(entry.sessionId).catch(() => {});
      });
      await outcome(registration);
      if (!isCurrent()) return false;
      await outcome(entry.client.send('Runtime.evaluate', { expression: source, returnByValue: true }));
      return isCurrent();
    }
    const unregistered = await outcome(unregisterFrameScript(entry));
    if (!isCurrent()) return false;
    const cleanUp = { expression: callText(removeOperatingVisuals), returnByValue: true };
    if (entry._cursorSession) entry.client.send('Runtime.evaluate', cleanUp, entry._cursorSession).catch(() => {});
    const cleaned = await outcome(entry.client.send('Runtime.evaluate', cleanUp));
    const isClean = cleaned === 'done' || (cleaned === 'failed' && (await cleanUpWithoutDebugger(entry)));
    return unregistered === 'done' && isClean && isCurrent();
  },

  /**
   * After a new document or attachment. A page that crashed or hung may have kept the frame of an ended turn, and one
   * that came back or was built anew in the middle of a turn lacks it.
   */
  _checkOperatingFrame(entry: WorkbenchEntry): void {
    const { id, sessionId } = entry;
    if (!this.operatingVisuals || this.isOperatingVisualTransitionPending(sessionId)) return;
    const isWanted = this._isControlActive(sessionId) && this._activeTabId(sessionId) === id;
    if (isWanted !== Boolean(entry._operatingFrameScript)) this._queueOperatingReconcile(sessionId).catch(() => {});
  },

  /** Runs what takes a picture of the tab while its pages show nothing of the agent. */
  async _withoutVisuals<Result>(entry: WorkbenchEntry, take: () => Promise<Result>): Promise<Result> {
    const hasVisuals = entry._operating || entry._cursorX !== undefined;
    if (!this.operatingVisuals || !hasVisuals) return take();
    const setHidden = async (isHidden: boolean) => {
      const request = { expression: callText(hideOperatingVisuals, isHidden), returnByValue: true };
      const sessions = new Set([undefined, entry._cursorSession]);
      const work = [...sessions].map((id) => entry.client.send('Runtime.evaluate', request, id, PAGE_ANSWER_MS));
      await Promise.allSettled(work);
    };
    await setHidden(true);
    return take().finally(() => void setHidden(false));
  },

  _operatingFrameCreateJs(): string {
    return callText(drawOperatingFrame, addStyleRules, createLayer, FRAME_RULES);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

/** So that every later document of the tab draws the frame by itself. */
async function registerFrameScript(entry: WorkbenchEntry, source: string): Promise<void> {
  if (entry._operatingFrameScript) return;
  entry._operatingFrameRegistration ??= entry.client
    .send('Page.addScriptToEvaluateOnNewDocument', { source })
    .then(({ identifier }) => {
      entry._operatingFrameScript = identifier;
    })
    .finally(() => {
      entry._operatingFrameRegistration = null;
    });
  await entry._operatingFrameRegistration;
}

async function unregisterFrameScript(entry: WorkbenchEntry): Promise<void> {
  await entry._operatingFrameRegistration;
  const identifier = entry._operatingFrameScript;
  if (!identifier) return;
  try {
    await entry.client.send('Page.removeScriptToEvaluateOnNewDocument', { identifier });
  } catch (error) {
    // An earlier removal may have been answered in the meantime.
    if (entry._operatingFrameScript === identifier) throw error;
  }
  if (entry._operatingFrameScript === identifier) entry._operatingFrameScript = null;
}

/** Through the native view itself, which works while developer tools hold the page. */
async function cleanUpWithoutDebugger({ webContents }: WorkbenchEntry): Promise<boolean> {
  if (webContents.isDestroyed()) return false;
  const cleanUp = webContents.executeJavaScript(callText(removeOperatingVisuals));
  return (await outcomesWithin(PAGE_ANSWER_MS)(cleanUp)) === 'done';
}

/** Tells how pieces of work end that share one time limit. Those that are late go on. */
function outcomesWithin(ms: number): (work: Promise<unknown>) => Promise<'done' | 'failed' | 'late'> {
  const end = Date.now() + ms;
  return (work) => {
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<'late'>((resolve) => {
      timer = setTimeout(resolve, end - Date.now(), 'late');
    });
    const ended = work.then(
      () => 'done' as const,
      () => 'failed' as const,
    );
    return Promise.race([ended, late]).finally(() => clearTimeout(timer));
  };
}
