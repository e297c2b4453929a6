export interface PrintCatch {
  /** The name of what the documents call. */
  report: string;
  /** In milliseconds since the epoch. */
  from: number;
  until: number;
  /** Whether keys are the agent's own. */
  byKeys: boolean;
}

type PageWindow = Window & { __quorPrintAsked?: true };

/**
 * Runs in every document of a tab for a while from an action of the agent on, and tells of what is to be printed: a
 * printer's dialog would hold up the whole window until somebody has dealt with it. What looks like the person's press or key
 * ends that. What was told of gets its `afterprint` from outside.
 */
export function catchPrinting({ report, from, until, byKeys }: PrintCatch): void {
  const page = window as PageWindow;
  let isOver = Date.now() > until;
  if (isOver) return;

  type Own<Name extends keyof PageWindow> = PageWindow[Name] & { own?: PageWindow[Name] };
  /** Gives what undoes it. What stands there of an earlier click gives way. */
  const replace = <Name extends 'print' | 'open' | 'close'>(
    view: PageWindow,
    name: Name,
    make: (own: PageWindow[Name]) => PageWindow[Name],
  ) => {
    const own = (view[name] as Own<Name>).own ?? view[name];
    const call = make(own) as (...args: unknown[]) => unknown;
    // Some sites take a page for a machine's whose functions are not the browser's own.
    const made = new Proxy(own, {
      apply: (_own, _view, args) => call(...args),
      get: (_own, key) => (key === 'own' ? own : Reflect.get(own, key)),
    });
    view[name] = made;
    return () => {
      if (view[name] === made) view[name] = own;
    };
  };
  const tell = (view: PageWindow) => {
    const send = (view as unknown as Record<string, ((text: string) => void) | undefined>)[report];
    send?.('');
    return Boolean(send);
  };
  const hold = (view: PageWindow) => {
    let printing = 0;
    let isClosing = false;
    let letClose = () => {};
    const printed = () => {
      printing -= 1;
      if (printing) return;
      view.removeEventListener('afterprint', printed);
      letClose();
      if (isClosing) view.close();
    };
    return replace(view, 'print', (own) => () => {
      if (isOver) return own.call(view);
      view.dispatchEvent(new Event('beforeprint'));
      // A window that has just been opened is reached a little later.
      if (!tell(view)) view.__quorPrintAsked = true;
      printing += 1;
      if (printing > 1) return;
      view.addEventListener('afterprint', printed);
      // Many close their window in the next line.
      letClose = replace(view, 'close', () => () => {
        isClosing = true;
      });
    });
  };

  const undo = [
    hold(page),
    replace(page, 'open', (own) => (...args) => {
      const opened = own.apply(page, args) as PageWindow | null;
      try {
        if (opened && !isOver) hold(opened);
      } catch {
        // Another site's.
      }
      return opened;
    }),
  ];
  // The first one in a document that was there before is the click itself.
  let isPressed = performance.timeOrigin > from;
  const next = (event: Event) => {
    if (!event.isTrusted) return;
    if (isPressed || event.type === 'keydown') end();
    isPressed = true;
  };
  const end = () => {
    isOver = true;
    for (const step of undo) step();
    page.removeEventListener('pointerdown', next, true);
    page.removeEventListener('keydown', next, true);
  };
  page.addEventListener('pointerdown', next, true);
  if (!byKeys) page.addEventListener('keydown', next, true);
  setTimeout(end, until - Date.now());

  if (!page.__quorPrintAsked) return;
  delete page.__quorPrintAsked;
  tell(page);
}
