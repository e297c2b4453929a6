import type { quorDeepActiveElementInfo } from '../../../base/active-element.page.js';
import type { insertAtFocus } from '../../../base/insert-text.page.js';

/** A character that the person has typed, and when, in milliseconds by the system's clock. */
export interface Letter {
  text: string;
  at: number;
  /** The time stamp of its key in the page that got it. */
  stamp: number;
}

/**
 * Chromium hands out keys at once, but a press only when it knows what lies at that place, for which it may have to ask
 * busy pages. So letters can overtake the click that they follow. Those that did are taken out of the old field, and come
 * into the new one among those that have reached it by themselves. Where that isn't certain to work they stay.
 */
export function followPresses(insertText: typeof insertAtFocus, find: typeof quorDeepActiveElementInfo): void {
  /** More than anybody types while a click is on its way. */
  const most = 50;
  /** Those that can be taken back. No field has got the ones that were typed into the bare page. */
  const kept: (Letter & { field: EventTarget | null })[] = [];
  const keep = (letter: Letter, field: EventTarget | null) => {
    kept.push({ ...letter, field });
    if (kept.length > most) kept.shift();
  };
  /** Its character has not come yet. */
  let pressed: Pick<Letter, 'at' | 'stamp'> | null = null;
  /** No field has told of it yet; those that write by themselves never do. */
  let typed: Letter | null = null;
  addEventListener(
    'keydown',
    ({ key, isTrusted, timeStamp: stamp }) => {
      if (!isTrusted) return;
      typed = null;
      pressed = [...key].length === 1 ? { at: Date.now() - performance.now() + stamp, stamp } : null;
    },
    true,
  );
  addEventListener(
    'keypress',
    (event) => {
      const { key: text, isTrusted, ctrlKey, metaKey, altKey } = event;
      if (!isTrusted || !pressed || ctrlKey || metaKey || altKey) return;
      const field = event.composedPath()[0] as HTMLInputElement;
      const letter = { text, ...pressed };
      pressed = null;
      if (field === document.body && !field.isContentEditable) keep(letter, null);
      // What it replaces would not come back.
      else if (field.selectionStart === field.selectionEnd) typed = letter;
    },
    true,
  );
  addEventListener(
    'input',
    (event) => {
      const { inputType, data, isTrusted } = event as InputEvent;
      if (!isTrusted || !typed) return;
      if (inputType === 'insertText' && data === typed.text) keep(typed, event.composedPath()[0]!);
      typed = null;
    },
    true,
  );

  const textOf = (letters: Letter[]) => letters.map(({ text }) => text).join('');
  /** Many fields change letters to capitals. */
  const endsWith = (value: string, text: string) => value.toLowerCase().endsWith(text.toLowerCase());
  /** In the field that has the focus. Answers whether the text still stands before the caret. */
  const select = (text: string): boolean => {
    const field = find().el as HTMLInputElement;
    const { value, selectionStart, selectionEnd: end } = field;
    // Some fields keep their selection to themselves.
    if (typeof end === 'number') {
      if (selectionStart !== end || !endsWith(value.slice(0, end), text)) return false;
      field.setSelectionRange(end - text.length, end);
      return true;
    }
    const selection = getSelection();
    if (!selection?.isCollapsed) return false;
    for (const _character of text) selection.modify('extend', 'backward', 'character');
    if (selection.toString() === text) return true;
    selection.collapseToEnd();
    return false;
  };
  /** In a field that no longer has the focus. Answers whether the text stood there. */
  const replace = (field: HTMLInputElement, text: string, rest: string): boolean => {
    const { value, selectionEnd } = field;
    const end = selectionEnd ?? value?.length;
    if (!value || !endsWith(value.slice(0, end), text)) return false;
    field.value = value.slice(0, end - text.length) + rest + value.slice(end);
    return field.dispatchEvent(
      new InputEvent('input', { inputType: 'deleteContentBackward', bubbles: true, composed: true }),
    );
  };
  const quorLetters = {
    /**
     * Whether the focus is in a field that takes whatever is typed. One that has written letters by itself `since` would
     * get the earlier ones behind them.
     */
    isWelcome: (since: number): boolean => {
      const field = find().el as HTMLInputElement | null;
      if (!field?.matches(':read-write') || (typed && typed.at > since)) return false;
      if (field.isContentEditable) return true;
      const isText = /^(text|textarea|search|url|tel|password|email|number)$/.test(field.type);
      return isText && (field.maxLength < 0 || field.maxLength - field.value.length >= most);
    },
    /**
     * Takes letters out of the field in which they stand, unless that has the focus and `isRight`. They all stay if there
     * were other keys among them, or if the page has led from one field to the next.
     */
    giveUp: (stamps: number[], isRight: boolean): Letter[] => {
      const late = kept.filter(({ stamp }) => stamps.includes(stamp));
      const [first] = late;
      if (!first || late.length < stamps.length || late.some(({ field }) => field !== first.field)) return [];
      const { field } = first;
      const focused = find().el;
      if (field) {
        if (isRight && field === focused) return [];
        // Others may have come behind them by now.
        const all = kept.filter((letter) => letter.field === field && letter.at >= first.at);
        const rest = textOf(all.filter((letter) => !late.includes(letter)));
        if (field !== focused) {
          if (!replace(field as HTMLInputElement, textOf(all), rest)) return [];
        } else if (select(textOf(all))) document.execCommand(rest ? 'insertText' : 'delete', false, rest);
        else return [];
      }
      for (const letter of late) kept.splice(kept.indexOf(letter), 1);
      return late.map(({ text, at, stamp }) => ({ text, at, stamp }));
    },
    /** Puts them into the field that has the focus, among what was typed there in the meantime. */
    insert: (letters: Letter[]): void => {
      const field = find().el;
      const first = Math.min(...letters.map(({ at }) => at));
      const own = kept.filter((letter) => letter.field === field && letter.at > first);
      const isAmong = own.length > 0 && select(textOf(own));
      const all = [...(isAmong ? own : []), ...letters].sort((one, other) => one.at - other.at);
      insertText(textOf(all), find);
      for (const letter of own) kept.splice(kept.indexOf(letter), 1);
      for (const letter of all) keep(letter, field);
    },
  };
  Object.assign(globalThis, { quorLetters });
}
