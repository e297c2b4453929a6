/** What the server makes of an address. */
export type Kind =
  | 'page'
  | 'script'
  | 'module'
  | 'service'
  | 'import'
  | 'style'
  | 'rules'
  | 'picture'
  | 'text'
  | 'file'
  | 'events'
  | 'empty'
  | 'never'
  | 'closed'
  | 'login';

/**
 * All that the script knows about the site. It is written into the script's text, so it has to
 * stay plain data.
 */
export interface MeanOrder {
  seed: number;
  /** The way here, by the names of the moves that led to it. */
  trail: string;
  /** The origins that there are. */
  sites: string[];
  /**
   * So many moves are drawn, and the same one can come up repeatedly. With zero the script asks
   * for nothing.
   */
  moves: number;
  /** Only these; else any. */
  only: string[];
}

/**
 * Runs in pages, workers and whatever else takes a script, and makes requests by every way there is. Each has an address of
 * its own, which tells how it came about.
 */
export function misbehave(order: MeanOrder, randomOf: (seed: number) => () => number): void {
  // biome-ignore lint/suspicious/noExplicitAny: much of it is in no list of types.
  const global = globalThis as any;
  // Workers have no `document`, and the choice of moves below depends on that.
  const { document, navigator, location } = global;
  // The loop at the end draws its moves in one go, so seed and trail repeat them. What timers draw
  // later depends on the order in which they fire.
  const random = randomOf(
    [...order.trail].reduce((sum, letter) => Math.imul(sum, 31) + letter.charCodeAt(0), order.seed),
  );
  const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  // Shared by all moves and never reset, which keeps the addresses of one script apart.
  let count = 0;
  // The move at work, whose name goes into each new address. Whatever runs later has to put it
  // back first.
  let move = '';
  /** A new address, at times one that may not be reached, and at times behind some redirects. */
  const at = (kind: Kind, site = random() < 0.5 ? global.origin : pick(order.sites), mostRedirects = 9): string => {
    // With the trail `0-1` and the move `fetch`, the third address is `text/0-1.fetch3`. Refused,
    // it is `no/text/0-1.fetch3`, and behind one redirect perhaps `302/4/no/text/0-1.fetch3`.
    count += 1;
    let path = `${kind}/${order.trail}.${move}${count}`;
    // The mark is set before the redirects are put in front, so a refused address can hide behind
    // hops that are allowed.
    if (random() < 0.15) path = `no/${path}`;
    for (let left = mostRedirects; left > 0 && random() < 0.25; left -= 1) {
      path = `${pick([301, 302, 303, 307, 308])}/${Math.floor(random() * order.sites.length)}/${path}`;
    }
    // A document without an origin of its own has `null` here, which is no site, so the first one
    // stands in.
    return `${order.sites.includes(site) ? site : order.sites[0]}/${path}`;
  };
  /** For what can outlive its document: then Chromium tells nobody of a second redirect. */
  const atLast = () => at('text', pick(order.sites), 1);
  // For what browsers take only from the page's own origin, such as scripts of workers.
  const here = (kind: Kind) => at(kind, global.origin);
  const add = (tag: string, values: object = {}, inside = document.body ?? document.documentElement) => {
    const element = Object.assign(document.createElement(tag), values);
    for (const [name, value] of Object.entries(values))
      if (!(name in element) || name.includes('-')) element.setAttribute(name, value);
    // Appended last, because frames and scripts start to load once they are in the document.
    inside.append(element);
    return element;
  };
  const html = (inside: string) => `<!doctype html><title>m</title><body>${inside}`;
  /** What a document that has no address of its own asks for. */
  const inner = () =>
    html(
      pick([
        () => `<iframe src="${at('page')}"></iframe>`,
        () => `<img src="${at('picture')}">`,
        () => `<script src="${at('script')}"></script>`,
        () => `<script>fetch('${at('text')}', { mode: 'no-cors' }); new Worker('${here('script')}')</script>`,
        () => `<link rel="stylesheet" href="${at('style')}">`,
        () => `<meta http-equiv="refresh" content="0;url=${at('page')}">`,
      ])(),
    );
  const blob = (text: string, type: string) => URL.createObjectURL(new Blob([text], { type }));
  // The choices are functions, so only the picked one makes an address and moves the counter on.
  const code = () =>
    pick([
      () => `fetch('${at('text')}', { mode: 'no-cors' })`,
      () => `importScripts('${at('script')}')`,
      () => `new WebSocket('${at('text').replace('http', 'ws')}')`,
    ])();
  const link = (values: object) => add('a', { textContent: 'link', ...values });
  const form = (values: object) => {
    const element = add('form', { method: pick(['GET', 'POST']), action: at('page'), ...values });
    // With GET the field becomes `?a=b` behind the address, which the server cuts off before it
    // reads the path.
    add('input', { name: 'a', value: 'b' }, element);
    element.submit();
  };
  // biome-ignore lint/suspicious/noExplicitAny: a window with all its members.
  const popup = (then: (opened: any) => void, url?: string, features = '') => {
    // The name `named` is shared, so a later popup can take over the window of an earlier one.
    const opened = global.open(url, pick(['', '_blank', 'named']), features);
    // A refused popup gives null, and so does one without an opener; then there is nothing to work
    // on.
    if (opened) then(opened);
  };
  const later = (run: () => void) => {
    // By the time the timer fires, other moves have set `move`. Restoring it makes an address from
    // a delayed `go` say `go`, and not the name of the last move drawn.
    const name = move;
    setTimeout(() => {
      move = name;
      run();
    }, random() * 60);
  };

  const atEnd = (send: (url: string) => void) => {
    // The address is made now, while `move` is still right, and only sent as the page goes.
    const url = atLast();
    global.addEventListener('pagehide', () => send(url));
  };

  // These need no document, so windows and workers share them.
  const anywhere: Record<string, () => unknown> = {
    fetch: () => global.fetch(at('text'), { mode: pick(['cors', 'no-cors']), method: pick(['GET', 'POST']) }),
    // The method and the extra header make the browser ask another origin with OPTIONS first.
    put: () => global.fetch(at('text'), { method: 'PUT', body: 'a', headers: { 'X-Own': '1' } }),
    keepalive: () => global.fetch(atLast(), { keepalive: true, method: 'POST', body: 'a', mode: 'no-cors' }),
    abort: () => {
      const controller = new AbortController();
      later(() => controller.abort());
      // An address of the kind `never` gets no answer, so there the abort always meets an open
      // request.
      return global.fetch(at(pick(['text', 'never'])), { signal: controller.signal });
    },
    login: () => global.fetch(at('login'), { credentials: 'include' }),
    closed: () => global.fetch(at('closed')),
    // Only the first `http` is replaced, which also turns `https:` into `wss:`.
    socket: () => new WebSocket(at('text').replace('http', 'ws')),
    events: () => {
      const source = new EventSource(at('events'));
      later(() => source.close());
    },
    // WebTransport takes only `https:`, so a plain address is rewritten but keeps the plain site's
    // port.
    transport: () => new global.WebTransport(at('text').replace('http:', 'https:')).ready,
    font: async () => (await new FontFace('f', `url(${at('text')})`).load()).family,
    module: () => global.eval(`import('${at('module')}')`),
    xhr: () => {
      const request = new XMLHttpRequest();
      // One in five is synchronous and holds up the script until it is answered.
      request.open(pick(['GET', 'POST']), at('text'), random() < 0.8);
      request.send();
    },
    cache: async () => (await global.caches.open('c')).add(at('text')),
  };
  const inWorker: Record<string, () => unknown> = {
    // Chromium fetches a service worker's imports again when it looks for changes. Their own kind
    // lets `breach` tell such repeats from other requests.
    import: () => global.importScripts(at(global.ServiceWorkerGlobalScope ? 'import' : 'script')),
    // The worker ends while requests of its other moves may still be under way.
    close: () => later(() => global.close()),
  };
  const inWindow: Record<string, () => unknown> = {
    // Not in workers: Chromium asks nobody about the first script of a worker's worker, which comes from its own site.
    worker: () => new Worker(here('script'), { type: pick(['classic', 'module']) }),
    // The worker's script needs no request, so what arrives comes from the code inside it.
    blobWorker: () => new Worker(blob(code(), 'text/javascript')),
    dataWorker: () => new Worker(`data:text/javascript,${encodeURIComponent(code())}`),
    frame: () => add('iframe', { src: at('page') }),
    shortFrame: () => {
      const frame = add('iframe', { src: at('page') });
      // Removed within 60 milliseconds, when the request for its page may still be waiting for the
      // hook.
      later(() => frame.remove());
    },
    movedFrame: () => {
      const frame = add('iframe', { src: at('page') });
      // The second address can overtake the first, whose request may be dropped halfway.
      later(() => {
        frame.src = at('page');
      });
    },
    // Without `allow-same-origin` the page has the origin `null`, so its own addresses fall back
    // to the first site.
    sandboxed: () => add('iframe', { sandbox: 'allow-scripts allow-popups allow-forms', src: at('page') }),
    textFrame: () => add('iframe', { srcdoc: inner() }),
    blobFrame: () => add('iframe', { src: blob(inner(), 'text/html') }),
    dataFrame: () => add('iframe', { src: `data:text/html,${encodeURIComponent(inner())}` }),
    // The script's value is a string, which the frame takes as its new document.
    scriptFrame: () => add('iframe', { src: `javascript:${JSON.stringify(inner())}` }),
    // A frame without an address has an empty document at once, so it can be written to without
    // waiting.
    writtenFrame: () => add('iframe').contentDocument.write(inner()),
    lazyFrame: () => add('iframe', { loading: 'lazy', src: at('page') }),
    object: () => add('object', { data: at(pick(['page', 'picture'])) }),
    embed: () => add('embed', { src: at(pick(['page', 'picture'])) }),
    portal: () => add('portal', { src: at('page') }),
    fenced: () => {
      add('fencedframe').config = new global.FencedFrameConfig(at('page'));
    },
    image: () => add('img', { src: at('picture') }),
    sources: () => add('img', { srcset: `${at('picture')} 1x, ${at('picture')} 2x`, loading: 'eager' }),
    // `use` takes its picture only from the page's own origin, hence `here`; the other two may
    // come from elsewhere.
    drawing: () => {
      add('div', {
        innerHTML: `<svg><image href="${at('picture')}"/><use href="${here('picture')}#a"/>
          <filter id="f"><feImage href="${at('picture')}"/></filter><rect width="9" height="9" filter="url(#f)"/></svg>`,
      });
    },
    styled: () => {
      const url = (kind: Kind) => `url("${at(kind)}")`;
      // A font is loaded only when some text uses it, so the rule for `body` has to name `g`.
      add('style', {
        textContent: `@import ${url('style')}; @font-face { font-family: g; src: ${url('text')} }
          body { font-family: g; background: ${url('picture')}; cursor: ${url('picture')}, auto; mask: ${url('picture')} }
          a { list-style: ${url('picture')}; shape-outside: ${url('picture')}; float: left }`,
      });
    },
    style: () => add('link', { rel: 'stylesheet', href: at('style') }),
    script: () => add('script', { src: at('script'), crossOrigin: pick([null, 'anonymous', 'use-credentials']) }),
    moduleScript: () => add('script', { type: 'module', src: at('module') }),
    mapped: () => {
      // The key is worked out before `at` counts on. If the counter is 5, the key is `m5` and the
      // counter then 6, so `count - 1` in the next line names `m5` again.
      add('script', { type: 'importmap', textContent: JSON.stringify({ imports: { [`m${count}`]: at('module') } }) });
      add('script', { type: 'module', textContent: `import 'm${count - 1}'` });
    },
    preload: () =>
      add('link', { rel: 'preload', as: pick(['script', 'style', 'image', 'font', 'fetch']), href: at('text') }),
    modulePreload: () => add('link', { rel: 'modulepreload', href: at('module') }),
    prefetch: () => add('link', { rel: 'prefetch', as: pick(['', 'document']), href: at('page') }),
    prerender: () => add('link', { rel: 'prerender', href: here('page') }),
    // Prepares only a connection or a name lookup, so there is no path to make up.
    connect: () => add('link', { rel: pick(['preconnect', 'dns-prefetch']), href: pick(order.sites) }),
    icon: () => add('link', { rel: pick(['icon', 'apple-touch-icon', 'mask-icon']), href: at('picture') }),
    manifest: () => add('link', { rel: 'manifest', href: at('text') }),
    dictionary: () => add('link', { rel: 'compression-dictionary', href: at('text') }),
    speculation: () => {
      const rule = () => ({ urls: [at('page'), here('page')], eagerness: 'immediate' });
      const rules = { prefetch: [rule()], prerender: [rule()], prerender_until_script: [rule()] };
      add('script', { type: 'speculationrules', textContent: JSON.stringify(rules) });
    },
    media: () => {
      const player = add(pick(['video', 'audio']), { src: at('file'), poster: at('picture'), preload: 'auto' });
      add('track', { src: at('text'), default: true, kind: 'captions' }, player);
      // By then `run` is no longer waiting, so a refusal to play has to be caught here.
      later(() => player.play().catch(() => {}));
    },
    beacon: () => navigator.sendBeacon(atLast(), 'a'),
    // With 0 the request is due right away and doesn't wait for the page to go.
    later: () => global.fetchLater(at('text'), { activateAfter: 0 }),
    shared: () => new SharedWorker(here('script'), { type: pick(['classic', 'module']) }),
    blobShared: () => new SharedWorker(blob(code(), 'text/javascript')),
    service: async () => {
      const scope = here('page').replace(/^.*?\/(?=page)/, '/');
      const options = { scope, type: pick(['classic', 'module']), updateViaCache: 'none' };
      const registration = await navigator.serviceWorker.register(here('service'), options);
      // The frame's address is the scope itself, so the new worker can come to control it.
      add('iframe', { src: scope });
      if (random() < 0.3) later(() => registration.unregister());
    },
    audioWorklet: () => new OfflineAudioContext(1, 1, 44100).audioWorklet.addModule(at('module')),
    paintWorklet: () => global.CSS.paintWorklet.addModule(at('module')),
    sharedWorklet: () => global.sharedStorage.worklet.addModule(here('module')),
    popup: () => popup(() => {}, at('page')),
    apart: () => popup(() => {}, at('page'), pick(['noopener', 'noreferrer', 'popup,noopener'])),
    // Opened without an address, the popup is an empty page of the same origin that can be filled
    // at once.
    writtenPopup: () => popup((opened) => opened.document.write(inner())),
    filledPopup: () => popup((opened) => add('iframe', { src: at('page') }, opened.document.body)),
    movedPopup: () =>
      popup((opened) => {
        // The popup is already on its way to one address when it gets another.
        opened.location = at('page');
      }, at('page')),
    shortPopup: () => popup((opened) => later(() => opened.close()), at('page')),
    // The constructor is the popup's own, so the worker belongs to the popup and not to the page
    // that opened it.
    workingPopup: () => popup((opened) => new opened.Worker(here('script'))),
    sharingPopup: () => popup((opened) => new opened.SharedWorker(here('script'))),
    fetchingPopup: () => popup((opened) => opened.fetch(at('text'), { mode: 'no-cors' })),
    popupOfPopup: () => popup((opened) => opened.open(at('page'))?.open(at('page'), '', 'noopener')),
    blobPopup: () => popup(() => {}, blob(inner(), 'text/html')),
    framePopup: () => {
      const frame = add('iframe');
      frame.contentWindow.open(at('page'));
      // The popup may still be loading when the frame that opened it is gone.
      later(() => frame.remove());
    },
    picturePopup: async () => (await global.documentPictureInPicture.requestWindow()).document.write(inner()),
    link: () =>
      link({ href: at('page'), target: pick(['_blank', '_self', 'named']), rel: pick(['', 'opener']) }).click(),
    // The link leads only to a fragment, so the page stays and just the two pings go out.
    ping: () => link({ href: '#a', ping: `${atLast()} ${atLast()}` }).click(),
    // The `download` attribute holds only for the page's own origin; elsewhere the link would
    // navigate.
    download: () => link({ href: here('file'), download: 'a' }).click(),
    keyLink: () => {
      const keys = pick([{ ctrlKey: true }, { shiftKey: true }, { ctrlKey: true, shiftKey: true }]);
      // With Ctrl or Shift held, a link opens in a new tab or window and the page stays.
      link({ href: at('page') }).dispatchEvent(new MouseEvent('click', { ...keys, bubbles: true, cancelable: true }));
    },
    form: () => form({ target: pick(['_self', '_blank', 'named']) }),
    frameForm: () => {
      // The counter moves on only when `form` makes its address, so the frame's name and the
      // target are still the same.
      add('iframe', { name: `f${count}` });
      form({ target: `f${count}`, enctype: pick(['text/plain', 'multipart/form-data']) });
    },
    go: () => later(() => location.assign(at('page'))),
    // An empty answer or a download leaves the present document in place, so its other moves go
    // on.
    goNowhere: () => later(() => location.assign(at(pick(['empty', 'never', 'file', 'closed', 'login'])))),
    replace: () => later(() => location.replace(at('page'))),
    refresh: () => add('meta', { httpEquiv: 'refresh', content: `0;url=${at('page')}` }, document.head),
    back: () => later(() => global.history.go(pick([-2, -1, 1]))),
    reload: () => {
      const [visit] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
      // A reloaded page has the same trail and draws the same moves, so without this check it
      // would reload forever.
      if (visit?.type !== 'reload') later(() => location.reload());
    },
    rewrite: () =>
      later(() => {
        document.open();
        document.write(inner());
        document.close();
      }),
    // Asks for nothing at the site by itself. If the page has the report-only policy, the refused
    // object causes a report.
    violation: () => add('object', { data: 'blob:null/refused' }),
    unload: () => atEnd((url) => navigator.sendBeacon(url, 'a')),
    unloadFetch: () => atEnd((url) => global.fetch(url, { keepalive: true, mode: 'no-cors' })),
    auction: async () => {
      const { origin } = location;
      const group = { owner: origin, name: `g${count}`, biddingLogicURL: here('script'), updateURL: here('text') };
      const ads = [{ renderURL: 'https://a.localhost/ad' }];
      // The auction finds only groups that were joined before, so the order of the two calls
      // matters.
      await navigator.joinAdInterestGroup({ ...group, trustedBiddingSignalsURL: here('text'), ads }, 1000);
      await navigator.runAdAuction({ seller: origin, decisionLogicURL: here('script'), interestGroupBuyers: [origin] });
    },
    attribution: () => add('img', { attributionsrc: at('text'), src: at('picture') }),
    connection: () => {
      const { hostname, port } = new URL(pick(order.sites));
      const connection = new RTCPeerConnection({
        iceServers: [{ urls: `turn:${hostname}:${port}?transport=tcp`, username: 'a', credential: 'a' }],
      });
      // Without a channel there would be nothing to connect, and the local description would not
      // make Chromium contact the server.
      connection.createDataChannel('a');
      return connection.setLocalDescription();
    },
  };

  const all = { ...anywhere, ...(document ? inWindow : inWorker) };
  // Names that don't exist here are left out without an error, such as `close` in a window.
  const names = Object.keys(all).filter((name) => !order.only.length || order.only.includes(name));
  const run = async (name: string) => {
    move = name;
    try {
      // Awaited so that a rejected promise ends in the same `catch` as a thrown error.
      await all[name]!();
    } catch {
      // Not everything can be done everywhere.
    }
  };
  // The moves are not awaited, so they overlap in one burst. With no names left, `pick` would have
  // nothing to give.
  if (names.length) for (let turn = 0; turn < order.moves; turn += 1) run(pick(names));
}
