import type { Protocol } from 'devtools-protocol';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { boxFromOutside } from './click-geometry.page.js';
import type { Point } from './coordinates.js';
import { measureInView } from './point-element.page.js';

export interface ElementClip {
  /** In CSS pixels of the document that the element's protocol session shows. */
  clip: Required<Protocol.Page.Viewport>;
  /** How the place was found. */
  source: string;
}

export const elementClipOperations = {
  /** What a picture of the element has to show. The element is scrolled into view, as it is for a click. */
  async _elementScreenshotClip(
    entry: WorkbenchEntry,
    element: ObservedElement,
    sessionId?: string,
  ): Promise<ElementClip> {
    const measured = await this._backendNodeClickGeometry(entry, element, sessionId).catch(() => null);
    const measure = () => this._callOnElement(entry, element, measureInView, [boxFromOutside], { sessionId });
    const live = measured?.rect ?? (await measure().catch(() => null));
    const { x, y } = live ? await this._scrollOffset(entry, sessionId) : { x: 0, y: 0 };
    const { rect } = element;
    const box = live ?? { ...rect, left: rect?.left ?? rect?.x, top: rect?.top ?? rect?.y };
    const [left, top, width, height] = [box.left, box.top, box.width, box.height].map(Number) as [
      number,
      number,
      number,
      number,
    ];
    if (![left, top, width, height].every(Number.isFinite) || width <= 0 || height <= 0) {
      throw new Error(`Element index ${element.index} is not visible or has no bounding box`);
    }
    const source = measured?.rect ? measured.source : live ? 'selectorRect' : 'cachedRect';
    return { clip: { x: left + x, y: top + y, width, height, scale: 1 }, source };
  },

  /** Where a session's viewport begins in its document. */
  async _scrollOffset({ client }: WorkbenchEntry, sessionId?: string): Promise<Point> {
    const metrics = await client.send('Page.getLayoutMetrics', undefined, sessionId).catch(() => null);
    const { pageX: x = 0, pageY: y = 0 } = metrics?.cssLayoutViewport ?? {};
    return { x, y };
  },

  /** Where the viewport of a frame's session begins in that of the tab's own page. */
  async _frameOrigin(entry: WorkbenchEntry, sessionId?: string): Promise<Point> {
    const origin = { x: 0, y: 0 };
    if (!sessionId) return origin;
    const { byFrameId, byTargetId } = await this._collectFrameMetadata(entry);
    const targetId = entry.targetManager.sessions.get(sessionId) ?? '';
    let frame = byFrameId.get(targetId) ?? byTargetId.get(targetId);
    if (!frame) throw new Error('The frame is no longer in the page');
    for (; frame?.sessionId; frame = byFrameId.get(frame.parentFrameId)) {
      const { parentSessionId = '', frameOwnerBackendNodeId: backendNodeId } = frame;
      // The boxes of a session count from its viewport already, in frames within frames too.
      if (frame.sessionId === parentSessionId || !backendNodeId) continue;
      const { model } = await entry.client.send('DOM.getBoxModel', { backendNodeId }, parentSessionId || undefined);
      origin.x += model.content[0]!;
      origin.y += model.content[1]!;
    }
    return origin;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ElementClipOperations = typeof elementClipOperations;
