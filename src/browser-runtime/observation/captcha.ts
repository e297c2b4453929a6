import { textOf } from '../../base/text.js';
import { isRecord } from '../../base/values.js';
import type { ObservedElement } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { CaptchaMatch, CaptchaState, WorkbenchEntry } from '../workbench-entry.js';
import { buildObserveExpression } from './collector.js';

const WATCH_MS = 1500;
const LONGEST_WATCH_MS = 300_000;
const POLL_LIMIT_MS = 20_000;
const MOST_POLLED_ELEMENTS = 300;
const MOST_ELEMENTS = 500;
const READ_OF_TEXT = 240;
const MOST_MATCHES = 10;
const MATCHES_IN_SIGNATURE = 8;

/** What only a person can do comes first: a text that speaks of both is of that kind. */
const PATTERNS: readonly [name: string, kind: CaptchaMatch['kind'], expression: RegExp][] = [
  ['recaptcha', 'behavioral', /recaptcha/i],
  ['hcaptcha', 'behavioral', /hcaptcha/i],
  ['turnstile', 'behavioral', /turnstile|challenges\.cloudflare\.com/i],
  [
    'human-verification',
    'behavioral',
    /verify you are human|human verification|are you a human|security check|checking your browser|人机验证|人機驗證/i,
  ],
  ['geetest', 'behavioral', /geetest|滑块验证|拖动滑块|拖拽滑块/i],
  ['captcha', 'transcribable', /\bcaptcha\b/i],
  ['verification-code', 'transcribable', /验证码|驗證碼|图形验证|圖形驗證|安全验证|安全驗證/],
];

const PASSED = [
  /(?:验证|驗證|校验|校驗)(?:已经|已經|已)?(?:通过|通過|成功|完成)(?!后|後|才|即可|会|會|将|將)/,
  /\b(?:verification|captcha|challenge)\s+(?:passed|completed?|successful|succeeded)\b/i,
  /\bsuccessfully\s+verified\b|\byou(?:'re| are)\s+verified\b/i,
];

/** What an observation has seen of the page. */
interface SeenPage {
  url?: unknown;
  title?: unknown;
  pageText?: unknown;
  documentRevision?: unknown;
  document_revision?: unknown;
}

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
    const kind = matches.some((match) => match.kind === 'behavioral') ? 'behavioral' : 'transcribable';
    const hasPassed = kind === 'behavioral' && PASSED.some((phrase) => phrase.test(compact(page.pageText)));
    if (!matches.length || hasPassed) {
      if (before) tellCleared();
      Object.assign(entry, { lastCaptchaSignature: null, lastCaptchaDocumentRevision: null });
      entry.captchaState = { detected: false };
      return null;
    }

    const documentRevision = Math.max(Number(page.documentRevision ?? page.document_revision) || 0, 0);
    const isSameDocument = before !== null && Number(before.documentRevision) === documentRevision;
    const isNewDocument = before !== null && !isSameDocument;
    if (isNewDocument || (before?.kind === 'behavioral' && kind === 'transcribable')) tellCleared();
    const goesOn = isSameDocument && before.kind === kind && Boolean(before.challengeId);
    const signature = matches
      .slice(0, MATCHES_IN_SIGNATURE)
      .map(({ source, pattern, index, text }) => `${source}:${pattern}:${index || ''}:${text}`)
      .join('|');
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
    if (kind === 'behavioral') this._armCaptchaClearWatch(entry);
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
    const expression = buildObserveExpression({ maxElements: MOST_POLLED_ELEMENTS, publishSelectorMap: false });
    const request = { expression, returnByValue: true, awaitPromise: true };
    const { result } = await entry.client.send('Runtime.evaluate', request, undefined, POLL_LIMIT_MS);
    const page: unknown = result?.value;
    // Another observation or document may have come meanwhile, and knows better.
    const isCurrent = stands() && (!challengeId || entry.captchaState.challengeId === challengeId);
    if (!isRecord(page) || !this._observationLeaseMatches(entry, lease) || !isCurrent) return entry.captchaState;
    const elements = Array.isArray(page.elements) ? (page.elements as ObservedElement[]) : [];
    this._detectCaptcha(entry, { ...page, documentRevision: lease.documentRevision }, elements, {
      emitDetected: false,
    });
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

function compact(value: unknown): string {
  return textOf(value).replace(/\s+/g, ' ').trim().slice(0, READ_OF_TEXT);
}

function findMatches(
  page: SeenPage,
  elements: readonly ObservedElement[],
  read: (element: ObservedElement) => string,
): CaptchaMatch[] {
  const matchOf = (source: CaptchaMatch['source'], value: unknown, element?: ObservedElement): CaptchaMatch[] => {
    const text = compact(value);
    const found = text && PATTERNS.find(([, , expression]) => expression.test(text));
    if (!found) return [];
    const [pattern, kind] = found;
    return [{ source, pattern, kind, text, ...(element && { index: element.index, tag: element.tag || '' }) }];
  };
  return [
    ...matchOf('url', page.url),
    ...matchOf('title', page.title),
    ...matchOf('pageText', page.pageText),
    ...elements.slice(0, MOST_ELEMENTS).flatMap((element) => matchOf('element', read(element), element)),
  ];
}

function newChallengeId(runtime: ElectronBrowserRuntime): string {
  runtime.captchaChallengeSequence = Math.max(Number(runtime.captchaChallengeSequence) || 0, 0) + 1;
  return `${runtime.captchaChallengeEpoch}:${runtime.captchaChallengeSequence.toString(36)}`;
}
