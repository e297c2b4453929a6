/** Puts a frame into the page that is neither seen nor counted among its frames. Null where there can be none. */
export function addHiddenFrame(id: string): HTMLIFrameElement | null {
  // Chromium ends the process of an error page that loads anything else.
  if (location.protocol === 'chrome-error:') return null;
  // An earlier attempt may have left one.
  document.getElementById(id)?.remove();
  const make = (tag: string) => document.createElementNS('http://www.w3.org/1999/xhtml', tag) as HTMLElement;
  const holder = make('div');
  holder.id = id;
  holder.style.setProperty('display', 'none', 'important');
  const frame = make('iframe') as HTMLIFrameElement;
  frame.setAttribute('sandbox', '');
  holder.attachShadow({ mode: 'closed' }).append(frame);
  // Behind the body, styles and scripts that look for the last element would find it.
  (document.head ?? document.documentElement).append(holder);
  return frame;
}

/** The sandbox gives such a document a process of its own. Rejects when the page has taken the frame away. */
export function loadHiddenFrame(this: HTMLIFrameElement, address: string): Promise<unknown> {
  return new Promise((loaded, fail) => {
    if (!this.isConnected) fail();
    this.onload = loaded;
    this.onabort = fail;
    this.src = address;
  });
}

/** No event tells the page that the load was stopped. */
export function breakOffLoad(this: HTMLIFrameElement): void {
  this.dispatchEvent(new Event('abort'));
}

/** Runs in the hidden frame. */
export function addInnerFrame(): HTMLIFrameElement {
  const frame = document.createElement('iframe');
  document.documentElement.append(frame);
  // Chromium leaves a process time to handle it, half a second in which the page's next document can take it over.
  addEventListener('pagehide', () => {});
  return frame;
}

/** A document without an address belongs to whoever sends a frame there, and runs in that page's process. */
export function takeInnerFrame(this: HTMLIFrameElement): void {
  this.contentWindow![0]!.location.href = 'about:blank';
}
