import type { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import type { quorComposedContains, setNativeValue } from './active-element.page.js';

export interface ScriptedClear {
  cleared: boolean;
  method: 'value' | 'contenteditable-keyboard' | 'none';
  finalText?: string;
  error?: string;
}

export type FieldBox = { ok: true; x: number; y: number; width: number; height: number } | { ok: false; error: string };

/** Runs in a page and selects the text of the field that has the keyboard, so that the next one takes its place. */
export function selectFieldText(find: typeof quorDeepActiveElementInfo): boolean {
  const el = find().el as (HTMLElement & { select?(): void }) | null;
  if (!el?.select || !el.matches(':read-write')) return false;
  el.select();
  return true;
}

/** Runs in a page: what is typed next comes after all that the field with the keyboard holds. */
export function goToEndOfField(find: typeof quorDeepActiveElementInfo): void {
  find().el?.ownerDocument.getSelection()?.modify('move', 'forward', 'documentboundary');
}

/** Runs in a page and empties the field that has the keyboard, unless an editor keeps its text. */
export function clearField(
  find: typeof quorDeepActiveElementInfo,
  setValue: typeof setNativeValue,
  isTextComing: boolean,
): ScriptedClear {
  // quor-clear-active-text-field
  const el = find().el as (HTMLElement & { value?: unknown; select?(): void }) | null;
  if (!el) return { cleared: false, method: 'none', error: 'no active element' };
  // An editor whose content goes without a key no longer knows what it holds.
  if (el.isContentEditable || ['', 'true'].includes(el.getAttribute('contenteditable') ?? 'none')) {
    el.focus();
    return { cleared: false, method: 'contenteditable-keyboard', finalText: el.textContent ?? '' };
  }
  // Not a locked field, whose text nobody could type again, nor what a button or a box stands for.
  if (!('value' in el && el.matches(':read-write'))) {
    return { cleared: false, method: 'none', error: 'not a supported input type' };
  }
  try {
    el.select?.();
  } catch {
    // Not every field can select its text.
  }
  setValue(el, '');
  const view = el.ownerDocument.defaultView ?? window;
  // Many pages save a field at its change and take no text meanwhile, and the cell of a table ends its editing.
  const types = isTextComing ? ['input'] : ['input', 'change'];
  for (const type of types) el.dispatchEvent(new view.Event(type, { bubbles: true }));
  return { cleared: true, method: 'value', finalText: String(el.value ?? '') };
}

/**
 * Runs in a page. Gives the box of the field that has the keyboard, if a press at its middle would reach just that: the
 * page's focus may lie in a frame that can't be entered, or under a layer, whose middle may be any button.
 */
export function boxOfField(find: typeof quorDeepActiveElementInfo, contains: typeof quorComposedContains): FieldBox {
  // quor-active-element-rect
  const { el, offsetX, offsetY } = find();
  const none = { ok: false as const, error: 'no active element bounds' };
  if (!el?.matches(':read-write')) return none;
  const { x, y, width, height } = el.getBoundingClientRect();
  const middle = { x: x + width / 2, y: y + height / 2 };
  const inOwn = (el.getRootNode() as Document | ShadowRoot).elementFromPoint(middle.x, middle.y);
  const inPage = document.elementFromPoint(middle.x + offsetX, middle.y + offsetY);
  const isHit = contains(el, inOwn) && inPage !== null && (contains(inPage, el) || contains(el, inPage));
  return isHit ? { ok: true, x: x + offsetX, y: y + offsetY, width, height } : none;
}
