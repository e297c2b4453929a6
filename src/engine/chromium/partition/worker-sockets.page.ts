/**
 * Runs in a service worker or a shared one before its own script. Nothing can pause what those open connections to, so a web
 * socket of a shared worker first asks by a request, which is paused. A service worker can't wait for the answer and gets none.
 * `refusing` is the address of a server that takes no socket.
 */
export function guardSockets(question: string, refusing: string): void {
  const scope = globalThis as unknown as Record<string, unknown> & Record<`Worker${string}`, { prototype: object }>;
  const { WebSocket, XMLHttpRequest } = globalThis;
  for (const name of ['WebSocket', 'WebSocketStream', 'WebTransport']) delete scope[name];
  if (!XMLHttpRequest) return;
  // The worker's script can replace whatever is looked up later.
  const { URL, encodeURIComponent: encode } = globalThis;
  const { apply, construct } = Reflect;
  const { open, send } = XMLHttpRequest.prototype;
  const getterOf = (owner: object, name: string) => Object.getOwnPropertyDescriptor(owner, name)!.get!;
  const getLocation = getterOf(scope.WorkerGlobalScope!.prototype, 'location');
  const getOrigin = getterOf(scope.WorkerLocation!.prototype, 'origin');
  const mayReach = (url: string) => {
    try {
      const origin = apply(getOrigin, apply(getLocation, scope, []), []);
      const request = new XMLHttpRequest();
      apply(open, request, ['GET', `${origin}${question}${encode(url)}`, false]);
      apply(send, request, []);
      return true;
    } catch {
      return false;
    }
  };
  const guarded = new Proxy(WebSocket, {
    construct: (target, [address, protocols], newTarget) => {
      const url = `${new URL(address, location.href)}`;
      const reached = mayReach(url) ? url : refusing;
      return construct(target, protocols === undefined ? [reached] : [reached, protocols], newTarget);
    },
  });
  WebSocket.prototype.constructor = guarded;
  scope.WebSocket = guarded;
}
