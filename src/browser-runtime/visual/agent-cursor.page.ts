import type { GraphicNode } from './cursor-graphic.js';
import type { travelTime } from './travel-time.js';
import type { addStyleRules, createLayer } from './visual-style.page.js';

/** Points are in layout coordinates of the document, times in milliseconds. */
export interface CursorMove {
  /** Where the cursor of this tab went last, perhaps in an earlier document. */
  start: { x: number; y: number };
  target: { x: number; y: number };
  /** The target's size; 0 when it has none. */
  size: { width: number; height: number };
  click: boolean;
  focus: boolean;
  /** For a move of at most a pixel. */
  shortGlide: number;
  longestGlide: number;
  fade: number;
  easing: string;
  /** How long the page takes presses for the agent's. */
  acting: number;
}

type Cursor = HTMLElement & { __fx?: number; __fy?: number };
type FocusFrame = HTMLElement & { __quorRaf?: number };

/** Glides the drawn cursor to its target, and marks what it clicks or types into. */
export function moveAgentCursor(
  addRules: typeof addStyleRules,
  layer: typeof createLayer,
  timeOf: typeof travelTime,
  rules: string,
  graphic: GraphicNode,
  move: CursorMove,
): true {
  const { offsetLeft = 0, offsetTop = 0, scale = 1 } = window.visualViewport ?? {};
  const mapped = ({ x, y }: { x: number; y: number }) => ({ x: (x - offsetLeft) * scale, y: (y - offsetTop) * scale });
  const target = mapped(move.target);
  const root = document.documentElement;
  Object.assign(window, { __quorAgentActingUntil: Date.now() + move.acting });

  const draw = ([tag, attributes, ...children]: GraphicNode): Element => {
    const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
    element.append(...children.map(draw));
    return element;
  };
  const createCursor = (): Cursor => {
    const look = {
      position: 'fixed',
      left: '0',
      top: '0',
      width: '38px',
      height: '38px',
      // The tip lies on the cursor's position.
      margin: '-7px 0 0 -6px',
      'transform-origin': '6px 7px',
      'z-index': '2147483647',
      'will-change': 'transform, opacity',
      opacity: '0',
    };
    const shadows = 'drop-shadow(0 1.5px 2.3px #0E165C80) drop-shadow(0 .5px .6px #FFFFFF59)';
    const drawing = layer({ display: 'block', 'transform-origin': '6px 7px', filter: shadows }, draw(graphic));
    const created = layer(look, drawing);
    created.id = '__quor_cursor';
    created.setAttribute('aria-hidden', 'true');
    root.append(created);
    return created;
  };

  addRules('__quor_true_focus_style', rules);
  const found = document.getElementById('__quor_cursor') as Cursor | null;
  const cursor = found ?? createCursor();
  const remembered = mapped(move.start);
  const start = { x: cursor.__fx ?? remembered.x, y: cursor.__fy ?? remembered.y };
  const distance = Math.hypot(target.x - start.x, target.y - start.y);
  const glide = distance <= 1 ? move.shortGlide : Math.round(timeOf(distance, move.longestGlide));
  const place = ({ x, y }: { x: number; y: number }, size: number) => {
    cursor.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${size})`;
  };
  cursor.style.transition = 'none';
  cursor.style.opacity = '1';
  place(start, found ? 1 : 0.85);
  cursor.getBoundingClientRect(); // Or the page would only ever see the last place.
  cursor.style.transition = `transform ${glide}ms ${move.easing}`;
  place(target, 1);
  if (!found) cursor.animate([{ opacity: 0 }, { opacity: 1 }], { duration: move.fade, easing: 'ease-out' });
  Object.assign(cursor, { __fx: target.x, __fy: target.y });

  const targetBox = () => {
    const width = move.size.width * scale || 60;
    const height = move.size.height * scale || 30;
    return { left: target.x - width / 2, top: target.y - height / 2, width, height };
  };
  const focusedBox = () => {
    const element = document.activeElement;
    if (!element || element === document.body || element === root || /^I?FRAME$/i.test(element.tagName)) return null;
    const { left, top, width, height } = element.getBoundingClientRect();
    if (!width || !height) return null;
    const { x, y } = mapped({ x: left, y: top });
    return { left: x, top: y, width: width * scale, height: height * scale };
  };
  /** Four corner marks that settle round a box from further out. */
  const createFocusFrame = (largestCorner: number, distance: number) => {
    const frame = document.createElement('div') as FocusFrame;
    frame.className = '__quor_true_focus_frame';
    frame.setAttribute('aria-hidden', 'true');
    const corners = ['top_left', 'top_right', 'bottom_left', 'bottom_right'].map((name) => {
      const corner = document.createElement('div');
      corner.className = `__quor_true_focus_corner __quor_true_focus_${name}`;
      const [x, y] = [name.endsWith('left') ? -distance : distance, name.startsWith('top') ? -distance : distance];
      corner.style.transform = `translate(${x}px, ${y}px)`;
      return corner;
    });
    frame.append(...corners);
    root.append(frame);
    requestAnimationFrame(() => {
      frame.style.opacity = '1';
      for (const element of [frame, ...corners]) element.style.transform = 'none';
    });
    const put = (box: ReturnType<typeof targetBox>) => {
      for (const side of ['left', 'top', 'width', 'height'] as const) frame.style[side] = `${box[side]}px`;
      const corner = Math.max(10, Math.min(largestCorner, Math.min(box.width, box.height) * 0.35));
      for (const { style } of corners) style.width = style.height = `${corner}px`;
    };
    return { frame, put };
  };

  if (move.click) {
    setTimeout(() => {
      if (!cursor.isConnected) return; // The turn has ended meanwhile.
      const squish = [{ transform: 'scale(1)' }, { transform: 'scale(.82)' }, { transform: 'scale(1)' }];
      cursor.firstElementChild?.animate(squish, { duration: 220, easing: 'ease-out' });
      const { frame, put } = createFocusFrame(20, 10);
      put(targetBox());
      setTimeout(() => {
        frame.style.transition = 'opacity .3s ease-out';
        frame.style.opacity = '0';
        setTimeout(() => frame.remove(), 300);
      }, 1000);
    }, glide);
  }
  if (move.focus) {
    const old = document.getElementById('__quor_focus_ring') as FocusFrame | null;
    if (old?.__quorRaf) cancelAnimationFrame(old.__quorRaf);
    old?.remove();
    const { frame, put } = createFocusFrame(18, 7);
    frame.id = '__quor_focus_ring';
    const follow = () => {
      if (frame.id !== '__quor_focus_ring' || !frame.isConnected) return;
      put(focusedBox() ?? targetBox());
      frame.__quorRaf = requestAnimationFrame(follow);
    };
    follow();
  }
  return true;
}

export function removeCursor(): void {
  document.getElementById('__quor_cursor')?.remove();
}

/** Whether there was a ring to remove. */
export function fadeFocusRing(): boolean {
  const ring = document.getElementById('__quor_focus_ring') as FocusFrame | null;
  if (!ring) return false;
  if (ring.__quorRaf) cancelAnimationFrame(ring.__quorRaf);
  ring.removeAttribute('id'); // Stops the following even when the cancelling came too late.
  ring.style.transition = 'opacity .3s ease-out';
  ring.style.opacity = '0';
  setTimeout(() => ring.remove(), 300);
  return true;
}
