/*
 * Keeps on each workbench entry whether its page shows a test for a person, and emits an event
 * when such a test appears or ends. An observation hands in its page and elements, and the matches
 * found there are compared with the state that the last call left. A behavioral test also starts a
 * timer loop, which probes the page again and sends the answer through the same detection, so both
 * ways write the same fields. The entry holds the state, the signature last told and the sessions
 * of matching frames, while the runtime counts the challenges.
 */
import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import type { ObservedElement } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { CaptchaState, WorkbenchEntry } from '../workbench-entry.js';
import { probeFrames, probePage } from './captcha-probe.js';
import { findMatches, type SeenPage, saysPassed } from './captcha-words.js';

const WATCH_MS = 1500;
/**
 * Checked before a look starts, so one that began in time still runs to its end.
 */
const LONGEST_WATCH_MS = 300_000;
const MOST_MATCHES = 10;
const MATCHES_IN_SIGNATURE = 8;

export const captchaOperations = {
  /** Recognises what tests for a person, and tells once of each test and of its end. Null when there is none. */
  _detectCaptcha(
    entry: WorkbenchEntry,
    page: SeenPage,
    elements: readonly ObservedElement[],
    { emitDetected = true } = {},
  ): CaptchaState | null {
    const before = entry.captchaState?.detected ? entry.captchaState : null;
    const { id: tabId } = entry;
    const session = entry.sessionId || tabId;
    const tell = (type: string, facts: object) =>
      this.eventBus.emit(type, { id: session, workbenchId: session, sessionId: session, tabId, ...facts });
    const [url, title] = [textOf(page.url), textOf(page.title)];
    const tellCleared = () => {
      const { challengeId = '', documentRevision = null } = before!;
      tell(EVENT_TYPES.CAPTCHA_CLEARED, { url, title, challengeId, documentRevision });
    };

    const matches = findMatches(page, elements, (element) => this._haystackForElement(element));
    // One behavioral match outweighs all transcribable ones.
    const kind = matches.some((match) => match.kind === 'behavioral') ? 'behavioral' : 'transcribable';
    // Words of success end a behavioral test only. A code to type in stays detected beside them.
    const hasPassed = kind === 'behavioral' && saysPassed(page);
    if (!matches.length || hasPassed) {
      if (before) tellCleared();
      Object.assign(entry, { lastCaptchaSignature: null, lastCaptchaDocumentRevision: null });
      entry.captchaState = { detected: false };
      return null;
    }

    // A missing, unreadable or negative revision counts as 0.
    const documentRevision = Math.max(Number(page.documentRevision ?? page.document_revision) || 0, 0);
    const isSameDocument = before !== null && Number(before.documentRevision) === documentRevision;
    const isNewDocument = before !== null && !isSameDocument;
    // A test ends with its document, or when only a code to transcribe is left of it.
    if (isNewDocument || (before?.kind === 'behavioral' && kind === 'transcribable')) tellCleared();
    const goesOn = isSameDocument && before.kind === kind && Boolean(before.challengeId);
    const signature = matches
      .slice(0, MATCHES_IN_SIGNATURE)
      .map(({ source, pattern, index, text }) => `${source}:${pattern}:${index || ''}:${text}`)
      .join('|');
    // A challenge that goes on is told again only when its first eight matches or the revision
    // differ from what was last told.
    const isNews =
      !goesOn || signature !== entry.lastCaptchaSignature || documentRevision !== entry.lastCaptchaDocumentRevision;
    const state: CaptchaState = {
      detected: true,
      kind,
      url,
      title,
      challengeId: goesOn ? before.challengeId! : newChallengeId(this),
      challengeStartedDocumentRevision: goesOn ? before.challengeStartedDocumentRevision! : documentRevision,
      documentRevision,
      matches: matches.slice(0, MOST_MATCHES),
      requiresUserInput: kind === 'behavioral',
    };
    entry.captchaState = state;
    const places = new Set(matches.map(({ index }) => index));
    const frames = elements.filter(({ index, sessionId }) => sessionId && places.has(index));
    // The next poll probes just these sessions, each once.
    entry.captchaFrames = [...new Set(frames.map(({ sessionId }) => sessionId!))];
    if (kind === 'behavioral') this._armCaptchaClearWatch(entry);
    // A quiet poll leaves the signature as it was, so the next observation still finds the news
    // and tells it. A new document is told even then.
    if (isNews && (emitDetected || isNewDocument)) {
      tell(EVENT_TYPES.CAPTCHA_DETECTED, state);
      Object.assign(entry, { lastCaptchaSignature: signature, lastCaptchaDocumentRevision: documentRevision });
    }
    return state;
  },

  /** Looks whether the test is still there, and leaves alone all that the agent's next decision relies on. */
  async _pollCaptchaState(entry: WorkbenchEntry): Promise<CaptchaState> {
    const stands = () => entry.captchaState.detected && entry.captchaState.kind === 'behavioral';
    if (this.workbenches.get(entry.id) !== entry || !stands()) return entry.captchaState;
    const { challengeId } = entry.captchaState;
    const lease = this._observationLease(entry);
    const frames = entry.captchaFrames ?? [];
    const [page, inFrames] = await Promise.all([probePage(entry), probeFrames(this, entry, frames)]);
    // Another observation or document may have come meanwhile, and knows better.
    const isCurrent = stands() && (!challengeId || entry.captchaState.challengeId === challengeId);
    // Without a readable page the old state stays, since an empty one would pass for a test that
    // has ended.
    if (!isRecord(page) || !this._observationLeaseMatches(entry, lease) || !isCurrent) return entry.captchaState;
    const own = Array.isArray(page.elements) ? (page.elements as ObservedElement[]) : [];
    // Without this revision the page would count as revision 0 and could seem to be a new
    // document.
    const seen = { ...page, documentRevision: lease.documentRevision };
    this._detectCaptcha(entry, seen, [...own, ...inFrames], { emitDetected: false });
    return entry.captchaState;
  },

  /** While the agent waits, nobody else would notice that the user has passed the test. */
  _armCaptchaClearWatch(entry: WorkbenchEntry): void {
    if (!entry || entry.captchaWatchActive) return;
    entry.captchaWatchActive = true;
    const start = Date.now();
    const isNeeded = () => this.workbenches.get(entry.id) === entry && entry.captchaState.kind === 'behavioral';
    const look = async () => {
      if (isNeeded() && Date.now() - start <= LONGEST_WATCH_MS) {
        await this._pollCaptchaState(entry).catch(() => {});
        if (isNeeded()) {
          // The next timer is set after the poll has settled, so two looks of one loop never
          // overlap.
          setTimeout(look, WATCH_MS).unref();
          return;
        }
      }
      entry.captchaWatchActive = false;
    };
    setTimeout(look, WATCH_MS).unref();
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type CaptchaOperations = typeof captchaOperations;

function newChallengeId(runtime: ElectronBrowserRuntime): string {
  // Base 36 keeps the id short: challenge 36 ends in "10".
  runtime.captchaChallengeSequence = Math.max(Number(runtime.captchaChallengeSequence) || 0, 0) + 1;
  return `${runtime.captchaChallengeEpoch}:${runtime.captchaChallengeSequence.toString(36)}`;
}
