import type { Rectangle } from '../../contract.js';
import type { ViewStyle } from './host.page.js';

/** The style of a frame that has no page yet: below all others, and as large as the window. */
export const UNSEEN_VIEW: ViewStyle = {
  left: '0',
  top: '0',
  width: '100%',
  height: '100%',
  zIndex: '-1',
  display: 'block',
};

/** The window's own zoom must not move or resize the views in it. */
const inWindow = (pixels: number) => `calc(${pixels}px / var(--zoom, 1))`;
/** Chromium draws nothing of a page that lies outside the window as a whole, so a pixel of it stays inside. */
const atEdge = (start: number, size: number, room: string) =>
  `clamp(1px - ${inWindow(size)}, ${inWindow(start)}, ${room} - 1px)`;

/**
 * Where and whether a page is seen in its window. A page that is hidden but must go on at full rate lies under the
 * window's own page, since Chromium slows down what is not displayed at all.
 */
export class Surface {
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  /** Fills the window, whatever its size. */
  fills = false;
  visible = true;
  /** Above the window's own page, counted from 1; 0 is that page, null is nowhere. */
  level: number | null = null;
  throttled = true;
  radius = 0;
  /** How many pictures are being taken of the page while it is hidden. */
  captures = 0;
  /** Hidden behind its own picture, so that all of it is drawn. */
  isAside = false;
  /** Until the first load has stopped: a page that is not displayed would be laid out for no room at all. */
  isNew = true;

  get shown(): boolean {
    const { x, y, width, height } = this.bounds;
    const isInWindow = this.fills || (x + width > 0 && y + height > 0);
    return this.visible && this.level !== null && !this.isEmpty && isInWindow;
  }

  /** Before the user's eyes, rather than below the window's own page. */
  get isSeen(): boolean {
    return this.shown && !this.isAside;
  }

  /** Of a page that begins above or left of the window, Chromium draws little more than is seen. */
  get isCutOff(): boolean {
    return this.isSeen && !this.fills && (this.bounds.x < 0 || this.bounds.y < 0);
  }

  get isEmpty(): boolean {
    return !this.fills && (this.bounds.width === 0 || this.bounds.height === 0);
  }

  get style(): ViewStyle {
    const { x, y, width, height } = this.bounds;
    const isNeeded = !this.throttled || this.captures > 0 || this.isNew;
    let corner = { left: '0', top: '0' };
    if (this.isSeen && !this.fills) {
      corner = isNeeded
        ? { left: atEdge(x, width, '100vw'), top: atEdge(y, height, '100vh') }
        : { left: inWindow(x), top: inWindow(y) };
    }
    // A page without a size is laid out for the whole window, but not seen.
    const isWhole = this.fills || this.isEmpty;
    const size = isWhole ? { width: '100%', height: '100%' } : { width: inWindow(width), height: inWindow(height) };
    return {
      ...corner,
      ...size,
      zIndex: this.isSeen ? String(this.level) : '-1',
      display: this.isSeen || isNeeded ? 'block' : 'none',
      clipPath: this.radius ? `inset(0 round ${inWindow(this.radius)})` : 'none',
    };
  }
}
