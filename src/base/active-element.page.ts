/** The control that has the keyboard, however deep it lies. */
export interface DeepActiveElement {
  el: Element | null;
  /** Where its document begins, in the viewport of the document in which the search began. */
  offsetX: number;
  offsetY: number;
}

/** Runs in a page and follows the focus into open shadow trees and into the frames that the page can reach. */
export function quorDeepActiveElementInfo(rootDocument: Document = document): DeepActiveElement {
  const visited = new Set<Element>();
  let el = rootDocument.activeElement;
  let offsetX = 0;
  let offsetY = 0;
  while (el && !visited.has(el)) {
    visited.add(el);
    let inner: Element | null | undefined = el.shadowRoot?.activeElement;
    if (!inner && /^i?frame$/i.test(el.tagName)) {
      try {
        const frame = el as HTMLIFrameElement;
        inner = (frame.contentDocument ?? frame.contentWindow?.document)?.activeElement;
      } catch {
        // Another site's.
      }
      if (inner) {
        const { left, top } = el.getBoundingClientRect();
        offsetX += left + el.clientLeft;
        offsetY += top + el.clientTop;
      }
    }
    if (!inner) break;
    el = inner;
  }
  return { el, offsetX, offsetY };
}
