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
 * into the new one among those that have reached it by themselves.
 */
export function followPresses(): void {
  /** More than anybody types while a click is on its way. */
  const most = 50;
  const kept: (Letter & { field: EventTarget | null })[] = [];
  /** Its character has not come yet. */
  let pressed: Pick<Letter, 'at' | 'stamp'> | null = null;
  let isMoving = false;
  addEventListener(
    'keydown',
    ({ timeStamp: stamp }) => {
      pressed = { at: Date.now() - performance.now() + stamp, stamp };
    },
    true,
  );
  addEventListener(
    'keypress',
    ({ key, isTrusted, ctrlKey, metaKey, altKey }) => {
      if (!isTrusted || !pressed || [...key].length !== 1 || ctrlKey || metaKey || altKey) return;
      kept.push({ text: key, ...pressed, field: null });
      pressed = null;
      if (kept.length > most) kept.shift();
    },
    true,
  );
  addEventListener(
    'input',
    (event) => {
      const last = kept.at(-1);
      const { inputType, data, isTrusted } = event as InputEvent;
      if (isMoving || !isTrusted || !last) return;
      if (inputType === 'insertText' && data === last.text) last.field = event.composedPath()[0]!;
      else if (inputType === 'deleteContentBackward') kept.pop();
    },
    true,
  );

  const focused = () => {
    let element = document.activeElement;
    while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
    return element;
  };
  const textOf = (letters: Letter[]) => letters.map(({ text }) => text).join('');
  /** Answers whether it still stood where it was typed. */
  const replace = (field: EventTarget, before: string, after: string): boolean => {
    isMoving = true;
    try {
      if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
        const { value, selectionStart, selectionEnd: end } = field;
        if (end === null || selectionStart !== end || !value.slice(0, end).endsWith(before)) return false;
        field.setRangeText(after, end - before.length, end, 'end');
        const inputType = after.length > before.length ? 'insertText' : 'deleteContentBackward';
        return field.dispatchEvent(new InputEvent('input', { inputType, bubbles: true, composed: true }));
      }
      const selection = getSelection();
      if (field !== focused() || !selection?.isCollapsed) return false;
      for (const _character of before) selection.modify('extend', 'backward', 'character');
      if (selection.toString() === before) return document.execCommand(after ? 'insertText' : 'delete', false, after);
      selection.collapseToEnd();
      return false;
    } finally {
      isMoving = false;
    }
  };
  const quorLetters = {
    /** Takes letters out of the fields in which they stand, but not out of the one with the focus if that `isRight`. */
    giveUp: (stamps: number[], isRight: boolean): Letter[] => {
      const right = isRight ? focused() : null;
      const late = kept.filter((letter) => stamps.includes(letter.stamp) && (!right || letter.field !== right));
      const first = late[0];
      if (!first) return [];
      const gone = new Set(late);
      for (const field of new Set(late.map((letter) => letter.field))) {
        // Others may have come behind them by now.
        const typed = kept.filter((letter) => letter.field === field && letter.at >= first.at);
        const isTaken = !field || replace(field, textOf(typed), textOf(typed.filter((letter) => !gone.has(letter))));
        if (!isTaken) for (const letter of typed) gone.delete(letter);
      }
      for (const letter of gone) kept.splice(kept.indexOf(letter), 1);
      return [...gone].map(({ text, at, stamp }) => ({ text, at, stamp }));
    },
    /** Puts them into the field that has the focus, among what was typed there in the meantime. */
    insert: (letters: Letter[]): void => {
      const field = focused();
      if (!field?.matches(':read-write')) return;
      const first = Math.min(...letters.map(({ at }) => at));
      const own = kept.filter((letter) => letter.field === field && letter.at > first);
      const all = [...own, ...letters].sort((one, other) => one.at - other.at);
      replace(field, textOf(own), textOf(all));
      for (const letter of own) kept.splice(kept.indexOf(letter), 1);
      kept.push(...all.map((letter) => ({ ...letter, field })));
    },
  };
  Object.assign(globalThis, { quorLetters });
}
