/**
 * Runs in a service worker before its own script, which gets no file that a page uploads: those go their usual way. What a
 * worker requests is paused over the protocol with its whole body. That takes up to half a second for each MB, and 150 MB end
 * Chromium.
 */
export function leaveUploads(): void {
  const scope = globalThis as unknown as EventTarget & { onfetch: unknown };
  const { addEventListener: add } = scope;
  let isFirst = true;
  // Without a listener of the worker's own, pages don't ask it at all, and must not begin to.
  const goFirst = () => {
    if (!isFirst) return;
    isFirst = false;
    add.call(scope, 'fetch', (event) => {
      const { request } = event as Event & { request: Request };
      const isText = /json|urlencoded|^text/.test(request.headers.get('content-type') ?? '');
      if (!isText && request.body) event.stopImmediatePropagation();
    });
  };
  scope.addEventListener = (...args: Parameters<EventTarget['addEventListener']>) => {
    if (args[0] === 'fetch') goFirst();
    add.apply(scope, args);
  };
  let owner: object = scope;
  while (!Object.hasOwn(owner, 'onfetch')) owner = Object.getPrototypeOf(owner);
  const { get, set } = Object.getOwnPropertyDescriptor(owner, 'onfetch')!;
  Object.defineProperty(scope, 'onfetch', {
    configurable: true,
    enumerable: true,
    get,
    set(listener: unknown) {
      goFirst();
      set!.call(scope, listener);
    },
  });
}
