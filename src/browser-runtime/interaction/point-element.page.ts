import type { Box, boxFromOutside } from './click-geometry.page.js';

export function viewportSize(): { width: number; height: number } {
  const { clientWidth, clientHeight } = document.documentElement;
  return { width: innerWidth || clientWidth || 0, height: innerHeight || clientHeight || 0 };
}

/** What lies on top at a place of the viewport. */
export function readElementAt(x: number, y: number) {
  const element = document.elementFromPoint(x, y);
  if (!element) return { ok: false } as const;
  const tag = element.tagName.toLowerCase();
  const type = (element.getAttribute('type') ?? '').toLowerCase();
  const { left, top, width, height } = element.getBoundingClientRect();
  const texts = [
    (element as HTMLElement).innerText,
    element.textContent,
    element.getAttribute('aria-label'),
    element.getAttribute('title'),
  ];
  return {
    ok: true as const,
    tag,
    type,
    text: (texts.find(Boolean) ?? '').replace(/\s+/g, ' ').trim().slice(0, 160),
    attributes: Object.fromEntries(Array.from(element.attributes, ({ name, value }) => [name, value])),
    capabilities: { selectable: tag === 'select', upload: tag === 'input' && type === 'file' },
    rect: { left, top, width, height },
    coordinate: { x, y },
  };
}

export type PointElement = Extract<ReturnType<typeof readElementAt>, { ok: true }>;

/** Scrolls an element into view and answers where it then lies in the viewport of the outermost document. */
export function measureInView(element: Element, fromOutside: typeof boxFromOutside): Box {
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  return fromOutside(element, element.getBoundingClientRect());
}
