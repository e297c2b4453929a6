import type { ElementPathStep } from '../dom/types.js';

/** What the last look at a page has left there of an element. */
export interface ElementEntry {
  selector?: string;
  framePath?: string[];
  path?: ElementPathStep[];
  /** The element itself, as long as the page has it. */
  element?: WeakRef<Element>;
}

export interface ResolvedElement {
  el: Element;
  /** Where its document begins, in the viewport of the outermost one. */
  offsetX: number;
  offsetY: number;
  firstFrame: Element | null;
  /** Outermost first. */
  frames: Element[];
}

/** Runs in a page and finds an element that an observation has listed; null when it is no longer there. */
export function resolveElementEntry(item: ElementEntry | null | undefined): ResolvedElement | null {
  if (!item?.selector) return null;
  const { selector, framePath = [] } = item;
  const frameSteps = framePath.map((frame) => ({ type: 'frame', selector: frame }));
  const steps = item.path?.length ? item.path : [...frameSteps, { type: 'css', selector }];
  const frames: Element[] = [];
  let root: Document | ShadowRoot = document;
  let offsetX = 0;
  let offsetY = 0;
  for (const step of steps) {
    if (!step?.selector) continue;
    const el: Element | null = root.querySelector(step.selector);
    if (!el) return null;
    if (step.type === 'shadow') {
      if (!el.shadowRoot) return null;
      root = el.shadowRoot;
    } else if (step.type === 'frame') {
      const inner: Document | null = (el as HTMLIFrameElement).contentDocument;
      if (!inner) return null;
      const { left, top } = el.getBoundingClientRect();
      frames.push(el);
      offsetX += left + el.clientLeft;
      offsetY += top + el.clientTop;
      root = inner;
    } else {
      // Another one may have taken its place.
      if (item.element && item.element.deref() !== el) return null;
      return { el, offsetX, offsetY, firstFrame: frames[0] ?? null, frames };
    }
  }
  return null;
}

/** Runs in a page and calls a function on an element that an observation has listed there. */
export function callOnListedElement<Args extends unknown[], Result>(
  key: unknown,
  resolve: typeof resolveElementEntry,
  script: (element: Element, ...args: Args) => Result,
  ...args: Args
): Result {
  const page = window as { __quorBrowserRuntimeSelectorMap?: Record<string, ElementEntry> };
  const found = resolve(page.__quorBrowserRuntimeSelectorMap?.[String(key)]);
  if (!found) throw new Error('element not found');
  return script(found.el, ...args);
}

/** Runs in a page and calls a function on an element, unless the page no longer shows it. */
export function callOnAttachedElement<Args extends unknown[], Result>(
  element: Element,
  script: (element: Element, ...args: Args) => Result,
  ...args: Args
): Result {
  // A frame that has gone elsewhere leaves a whole document behind.
  if (!element.isConnected || !element.ownerDocument.defaultView) throw new Error('element is detached');
  return script(element, ...args);
}
