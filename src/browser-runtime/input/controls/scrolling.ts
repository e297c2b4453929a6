/*
 * Scrolls a page by windowfuls, scrolls what one element shows, or brings a text into view. Page
 * scrolling tries browser gestures first and falls back to a script; the other two run page
 * functions, and turn to a frame's own session when the outer document can't reach or doesn't hold
 * the target. The permission check is repeated between awaited steps, since permission may end
 * while one is running. Each operation clears the selector map once it has succeeded.
 */
import { callText } from '../../../base/page-script.js';
import { errorText, textOf } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import type { FrameMetadata, FrameRecord } from '../../observation/frame-metadata.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import {
  type ElementScroll,
  FRAME_OUT_OF_REACH,
  readScrollTop,
  type ScrollFailure,
  scrollElement,
  scrollerOf,
  scrollOwnDocument,
  scrollPage,
  scrollToPageText,
  type TextMatch,
} from './scroll.page.js';

type Params = Record<string, unknown>;
type Method = 'cdp-gesture' | 'javascript';

/** Enough for the longest pages that anybody reads this way. */
const MOST_PAGES = 100;

interface ScrollStep {
  pages: number;
  method: Method;
}

/** One frame on the way from the page to a text, by the element that shows it. */
interface FrameOwner {
  /**
   * The frame that the element shows; backendNodeId, in contrast, is a node of the parent's
   * document and has to be used in parentSessionId.
   */
  frameId: string;
  parentFrameId: string;
  backendNodeId: number | null;
  /** Empty for the tab's own page. */
  parentSessionId: string;
  /**
   * Starts as false and is set by showFrames once the browser has accepted the request.
   */
  scrolled: boolean;
}

