import { errorText } from '../../base/text.js';
import { inParts, inTurns } from '../../base/turns.js';
import {
  type AccessibilitySummary,
  buildDomDocumentElements,
  buildSnapshotElements,
  type DomNode,
  type DomState,
  type EnhancedSnapshotState,
  enhancedSnapshotState,
  hasContentSizes,
  mergeAccessibility,
  mergedElements,
  type ObservedElement,
  type SnapshotCapture,
  snapshotBelongsToTarget,
  snapshotCaptureParams,
} from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { buildObserveExpression, buildPageMetadataExpression } from './collector.js';
import type { InPageObservation } from './collector.page.js';
import { CAPTURE_LIMIT_MS } from './page-accessibility.js';

/** A page that answers nothing for so long hangs. */
const LOOK_LIMIT_MS = 20_000;

export interface DocumentViewOptions {
  /** The frame of another site to look at; the tab's own page without it. */
  frame?: { sessionId: string; url: string };
  maxElements: number;
  previousState?: DomState | null;
  includeSnapshot: boolean;
  includeAccessibility: boolean;
  includeDomDocument: boolean;
  includeJsListeners: boolean;
}

/** What one document shows, from all that tells of it. */
export interface DocumentView {
  page: Partial<InPageObservation>;
  elements: ObservedElement[];
  enhanced: EnhancedSnapshotState | null;
  accessibility: AccessibilitySummary | null;
  listeners: Set<number>;
  snapshotStats: object | null;
  domDocumentStats: object | null;
  /** Why a part of the view is missing. */
  errors: Partial<Record<'evaluate' | 'listeners' | 'accessibility' | 'snapshot' | 'domDocument', string>>;
}

/**
 * Looks at one document. The looks that don't build on each other go out together; a snapshot comes first in the list of
 * elements, then what the page itself tells, then what neither shows.
 */
