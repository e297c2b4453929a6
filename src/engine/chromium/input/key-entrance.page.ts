/** Puts a frame into the page that is neither seen nor counted among its frames. */
export function addHiddenFrame(): HTMLIFrameElement {
  const holder = document.createElement('quor-keys');
  holder.style.display = 'none';
  const frame = document.createElement('iframe');
  holder.attachShadow({ mode: 'closed' }).append(frame);
  document.documentElement.append(holder);
  return frame;
}

/** Called on that frame. Answers false when the page's policy forbids it everywhere. */
export async function openHiddenFrame(this: HTMLIFrameElement, path: string, foreign: string): Promise<boolean> {
  const enter = async (address: string): Promise<boolean> => {
    await new Promise((loaded) => {
      this.onload = loaded;
      this.src = address;
    });
    // A document in this page's own process would be of no use.
    const inner = !this.contentDocument && this.contentWindow!.length > 0 && this.contentWindow![0];
    if (!inner) return false;
    // A document without an address belongs to whoever sends a frame there, and runs in that page's process.
    inner.location.href = 'about:blank';
    return true;
  };
  let policy = '';
  const refused = new Promise<void>((told) => {
    document.addEventListener('securitypolicyviolation', (event) => {
      policy = event.originalPolicy;
      told();
    });
  });
  // Most policies admit the page's own site, but a worker of that site would get the request.
  const isOwnBetter = location.protocol === 'https:' && !navigator.serviceWorker?.controller;
  const addresses = location.protocol.startsWith('http') ? [path, foreign] : [foreign];
  for (const address of isOwnBetter ? addresses : addresses.reverse()) if (await enter(address)) return true;
  await Promise.race([refused, new Promise((resolve) => setTimeout(resolve, 100))]);
  const sources = ['frame-src', 'child-src', 'default-src'].map((name) => policy.split(`${name} `)[1]).find(Boolean);
  const host = /(?:^|\s)(?:https:\/\/)?([a-z\d-]+(?:\.[a-z\d-]+)+)(?=\s|\/|$)/i.exec(sources?.split(';')[0] ?? '')?.[1];
  if (host && (await enter(`https://${host}${path}`))) return true;
  (this.getRootNode() as ShadowRoot).host.remove();
  return false;
}

/** Changes for a moment what the focused field says of itself. */
export function announceField(): void {
  let field = document.activeElement as HTMLElement | null;
  while (field?.shadowRoot?.activeElement) field = field.shadowRoot.activeElement as HTMLElement;
  if (!field || !(field.isContentEditable || field.matches('input, textarea'))) return;
  const before = field.getAttribute('inputmode');
  field.setAttribute('inputmode', before === 'search' ? 'text' : 'search');
  const restore = () =>
    before === null ? field.removeAttribute('inputmode') : field.setAttribute('inputmode', before);
  requestAnimationFrame(() => requestAnimationFrame(restore));
}
