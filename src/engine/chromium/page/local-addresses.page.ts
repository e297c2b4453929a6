/**
 * Local files are shown under a host name of the engine's own, so to Chromium they are a web site, and it drops whatever
 * leads from one to a `file:` address. These scripts put the inner address there in time. `isShells` tells of the
 * shell's own page, which may lead to files from wherever it comes.
 */

/** Runs in the engine's own world of each frame. */
export function leadToFiles(filesHost: string, isShells: boolean): void {
  const isLocal = location.hostname === filesHost;
  if (!isLocal && !(isShells && self === top)) return;
  const isFile = (url: string | undefined) => /^file:\/\/\//i.test(url ?? '');
  const inner = (url: string) => `http://${filesHost}/${url.slice('file:///'.length)}`;

  const follow = (event: MouseEvent) => {
    const isLink = (part: EventTarget) => part instanceof HTMLAnchorElement || part instanceof HTMLAreaElement;
    const link = event.composedPath().find(isLink);
    if (!link || event.defaultPrevented || event.button > 1 || !isFile(link.href)) return;
    event.preventDefault();
    const copy = link.cloneNode() as HTMLAnchorElement;
    copy.href = inner(link.href);
    copy.dispatchEvent(new MouseEvent(event.type, event));
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);

  const tags = ['img', 'iframe', 'frame', 'embed', 'source', 'video', 'audio', 'track'];
  const selector = tags.map((tag) => `${tag}[src^="file:" i]`).join();
  /** What frames were to show when Chromium refused it. */
  const framed: string[] = [];
  const show = (element: HTMLImageElement) => {
    if (!isFile(element.src)) return;
    if (/frame$/i.test(element.tagName)) framed.push(element.src);
    element.src = inner(element.src);
  };
  const observer = new MutationObserver((changes) => {
    for (const { target, addedNodes, type } of changes) {
      const changed = type === 'attributes' ? [target] : addedNodes;
      for (const node of changed) {
        if (!(node instanceof Element)) continue;
        if (node.matches(selector)) show(node as HTMLImageElement);
        if (type === 'childList') for (const each of node.querySelectorAll(selector)) show(each as HTMLImageElement);
      }
    }
  });
  const everything = { childList: true, subtree: true, attributes: true, attributeFilter: ['src'] };
  // Only local documents are answered.
  if (isLocal) observer.observe(document, everything);

  Object.assign(globalThis, {
    /** Chromium has refused to go there. Of a change of the location it tells nothing but this. */
    quorRefused: (url: string, isByScript: boolean) => {
      const at = framed.indexOf(url);
      if (at !== -1) framed.splice(at, 1);
      else if (isByScript) location.href = inner(url);
    },
  });
}

/** Runs in the page's own world. */
export function openFiles(filesHost: string, isShells: boolean): void {
  if (location.hostname !== filesHost && !(isShells && self === top)) return;
  const { apply } = Reflect;
  const inner = (url: unknown) =>
    url === undefined ? url : String(url).replace(/^\s*file:\/\/\//i, `http://${filesHost}/`);
  globalThis.open = new Proxy(globalThis.open, {
    apply: (target, self, [url, ...rest]) => apply(target, self, [inner(url), ...rest]),
  });
}
