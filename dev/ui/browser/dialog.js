import { element } from '../dom.js';
import { windowRect } from './window-rect.js';

const { browser } = window.quorDesktop;

/**
 * Asks at the window's upper edge, over the dimmed page, which lives on below. `place` is where the browser's pages lie.
 * Resolves whether the user chose the action.
 */
export async function ask(place, { title, text, action }) {
  // The desktop dims the place with all that lies there, the page what is around.
  const around = element('div', { className: 'around' });
  const { left, top, width, height } = place.getBoundingClientRect();
  Object.assign(around.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  const dialog = element(
    'dialog',
    { closedBy: 'any', ariaLabel: title },
    around,
    element(
      'form',
      { method: 'dialog' },
      element('div', {}, element('h2', { textContent: title }), element('p', { textContent: text })),
      element('button', { value: '', textContent: 'Cancel' }),
      element('button', { value: 'act', className: 'primary', textContent: action }),
    ),
  );
  document.body.append(dialog);
  const endOfDismissal = browser.onScrimDismissed(() => dialog.close(''));
  const answered = new Promise((resolve) => dialog.addEventListener('close', resolve, { once: true }));
  dialog.showModal();
  await browser.scrimShow(windowRect(place));
  await answered;
  endOfDismissal();
  dialog.remove();
  await browser.scrimHide();
  return dialog.returnValue === 'act';
}
