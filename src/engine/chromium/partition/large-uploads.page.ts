type Fetch = (input: RequestInfo | URL, init?: RequestInit) => Promise<Response>;
type FetchEvent = Event & { request: Request };

/**
 * Runs in a service worker or a shared one before its own script. What those request is paused over the protocol with its
 * whole body, which takes up to half a second for each MB and ends Chromium at 150 MB. So a page gets a large upload back
 * that its service worker only passes on, and sends it past the worker; others that are too large fail.
 */
export function limitUploads(): void {
  /** In bytes. What is smaller goes through the worker as ever. */
  const LARGE = 1e6;
  /** In bytes. One can take more than seven in the message, and Chromium ends at a message of 1.1 GB. */
  const LARGEST = 1e8;
  const scope = globalThis as unknown as EventTarget & { FetchEvent?: { prototype: object } };
  /** Those of events, and their copies. */
  const pagesRequests = new WeakSet<Request>();
  /** How many are on their way back to a page, by address. */
  const sentBack = new Map<string, number>();

  const change = <Member>(
    start: object,
    name: string,
    kind: 'value' | 'get' | 'set',
    make: (from: Member) => Member,
  ) => {
    let owner = start;
    while (!Object.hasOwn(owner, name)) owner = Object.getPrototypeOf(owner);
    const property = Object.getOwnPropertyDescriptor(owner, name)!;
    Object.defineProperty(owner, name, { ...property, [kind]: make(property[kind] as Member) });
  };
  const sendBack = ({ url }: Request) => {
    sentBack.set(url, (sentBack.get(url) ?? 0) + 1);
    const response = new Response(null, { status: 307, headers: { Location: url } });
    // Many workers hand on no other.
    return Object.defineProperty(response, 'ok', { value: true });
  };
  const passReturned = (event: Event) => {
    const { url } = (event as FetchEvent).request;
    const count = sentBack.get(url);
    if (!count) return;
    event.stopImmediatePropagation();
    if (count > 1) sentBack.set(url, count - 1);
    else sentBack.delete(url);
  };

  change<Fetch>(scope, 'fetch', 'value', (send) => {
    const sendMeasured = async (input: RequestInfo | URL, init?: RequestInit) => {
      const isPassedOn = !init && pagesRequests.has(input as Request);
      const request = new Request(input, init);
      const { size } = await request.clone().blob();
      const isFollowed = request.redirect === 'follow' || (input as Request).mode === 'navigate';
      if (size > LARGE && isPassedOn && isFollowed) return sendBack(request);
      if (size > LARGEST) throw new TypeError('Failed to fetch');
      return send.call(scope, request);
    };
    return (input, init) => {
      const body = init?.body ?? (input instanceof Request && input.body);
      // A stream is not in the message.
      const isMeasured = body && !(init?.body instanceof ReadableStream);
      return isMeasured ? sendMeasured(input, init) : send.call(scope, input, init);
    };
  });
  if (!scope.FetchEvent) {
    const sizeOf = (body: unknown): number =>
      body instanceof FormData
        ? [...body.values()].reduce((size, value) => size + sizeOf(value), 0)
        : new Blob([body as BlobPart]).size;
    change<(body?: unknown) => void>(
      XMLHttpRequest.prototype,
      'send',
      'value',
      (send) =>
        function (this: XMLHttpRequest, body) {
          if (body && sizeOf(body) > LARGEST) throw new DOMException('The body is too large', 'NetworkError');
          send.call(this, body);
        },
    );
    return;
  }
  change<() => Request>(
    scope.FetchEvent.prototype,
    'request',
    'get',
    (get) =>
      function (this: FetchEvent) {
        const request = get.call(this);
        pagesRequests.add(request);
        return request;
      },
  );
  change<() => Request>(
    Request.prototype,
    'clone',
    'value',
    (clone) =>
      function (this: Request) {
        const copy = clone.call(this);
        if (pagesRequests.has(this)) pagesRequests.add(copy);
        return copy;
      },
  );
  // Ours must come first, and not at all where the worker has none: pages would begin to ask it.
  const { addEventListener: add } = scope;
  let isFirst = true;
  const goFirst = () => {
    if (isFirst) add.call(scope, 'fetch', passReturned);
    isFirst = false;
  };
  scope.addEventListener = (...args: Parameters<EventTarget['addEventListener']>) => {
    if (args[0] === 'fetch') goFirst();
    add.apply(scope, args);
  };
  change<(listener: unknown) => void>(scope, 'onfetch', 'set', (set) => (listener) => {
    goFirst();
    set.call(scope, listener);
  });
}
