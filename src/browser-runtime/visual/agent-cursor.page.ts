import type { GraphicNode } from './cursor-graphic.js';
import type { createFocusFrame, FocusFrame } from './focus-frame.page.js';
import type { travelTime } from './travel-time.js';
import type { addStyleRules, createLayer } from './visual-style.page.js';

/** Times are in milliseconds. Points are those that the protocol's pointer commands take. */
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

/** The drawn cursor, still unseen. Handed to the script that moves it. */
export function createCursor(layer: typeof createLayer, graphic: GraphicNode): HTMLElement {
  const draw = ([tag, attributes, ...children]: GraphicNode): Element => {
    const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
    for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
    element.append(...children.map(draw));
    return element;
  };
  const shadows = 'drop-shadow(0 1.5px 2.3px #0E165C80) drop-shadow(0 .5px .6px #FFFFFF59)';
  const drawing = layer({ display: 'block', 'transform-origin': '6px 7px', filter: shadows }, draw(graphic));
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
  const cursor = layer(look, drawing);
  cursor.id = '__quor_cursor';
  cursor.setAttribute('aria-hidden', 'true');
  document.documentElement.append(cursor);
  return cursor;
}

/** Glides the drawn cursor to its target, and marks what it clicks or types into. */
export function moveAgentCursor(
  move: CursorMove,
  graphic: GraphicNode,
  rules: string,
  addRules: typeof addStyleRules,
  layer: typeof createLayer,
  timeOf: typeof travelTime,
  create: typeof createCursor,
  createMarks: typeof createFocusFrame,
): true {
  const { size } = move;
  // Once the user has pinched the page, commands count from what is seen of it, and what is fixed from its whole.
  const { offsetLeft = 0, offsetTop = 0 } = window.visualViewport ?? {};
  const inDocument = ({ x, y }: { x: number; y: number }) => ({ x: x + offsetLeft, y: y + offsetTop });
  const target = inDocument(move.target);
  Object.assign(window, { __quorAgentActingUntil: Date.now() + move.acting });
  addRules('__quor_true_focus_style', rules);

  const found = document.getElementById('__quor_cursor') as Cursor | null;
  const cursor: Cursor = found ?? create(layer, graphic);
  const last = inDocument(move.start);
  const start = { x: cursor.__fx ?? last.x, y: cursor.__fy ?? last.y };
  const distance = Math.hypot(target.x - start.x, target.y - start.y);
  const glide = distance <= 1 ? move.shortGlide : Math.round(timeOf(distance, move.longestGlide));
  const place = ({ x, y }: { x: number; y: number }, scale: number) => {
    cursor.style.transform = `translate3d(${x}px, ${y}px, 0) scale(${scale})`;
  };
  cursor.style.transition = 'none';
  cursor.style.opacity = '1';
  place(start, found ? 1 : 0.85);
  cursor.getBoundingClientRect(); // Or the page would only ever see the last place.
  cursor.style.transition = `transform ${glide}ms ${move.easing}`;
  place(target, 1);
  if (!found) cursor.animate([{ opacity: 0 }, { opacity: 1 }], { duration: move.fade, easing: 'ease-out' });
  Object.assign(cursor, { __fx: target.x, __fy: target.y });

  const [width, height] = [size.width || 60, size.height || 30];
  const targetBox = { left: target.x - width / 2, top: target.y - height / 2, width, height };
  const focusedBox = () => {
    const element = document.activeElement;
    if (!element || /^(BODY|HTML|I?FRAME)$/i.test(element.tagName)) return null;
    const box = element.getBoundingClientRect();
    return box.width && box.height ? box : null;
  };

  const showClick = () => {
    if (!cursor.isConnected) return; // The turn has ended meanwhile.
    const squish = [{ transform: 'scale(1)' }, { transform: 'scale(.82)' }, { transform: 'scale(1)' }];
    cursor.firstElementChild?.animate(squish, { duration: 220, easing: 'ease-out' });
    const { frame, put } = createMarks(20, 10);
    put(targetBox);
    setTimeout(() => {
      frame.style.transition = 'opacity .3s ease-out';
      frame.style.opacity = '0';
      setTimeout(() => frame.remove(), 300);
    }, 1000);
  };
  const showFocus = () => {
    const old = document.getElementById('__quor_focus_ring') as FocusFrame | null;
    if (old?.__quorRaf) cancelAnimationFrame(old.__quorRaf);
    old?.remove();
    const { frame, put } = createMarks(18, 7);
    frame.id = '__quor_focus_ring';
    const follow = () => {
      if (frame.id !== '__quor_focus_ring' || !frame.isConnected) return;
      put(focusedBox() ?? targetBox);
      frame.__quorRaf = requestAnimationFrame(follow);
    };
    follow();
  };
  if (move.click) setTimeout(showClick, glide);
  if (move.focus) showFocus();
  return true;
}

export function removeCursor(): void {
  document.getElementById('__quor_cursor')?.remove();
}
