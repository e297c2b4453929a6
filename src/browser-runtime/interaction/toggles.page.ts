type Toggle = HTMLInputElement & { __quorWasClicked?: boolean };

export interface ToggleReading {
  checked: boolean;
  /** It has got a click since it was last read. */
  wasClicked: boolean;
}

/** Runs in a page on a checkbox or radio button, and notices its next click. */
export function readToggle(element: Element): ToggleReading {
  // quor-toggle-state
  const toggle = element as Toggle;
  const reading = { checked: Boolean(toggle.checked), wasClicked: toggle.__quorWasClicked === true };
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
