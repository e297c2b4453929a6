/*
 * Looks into the frames that are attached as targets of their own and gathers their elements into
 * one list. The targets are viewed in parallel, each under a time limit; the views are then merged
 * in the order of the targets, numbered through and given the facts of their frame until the
 * budget is used up. A frame that fails is told of by an event, not by a rejection. The remaining
 * methods bind the text formatters to the runtime, so that these reach each other through its
 * methods.
 */
import { errorText } from '../../base/text.js';
import type { AttachedTarget } from '../cdp/target-manager.js';
import {
  formatSupplementalElementsText,
  formatTargetFrameBlock,
  type ObservedElement,
  type SnapshotRoot,
  type StitchedDomText,
  stitchTargetFramesIntoDomText,
  type TargetFrameFacts,
  type TargetObservation,
  type TextIndexKind,
} from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type DocumentView, type DocumentViewOptions, viewDocument } from './document-view.js';
import type { FrameMetadata } from './frame-metadata.js';

/** For all looks at one frame together. */
const FRAME_LIMIT_MS = 10_000;
const ATTEMPTS = 2;

export interface TargetViewOptions
  extends Partial<
    Pick<
      DocumentViewOptions,
      'maxElements' | 'includeSnapshot' | 'includeAccessibility' | 'includeDomDocument' | 'includeJsListeners'
    >
  > {
  /** The first element's index until all have their final ones. */
  startIndex?: number;
  /** Read while the frames are looked at. */
  frameMetadata?: FrameMetadata | null | Promise<FrameMetadata | null>;
}

export interface TargetViews {
  elements: ObservedElement[];
  observations: TargetObservation[];
  /** The trees that the frames' texts were written from, by session. */
  roots: Map<string, SnapshotRoot>;
}

interface FrameView extends DocumentView {
  /** Of the document that was seen; unknown when the frame had it before we came. */
  loaderId: string | undefined;
}

type Writer<Write extends (...args: never[]) => unknown> = Parameters<Write>;

