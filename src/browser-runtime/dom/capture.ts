import { inParts, type Pieces } from '../../base/turns.js';
import { readString } from './decoding.js';
import type { ContentSize, SnapshotCapture } from './types.js';

/** The capture gives style values by position, so this order is part of how it is read. */
export const OBSERVE_COMPUTED_STYLES = [
  'cursor',
  'display',
  'visibility',
  'opacity',
  'background-color',
  'overflow',
  'overflow-x',
  'overflow-y',
  'pointer-events',
  'position',
  'content-visibility',
  'overlay',
];

/** Parameters of `DOMSnapshot.captureSnapshot`, the same for every page and frame target. */
export function snapshotCaptureParams(): {
  computedStyles: string[];
  includeDOMRects: boolean;
  includePaintOrder: boolean;
} {
  return { computedStyles: OBSERVE_COMPUTED_STYLES, includeDOMRects: true, includePaintOrder: true };
}

/** Whether a capture tells how much of their content boxes show. It takes twice as long with that. */
export function hasContentSizes({ documents = [] }: SnapshotCapture): boolean {
  return documents.every(({ layout }) => !layout || layout.scrollRects);
}

/** Adds the sizes of elements, given by their places, to a capture of one document without them. */
export function* addContentSizes(
  { documents }: SnapshotCapture,
  sizes: ReadonlyMap<number, ContentSize>,
): Pieces<void> {
  const layout = documents?.[0]?.layout;
  if (!layout) return;
  const nodes = layout.nodeIndex ?? [];
  const none: number[] = [];
  layout.clientRects = yield* inParts(nodes, (part) => part.map((node) => sizes.get(node)?.client ?? none));
  layout.scrollRects = yield* inParts(nodes, (part) => part.map((node) => sizes.get(node)?.scroll ?? none));
}

export function snapshotDocumentUrls(capture: SnapshotCapture | null | undefined): Set<string> {
  const urls = new Set<string>();
  for (const document of capture?.documents ?? []) {
    const url = readString(capture?.strings, document.documentURL);
    if (url) urls.add(url);
  }
  return urls;
}

/** Whether a frame target's capture shows the page that the target is said to hold; fragments do not matter. */
export function snapshotBelongsToTarget(
  capture: SnapshotCapture | null | undefined,
  targetUrl: string | null | undefined,
): boolean {
  const wanted = withoutFragment(targetUrl ?? '');
  const urls = snapshotDocumentUrls(capture);
  if (!wanted || !urls.size) return true;
  return [...urls].some((url) => withoutFragment(url) === wanted);
}

function withoutFragment(url: string): string {
  const hash = url.indexOf('#');
  return hash < 0 ? url : url.slice(0, hash);
}
