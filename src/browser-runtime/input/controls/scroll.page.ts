export interface ElementScroll {
  ok: true;
  /** What was scrolled. */
  targetKind: 'element' | 'ancestor' | 'document' | 'iframe-content';
  scrollTop: number;
}

export interface ScrollFailure {
  ok: false;
  error: string;
}

/** The document around the frame can't reach into it. */
export const FRAME_OUT_OF_REACH = 'frame is out of reach';

/** Runs in a page. Many pages have variables of their own called like the window's offsets. */
export function readScrollTop(): number {
  return (document.scrollingElement ?? document.documentElement).scrollTop;
}

/** Runs in a page. Without a height of its own, a page counts as high as the window. */
export function scrollPage(pages: number, height: number | null, read: typeof readScrollTop): number {
  window.scrollBy({ top: pages * (height ?? window.innerHeight), behavior: 'instant' });
  return read();
}

/** The nearest element around this one that moves its content, the element included; null for the document itself. */
export function scrollerOf(element: Element): Element | null {
  // A form's own can be its field of that name, and lead back into the form for ever.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, 'parentElement', inner);
  const { documentElement, body, scrollingElement } = element.ownerDocument;
  // Then the window takes the body's rules for itself.
  const isBodyFree = getComputedStyle(documentElement).overflowY !== 'visible';
  for (let each: Element | null = element; each; ) {
    if (each === documentElement || each === scrollingElement || (each === body && !isBodyFree)) return null;
    const canMove = /auto|scroll/.test(getComputedStyle(each).overflowY);
    if (canMove && each.scrollHeight > each.clientHeight + 1) return each;
    each = each.assignedSlot ?? parentOf(each) ?? ((each.getRootNode() as Partial<ShadowRoot>).host || null);
  }
  return null;
}

/** Runs in a page and scrolls what the element shows, or the box that it lies in. */
export async function scrollElement(
  element: Element,
  pages: number,
  findScroller: typeof scrollerOf,
): Promise<ElementScroll | ScrollFailure> {
  const isFrame = /^i?frame$/i.test(element.tagName);
  const inner = isFrame ? (element as HTMLIFrameElement).contentDocument : element.ownerDocument;
  if (!inner) return { ok: false, error: 'frame is out of reach' };
  const scroller = isFrame ? null : findScroller(element);
  const target = scroller ?? inner.scrollingElement ?? inner.documentElement;
  target.scrollBy({ top: pages * target.clientHeight, behavior: 'instant' });
  // The page hears of it before its next picture. Hidden pages draw none.
  await new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, 100);
  });
  const inside = scroller === element ? 'element' : scroller ? 'ancestor' : 'document';
  return { ok: true, targetKind: isFrame ? 'iframe-content' : inside, scrollTop: target.scrollTop };
}

/** Runs in a frame and scrolls what it shows. */
export async function scrollOwnDocument(
  scroll: typeof scrollElement,
  ...args: [number, typeof scrollerOf]
): Promise<ElementScroll | ScrollFailure> {
  const report = await scroll(document.documentElement, ...args);
  return report.ok ? { ...report, targetKind: 'iframe-content' } : report;
}

export type TextMatch = { ok: true; text: string; tag: string; scrollY: number } | { ok: false; error: string };

/** Runs in a page and brings the first place into view that reads like this, whatever the size of its letters. */
export function scrollToPageText(query: string, findScroller: typeof scrollerOf): TextMatch {
  const compact = (text: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  const joined = (text: string | null) => (text ?? '').replace(/\s+/g, '').toLowerCase();
  const wanted = compact(query).toLowerCase();
  const unread = new Set(['SCRIPT', 'STYLE', 'TEMPLATE', 'NOSCRIPT']);

  /** The innermost element that shows the whole text. Its markup may hold fewer spaces than one can see. */
  const findBelow = (parent: ParentNode): HTMLElement | null => {
    // A form's `children` can be its field of that name.
    for (let at = parent.firstElementChild; at; at = at.nextElementSibling) {
      const element = at as HTMLElement;
      if (unread.has(element.tagName) || !joined(element.textContent).includes(joined(query))) continue;
      const inner = findBelow(element);
      if (inner) return inner;
      const isShown = element.checkVisibility({ visibilityProperty: true });
      if (isShown && compact(element.innerText).toLowerCase().includes(wanted)) return element;
    }
    return null;
  };
  const findIn = (root: Document | ShadowRoot): HTMLElement | null => {
    const found = findBelow(root);
    if (found) return found;
    for (const element of root.querySelectorAll('*')) {
      const inner = element.shadowRoot ?? (element as HTMLIFrameElement).contentDocument;
      const innerFound = inner && findIn(inner);
      if (innerFound) return innerFound;
    }
    return null;
  };
  const placeIn = (element: HTMLElement): DOMRect => {
    const { ownerDocument } = element;
    const range = ownerDocument.createRange();
    const walker = ownerDocument.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    const places: [node: Node, at: number][] = [];
    let text = '';
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      for (const [at, character] of Array.from(node.nodeValue!, joined).entries()) {
        text += character;
        for (let unit = 0; unit < character.length; unit++) places.push([node, at]);
      }
    }
    const first = places[text.indexOf(joined(query))];
    if (first) range.setStart(...first);
    range.collapse(true);
    return range.getBoundingClientRect();
  };

  const element = wanted ? findIn(document) : null;
  if (!element) return { ok: false, error: 'text not found' };
  element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
  const { scrollingElement, defaultView } = element.ownerDocument;
  const { innerHeight } = defaultView!;
  const scroller = findScroller(element);
  const box = scroller?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight };
  const [start, end] = [Math.max(0, box.top), Math.min(innerHeight, box.bottom)];
  // The middle of a long element may show another part of it.
  const { top } = placeIn(element);
  if (top < start || top > end) {
    (scroller ?? scrollingElement)?.scrollBy({ top: top - (start + end) / 2, behavior: 'instant' });
  }
  return {
    ok: true,
    text: compact(element.innerText),
    tag: element.tagName.toLowerCase(),
    scrollY: scrollingElement?.scrollTop ?? 0,
  };
}