export const attachedTargetOperations = {
  /** Looks at all frames of other sites at once. One that fails or hangs is missing, and nothing else is. */
  async _observeAttachedTargets(entry: WorkbenchEntry, options: TargetViewOptions = {}): Promise<TargetViews> {
    const { startIndex = 1 } = options;
    // A missing, negative or non-numeric maximum becomes 0, and then no frame is looked at.
    const budget = Math.max(Number(options.maxElements) || 0, 0);
    const elements: ObservedElement[] = [];
    const observations: TargetObservation[] = [];
    const roots: TargetViews['roots'] = new Map();
    if (!budget) return { elements, observations, roots };
    const targets = entry.targetManager.attachedTargets().filter(({ sessionId }) => sessionId);
    // Each frame may fill the whole budget, because how many elements the others yield is not
    // known yet. A failed view comes back as null, so it does not reject the others, and each view
    // keeps the place of its target.
    const views = await Promise.all(targets.map((target) => viewTarget(this, entry, target, options, budget)));
    const frameMetadata = (await options.frameMetadata) ?? null;
    for (const [at, view] of views.entries()) {
      if (elements.length >= budget) break;
      if (!view) continue;
      const facts = targetFacts(this, targets[at]!, view, frameMetadata);
      const asked = this._frameForTarget(targets[at]!, frameMetadata)?.loaderId;
      // The document noted during the look counts first. Only when that is unknown is the manager
      // asked again, with the loader from the frame metadata.
      const frameLoaderId = view.loaderId ?? entry.targetManager.documentOf(facts.sessionId, asked);
      observations.push(observationOf(facts, view));
      if (view.enhanced) roots.set(facts.sessionId, view.enhanced.root);
      // With a budget of 100 and 80 elements taken, a frame with 50 adds its first 20.
      for (const element of view.elements.slice(0, budget - elements.length)) {
        const { index, backendNodeId, selectorIndex } = element;
        const isKnownByIndex = backendNodeId === undefined || backendNodeId === null;
        // The element's own index is about to be replaced by the running number. Without a backend
        // node id it is what the element is known by, so it is kept as selectorIndex.
        const pageIndex = selectorIndex ?? (isKnownByIndex ? index : undefined);
        // With startIndex 41 and 3 elements taken, the next one gets index 44.
        elements.push({
          ...element,
          ...(pageIndex !== undefined && { selectorIndex: pageIndex }),
          index: startIndex + elements.length,
          ...facts,
          ...(frameLoaderId && { frameLoaderId }),
          source: 'target-session',
        });
      }
    }
    return { elements, observations, roots };
  },

  _formatSupplementalElementsText(...[elements, options]: Writer<typeof formatSupplementalElementsText>): string {
    return formatSupplementalElementsText(elements, options, {
      formatElementsText: (...args) => this._formatElementsText(...args),
      formatTargetFrameBlock: (...args) => this._formatTargetFrameBlock(...args),
    });
  },

  _formatTargetFrameBlock(...[elements, indent, options]: Writer<typeof formatTargetFrameBlock>): string {
    return formatTargetFrameBlock(elements, indent, options, {
      targetFrameHeaderAttrs: (...args) => this._targetFrameHeaderAttrs(...args),
      remapTargetFrameText: (...args) => this._remapTargetFrameText(...args),
      formatElementsText: (...args) => this._formatElementsText(...args),
    });
  },

  _stitchTargetFramesIntoDomText(
    ...[text, root, elements, options]: Writer<typeof stitchTargetFramesIntoDomText>
  ): StitchedDomText {
    return stitchTargetFramesIntoDomText(text, root, elements, options, {
      serializedBackendNodeLineIndexes: (...args) => this._serializedBackendNodeLineIndexes(...args),
      formatTargetFrameBlock: (...args) => this._formatTargetFrameBlock(...args),
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type AttachedTargetOperations = typeof attachedTargetOperations;

async function viewTarget(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { sessionId, targetId, target }: AttachedTarget,
  { frameMetadata: _frames, startIndex: _start, ...wanted }: TargetViewOptions,
  maxElements: number,
): Promise<FrameView | null> {
  const { client, targetManager } = entry;
  for (const domain of ['Runtime.enable', 'DOM.enable'] as const) {
    // Not waited for, and a refusal is ignored: the look is tried in any case.
    client.send(domain, undefined, sessionId).catch(() => {});
  }
  // The defaults stand before the caller's wishes and can be turned off by them; the maximum and
  // the frame stand after them and cannot be changed.
  const look = () =>
    viewDocument(runtime, entry, {
      includeSnapshot: true,
      includeAccessibility: true,
      includeDomDocument: true,
      includeJsListeners: true,
      ...wanted,
      maxElements,
      frame: { sessionId, url: target?.url ?? '' },
    });
  /** A frame can go on to another document meanwhile, whose elements may have the same ids. */
  const lookAtOne = async () => {
    for (let attempt = 1; ; attempt++) {
      const loaderId = targetManager.documentOf(sessionId);
      // Compares with the loader noted before the look; a view counts only if it is still the same
      // afterwards.
      const hasStayed = () => targetManager.documentOf(sessionId) === loaderId;
      try {
        const view = await look();
        if (hasStayed()) return { ...view, loaderId };
      } catch (error) {
        // An error from a frame that has moved on may come from the change itself, so it is
        // dropped and the look repeated while an attempt is left.
        if (hasStayed()) throw error;
      }
      if (attempt === ATTEMPTS) throw new Error('The frame went on to another document each time');
    }
  };
  let timer: NodeJS.Timeout | undefined;
  try {
    // Losing the race stops nothing: a late look runs on, and its outcome is ignored.
    return await Promise.race([
      lookAtOne(),
      new Promise<never>((_, reject) => {
        const late = new Error(`The frame did not answer within ${FRAME_LIMIT_MS} ms`);
        timer = setTimeout(() => reject(late), FRAME_LIMIT_MS);
      }),
    ]);
  } catch (error) {
    const failure = { id: entry.id, targetId: targetId || '', sessionId, targetObserveError: errorText(error) };
    runtime.eventBus.emit(EVENT_TYPES.DOM_OBSERVED, failure);
    return null;
  } finally {
    clearTimeout(timer);
  }
}

function targetFacts(
  runtime: ElectronBrowserRuntime,
  attached: AttachedTarget,
  { page }: DocumentView,
  frameMetadata: FrameMetadata | null,
): TargetFrameFacts {
  // The frame may be missing from the metadata; then its ids are empty texts and its owners null,
  // so the facts keep the same keys.
  const frame = runtime._frameForTarget(attached, frameMetadata);
  return {
    sessionId: attached.sessionId,
    targetId: attached.targetId || '',
    targetType: attached.target?.type ?? '',
    targetUrl: attached.target?.url || page.url || '',
    frameId: frame?.frameId || frame?.id || '',
    parentFrameId: frame?.parentFrameId ?? '',
    parentTargetId: frame?.parentTargetId ?? '',
    parentSessionId: frame?.parentSessionId ?? '',
    frameOwnerBackendNodeId: frame?.frameOwnerBackendNodeId || frame?.backendNodeId || null,
    frameOwnerNodeId: frame?.frameOwnerNodeId || frame?.nodeId || null,
    frameOwnerUnavailable: frame?.frameOwnerUnavailable ?? false,
  };
}

function observationOf(facts: TargetFrameFacts, { enhanced, page }: DocumentView): TargetObservation {
  const own = page.text ?? '';
  const { text = '', compactText = '' } = enhanced ?? {};
  // Tells what the numbers in a text refer to: backend node ids when it was written from the tree,
  // selector indexes when the page's own text stands in. The two texts are judged apart, so
  // compactText can fall back while text does not.
  const kind = (tree: string): TextIndexKind => (tree ? 'backendNodeId' : own ? 'selectorIndex' : 'none');
  return {
    ...facts,
    text: text || own,
    compactText: compactText || own,
    textIndexKind: kind(text),
    compactTextIndexKind: kind(compactText),
    pageText: page.pageText ?? '',
  };
}
