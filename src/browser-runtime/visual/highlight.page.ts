import type { createLayer } from './visual-style.page.js';

/** Where an element lies in its document, and the number that stands for it. */
export interface HighlightBox {
  index: number;
  left: number;
  top: number;
  width: number;
  height: number;
}

export function drawHighlights(boxes: HighlightBox[], color: string, layer: typeof createLayer): void {
  const id = '__quor_browser_runtime_highlights';
  document.getElementById(id)?.remove();
  const place = (left: number, top: number) => ({ position: 'absolute', left: `${left}px`, top: `${top}px` });
  // A picture, since whoever looks at the page next takes what has a colour of its own for a cover.
  const ground = (shade: string) => `linear-gradient(${shade} 0 0)`;
  const label = ({ index, top }: HighlightBox) => {
    const element = layer({
      // At the top of the page there is no room above the box.
      ...place(-2, Math.max(-22, -top - 2)),
      'box-sizing': 'border-box',
      'min-width': '18px',
      height: '18px',
      padding: '0 4px',
      'border-radius': '4px',
      background: ground(color),
      color: '#fff',
      font: 'bold 12px/18px Inter, system-ui, sans-serif',
      'text-align': 'center',
      'white-space': 'nowrap',
    });
    element.textContent = String(index);
    return element;
  };
  const container = layer(
    {
      ...place(0, 0),
      width: '100%',
      height: '100%',
      'z-index': '2147483647',
      'font-family': 'Inter, system-ui, sans-serif',
    },
    ...boxes.map((box) =>
      layer(
        {
          ...place(box.left, box.top),
          'box-sizing': 'border-box',
          width: `${box.width}px`,
          height: `${box.height}px`,
          border: `2px solid ${color}`,
          'border-radius': '4px',
          'box-shadow': '0 0 6px rgba(0, 0, 0, .25)',
          background: ground('rgba(14, 165, 233, .08)'),
        },
        label(box),
      ),
    ),
  );
  container.id = id;
  (document.body ?? document.documentElement).append(container);
  // The page may count places from its body.
  const { x, y } = container.getBoundingClientRect();
  container.style.setProperty('left', `${-scrollX - x}px`, 'important');
  container.style.setProperty('top', `${-scrollY - y}px`, 'important');
}

export function removeHighlights(): void {
  document.getElementById('__quor_browser_runtime_highlights')?.remove();
}

/** For the document of a node, which it answers so that it can be found again. */
export function drawHighlightsBeside<Args extends unknown[]>(
  _node: Node,
  draw: (...args: Args) => void,
  ...args: Args
): Document {
  draw(...args);
  return document;
}
