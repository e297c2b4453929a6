import { callText } from '../../base/page-script.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type CursorMove, createCursor, moveAgentCursor, removeCursor } from './agent-cursor.page.js';
import { CURSOR_GRAPHIC } from './cursor-graphic.js';
import { createFocusFrame, fadeFocusRing } from './focus-frame.page.js';
import { travelTime } from './travel-time.js';
import { addStyleRules, createLayer } from './visual-style.page.js';

/** After the glide, so that the user sees the cursor arrive before the press. */
const BEFORE_CLICK_MS = 70;
const LONGEST_WAIT_WITHOUT_CLICK_MS = 200;
/** A page that hangs or is on its way to another one draws later, and the input doesn't wait for it. */
const LONGEST_ANSWER_MS = 1000;
/** Beyond the longest glide, the page takes presses for the agent's. */
export const ACTING_MARGIN_MS = 700;

const FOCUS_RULES = `
.__quor_true_focus_frame, .__quor_true_focus_corner {
  all: initial; pointer-events: none !important;
  transition: opacity .16s ease-out, transform .18s ease-out, width .18s ease-out, height .18s ease-out;
}
.__quor_true_focus_frame {
  --quor-true-focus-border: #2D6BF0; --quor-true-focus-glow: rgba(45, 107, 240, .55);
  position: fixed; z-index: 2147483646; box-sizing: content-box; opacity: 0; transform: scale(.985);
}
.__quor_true_focus_corner {
  position: absolute; box-sizing: border-box; border: 0 solid var(--quor-true-focus-border);
  filter: drop-shadow(0 0 4px var(--quor-true-focus-glow));
}
.__quor_true_focus_top_left { top: -10px; left: -10px; border-width: 3px 0 0 3px; border-top-left-radius: 3px }
.__quor_true_focus_top_right { top: -10px; right: -10px; border-width: 3px 3px 0 0; border-top-right-radius: 3px }
.__quor_true_focus_bottom_left { bottom: -10px; left: -10px; border-width: 0 0 3px 3px; border-bottom-left-radius: 3px }
.__quor_true_focus_bottom_right { bottom: -10px; right: -10px; border-width: 0 3px 3px 0; border-bottom-right-radius: 3px }
@media print { #__quor_cursor, .__quor_true_focus_frame { display: none !important } }
@media (prefers-reduced-motion: reduce) {
  .__quor_true_focus_frame, .__quor_true_focus_corner { transition: none !important }
}
`;

export interface CursorOptions {
  /** The agent is about to click there. */
  click?: boolean;
  /** The agent is about to type there. */
  focus?: boolean;
  /** The target's size. */
  w?: number;
  h?: number;
}

/** The pointer that shows the user where the agent is about to act. The real input is sent apart from it. */
export const agentCursorOperations = {
  /**
   * Glides the drawn cursor to a point of the frame that a protocol session drives, and resolves when the real input
   * may follow. A page that can't draw it changes nothing of the timing.
   */
  async _cursorTo(
    entry: WorkbenchEntry,
    x: number,
    y: number,
    sessionId?: string,
    { click = false, focus = false, w = 0, h = 0 }: CursorOptions = {},
  ): Promise<void> {
    if (!this.operatingVisuals || !entry.client) return;
    const target = { x: Number(x) || 0, y: Number(y) || 0 };
    const { _cursorX: lastX, _cursorY: lastY, _cursorSession: lastSession } = entry;
    const isSameFrame = lastSession === (sessionId || undefined);
    const isKnown = Number.isFinite(lastX) && Number.isFinite(lastY) && isSameFrame;
    const start = isKnown ? { x: lastX!, y: lastY! } : target;
    const distance = Math.hypot(target.x - start.x, target.y - start.y);
    const glide = distance <= 1 ? this.cursorGlideMs : Math.round(travelTime(distance, this.cursorGlideMaxMs));

    const move: CursorMove = {
      start,
      target,
      size: { width: w, height: h },
      click,
      focus,
      shortGlide: this.cursorGlideMs,
      longestGlide: this.cursorGlideMaxMs,
      fade: this.cursorFadeMs,
      easing: this.cursorEasing,
      acting: this.cursorGlideMaxMs + ACTING_MARGIN_MS,
    };
    if (!isSameFrame && lastX !== undefined) {
      // Its frame is another document, which would keep a cursor of its own.
      entry.client.send('Runtime.evaluate', { expression: callText(removeCursor) }, lastSession).catch(ignoreFailure);
    }
    const helpers = [addStyleRules, createLayer, travelTime, createCursor, createFocusFrame] as const;
    const expression = callText(moveAgentCursor, move, CURSOR_GRAPHIC, FOCUS_RULES, ...helpers);
    await entry.client
      .send('Runtime.evaluate', { expression, returnByValue: true }, sessionId, LONGEST_ANSWER_MS)
      .catch(ignoreFailure);
    Object.assign(entry, { _cursorX: target.x, _cursorY: target.y, _cursorSession: sessionId || undefined });
    await this._sleep(click ? glide + BEFORE_CLICK_MS : Math.min(glide, LONGEST_WAIT_WITHOUT_CLICK_MS));
  },

  async _removeFocusRing(entry: WorkbenchEntry, sessionId?: string): Promise<void> {
    if (!this.operatingVisuals || !entry.client) return;
    const request = { expression: callText(fadeFocusRing), returnByValue: true };
    await entry.client.send('Runtime.evaluate', request, sessionId).catch(ignoreFailure);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

/** The page may be gone or on its way to another; what it shows is only for the eye. */
function ignoreFailure(): void {}
