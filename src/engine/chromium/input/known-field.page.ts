/**
 * When the keyboard comes back from another page, Chromium may take the person's field for something that takes no text.
 * An input method is off then, and every character is dropped. Chromium looks again when the field changes what it says
 * of itself. It is made to after the keyboard was lent to another page while the person uses an input method; else the
 * first character that is lost brings back the others. Another `inputmode` would break off the word that begins meanwhile.
 */
export function keepFieldKnown(): void {
  let composing: HTMLElement | null = null;
  let lost: KeyboardEvent | null = null;
  let isAnnouncing = false;
  const announce = (field: HTMLElement): Promise<void> =>
    new Promise((announced) => {
      isAnnouncing = true;
      const before = field.getAttribute('enterkeyhint');
      field.setAttribute('enterkeyhint', before === 'search' ? 'done' : 'search');
      const restore = () => {
        if (before === null) field.removeAttribute('enterkeyhint');
        else field.setAttribute('enterkeyhint', before);
        isAnnouncing = false;
        announced();
      };
      // Chromium looks as it draws.
      requestAnimationFrame(() => requestAnimationFrame(restore));
    });
  const quorAnnounceField = async () => {
    if (composing?.matches(':focus') && !isAnnouncing) await announce(composing);
  };
  Object.assign(globalThis, { quorAnnounceField });
  addEventListener(
    'compositionstart',
    (event) => {
      composing = event.composedPath()[0] as HTMLElement;
    },
    true,
  );
  addEventListener(
    'keydown',
    (event) => {
      const { key, keyCode, ctrlKey, metaKey, altKey } = event;
      // An input method has taken those with the number 229.
      const isCharacter = key?.length === 1 && keyCode !== 229 && !ctrlKey && !metaKey && !altKey;
      lost = event.isTrusted && isCharacter ? event : null;
    },
    true,
  );
  const arrived = () => {
    lost = null;
  };
  addEventListener('keypress', arrived, true);
  addEventListener(
    'keyup',
    (event) => {
      const field = event.composedPath()[0];
      if (!lost || lost.defaultPrevented || isAnnouncing || !(field instanceof HTMLElement)) return;
      lost = null;
      if (field.isContentEditable || field.matches('input, textarea')) announce(field);
    },
    true,
  );
}
