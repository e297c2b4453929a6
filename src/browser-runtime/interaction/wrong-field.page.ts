export interface WrongFieldWatch {
  /** The first field that its page has found wrong since then, and why; empty when all were right. */
  found: string;
  end(): void;
}

/** Runs in a page. A form that isn't sent because of a field says so only to who looks at the screen. */
export function watchForWrongField(root: Node): WrongFieldWatch {
  const hear = ({ target }: Event) => {
    const { labels, name, validationMessage } = target as HTMLInputElement;
    watch.found ||= `${labels?.[0]?.textContent?.trim() || name}: ${validationMessage}`;
  };
  const watch = { found: '', end: () => root.removeEventListener('invalid', hear, true) };
  root.addEventListener('invalid', hear, true);
  return watch;
}

/** For the agent. */
export function wrongFieldMessage(field: string): string {
  return `The page found a field wrong – ${field}`;
}
