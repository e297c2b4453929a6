/**
 * Runs in every frame and in the host page, and keeps Chromium from what its own keys do in any of its windows: open
 * further windows of the shell's profile, draw bars over the page, or reload the host page, which looks like a close.
 */
export function disableBrowserKeys(): void {
  const reloads = new Set(['f5', 'shift+f5', 'mod+f5', 'mod+r', 'mod+shift+r']);
  const others = new Set(
    (
      'f1 f3 shift+f3 f6 f7 shift+escape alt+d alt+e alt+f alt+home mod+f4 ' +
      'mod+d mod+e mod+f mod+g mod+h mod+j mod+k mod+l mod+n mod+o mod+p mod+s mod+t mod+u ' +
      'mod+shift+a mod+shift+b mod+shift+c mod+shift+d mod+shift+delete mod+shift+g mod+shift+j mod+shift+m ' +
      'mod+shift+n mod+shift+o mod+shift+p mod+shift+q mod+shift+t mod+shift+w'
    ).split(' '),
  );
  const isMac = navigator.platform.startsWith('Mac');
  const pressed = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) =>
    `${(isMac ? metaKey : ctrlKey) ? 'mod+' : ''}${altKey ? 'alt+' : ''}${shiftKey ? 'shift+' : ''}${key?.toLowerCase()}`;
  const afterPage = (event: KeyboardEvent) => {
    const isUnderline = pressed(event) === 'mod+u' && (event.target as HTMLElement).isContentEditable;
    if (others.has(pressed(event)) && !isUnderline) event.preventDefault();
  };
  // With Ctrl the wheel would zoom the host page, of which only Chromium's own bubble would tell. Listening for longer than
  // that would make all scrolling wait for the page.
  const keepZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
    else removeEventListener('wheel', keepZoom);
  };
  addEventListener(
    'keydown',
    (event) => {
      // A page that stops the event on its way must not end the shell.
      if (reloads.has(pressed(event))) event.preventDefault();
      // Pages can have uses of their own for the others, and many leave alone what is prevented already. So this comes
      // behind all the listeners that the page has by now.
      removeEventListener('keydown', afterPage);
      addEventListener('keydown', afterPage);
      if (event.key !== 'Control') return;
      removeEventListener('wheel', keepZoom);
      addEventListener('wheel', keepZoom, { passive: false });
    },
    true,
  );
}
