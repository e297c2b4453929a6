export interface ScriptClick {
  tag: string;
  /** What the element says now. */
  text: string;
}

/** Runs in a page and clicks the element without a pointer. */
export function clickByScript(element: Element): ScriptClick {
  // quor-click-fallback
  if (element.matches(':disabled')) throw new Error('element is disabled');
  const { innerText, textContent } = element as HTMLElement;
  const label = innerText || textContent || element.getAttribute('aria-label') || element.getAttribute('title');
  const answer = {
    tag: element.tagName.toLowerCase(),
    text: (label ?? '').replace(/\s+/g, ' ').trim().slice(0, 160),
  };
  // What is drawn has no method for it.
  const { click } = element as HTMLElement;
  if (typeof click === 'function') click.call(element);
  else element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, composed: true }));
  return answer;
}
