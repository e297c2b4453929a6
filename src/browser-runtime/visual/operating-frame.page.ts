/*
 * Draws the light round the viewport while the agent has the tab, removes it with the agent's
 * other marks, and hides them all for a moment. The functions run inside the page, so each must
 * carry what it uses or get it as an argument. They find each other's work only through element
 * ids and classes and through properties left on the document and the window. A drawing that comes
 * before the root element leaves its listener there, and the removal must cancel it.
 */
import type { addStyleRules, createLayer } from './visual-style.page.js';

type WaitingDocument = Document & { __quorFrameWaits?: () => void };

/** Lights the edges of the viewport, once in each document, as long as the agent has the tab. */
export function drawOperatingFrame(addRules: typeof addStyleRules, layer: typeof createLayer, rules: string): true {
  const id = '__quor_operating_frame';
  // Shared by all four beams, because the rules divide one round among them: the right beam sets
  // off at 23% (0.78 s), before the top one is gone at 27% (0.92 s).
  const period = '3.4s';
  // Cuts off the parts of blooms and beams that are placed beyond the edges.
  const covering = { position: 'absolute', inset: '0', 'border-radius': '10px', overflow: 'hidden', contain: 'paint' };

  const bloom = (color: string, size: string, place: Record<string, string>) =>
    layer({
      position: 'absolute',
      width: size,
      height: size,
      ...place,
      'border-radius': '50%',
      filter: 'blur(58px)',
      background: `radial-gradient(closest-side, ${color}, transparent)`,
    });
  // The direction must lead away from the edge. At the top, near lies at 0, far at 82.5 of the 150
  // pixels, and the end is clear.
  const glow = (edge: string, direction: string, near: string, far: string) => {
    const isFlat = edge === 'top' || edge === 'bottom';
    return layer({
      position: 'absolute',
      [edge]: '0',
      ...(isFlat ? { left: '0', width: '100%', height: '150px' } : { top: '0', height: '100%', width: '170px' }),
      filter: 'blur(4px)',
      background: `linear-gradient(${direction}, ${near}, ${far} 55%, transparent)`,
    });
  };
  const fog = () =>
    layer(
      { ...covering, 'will-change': 'opacity', animation: `__quor_op_breathe ${period} ease-in-out infinite` },
      bloom('#2D6BF05C', '440px', { top: '-170px', left: '-150px' }),
      bloom('#7458F052', '440px', { top: '-170px', right: '-150px' }),
      bloom('#7458F045', '470px', { bottom: '-190px', left: '-150px' }),
      bloom('#00B7E052', '470px', { bottom: '-190px', right: '-150px' }),
      glow('top', 'to bottom', '#2D6BF06E', '#5E63F226'),
      glow('bottom', 'to top', '#00B7E063', '#00B7E024'),
      glow('left', 'to right', '#7458F063', '#7458F026'),
      glow('right', 'to left', '#2D6BF063', '#2D6BF026'),
    );

  /** A streak of light whose bright head leads. Half of its thickness lies outside the viewport. */
  const beam = (edge: string, direction: string, start: string) => {
    const isFlat = edge === 'top' || edge === 'bottom';
    const bands = [
      ['1.5px', '#7FD8FF00 34%, #7FD8FF8F 70%, #DFF8FFFF 91%, #FFFFFF 97%'],
      ['7px', '#2D6BF020 20%, #7458F04D 52%, #6FD2FFB0 82%, #DFF8FFF2 95%'],
      ['24px', '#2D6BF014 25%, #7458F033 54%, #00B7E06B 78%, #CFF4FFB8 93%'],
    ].map(([thickness, stops]) => {
      // Each band is centred on the viewport's edge, so half of it shows: 12 pixels of the widest.
      const size = isFlat ? `100% ${thickness}` : `${thickness} 100%`;
      return `linear-gradient(${direction}, transparent, ${stops}, transparent) center / ${size} no-repeat`;
    });
    // A viewport 1000 pixels wide gives 420; one of 500 gives 260 instead of 210.
    const length = `clamp(260px, ${isFlat ? '42vw' : '42vh'}, 560px)`;
    // The resting opacity of 0 keeps beams unseen where reduced motion turns their animation off.
    const element = layer({
      position: 'absolute',
      [edge]: '-18px',
      [start]: '0',
      width: isFlat ? length : '36px',
      height: isFlat ? '36px' : length,
      'border-radius': '50%',
      contain: 'paint',
      'will-change': 'transform, opacity',
      background: bands.join(', '),
      opacity: '0',
      animation: `__quor_op_beam_${edge} ${period} linear infinite`,
    });
    element.setAttribute('data-quor-beam-edge', edge);
    return element;
  };
  // Clockwise, each starting at the corner where the one before it ends.
  const beams = () => {
    const element = layer(
      covering,
      beam('top', 'to right', 'left'),
      beam('right', 'to bottom', 'top'),
      beam('bottom', 'to left', 'right'),
      beam('left', 'to top', 'bottom'),
    );
    element.setAttribute('data-quor-layer', 'operating-beam');
    return element;
  };

  const draw = () => {
    // The registered script and the direct evaluation may both run in one document.
    if (document.getElementById(id)) return;
    const root = document.documentElement as HTMLElement | null;
    if (!root) {
      // Kept where the clean-up finds it when the turn ends before the content has come.
      const waiting = document as WaitingDocument;
      // Keeps the first listener, so that a second run adds the same function, which has no
      // effect.
      waiting.__quorFrameWaits ??= draw;
      document.addEventListener('DOMContentLoaded', waiting.__quorFrameWaits, { once: true });
      return;
    }
    addRules('__quor_op_style', rules);
    // One below the layer of the highlights, whose numbers thus stay on top.
    const frame = layer({ position: 'fixed', inset: '0', 'z-index': '2147483646' }, fog(), beams());
    frame.id = id;
    frame.setAttribute('aria-hidden', 'true');
    root.append(frame);
  };

  try {
    // The registered script runs in inner frames too, which have no viewport edge to light.
    if (self === top) draw();
  } catch {
    // A page that can't be drawn on is driven all the same.
  }
  return true;
}