export async function viewDocument(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  options: DocumentViewOptions,
): Promise<DocumentView> {
  const { frame, maxElements, previousState, includeSnapshot } = options;
  const { client } = entry;
  const session = frame?.sessionId;
  const errors: DocumentView['errors'] = {};
  const late = new Map<string, unknown>();
  /** A look that fails costs only itself. */
  const tolerant = <T>(look: keyof DocumentView['errors'], work: Promise<T> | false): Promise<T | null> =>
    Promise.resolve(work || null).catch((error) => {
      errors[look] = errorText(error);
      if ((error as { code?: unknown })?.code === 'CDP_COMMAND_TIMEOUT') late.set(look, error);
      return null;
    });
  const evaluate = async (expression: string) => {
    const request = { expression, returnByValue: true, awaitPromise: true };
    const { result } = await client.send('Runtime.evaluate', request, session, LOOK_LIMIT_MS);
    return (result?.value ?? {}) as Partial<InPageObservation>;
  };
  const collect = () => evaluate(buildObserveExpression({ maxElements }));
  let taken: Promise<SnapshotCapture> | undefined;
  let isCaptured = false;
  const capture = (needsSizes: boolean) => {
    const params = { ...snapshotCaptureParams(), includeDOMRects: needsSizes };
    const answer = client.send('DOMSnapshot.captureSnapshot', params, session, CAPTURE_LIMIT_MS);
    taken = answer as Promise<unknown> as Promise<SnapshotCapture>;
    taken.then(
      () => {
        isCaptured = true;
      },
      () => {}, // Those who ask learn of it.
    );
    return taken;
  };
  /** The one that is there, unless it lacks sizes that the page could not tell either. */
  const wholeCapture = async () => (taken && hasContentSizes(await taken) ? taken : capture(true));

  const accessible = tolerant(
    'accessibility',
    options.includeAccessibility &&
      runtime._captureAccessibility(entry, session, includeSnapshot ? capture : undefined),
  );
  const own = tolerant('evaluate', includeSnapshot ? evaluate(buildPageMetadataExpression()) : collect());
  const snapped = tolerant('snapshot', includeSnapshot && accessible.then(wholeCapture));
  /** A page that hangs or is too large would take all further looks to their limits as well, and seem empty in the end. */
  const isAlive = own.then(async () => {
    if (late.has('evaluate') && !isCaptured) throw late.get('evaluate');
    await snapped;
    if (late.has('snapshot')) throw late.get('snapshot');
  });
  const [evaluated, found, accessibility, snapshot, devicePixelRatio] = await Promise.all([
    own,
    tolerant('listeners', options.includeJsListeners && runtime._detectJsClickListenerBackendIds(entry, session)),
    accessible,
    snapped,
    entry.isScaleEmulated ? realPixelRatio(entry).catch(() => null) : null,
    isAlive,
  ]);
  // Without an answer of its own, nothing tells which document a frame shows.
  if (frame && errors.evaluate) throw new Error(errors.evaluate);
  let page = evaluated ?? {};
  let elements = (Array.isArray(page.elements) ? page.elements : []) as ObservedElement[];
  const merge = (first: ObservedElement[], second: ObservedElement[]) =>
    inTurns(mergedElements(first, second, maxElements));
  const listeners = found ?? new Set<number>();
  const ratio = devicePixelRatio ?? (Number(page.devicePixelRatio) > 0 ? page.devicePixelRatio! : 1);
  const facts = { maxElements, jsClickListenerBackendIds: listeners, devicePixelRatio: ratio };

  let enhanced: EnhancedSnapshotState | null = null;
  let snapshotStats: object | null = null;
  if (snapshot && (!frame || snapshotBelongsToTarget(snapshot, page.url || frame.url))) {
    try {
      enhanced = await inTurns(enhancedSnapshotState(snapshot, { ...facts, previousState, accessibility }));
      const flat = enhanced.elements.length
        ? null
        : buildSnapshotElements(snapshot, { ...facts, startIndex: elements.length + 1 });
      snapshotStats = (flat ?? enhanced).stats;
      const { seenBackendNodeIds: seen } = enhanced;
      // What the tree has seen and not listed is hidden, covered or nothing to act on.
      const missed = flat?.elements.filter(({ backendNodeId }) => !seen.has(Number(backendNodeId)));
      elements = await merge(missed ?? enhanced.elements, elements);
    } catch (error) {
      errors.snapshot = errorText(error);
    }
  }

  if (includeSnapshot && (errors.evaluate || !elements.length)) {
    delete errors.evaluate;
    const listed = await tolerant('evaluate', collect());
    elements = await merge(elements, (listed?.elements ?? []) as ObservedElement[]);
    const known = Object.entries(page).filter(([, value]) => value !== undefined && value !== null && value !== '');
    if (listed) page = { ...listed, ...Object.fromEntries(known) };
  }

  const { shadowOpenCount = 0, shadowClosedCount = 0, noLayoutFileInputCount = 0 } = enhanced?.stats ?? {};
  const isIncomplete = !enhanced || shadowOpenCount > 0 || shadowClosedCount > 0 || noLayoutFileInputCount > 0;
  let domDocumentStats: object | null = null;
  if (options.includeDomDocument && isIncomplete) {
    const document = await tolerant('domDocument', runtime._captureDomDocument(entry, session));
    if (document) {
      const supplement = buildDomDocumentElements(document as unknown as { root: DomNode }, {
        startIndex: elements.length + 1,
        maxElements,
        previousState,
        accessibility,
        jsClickListenerBackendIds: listeners,
        excludeBackendNodeIds: frame ? null : enhanced?.seenBackendNodeIds,
      });
      domDocumentStats = supplement.stats;
      elements = await merge(elements, supplement.elements);
    }
  }
  elements = await inTurns(inParts(elements, (part) => mergeAccessibility(part, accessibility)));
  return { page, elements, enhanced, accessibility, listeners, snapshotStats, domDocumentStats, errors };
}

/** The page is told another ratio, but the boxes of a capture stay in real pixels. */
async function realPixelRatio({ client }: WorkbenchEntry): Promise<number | null> {
  const { layoutViewport, cssLayoutViewport } = await client.send('Page.getLayoutMetrics');
  const ratio = layoutViewport.clientWidth / cssLayoutViewport.clientWidth;
  return Number.isFinite(ratio) && ratio > 0 ? ratio : null;
}
