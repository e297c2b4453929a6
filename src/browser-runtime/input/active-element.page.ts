import { quorDeepActiveElementInfo } from '../../base/active-element.page.js';

/** A control with a text, as far as it has one. */
type TextControl = HTMLElement & { value?: unknown };

export interface ValueAnswer {
  ok: boolean;
  error?: string;
  value?: string;
  /** It was left as it is. */
  skipped?: boolean;
}

/** Runs in a page beside the function that it calls. */
export function quorDeepActiveElement(rootDocument?: Document): Element | null {
  return quorDeepActiveElementInfo(rootDocument).el;
}

/** Runs in a page; whether the node is the container or lies in it, across shadow trees and reachable frames. */
export function quorComposedContains(container: Node, node: Node | null): boolean {
  const visited = new Set<Node>();
  let at: Node | null | undefined = node;
  while (at && !visited.has(at)) {
    if (at === container) return true;
    visited.add(at);
    if (at.parentElement) {
      at = at.parentElement;
      continue;
    }
    const { host } = at.getRootNode() as Partial<ShadowRoot>;
    try {
      at = host ?? at.ownerDocument?.defaultView?.frameElement;
    } catch {
      return false; // Another site's.
    }
  }
  return false;
}

/** Runs in a page. Frameworks put a setter of their own on their fields, which would hide the change from them. */
export function setNativeValue(element: Element, text: string): void {
  for (let at = Object.getPrototypeOf(element); at; at = Object.getPrototypeOf(at)) {
    const property = Object.getOwnPropertyDescriptor(at, 'value');
    if (!property) continue;
    if (property.set) property.set.call(element, text);
    else (element as TextControl).value = text;
    return;
  }
  (element as TextControl).value = text;
}

/** Runs in a page. Its first line, which travels with it, tells the script in a log of the protocol. */
export function assignValue(
  text: string,
  find: typeof quorDeepActiveElementInfo,
  setValue: typeof setNativeValue,
  onlyFields: boolean,
): ValueAnswer {
  // quor-assign-active-element-value
  const el = find().el as TextControl | null;
  if (!el) return { ok: false, error: 'no active element' };
  if (onlyFields && !('value' in el && el.matches(':read-write'))) return { ok: true, skipped: true };
  if ('value' in el) setValue(el, text);
  else if (el.isContentEditable) el.textContent = text;
  else return { ok: false, error: 'active element does not accept value assignment' };

  // A frame has constructors of its own.
  const view = el.ownerDocument.defaultView ?? window;
  const fire = (type: string, make: () => Event) => {
    let event: Event;
    try {
      event = make();
    } catch {
      event = new view.Event(type, { bubbles: true });
    }
    el.dispatchEvent(event);
  };
  fire('input', () => new view.InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }));
  fire('change', () => new view.Event('change', { bubbles: true }));
  fire('blur', () => new view.FocusEvent('blur', { bubbles: true }));
  const { jQuery } = window as { jQuery?: { (element: Element): { trigger(type: string): void }; fn?: object } };
  try {
    if (jQuery?.fn) jQuery(el).trigger('change');
  } catch {
    // The page's own trouble.
  }
  return { ok: true };
}

/** Runs in a page. */
export function readValue(find: typeof quorDeepActiveElementInfo): ValueAnswer {
  const el = find().el as TextControl | null;
  if (!el) return { ok: false, error: 'no active element' };
  if ('value' in el) return { ok: true, value: String(el.value ?? '') };
  if (el.isContentEditable) return { ok: true, value: el.textContent ?? '' };
  return { ok: false, error: 'active element does not expose text value' };
}
