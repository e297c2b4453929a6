import { atOnce, type Pieces } from '../../base/turns.js';
import type { ObservedElement } from './types.js';

function hasBackendNodeId(element: ObservedElement): boolean {
  return String(element.backendNodeId ?? '') !== '';
}

/** Every source measures in CSS pixels of the document, so one element has one key whoever found it. */
function geometryKey({ tag, rect }: ObservedElement): string {
  const edges = [rect?.left || rect?.x, rect?.top || rect?.y, rect?.width, rect?.height];
  return [tag ?? '', ...edges.map((edge) => Math.round(Number(edge ?? 0)))].join('|');
}

function copyOf(element: ObservedElement): ObservedElement {
  const copy = { ...element };
  // The page's own selector map knows the element by the index that it is about to lose.
  if (copy.selector && copy.selectorIndex == null && Number.isFinite(Number(copy.index)))
    copy.selectorIndex = Number(copy.index);
  return copy;
}

/** Gives elements without a backend node id indexes that no backend node id can have taken. */
function numberAboveBackendIds(elements: ObservedElement[]): void {
  let last = 0;
  for (const { backendNodeId } of elements) {
    const id = Number(backendNodeId);
    if (Number.isFinite(id) && id > last) last = id;
  }
  for (const element of elements) {
    if (hasBackendNodeId(element)) continue;
    last += 1;
    element.index = last;
  }
}

/** One list without duplicates, as new records. The first element met wins, the primary list's before the secondary's. */
export function mergeObservedElements(
  primary: (ObservedElement | null | undefined)[] = [],
  secondary: (ObservedElement | null | undefined)[] = [],
  maxElements = 300,
): ObservedElement[] {
  return atOnce(mergedElements(primary, secondary, maxElements));
}

export function* mergedElements(
  primary: (ObservedElement | null | undefined)[],
  secondary: (ObservedElement | null | undefined)[],
  maxElements: number,
): Pieces<ObservedElement[]> {
  const merged: ObservedElement[] = [];
  const seenIds = new Set<string>();
  const seenBoxes = new Set<string>();
  // The page's own elements are known by their boxes alone.
  const needsBoxes = [primary, secondary].some((list) => list.some((element) => element && !hasBackendNodeId(element)));
  for (const list of [primary, secondary]) {
    for (const element of list) {
      if (merged.length >= maxElements) break;
      if (!element) continue;
      const box = needsBoxes ? geometryKey(element) : '';
      if (hasBackendNodeId(element)) {
        const id = `${element.frameId ?? ''}:${element.backendNodeId}`;
        if (seenIds.has(id)) continue;
        seenIds.add(id);
      } else if (seenBoxes.has(box)) continue;
      seenBoxes.add(box);
      if (merged.push(copyOf(element)) % 128 === 0) yield;
    }
  }
  numberAboveBackendIds(merged);
  return merged;
}
