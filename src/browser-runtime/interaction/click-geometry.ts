/*
 * Works out where an element can be pressed, as a point in CSS pixels. An element with a
 * backendNodeId and no selector is measured over the DevTools protocol, by up to three sources in
 * turn, and then hit-tested at the point found. One with a selector is handled by a single script
 * in the page that scrolls, measures and hit-tests in one go. Both ways end in a ClickGeometry;
 * null means that nothing could be measured, while an element that can't be found is thrown as
 * stale. Scrolling comes before measuring, because it moves the coordinates.
 */
import type { Protocol } from 'devtools-protocol';
import { callText } from '../../base/page-script.js';
import { within } from '../../base/values.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import {
  type Box,
  boxFromOutside,
  type Preflight,
  prepareListedElement,
  readBox,
  waitUntilStill,
} from './click-geometry.page.js';
import { hitTestElement, isTiedByLabel } from './hit-test.page.js';
import { resolveElementEntry } from './resolve-element.page.js';
import { findLabelPlace } from './toggles.page.js';

type Entry = Pick<WorkbenchEntry, 'client'>;
type Element = Partial<ObservedElement>;

/** Of a length that can't be read: it moves no point. */
const UNKNOWN_LENGTH = 100_000;

interface Viewport {
  width: number;
  height: number;
}

interface QuadBounds extends Box {
  right: number;
  bottom: number;
  /** The mean of the corners lies inside the shape, however it is distorted. */
  cx: number;
  cy: number;
}

/** A point to press, in CSS pixels of the viewport of the element's protocol session. */
export interface ElementPoint {
  x: number;
  y: number;
  /** The piece of the element that the point lies on. */
  rect: Box;
  /** What measured it. */
  source: string;
}

export interface ClickGeometry {
  x: number;
  y: number;
  rect: Box | null;
  source?: string;
  /**
   * "backend" for a point measured over the protocol, "selector" for one found by the script in
   * the page, which sets no source.
   */
  strategy: 'backend' | 'selector';
  occluded: boolean;
  hitTag: string;
}

