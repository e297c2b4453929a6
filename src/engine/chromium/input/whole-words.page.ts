/**
 * When the keyboard is lent to another page, Chromium ends a word that an input method has just begun, but the input
 * method goes on with it. So the part that stands in the field by then makes room for the whole.
 */
export function keepWordsWhole(): void {
  // Only a page's own document hears of loans.
  if (self !== top) return;
  let isLent = false;
  let isComposing = false;
  /** The last one since the word began. */
  let key = '';
  let begun: { field: HTMLElement; text: string } | null = null;
  const quorKeyboard = {
    /** Answers whether no word would end by it. */
    expectLoan: () => {
      isLent = !isComposing && !begun;
      return isLent;
    },
    endLoan: () => {
      isLent = false;
    },
  };
  Object.assign(globalThis, { quorKeyboard });

  addEventListener(
    'keydown',
    (event) => {
      key = event.code;
      isComposing = event.isComposing;
      // The input method has not taken it, and so has no word.
      if (event.keyCode !== 229) begun = null;
    },
    true,
  );
  addEventListener(
    'pointerdown',
    () => {
      begun = null;
    },
    true,
  );
  addEventListener(
    'compositionstart',
    () => {
      isComposing = true;
      key = '';
    },
    true,
  );
  addEventListener(
    'compositionend',
    (event) => {
      isComposing = false;
      // Letters go on with a word, except that in Korean one can end a syllable.
      const isEnded = key && (!key.startsWith('Key') || /\p{Script=Hangul}/u.test(event.data));
      if (isLent && !isEnded && event.data) begun = { field: event.composedPath()[0] as HTMLElement, text: event.data };
    },
    true,
  );
  addEventListener(
    'beforeinput',
    (event) => {
      if (begun && begun.field === event.composedPath()[0]) selectBefore(begun.field, begun.text);
      begun = null;
    },
    true,
  );

  function selectBefore(field: HTMLElement, text: string): void {
    if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
      const { value, selectionStart, selectionEnd: end } = field;
      if (end === null || selectionStart !== end || !value.slice(0, end).endsWith(text)) return;
      field.setSelectionRange(end - text.length, end);
      return;
    }
    const selection = getSelection();
    if (!selection?.isCollapsed) return;
    for (const _character of text) selection.modify('extend', 'backward', 'character');
    if (selection.toString() !== text) selection.collapseToEnd();
  }
}
