import type { Protocol } from 'devtools-protocol';

/**
 * What the person's pointer does in the host page where a view lies: it rests on the glass, or what a protocol's mouse event
 * says. The time is in milliseconds by the system's clock.
 */
export interface GlassReport {
  report: 'glass';
  view: number;
  event: GlassEvent | null;
  at: number;
}

export interface GlassEvent {
  type: 'mousePressed' | 'mouseMoved' | 'mouseReleased' | 'mouseWheel';
  x: number;
  y: number;
  modifiers: number;
  button?: 'left' | 'middle' | 'right';
  buttons?: number;
  clickCount?: number;
  force?: number;
  /** Tells protocol clients from the person. */
  tangentialPressure?: number;
  deltaX?: number;
  deltaY?: number;
}

/** A key that followed a press into the host page, as a protocol's key event. */
export interface KeyReport {
  report: 'key';
  view: number;
  event: Protocol.Input.DispatchKeyEventRequest;
}

/**
 * Clear panes over views. The person's pointer crosses them without the page noticing. Of all that is meant for the
 * page they tell, so that the engine can pass it on.
 */
export function glasses(tell: (report: GlassReport | KeyReport) => void) {
  /** A pointer that stays so long, in milliseconds, is not on its way to elsewhere. */
  const rest = 400;
  /** One that stays so long has come to a stop. */
  const stop = 100;
  const panes = new Map<number, HTMLElement>();
  const types = {
    mousedown: 'mousePressed',
    mousemove: 'mouseMoved',
    mouseup: 'mouseReleased',
    wheel: 'mouseWheel',
  } as const;

  const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
    Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

  /** The view whose press came here, and the keyboard with it, until that has gone on as well. */
  let awaited: number | null = null;
  addEventListener('blur', () => {
    awaited = null;
  });
  const passKeyOn = (event: KeyboardEvent) => {
    if (awaited === null) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { key, code, keyCode: windowsVirtualKeyCode, location, repeat: autoRepeat } = event;
    const modifiers = modifiersOf(event);
    const isCharacter = [...key].length === 1 && !(modifiers & 7);
    const text = key === 'Enter' ? '\r' : isCharacter ? key : '';
    const type = event.type === 'keyup' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown';
    const facts = { key, code, windowsVirtualKeyCode, location, autoRepeat, modifiers };
    tell({ report: 'key', view: awaited, event: { type, ...facts, ...(type === 'keyDown' && { text }) } });
  };
  addEventListener('keydown', passKeyOn, true);
  addEventListener('keyup', passKeyOn, true);

  let pressure = { force: 0, tangentialPressure: 0 };
  const passOn = (view: number, element: HTMLElement, event: MouseEvent) => {
    // The keyboard is to go where the press does, not into this page.
    event.preventDefault();
    // After a press of a protocol client the person's keys stay where they were.
    if (event.type === 'mousedown') awaited = pressure.tangentialPressure ? null : view;
    const { left, top } = element.getBoundingClientRect();
    const { buttons, detail } = event;
    const { deltaX, deltaY } = event as WheelEvent;
    const zoom = Number(document.documentElement.style.getPropertyValue('--zoom')) || 1;
    const place = {
      type: types[event.type as keyof typeof types],
      x: (event.clientX - left) * zoom,
      y: (event.clientY - top) * zoom,
      modifiers: modifiersOf(event),
    };
    const button = (['left', 'middle', 'right'] as const)[event.button] ?? 'left';
    const isIdle = event.type === 'mousemove' && !buttons;
    const ofButton = isIdle ? {} : { button, buttons, clickCount: detail, ...pressure };
    const facts = event.type === 'wheel' ? { deltaX, deltaY } : ofButton;
    const at = Date.now() - performance.now() + event.timeStamp;
    tell({ report: 'glass', view, event: { ...place, ...facts }, at });
  };
  /** Passes on what is meant for the view: moves only while a button is held that went down here too. */
  const hear = (view: number, element: HTMLElement, crossed: (move: MouseEvent) => void) => {
    let isHeld = false;
    const heard = (event: MouseEvent) => {
      if (event.type === 'mousemove' && !(isHeld && event.buttons)) {
        crossed(event);
        return;
      }
      if (event.type !== 'wheel') isHeld = event.type !== 'mouseup';
      passOn(view, element, event);
    };
    for (const type of Object.keys(types)) element.addEventListener(type, heard as EventListener);
    element.addEventListener('pointerdown', ({ pointerId }) => element.setPointerCapture(pointerId));
    for (const type of ['pointerdown', 'pointerup'] as const) {
      element.addEventListener(type, ({ pressure: force, tangentialPressure }) => {
        pressure = { force, tangentialPressure };
      });
    }
    element.addEventListener('contextmenu', (event) => event.preventDefault());
  };

  /** Hears moves, and calls back with the last one once the pointer has stayed there for so long. */
  const whenStaying = (element: HTMLElement, pause: number, stays: (move: MouseEvent) => void) => {
    let staying: ReturnType<typeof setTimeout> | undefined;
    const moves = () => clearTimeout(staying);
    for (const type of ['pointerdown', 'pointerleave']) element.addEventListener(type, moves);
    return (move: MouseEvent) => {
      moves();
      if (!move.buttons) staying = setTimeout(stays, pause, move);
    };
  };

  const make = (view: number) => {
    const pane = document.createElement('div');
    const tellRest = () => tell({ report: 'glass', view, event: null, at: Date.now() });
    hear(view, pane, whenStaying(pane, rest, tellRest));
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
    /**
     * When a page in the window gives way to the next, Chromium forgets for some milliseconds which views lie in the host
     * page, and hands this page what is meant for any of them.
     */
    catchStrays(view: number, frame: HTMLElement) {
      // This page also hears of each pointer that goes from one view into another, which finds its way by itself.
      hear(
        view,
        frame,
        whenStaying(frame, stop, (move) => passOn(view, frame, move)),
      );
    },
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
