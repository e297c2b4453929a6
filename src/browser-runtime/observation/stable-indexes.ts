import { atOnce, type Pieces } from '../../base/turns.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

/** Beyond every id that the engine gives to an element. */
export const SYNTHETIC_SELECTOR_INDEX_BASE = 0x80000000;

/** Which elements without an id of their own in the page have got which index. */
export interface SyntheticSelectorIndexState {
  syntheticSelectorIndexes?: Map<string, number>;
  nextSyntheticSelectorIndex?: number;
}

/** Gives each element the number by which the agent names it. It keeps that as long as it is there. */
export const stableIndexOperations = {
  _syntheticSelectorIdentity(element: ObservedElement): string {
    const { source, backendNodeId, frameLoaderId, path, selector = '', framePath = [], rect } = element;
    const scope = element.sessionId || element.frameId || element.targetId || 'main';
    const id = isGiven(backendNodeId) ? Number(backendNodeId) : Number.NaN;
    if (source === 'target-session' && Number.isFinite(id)) {
      // A frame keeps its session when it goes to another site, whose process gives the same ids to other elements.
      return `target:${scope}:backend:${id}${frameLoaderId ? `:${frameLoaderId}` : ''}`;
    }
    const place = JSON.stringify(path?.length ? path : { selector, framePath });
    const box = [rect?.left ?? rect?.x, rect?.top ?? rect?.y, rect?.width, rect?.height];
    const geometry = box.map((value) => (Number.isFinite(Number(value ?? Number.NaN)) ? Math.round(value!) : ''));
    return `${source || 'in-page'}:${scope}:selector:${place}:${geometry.join(',')}`;
  },

  _assignStableSelectorIndexes(
    state: SyntheticSelectorIndexState | null | undefined,
    elements: ObservedElement[],
  ): ObservedElement[] {
    return atOnce(this._stableSelectorIndexes(state, elements));
  },

  /** The same in pieces. */
  *_stableSelectorIndexes(
    state: SyntheticSelectorIndexState | null | undefined,
    elements: ObservedElement[],
  ): Pieces<ObservedElement[]> {
    if (!state) return elements;
    if (!(state.syntheticSelectorIndexes instanceof Map)) state.syntheticSelectorIndexes = new Map();
    const registry = state.syntheticSelectorIndexes;
    const own: number[] = [];
    const others: ObservedElement[] = [];
    for (const [at, element] of elements.entries()) {
      if (at % 1024 === 1023) yield;
      // The page itself knows the element by this number.
      if (element.selector && !isGiven(element.selectorIndex) && Number.isFinite(Number(element.index))) {
        element.selectorIndex = Number(element.index);
      }
      if (needsSyntheticIndex(element)) {
        others.push(element);
        continue;
      }
      const id = Number(element.backendNodeId);
      // Mostly it is that already, and a large page has many.
      if (element.index !== id) element.index = id;
      own.push(id);
    }
    const taken = new Set(others.length ? own : []);

    let next = Math.max(SYNTHETIC_SELECTOR_INDEX_BASE, Number(state.nextSyntheticSelectorIndex) || 0);
    const seen = new Map<string, number>();
    const live = new Set<string>();
    for (const element of others) {
      const place = this._syntheticSelectorIdentity(element);
      const count = (seen.get(place) ?? 0) + 1;
      seen.set(place, count);
      const identity = count > 1 ? `${place}:duplicate:${count}` : place;
      live.add(identity);
      let index = registry.get(identity);
      const isGood = Number.isSafeInteger(index) && index! >= SYNTHETIC_SELECTOR_INDEX_BASE && !taken.has(index!);
      if (!isGood) {
        while (taken.has(next) && next < Number.MAX_SAFE_INTEGER) next += 1;
        index = next;
        next += 1;
        registry.set(identity, index);
      }
      element.index = index!;
      taken.add(index!);
    }
    for (const identity of registry.keys()) if (!live.has(identity)) registry.delete(identity);
    state.nextSyntheticSelectorIndex = next;
    return elements;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type StableIndexOperations = typeof stableIndexOperations;

function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null && value !== '';
}

/** The ids of another process say nothing here. */
function needsSyntheticIndex({ source, backendNodeId }: ObservedElement): boolean {
  const id = isGiven(backendNodeId) ? Number(backendNodeId) : Number.NaN;
  return source === 'target-session' || !Number.isSafeInteger(id) || id < 0;
}
