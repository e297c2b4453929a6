import type { quorDeepActiveElementInfo } from './active-element.page.js';

/**
 * Runs in a page and inserts a text where its focus is, as an input method does. False when scripts don't reach that
 * place.
 */
export function insertAtFocus(text: string, find: typeof quorDeepActiveElementInfo): boolean {
  const { el } = find();
  if (!el || /^i?frame$/i.test(el.tagName)) return false;
  // The browser tells of it beforehand only when it inserts by itself, and many editors do their work then.
  const facts = { inputType: 'insertText', data: text, bubbles: true, cancelable: true, composed: true };
  const isWanted = !el.matches(':read-write') || el.dispatchEvent(new InputEvent('beforeinput', facts));
  if (isWanted) el.ownerDocument.execCommand('insertText', false, text);
  return true;
}
