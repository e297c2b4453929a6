/**
 * When the keyboard comes back from another page, Chromium may take the person's field for something that takes no text.
 * An input method is off then, and every character is dropped. Chromium looks again when the field changes what it says
 * of itself, so the first character that is lost brings back the others.
 */
export function keepFieldKnown(): void {
  let lost: KeyboardEvent | null = null;
  let isAnnouncing = false;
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
      if (!field.isContentEditable && !field.matches('input, textarea')) return;
      isAnnouncing = true;
      const before = field.getAttribute('inputmode');
      field.setAttribute('inputmode', before === 'search' ? 'text' : 'search');
      const restore = () => {
        if (before === null) field.removeAttribute('inputmode');
        else field.setAttribute('inputmode', before);
        isAnnouncing = false;
      };
      // Chromium looks as it draws.
      requestAnimationFrame(() => requestAnimationFrame(restore));
    },
    true,
  );
}