/** Takes away everything in the document that tells the user of the agent. */
export function removeOperatingVisuals(): true {
  const { __quorFrameWaits: waiting } = document as WaitingDocument;
  // Otherwise the frame would still appear once the content has come.
  if (waiting) document.removeEventListener('DOMContentLoaded', waiting);
  const drawn = document.querySelectorAll<Element & { __quorSheet?: CSSStyleSheet }>(
    '#__quor_operating_frame, #__quor_op_style, #__quor_cursor, .__quor_true_focus_frame, #__quor_true_focus_style',
  );
  for (const element of drawn) {
    const sheets = document.adoptedStyleSheets;
    const adopted = element.__quorSheet ? sheets.indexOf(element.__quorSheet) : -1;
    // Splicing at -1 would take out the last sheet, which may be the page's own.
    if (adopted !== -1) sheets.splice(adopted, 1);
    element.remove();
  }
  return true;
}

/** For the moment of a picture. Comes back softly, so that the user sees a breath and not a flash. */
export function hideOperatingVisuals(isHidden: boolean): void {
  const page = window as Window & { __quorVisualsReturn?: ReturnType<typeof setTimeout> };
  // Each call replaces the pending return: hidden at 0 and again at 3 seconds, the visuals come
  // back at 8, not at 5.
  clearTimeout(page.__quorVisualsReturn);
  // Nobody may be left to bring them back.
  if (isHidden) page.__quorVisualsReturn = setTimeout(hideOperatingVisuals, 5000, false);
  const drawn = '#__quor_operating_frame, #__quor_cursor, .__quor_true_focus_frame';
  for (const element of document.querySelectorAll<HTMLElement>(drawn)) {
    // A filter leaves layout and running animations alone, and important lets it win over other
    // rules.
    if (isHidden) element.style.setProperty('filter', 'opacity(0)', 'important');
    else if (element.style.removeProperty('filter')) {
      // The removed value is empty for an element that wasn't hidden, so only hidden ones fade in.
      element.animate({ filter: ['opacity(0)', 'opacity(1)'] }, { duration: 240, easing: 'ease-out' });
    }
  }
}
