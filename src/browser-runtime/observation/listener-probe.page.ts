/** Runs in a page with the console's own functions and finds what listens for clicks, or takes what is dropped on it. */
export function findClickListeners(): Element[] {
  const query = (globalThis as { getEventListeners?: (element: Element) => Record<string, unknown[]> })
    .getEventListeners;
  if (typeof query !== 'function') return [];
  const most = 10_000;
  const types = ['click', 'mousedown', 'mouseup', 'pointerdown', 'pointerup', 'drop'];
  const skipped = new Set(['html', 'body', 'head', 'meta', 'link', 'style', 'script', 'title']);
  const elements: Element[] = [];
  const walk = (root: Document | ShadowRoot) => {
    for (const element of root.querySelectorAll('*')) {
      if (elements.length > most) return;
      elements.push(element);
      if (element.shadowRoot) walk(element.shadowRoot);
    }
  };
  walk(document);
  if (elements.length > most) return [];
  // Lists whose parts can be put in another order listen in their place.
  const sortable = new Set<Element | null>();
  return elements.filter((element) => {
    try {
      if ((element as SVGElement).ownerSVGElement || skipped.has(element.tagName.toLowerCase())) return false;
      const listeners = query(element);
      if (listeners.dragover && listeners.pointerdown && !(element as HTMLElement).isContentEditable)
        sortable.add(element);
      if (!types.some((type) => listeners[type]?.length) && !sortable.has(element.parentElement)) return false;
      // Last, because it costs most.
      const { width, height } = element.getBoundingClientRect();
      return width > 0 && height > 0;
    } catch {
      return false;
    }
  });
}
