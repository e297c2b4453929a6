type Printing = Window['print'] & { own?: Window['print'] };

/**
 * Runs in a page around a click, and resolves with whether its documents want to be printed within a while. They don't get to:
 * a printer's dialog would hold up the page until somebody has dealt with it. Any later press or key ends that.
 */
export function watchPrinting(element: Element | null, longestMs: number): Promise<boolean> {
  const views: { print: Printing }[] = [];
  const list = (view: Window) => {
    try {
      void view.document;
    } catch {
      return; // Another site's.
    }
    views.push(view);
    for (let at = 0; at < view.length; at += 1) list(view[at]!);
  };
  let outermost: Window = element?.ownerDocument.defaultView ?? window;
  while (outermost.frameElement) outermost = outermost.parent;
  list(outermost);
  return new Promise((settle) => {
    const endings = views.map((view) => {
      const page = view as unknown as Window & { print: Printing };
      // The watch of the last click may still stand.
      const own = page.print.own ?? page.print;
      const note = Object.assign(() => settle(true), { own });
      page.print = note;
      page.addEventListener('pointerdown', next, true);
      page.addEventListener('keydown', next, true);
      return () => {
        if (page.print === note) page.print = own;
        page.removeEventListener('pointerdown', next, true);
        page.removeEventListener('keydown', next, true);
      };
    });
    let isPressed = false;
    function next(event: Event): void {
      if (!event.isTrusted) return;
      if (isPressed || event.type === 'keydown') end();
      isPressed = true;
    }
    function end(): void {
      for (const stop of endings) stop();
      settle(false);
    }
    setTimeout(end, longestMs);
  });
}
