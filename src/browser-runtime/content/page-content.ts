/*
 * Gives the content of a tab's page in pieces, preferably from DOM snapshots taken over the
 * debugging protocol. The page and its attached frames are captured side by side, checked against
 * a change of document, and serialised here. If that yields no usable result, a script built from
 * the page function is evaluated in the page itself, and its answer has the same shape. Either way
 * the full content is cut into a chunk only at the end, so the statistics can tell the whole
 * length.
 */
import { callText } from '../../base/page-script.js';
import { atOnce, inTurns } from '../../base/turns.js';
import { enhancedSnapshotState, type SnapshotCapture, type SnapshotNode, snapshotCaptureParams } from '../dom/index.js';
import { unseenFrames } from '../observation/hidden-frames.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type ContentFormat, chunkContent, coerceFormat } from './content-chunks.js';
import { contentWriter } from './content-writer.js';
import { preprocessMarkdownContent } from './markdown-cleanup.js';
import { extractPageContent } from './page-content.page.js';
import { serializeSnapshotContent } from './snapshot-content.js';

export type { ContentFormat } from './content-chunks.js';

/**
 * Holds for each single snapshot and for the fallback script, not for the operation as a whole.
 */
const CAPTURE_LIMIT_MS = 20_000;

/**
 * Both ways of reading a page answer with this shape, so the caller only has to look at ok before
 * it uses the content.
 */
export interface PageContentResult {
  ok: boolean;
  format?: string;
  content: string;
  stats: Record<string, unknown>;
  /** Why there is no content. */
  error?: string;
}

export interface PageContentOptions {
  format?: unknown;
  extractLinks?: boolean;
  extractImages?: boolean;
}

/** The script that writes down the content of the page that it runs in. */
export function buildPageContentExpression(options: PageContentOptions = {}): string {
  const { extractLinks = false, extractImages = false } = options;
  const format: ContentFormat = coerceFormat(options.format);
  // The order must match the last three parameters of extractPageContent: makeWriter, clean,
  // whole.
  const scripts = [contentWriter, preprocessMarkdownContent, atOnce] as const;
  return callText(extractPageContent, format, extractLinks, extractImages, ...scripts);
}

export const pageContentOperations = {
  /** What the tab's page says, in pieces that the agent can read one after the other. */
  async pageContent(id: string, params: Record<string, unknown> = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'pageContent');
    const format = coerceFormat(params.format);
    // Only a literal true switches this on; the string "true" doesn't. The name with underscores
    // wins unless it is null or undefined.
    const extractLinks = (params.extract_links ?? params.extractLinks) === true;
    const extractImages = (params.extract_images ?? params.extractImages) === true;
    const wanted = { format, extractLinks, extractImages };
    // A snapshot that can't be made into content leads to the script below, but an error thrown by
    // wholePage, such as that of a stale document, ends the call.
    let result = await inTurns(serializeSnapshotContent(await wholePage(this, entry), wanted));
    if (!result.ok) {
      const request = { expression: buildPageContentExpression(wanted), returnByValue: true };
      const answer = await entry.client.send('Runtime.evaluate', request, undefined, CAPTURE_LIMIT_MS);
      result = answer.result.value as PageContentResult;
    }
    // The script's value can be missing altogether, hence the optional access.
    if (!result?.ok) throw new Error(result?.error ?? 'The page gave no content');
    const { content, truncated, nextStartChar } = chunkContent(result.content, {
      startFromChar: params.start_from_char ?? params.startFromChar,
      maxChars: params.max_chars ?? params.maxChars,
      overlapLines: params.overlap_lines ?? params.overlapLines,
      format,
    });
    // The length is that of the content before it was cut, so a caller can tell how much there is
    // beyond this piece.
    const stats = { ...result.stats, originalContentChars: result.content.length, truncated, nextStartChar };
    return { format, content, stats };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type PageContentOperations = typeof pageContentOperations;

/** The documents of one page: when another comes while they are captured, all of that one instead. */
async function wholePage(runtime: ElectronBrowserRuntime, entry: WorkbenchEntry): Promise<SnapshotNode[]> {
  // The loop has no end condition because its body always leaves it by the second round: the first
  // mismatch throws the captured roots away and starts again, the second throws an error. The
  // lease has to be taken before the capture, or a change during it would go unnoticed.
  for (let attempt = 1; ; attempt++) {
    const lease = runtime._observationLease(entry);
    const roots = await capturedRoots(runtime, entry);
    if (runtime._documentStateSnapshot(entry).revision === lease.documentRevision) return roots;
    if (attempt === 2) throw runtime._staleDocumentError(entry, lease, attempt);
  }
}

/** The page's own documents first, then those of its frames of other sites, but for hidden ones and such as don't answer. */
async function capturedRoots(runtime: ElectronBrowserRuntime, entry: WorkbenchEntry): Promise<SnapshotNode[]> {
  const { client, targetManager } = entry;
  const frames = targetManager.attachedTargets().filter(({ target }) => target?.type === 'iframe');
  const trees = new Map<string, SnapshotNode[]>();
  // The empty session id stands for the page itself and is sent as undefined. A tree is stored
  // only after its capture has succeeded, so a missing entry means a document that didn't answer.
  const capture = async (sessionId = '') => {
    const params = snapshotCaptureParams();
    const taken = await client.send('DOMSnapshot.captureSnapshot', params, sessionId || undefined, CAPTURE_LIMIT_MS);
    const state = await inTurns(enhancedSnapshotState(taken as unknown as SnapshotCapture, { maxElements: 0 }));
    trees.set(sessionId, state.traversalRoots);
  };
  // allSettled keeps one failing frame from spoiling the rest. The metadata isn't guarded like
  // that: if collecting it fails, the whole capture fails.
  const [metadata] = await Promise.all([
    frames.length ? runtime._collectFrameMetadata(entry) : null,
    Promise.allSettled([capture(), ...frames.map(({ sessionId }) => capture(sessionId))]),
  ]);
  // Without the page itself its own script is left, in which no frame speaks.
  if (!trees.get('')?.length) return [];
  const places = frames.map((frame) => ({ ...runtime._frameForTarget(frame, metadata), sessionId: frame.sessionId }));
  const unseen = unseenFrames(places, trees);
  // The empty id in front keeps the page before its frames. With frames A, hidden, and B,
  // unanswered, only the page's own roots are left.
  return ['', ...frames.map(({ sessionId }) => sessionId)].flatMap((session) =>
    unseen.get(session) === 'hidden' ? [] : (trees.get(session) ?? []),
  );
}
