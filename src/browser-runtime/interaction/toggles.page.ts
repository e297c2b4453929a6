import type { Box, boxFromOutside } from './click-geometry.page.js';

type Toggle = HTMLInputElement & { __quorWasClicked?: boolean };

export interface ToggleReading {
  checked: boolean;
  /** It has got a click since it was last read. */
  wasClicked: boolean;
  /** What the page tells assistive technology. */
  told?: string | null;
}

/** Runs in a page on a checkbox or radio button, and notices its next click. */
export function readToggle(element: Element): ToggleReading {
  // quor-toggle-state
  const toggle = element as Toggle;
  const wasClicked = toggle.__quorWasClicked === true;
  const reading = { checked: Boolean(toggle.checked), wasClicked, told: toggle.getAttribute('aria-checked') };
  toggle.__quorWasClicked = false;
  const note = (event: Event) => {
    const path = event.composedPath();
    toggle.__quorWasClicked ||= [toggle, ...(toggle.labels ?? [])].some((each) => path.includes(each));
  };
  // The page may deal with the click before it gets there, and a closed shadow tree tells of it only inside.
  for (const place of [window, toggle]) place.addEventListener('click', note, { once: true, capture: true });
  return reading;
}

/** Runs in a page on a checkbox or radio button that has not changed. */
export function clickToggle(element: Element): boolean {
  // quor-toggle-fallback-click
  const toggle = element as Toggle;
  toggle.click();
  return Boolean(toggle.checked);
}

/**
 * Runs in a page on a checkbox or radio button that a page draws by its label, having hidden the control itself. Gives a place of
 * the label that belongs to nothing else, such as a link in it; null when the control can be pressed, or neither can.
 */
export function findLabelPlace(element: Element, fromOutside: typeof boxFromOutside): Box | null {
  const labels = [...((element as Toggle).labels ?? [])];
  const root = element.getRootNode() as Document | ShadowRoot;
  const ownerAt = (x: number, y: number) =>
    root.elementFromPoint?.(x, y)?.closest<HTMLElement>('label, a, button, input, select, textarea');
  const { left, top, width, height } = element.getBoundingClientRect();
  const owner = width && height ? ownerAt(left + width / 2, top + height / 2) : null;
  if (owner && (owner === element || labels.includes(owner as HTMLLabelElement))) return null;
  for (const label of labels) {
    label.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
    for (const rect of label.getClientRects()) {
      for (const part of [0.5, 0.1, 0.9, 0.3, 0.7]) {
        const [x, y] = [rect.left + part * rect.width, rect.top + rect.height / 2];
        if (ownerAt(x, y) === label) return fromOutside(element, { left: x, top: y, width: 0, height: 0 });
      }
    }
  }
  return null;
}
