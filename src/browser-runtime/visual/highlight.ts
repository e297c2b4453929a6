/*
 * Draws numbered boxes over observed elements and takes them away again. Each call first clears
 * what earlier ones drew, then groups the elements by the document that their places refer to and
 * sends each group there as script text. A session's own document is reached by evaluating in that
 * session, an inner frame by calling a function on one of its nodes. The second way leaves a
 * handle in entry._highlightedDocuments, by which the next removal finds that frame again.
 */
import { callText, methodText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { drawHighlights, drawHighlightsBeside, type HighlightBox, removeHighlights } from './highlight.page.js';
import { createLayer } from './visual-style.page.js';

/**
 * The faint fill in the page script is this same shade written out, and stays so whatever colour
 * is asked for.
 */
const COLOR = '#0ea5e9';
/** In CSS pixels. */
const SMALLEST_BOX = 8;

type Params = Record<string, unknown>;

export interface HighlightResult {
  /** How many boxes were drawn. */
  highlighted: number;
  /**
   * True only when the call asked for nothing but removal; a drawing without boxes answers false
   * and 0.
   */
  cleared: boolean;
}

/** What one document gets. */
interface Drawing {
  sessionId: string | undefined;
  /** A node of the document, when it isn't the session's own. */
  node: number | null;
  boxes: HighlightBox[];
}

/** The numbers of the last observation, drawn over the page for whoever looks at its picture. */
export const highlightOperations = {
  // Clearing goes before an index, and an index before the limit.
  async highlight(id: string, params: Params = {}): Promise<HighlightResult> {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'highlight');
    if (params.clear === true) return this._highlightElements(entry, [], params);
    // Compared with undefined and null, so that index 0 counts as given.
    if (params.index !== undefined && params.index !== null) {
      const element = await this._elementForAction(entry, params.index, params._quorDecisionToken, 'highlight');
      return this._highlightElements(entry, [element], params);
    }
    if (!entry.selectorMap.size) await this.observe(entry.id, {});
    const { elements } = entry.selectorMap.snapshot();
    const limit = Number(params.limit);
    // A limit that is missing, zero, negative or no number means all elements. Fractions are cut
    // but leave at least one: 2.9 gives 2, and 0.5 gives 1.
    const wanted = limit > 0 ? elements.slice(0, Math.max(1, Math.floor(limit))) : elements;
    return this._highlightElements(entry, wanted, params);
  },

  /** Each element gets its box in its own document, in place of all that was drawn before. */
  async _highlightElements(
    entry: WorkbenchEntry,
    elements: readonly (ObservedElement | null | undefined)[],
    params: Params = {},
  ): Promise<HighlightResult> {
    // Must be over before the drawing starts, or it would take away the new boxes and their
    // handles too.
    await this._removeHighlightOverlays(entry);
    if (params.clear === true) return { highlighted: 0, cleared: true };
    const color = textOf(params.color) || COLOR;
    const drawings = drawingsFor(entry, elements);
    await Promise.all(drawings.map((drawing) => draw(this, entry, drawing, color)));
    return { highlighted: drawings.reduce((sum, { boxes }) => sum + boxes.length, 0), cleared: false };
  },

  /** From every document of the tab. Never fails: what can't be reached shows nothing either. */
  async _removeHighlightOverlays(entry: WorkbenchEntry, sessionId?: string): Promise<void> {
    if (typeof entry.client?.send !== 'function') return;
    const attached = entry.targetManager?.attachedTargets?.() ?? [];
    // A set, so that a session named twice is asked once; undefined stands for the tab's own.
    const sessions = new Set([undefined, sessionId || undefined, ...attached.map((target) => target.sessionId)]);
    const remove = { expression: callText(removeHighlights), returnByValue: true };
    const inner = entry._highlightedDocuments ?? [];
    // Replaced before anything is awaited, so that handles pushed by a later drawing stay for the
    // next removal.
    entry._highlightedDocuments = [];
    await Promise.allSettled([
      ...Array.from(sessions, (session) => entry.client.send('Runtime.evaluate', remove, session)),
      ...inner.map(async ({ objectId, sessionId: session }) => {
        const call = { functionDeclaration: removeHighlights.toString(), objectId };
        await entry.client.send('Runtime.callFunctionOn', call, session);
        await entry.client.send('Runtime.releaseObject', { objectId }, session);
      }),
    ]);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

/** The page's own document gets an empty one when there is nothing to draw. */
function drawingsFor(entry: WorkbenchEntry, elements: readonly (ObservedElement | null | undefined)[]): Drawing[] {
  const drawings = new Map<string, Drawing>();
  for (const element of elements) {
    if (!element?.rect) continue;
    const { rect, frameId = '', documentUrl = '' } = element;
    const sessionId = element.sessionId || undefined;
    const isInner = Boolean(element.backendNodeId) && liesInInnerFrame(entry, element);
    // For example [null,false] for the tab's own document and [null,["f2","u"]] for a frame f2
    // showing u.
    const key = JSON.stringify([sessionId, isInner && [frameId, documentUrl]]);
    // The first element's node stands for the whole document, as any node in it leads there.
    const drawing = drawings.get(key) ?? { sessionId, node: isInner ? element.backendNodeId! : null, boxes: [] };
    drawings.set(key, drawing);
    drawing.boxes.push({
      index: element.index,
      left: rect.left ?? rect.x ?? 0,
      top: rect.top ?? rect.y ?? 0,
      width: Math.max(SMALLEST_BOX, rect.width || 0),
      height: Math.max(SMALLEST_BOX, rect.height || 0),
    });
  }
  return drawings.size ? [...drawings.values()] : [{ sessionId: undefined, node: null, boxes: [] }];
}

/** A frame that shares its page's session has places of its own all the same. */
function liesInInnerFrame(entry: WorkbenchEntry, element: ObservedElement): boolean {
  const { sessionId, frameId, documentUrl, targetUrl } = element;
  // In a session of its own the addresses decide; otherwise the frame's id is compared with the
  // tab's target. Where a value is missing, the element counts as lying in the session's own
  // document.
  if (sessionId) return Boolean(documentUrl && targetUrl && documentUrl !== targetUrl);
  const own = entry.targetManager?.ownTargetId;
  return Boolean(frameId && own && frameId !== own);
}

async function draw(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { sessionId, node, boxes }: Drawing,
  color: string,
): Promise<void> {
  const { client } = entry;
  const work = [boxes, color, createLayer] as const;
  if (node === null) {
    const expression = callText(drawHighlights, ...work);
    await client.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId);
    return;
  }
  // Without returnByValue the answer is a handle on the frame's document, not a copy.
  const functionDeclaration = methodText(drawHighlightsBeside, drawHighlights, ...work);
  const { result } = await runtime._usingResolvedBackendNode(entry, node, sessionId, (objectId) =>
    client.send('Runtime.callFunctionOn', { functionDeclaration, objectId }, sessionId),
  );
  if (result.objectId) entry._highlightedDocuments?.push({ objectId: result.objectId, sessionId });
}