/** Where an element can be pressed right now. What an observation has measured is never used for that. */
export const clickGeometryOperations = {
  _viewportFromLayoutMetrics(metrics: Partial<Protocol.Page.GetLayoutMetricsResponse> = {}): Viewport {
    // The others count real pixels, which differ on a zoomed page.
    const viewport = (metrics.cssLayoutViewport ??
      metrics.layoutViewport ??
      metrics.cssVisualViewport ??
      metrics.visualViewport ??
      {}) as Partial<Protocol.Page.LayoutViewport & Viewport>;
    // Zero, negative and missing lengths count as unreadable, and so does a string such as "800",
    // since Number.isFinite doesn't convert.
    const length = (value: unknown) => (Number.isFinite(value) && Number(value) > 0 ? Number(value) : UNKNOWN_LENGTH);
    return {
      width: length(viewport.clientWidth ?? viewport.width),
      height: length(viewport.clientHeight ?? viewport.height),
    };
  },

  // Reads a flat list of x and y in turn: [10, 20, 110, 20, 110, 60, 10, 60] gives left 10, top
  // 20, width 100, height 40 and the centre 60, 40. Fewer than eight entries, or one that isn't a
  // finite number, give null.
  _boundsFromQuad(quad: unknown): QuadBounds | null {
    if (!Array.isArray(quad) || quad.length < 8) return null;
    const corners = quad.slice(0, 8).map(Number);
    if (!corners.every(Number.isFinite)) return null;
    const xs = corners.filter((_, at) => at % 2 === 0);
    const ys = corners.filter((_, at) => at % 2 === 1);
    const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
    const mean = (values: number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
    return { left, top, right, bottom, width: right - left, height: bottom - top, cx: mean(xs), cy: mean(ys) };
  },

  /** The middle of the piece of which most can be seen; the first one when none can. */
  _clickGeometryFromQuads(
    quads: unknown[] = [],
    { width, height }: Viewport = { width: UNKNOWN_LENGTH, height: UNKNOWN_LENGTH },
    source = 'quad',
  ): ElementPoint | null {
    let chosen: QuadBounds | null = null;
    // Below zero, so that a piece entirely out of view, with an area of 0, is still taken when
    // there is nothing better.
    let best = -1;
    for (const quad of quads) {
      const piece = this._boundsFromQuad(quad);
      if (!piece || piece.width <= 0 || piece.height <= 0) continue;
      const shownWidth = Math.max(0, Math.min(width, piece.right) - Math.max(0, piece.left));
      const shownHeight = Math.max(0, Math.min(height, piece.bottom) - Math.max(0, piece.top));
      // On a tie the earlier piece stays. In a viewport 800 wide, a piece from 700 to 900 shows
      // 100 of its width and loses to an equally high one from 0 to 150.
      if (shownWidth * shownHeight <= best) continue;
      best = shownWidth * shownHeight;
      chosen = piece;
    }
    if (!chosen) return null;
    const { cx, cy, left, top } = chosen;
    const rect = { left, top, width: chosen.width, height: chosen.height };
    // Only the point is brought into the viewport; the rect keeps its measured place. A piece from
    // 700 to 900 has its middle at 800, which becomes 799 when the width is 800.
    return { x: within(0, width - 1, cx), y: within(0, height - 1, cy), rect, source };
  },

  /** Whether the element stands still. Only delays: what is measured afterwards doesn't depend on it. */
  async _waitElementStable(entry: Entry, backendNodeId: number, sessionId?: string): Promise<boolean> {
    const longestMs = Number(this.clickStabilityMaxMs);
    // Written as a negation so that NaN, from a limit that isn't a number, also skips the wait.
    if (!(longestMs > 0)) return false;
    const isStill = this._callOnElement(entry, { backendNodeId }, waitUntilStill, [longestMs], { sessionId });
    return isStill.catch(() => false);
  },

  /** Scrolls the element into view first. Null when it has no box. */
  async _backendNodeClickGeometry(
    entry: Entry,
    element: Element = {},
    sessionId?: string,
  ): Promise<ElementPoint | null> {
    const { client } = entry;
    // Number(null) would be 0 and pass as an id, so a missing id is turned into NaN first.
    const backendNodeId = Number(element.backendNodeId ?? Number.NaN);
    if (!Number.isFinite(backendNodeId)) return null;
    const node = { backendNodeId };
    // Each of them may fail; the next one, or what is left unknown, serves as well.
    const ignoreFailure = () => undefined;
    // Both must be over before anything is measured: quads read during the scroll would give a
    // point that the element has already left.
    await Promise.all([
      client.send('DOM.scrollIntoViewIfNeeded', node, sessionId).catch(ignoreFailure),
      this._waitElementStable(entry, backendNodeId, sessionId),
    ]);
    const [metrics, content] = await Promise.all([
      client.send('Page.getLayoutMetrics', undefined, sessionId).catch(ignoreFailure),
      client.send('DOM.getContentQuads', node, sessionId).catch(ignoreFailure),
    ]);
    const viewport = this._viewportFromLayoutMetrics(metrics);
    const fromQuads = this._clickGeometryFromQuads(content?.quads, viewport, 'contentQuads');
    if (fromQuads) return fromQuads;
    const box = await client.send('DOM.getBoxModel', node, sessionId).catch(ignoreFailure);
    // A failed request leaves undefined in the list, which _boundsFromQuad turns down, so the next
    // source gets its turn.
    const fromModel = this._clickGeometryFromQuads([box?.model?.content], viewport, 'boxModel');
    if (fromModel) return fromModel;
    // The last resort, since readBox also looks at descendants when the element has no box of its
    // own. It gets boxFromOutside as an argument because a function that runs in the page can't
    // reach this module's imports.
    const rect = await this._callOnElement(entry, node, readBox, [boxFromOutside], { sessionId }).catch(ignoreFailure);
    if (!rect) return null;
    const { left, top, width, height } = rect;
    const [right, bottom] = [left + width, top + height];
    return this._clickGeometryFromQuads([[left, top, right, top, right, bottom, left, bottom]], viewport, 'jsRect');
  },

  /** Null for an element without a box. One that is no longer there fails as stale. */
  async _resolveClickGeometry(entry: Entry, element: Element, sessionId?: string): Promise<ClickGeometry | null> {
    const { index, selector, backendNodeId } = element;
    if (!selector && backendNodeId) {
      // Awaited before the label is looked for, so the scrolling is done by then. If it fails, a
      // label can still supply the point.
      const ownPoint = await this._backendNodeClickGeometry(entry, element, sessionId).catch(() => null);
      const label = this._isToggleElement(element)
        ? await this._callOnElement(entry, element, findLabelPlace, [boxFromOutside], { sessionId }).catch(() => null)
        : null;
      // A label's place goes before the element's own point, and its left and top are pressed as
      // they are, without moving to a middle.
      const point = label ? { x: label.left, y: label.top, rect: label, source: 'jsRect' } : ownPoint;
      if (!point?.rect) return null;
      const { x, y, rect, source } = point;
      const hit = await this._hitTestBackendNode(entry, element, x, y, sessionId);
      // A hit test without an answer counts as not occluded, with an empty tag.
      return { x, y, rect, source, strategy: 'backend', occluded: hit?.occluded === true, hitTag: hit?.hitTag ?? '' };
    }
    if (!selector) {
      const message =
        `Element index ${index} is stale: it has neither a resolvable BackendNodeId nor a selector. ` +
        'Observe again and use a fresh element index.';
      throw this._staleElementError(index, message, 'click');
    }
    const found = await this._selectorClickPreflight(entry, element, sessionId);
    // A script that couldn't be run or gave no value is treated like an element that wasn't found:
    // both end as stale.
    if (!found || found.notFound) {
      const message =
        `Element index ${index} is stale: it could not be resolved on the current page. ` +
        'Observe again and use fresh element indices.';
      throw this._staleElementError(index, message, 'click');
    }
    if (found.noGeometry) return null;
    const { x, y, rect, occluded, hitTag } = found;
    return {
      x: Math.max(0, Number(x) || 0),
      y: Math.max(0, Number(y) || 0),
      rect: rect ?? null,
      strategy: 'selector',
      occluded: Boolean(occluded),
      hitTag: hitTag || '',
    };
  },

  async _selectorClickPreflight(entry: Entry, element: Element, sessionId?: string): Promise<Preflight | null> {
    const key = this._selectorLookupIndex(element);
    // With 0 the script in the page leaves out its wait for the element to stand still.
    const longestMs = Number(this.clickStabilityMaxMs) || 0;
    // The order must match the parameters of prepareListedElement after longestMs, which receives
    // these functions by position.
    const scripts = [resolveElementEntry, waitUntilStill, hitTestElement, isTiedByLabel, boxFromOutside] as const;
    const expression = callText(prepareListedElement, key, longestMs, ...scripts);
    // The script is asynchronous: without awaitPromise the answer would be the promise, not the
    // Preflight.
    const request = { expression, returnByValue: true, awaitPromise: true };
    const answer = await entry.client.send('Runtime.evaluate', request, sessionId).catch(() => null);
    return answer?.result?.value ?? null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ClickGeometryOperations = typeof clickGeometryOperations;
