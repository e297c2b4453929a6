import { randomBytes } from 'node:crypto';
import { textOf } from '../../base/text.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { BrowserDecisionToken } from '../session/decision-token.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

const VISUAL_EVIDENCE_TTL_MS = 120_000;
/** Of all sessions together. */
const MOST_TOKENS = 128;

const BOUND_FIELDS = [
  'sessionId',
  'activeTabId',
  'viewEpoch',
  'documentRevision',
  'pageGeneration',
  'selectorGeneration',
] as const satisfies (keyof BrowserDecisionToken)[];

/** The state of the browser that a picture shows. */
export interface VisualEvidence extends Pick<BrowserDecisionToken, (typeof BOUND_FIELDS)[number]> {
  /** Milliseconds since the epoch. */
  createdAt: number;
}

/** Whoever clicks at a place that was read off a picture must have seen the page as it is now. */
export const visualEvidenceOperations = {
  /** A token that is good for one such click. */
  _issueVisualEvidence(entry: WorkbenchEntry): string {
    const sessionId = this._sessionIdForEntry(entry);
    const current = this._browserDecisionToken(sessionId);
    const token = randomBytes(18).toString('base64url');
    this._visualEvidence.set(token, {
      sessionId,
      activeTabId: current?.activeTabId ?? entry.id,
      viewEpoch: current?.viewEpoch ?? Math.max(0, Number(entry.viewEpoch) || 0),
      documentRevision: current?.documentRevision ?? this._documentStateSnapshot(entry).revision,
      pageGeneration: current?.pageGeneration ?? 0,
      selectorGeneration: current?.selectorGeneration ?? 0,
      createdAt: Date.now(),
    });
    for (const oldest of this._visualEvidence.keys()) {
      if (this._visualEvidence.size <= MOST_TOKENS) break;
      this._visualEvidence.delete(oldest);
    }
    return token;
  },

  /** Uses the token up, whether it holds or not. */
  _assertVisualEvidence(entry: WorkbenchEntry, params: Record<string, unknown>): VisualEvidence {
    const token = textOf(params.visualEvidenceToken ?? params.visual_evidence_token);
    const evidence = this._visualEvidence.get(token);
    this._visualEvidence.delete(token);
    const current = this._browserDecisionToken(this._sessionIdForEntry(entry));
    const isFresh = evidence && Date.now() - evidence.createdAt <= VISUAL_EVIDENCE_TTL_MS;
    if (isFresh && current && BOUND_FIELDS.every((field) => evidence[field] === current[field])) return evidence;
    const message = 'Coordinate click requires a screenshot from the current page generation.';
    throw new BrowserRuntimeError('VISUAL_EVIDENCE_REQUIRED', message, {
      details: {
        retryable: true,
        replanRequired: true,
        reason: token ? 'visual-evidence-stale' : 'visual-evidence-missing',
      },
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type VisualEvidenceOperations = typeof visualEvidenceOperations;
