import { atOnce, type Pieces } from '../../base/turns.js';
import type { ObservedElement } from './types.js';

/** Reasons that mean the page itself changed, so that indexes belong to an older page. */
export const PAGE_CHANGED_CLEAR_REASONS: ReadonlySet<string> = new Set([
  'navigation',
  'navigation.started',
  'navigation.completed',
  'navigation.in-page',
  'dom.documentUpdated',
  'back',
  'forward',
  'reload',
  'switch-target',
  'close-target',
]);

export interface SelectorMapSnapshot {
  generation: number;
  pageGeneration: number;
  reason: string;
  size: number;
  elements: ObservedElement[];
}

/** Leaves out elements whose index is no number. */
export function* elementsByIndex(elements: readonly ObservedElement[]): Pieces<Map<number, ObservedElement>> {
  const items = new Map<number, ObservedElement>();
  for (const element of elements) {
    const index = Number(element?.index);
    if (Number.isFinite(index) && items.set(index, element).size % 1024 === 0) yield;
  }
  return items;
}

/** One tab's elements by the index under which the last observation showed them to the agent. */
export class SelectorMap {
  /** Moves whenever the published set changes. */
  generation = 0;
  /** Moves only when the page itself changed, on an empty map too. */
  pageGeneration = 0;
  items = new Map<number, ObservedElement>();
  /** Why the map last changed. */
  reason = 'initial';

  get size(): number {
    return this.items.size;
  }

  /** Replaces the whole set. Returns how many there are now. */
  update(elements: readonly ObservedElement[]): number {
    return this.publish(atOnce(elementsByIndex(elements)));
  }

  publish(items: Map<number, ObservedElement>): number {
    this.items = items;
    this.generation += 1;
    this.reason = 'updated';
    return items.size;
  }

  clear(reason = 'cleared'): void {
    if (this.items.size) {
      this.items.clear();
      this.generation += 1;
    }
    if (PAGE_CHANGED_CLEAR_REASONS.has(reason)) this.pageGeneration += 1;
    this.reason = reason;
  }

  get(index: number | string): ObservedElement | null {
    return this.items.get(Number(index)) ?? null;
  }

  snapshot(): SelectorMapSnapshot {
    return {
      generation: this.generation,
      pageGeneration: this.pageGeneration,
      reason: this.reason,
      size: this.items.size,
      elements: [...this.items.values()],
    };
  }
}
