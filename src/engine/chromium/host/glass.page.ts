/** What the person's pointer does on the glass over a view: it rests there, or what a protocol's mouse event says. */
export interface GlassReport {
  report: 'glass';
  view: number;
  event: GlassEvent | null;
}

export interface GlassEvent {
  type: 'mousePressed' | 'mouseMoved' | 'mouseReleased' | 'mouseWheel';
  x: number;
  y: number;
  modifiers: number;
  button?: 'left' | 'middle' | 'right';
  buttons?: number;
  clickCount?: number;
  deltaX?: number;
  deltaY?: number;
}

/**
 * Clear panes over views. The person's pointer crosses them without the page noticing. Of all that is meant for the
 * page they tell, so that the engine can pass it on.
 */
export function glasses(tell: (report: GlassReport) => void) {
  /** A pointer that stays so long, in milliseconds, is not on its way to elsewhere. */
  const rest = 400;
  const panes = new Map<number, HTMLElement>();
  const types = {
    mousedown: 'mousePressed',
    mousemove: 'mouseMoved',
    mouseup: 'mouseReleased',
    wheel: 'mouseWheel',
  } as const;

  const make = (view: number) => {
    const pane = document.createElement('div');
    let resting: ReturnType<typeof setTimeout> | undefined;
    const hear = (event: MouseEvent) => {
      clearTimeout(resting);
      if (event.type === 'mousemove' && !event.buttons) {
        resting = setTimeout(() => tell({ report: 'glass', view, event: null }), rest);
        return;
      }
      // The keyboard is to go where the press does, not into this page.
      event.preventDefault();
      const { left, top } = pane.getBoundingClientRect();
      const { altKey, ctrlKey, metaKey, shiftKey, buttons, detail } = event;
      const { deltaX, deltaY } = event as WheelEvent;
      const zoom = Number(document.documentElement.style.getPropertyValue('--zoom')) || 1;
      const place = {
        type: types[event.type as keyof typeof types],
        x: (event.clientX - left) * zoom,
        y: (event.clientY - top) * zoom,
        modifiers: Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey),
      };
      const button = (['left', 'middle', 'right'] as const)[event.button] ?? 'left';
      const facts = event.type === 'wheel' ? { deltaX, deltaY } : { button, buttons, clickCount: detail };
      tell({ report: 'glass', view, event: { ...place, ...facts } });
    };
    for (const type of Object.keys(types)) pane.addEventListener(type, hear as EventListener);
    pane.addEventListener('pointerdown', ({ pointerId }) => pane.setPointerCapture(pointerId));
    pane.addEventListener('pointerleave', () => clearTimeout(resting));
    pane.addEventListener('contextmenu', (event) => event.preventDefault());
    return pane;
  };

  /** Follows the frame wherever it goes. */
  const place = (view: number, frame: HTMLElement) => {
    const pane = panes.get(view);
    if (!pane) return;
    const { left, top, width, height, zIndex, display, clipPath } = frame.style;
    // Chromium takes what paints nothing for a hole.
    const clear = { position: 'fixed', background: '#00000001', willChange: 'transform' };
    Object.assign(pane.style, { left, top, width, height, zIndex, display, clipPath, ...clear });
  };

  return {
    place,
    raise(view: number, frame: HTMLElement) {
      if (panes.has(view)) return;
      const pane = make(view);
      panes.set(view, pane);
      place(view, frame);
      frame.after(pane);
    },
    lift(view: number) {
      panes.get(view)?.remove();
      panes.delete(view);
    },
  };
}