export const scrollOperations = {
  /** Scrolls the page by windowfuls, or what one element shows. */
  async scroll(tabId: string, params: Params = {}) {
    // Capping comes before the check, so Infinity becomes 100, while NaN, zero and negative
    // numbers fail the comparison below and throw. Direction comes from `down` alone, and only an
    // exact false scrolls up.
    const pages = Math.min(Number(params.pages ?? 1), MOST_PAGES);
    if (!(pages > 0)) throw new Error('pages must be a positive number');
    const distance = params.down === false ? -pages : pages;
    // Index 0 is a valid element, so a test for truthiness would wrongly scroll the page instead.
    const isOfElement = params.index !== undefined && params.index !== null;
    const result = isOfElement
      ? await scrollWithin(this, tabId, params, distance)
      : await scrollByPages(this, tabId, params, distance);
    this.getWorkbench(tabId).selectorMap.clear('scroll');
    return result;
  },

  /** Finds a text on the page, else in its frames of other sites, and brings it into view. */
  async scrollToText(tabId: string, params: Params = {}) {
    const entry = this.getWorkbench(tabId);
    const assertAllowed = this._entryActionLease(entry, params, 'scrollToText');
    await this._prepare(entry);
    const text = textOf(params.text);
    const expression = callText(scrollToPageText, text, scrollerOf);
    // Without a session id this searches the tab's own page. An evaluation that yields no value,
    // as when the page function throws, counts as not found.
    const search = async (sessionId?: string): Promise<TextMatch> => {
      const request = { expression, returnByValue: true, awaitPromise: true };
      return (await entry.client.send('Runtime.evaluate', request, sessionId)).result?.value ?? { ok: false };
    };
    assertAllowed();
    const { ok, ...match } = await search();
    if (ok) {
      entry.selectorMap.clear('scrollToText');
      return match;
    }
    // Frames are tried one after another and the first that has the text wins. The search has then
    // already scrolled inside that frame, but the frame itself may still lie out of view in its
    // parents.
    for (const { sessionId, targetId } of entry.targetManager.attachedTargets?.() ?? []) {
      assertAllowed();
      // A frame that has gone or hangs has no text to show.
      const { ok: isHere, ...found } = await search(sessionId).catch((): TextMatch => ({ ok: false, error: '' }));
      if (!isHere) continue;
      const frames = await this._collectFrameMetadata(entry);
      const { frameId = '', frameOwnerBackendNodeId } = frames.byTargetId.get(targetId) ?? {};
      assertAllowed();
      const chain = await showFrames(entry, ownersOf(frames, targetId));
      // With two owners of which one could be scrolled, the count is 1 and frameOwnerUnavailable
      // is set. That flag therefore also covers a scroll that failed, not just an owner without a
      // node.
      const count = chain.filter(({ scrolled }) => scrolled).length;
      entry.selectorMap.clear('scrollToText');
      return {
        ...found,
        source: 'target-session',
        sessionId,
        targetId,
        frameId,
        ...(frameOwnerBackendNodeId && { frameOwnerBackendNodeId }),
        frameOwnerScrollChain: chain,
        frameOwnerScrolled: count > 0,
        frameOwnerScrollCount: count,
        ...(count < chain.length && { frameOwnerUnavailable: true }),
      };
    }
    throw new Error(`The text "${text}" is not on the page`);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ScrollOperations = typeof scrollOperations;

async function scrollByPages(runtime: ElectronBrowserRuntime, tabId: string, params: Params, distance: number) {
  const entry = runtime.getWorkbench(tabId);
  const assertAllowed = runtime._entryActionLease(entry, params, 'scroll');
  await runtime._prepare(entry);
  const { client } = entry;
  const steps: ScrollStep[] = [];
  let gestureError: string | undefined;
  const run = async (expression: string): Promise<number> =>
    (await client.send('Runtime.evaluate', { expression, returnByValue: true })).result?.value ?? 0;
  // A failure here is kept as gestureError, which rules out gestures for the whole run. The script
  // then gets null as height and uses the window's own.
  const metrics = await client.send('Page.getLayoutMetrics').catch((error) => {
    gestureError = errorText(error);
    return null;
  });
  const viewport = metrics && runtime._viewportFromLayoutMetrics(metrics);
  const sign = Math.sign(distance);
  // One windowful per step, the remainder last: a distance of 2.5 gives steps of 1, 1 and 0.5.
  for (let left = Math.abs(distance); left > 0; left -= 1) {
    const pages = Math.min(left, 1);
    assertAllowed();
    if (viewport && gestureError === undefined) {
      const { width, height } = viewport;
      // The gesture starts in the middle of the viewport. A negative yDistance scrolls down, so
      // half a page down in a viewport 800 high is -400.
      const gesture = { x: width / 2, y: height / 2, yDistance: -sign * pages * height };
      try {
        await client.send('Input.synthesizeScrollGesture', gesture);
        steps.push({ pages, method: 'cdp-gesture' });
        continue;
      } catch (error) {
        // The step that failed is done again by script below, and later steps skip the gesture.
        // Steps may thus list both methods, while the overall method reads javascript.
        gestureError = errorText(error);
        assertAllowed();
      }
    }
    await run(callText(scrollPage, sign * pages, viewport?.height ?? null, readScrollTop));
    steps.push({ pages, method: 'javascript' });
  }
  // completedPages repeats the distance asked for, even if the page ended sooner; scrollY tells
  // where it came to rest.
  return {
    method: gestureError === undefined ? 'cdp-gesture' : 'javascript',
    completedPages: Math.abs(distance),
    steps,
    scrollY: await run(callText(readScrollTop)),
    ...(gestureError !== undefined && { gestureError }),
  };
}

async function scrollWithin(runtime: ElectronBrowserRuntime, tabId: string, params: Params, distance: number) {
  const { entry, element, assertAllowed } = await runtime._elementForInput(tabId, params, 'scroll');
  assertAllowed();
  const args: [number, typeof scrollerOf] = [distance, scrollerOf];
  const answer = await runtime._callForInput(entry, element, 'scroll', scrollElement, args);
  // scrollElement runs in the page and can't see this module's constant, so it spells the text
  // out. Both must stay equal, or frames of other origins are never handed on.
  const isForeign = answer && !answer.ok && answer.error === FRAME_OUT_OF_REACH;
  const report = isForeign ? await scrollForeignFrame(runtime, entry, element, args) : answer;
  if (!report?.ok) throw runtime._goneElementError(new Error(report?.error || 'scroll failed'), element, 'scroll');
  return { ...report, ...(Number(element.backendNodeId) > 0 && { backendNodeId: element.backendNodeId }) };
}

/** The documents around a frame of another origin can't move it, but it can itself. */
async function scrollForeignFrame(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  { backendNodeId, sessionId: around = '' }: ObservedElement,
  args: [number, typeof scrollerOf],
): Promise<ElementScroll | ScrollFailure> {
  const { frames } = await runtime._collectFrameMetadata(entry);
  // Node ids are told apart by session, so both must match. A missing session becomes an empty
  // string on either side, which stands for the tab's own page.
  const isShownThere = ({ frameOwnerBackendNodeId, parentSessionId = '' }: FrameRecord) =>
    frameOwnerBackendNodeId === backendNodeId && parentSessionId === around;
  const frame = frames.find(isShownThere);
  if (!frame) return { ok: false, error: FRAME_OUT_OF_REACH };
  const { frameId, sessionId } = frame;
  const world = { frameId, worldName: 'quor-scroll' };
  // One session can hold several frames, so the context is made for this frame's id; without
  // contextId the expression would run in the session's main frame. The world shares the document
  // but not the page's own script variables.
  const { executionContextId: contextId } = await entry.client.send('Page.createIsolatedWorld', world, sessionId);
  const expression = callText(scrollOwnDocument, scrollElement, ...args);
  const request = { expression, contextId, returnByValue: true, awaitPromise: true };
  return (await entry.client.send('Runtime.evaluate', request, sessionId)).result.value;
}

/** Outermost first. The page's own frame lies in no element. */
function ownersOf({ byFrameId, byTargetId }: FrameMetadata, targetId: string): FrameOwner[] {
  const owners: FrameOwner[] = [];
  for (let frame = byTargetId.get(targetId); frame?.parentFrameId; frame = byFrameId.get(frame.parentFrameId)) {
    const { frameId, parentFrameId, frameOwnerBackendNodeId, frameOwnerUnavailable, parentSessionId = '' } = frame;
    const backendNodeId = (!frameOwnerUnavailable && frameOwnerBackendNodeId) || null;
    owners.unshift({ frameId, parentFrameId, backendNodeId, parentSessionId, scrolled: false });
  }
  return owners;
}

/**
 * Works in the given order, one at a time, so an outer frame is in place before the one inside it
 * is shown. A frame without a node, or one whose request fails, keeps scrolled as false and
 * doesn't stop the rest. The owners are changed in place and the same array is returned.
 */
async function showFrames({ client }: WorkbenchEntry, owners: FrameOwner[]): Promise<FrameOwner[]> {
  for (const owner of owners) {
    const { backendNodeId, parentSessionId } = owner;
    if (!backendNodeId) continue;
    const show = client.send('DOM.scrollIntoViewIfNeeded', { backendNodeId }, parentSessionId || undefined);
    owner.scrolled = await show.then(
      () => true,
      () => false,
    );
  }
  return owners;
}
