import type { GlassReport, KeyReport, glasses as makeGlasses } from './glass.page.js';

/** What the shell asks of the page that holds all views. Numbers name views and popups. */
export type HostOrder =
  | { order: 'create'; view: number; partition: string; style: ViewStyle; start: string }
  /** Gives the page of a held popup a frame of its own, if it is still to have one: `path` answers that. */
  | { order: 'adopt'; view: number; partition: string; style: ViewStyle; popup: number; path: string }
  | { order: 'refuse'; popup: number }
  | { order: 'style'; view: number; style: ViewStyle }
  | { order: 'remove'; view: number }
  | { order: 'call'; view: number; method: ViewMethod; args: unknown[] }
  | { order: 'title'; title: string }
  /** What is seen until the window's own page has painted. */
  | { order: 'background'; color: string };

export type ViewMethod = 'reload' | 'stop' | 'setZoom' | 'setZoomMode' | 'setAudioMuted' | 'setUserAgentOverride';
export type ViewStyle = Partial<
  Record<'left' | 'top' | 'width' | 'height' | 'zIndex' | 'display' | 'clipPath' | 'opacity' | 'pointerEvents', string>
>;

/** What the host page tells of its frames. */
export type HostReport =
  /** The keyboard is free: Tab has led out of a view, or what was drawn above them has gone. */
  | { report: 'left' }
  /** A key has come to the host page itself, and so would the next. */
  | { report: 'astray' }
  /** A press or a key that was meant for a page which couldn't take it, because it gives way to another or has crashed. */
  | { report: 'missed'; view: number; input: 'press' | 'key'; pressure?: number }
  | { report: 'close' | 'unresponsive' | 'responsive'; view: number }
  | { report: 'exit'; view: number; reason: string }
  /** How a popup's documents come in. */
  | { report: 'contentload' | 'loadstop'; view: number }
  | { report: 'loadstart' | 'loadredirect' | 'loadcommit'; view: number; url: string }
  | { report: 'loadabort'; view: number; url: string; reason: string }
  | { report: 'permission'; view: number; request: number; permission: string; url: string }
  | GlassReport
  | KeyReport
  | { report: 'popup'; view: number; popup: number; url: string; name: string; disposition: string };

export interface ControlledFrame extends HTMLElement {
  partition: string;
  src: string;
  allowtransparency: boolean;
  readonly request: { createWebRequestInterceptor(options: object): EventTarget };
  readonly contextMenus: EventTarget;
  getZoom(): Promise<number>;
  clearData(options: object, types: object): Promise<void>;
}

/**
 * Runs in the host page as soon as there is one, and carries out the first orders at once. Frames are never moved or
 * re-inserted: Chromium destroys the page of a frame that leaves the document. Their order is their z-index alone.
 */
export function hostPage(binding: string, name: string, first: HostOrder[], glasses: typeof makeGlasses) {
  const send = (globalThis as unknown as Record<string, (report: string) => void>)[binding]!;
  const frames = new Map<number, ControlledFrame>();
  const popups = new Map<number, { attach(frame: Element): void; discard(): void }>();
  const permissions = new Map<number, { allow(): void; deny(): void }>();
  const dialogs = new Map<number, object>();
  let lastHeld = 0;
  const tell = (report: HostReport) => send(JSON.stringify(report));
  const glass = glasses(tell);
  let onMade = (_frame: ControlledFrame, _view: number) => {};
  let onRemoved = (_view: number) => {};

  const hideMenu = (event: Event) => event.preventDefault();
  const listen = (view: number, frame: ControlledFrame) => {
    for (const report of ['close', 'unresponsive', 'responsive'] as const) {
      frame.addEventListener(report, () => tell({ report, view }));
    }
    frame.addEventListener('exit', (event) => {
      tell({ report: 'exit', view, reason: (event as Event & { reason: string }).reason });
    });
    // A page that is hidden just as it gives way to the next can lose its ground, and would be seen through. Chromium gives
    // it back only after a change, which the user must not see.
    frame.addEventListener('contentload', () => {
      if (frame.style.zIndex !== '-1') return;
      for (const isSeenThrough of [true, false]) frame.allowtransparency = isSeenThrough;
    });
    frame.addEventListener('pointerdown', ({ tangentialPressure: pressure }) =>
      tell({ report: 'missed', view, input: 'press', pressure }),
    );
    frame.addEventListener('keydown', () => tell({ report: 'missed', view, input: 'key' }));
    // Chromium would open a menu of its own beside the shell's.
    frame.contextMenus.addEventListener('show', hideMenu);
    frame.addEventListener('permissionrequest', (event) => {
      const { permission, request } = event as Event & {
        permission: string;
        request: { allow(): void; deny(): void; url?: string };
      };
      event.preventDefault();
      lastHeld += 1;
      permissions.set(lastHeld, request);
      tell({ report: 'permission', view, request: lastHeld, permission, url: request.url ?? '' });
    });
    frame.addEventListener('dialog', (event) => {
      // Otherwise it would be closed at once. Held on to, it waits for an answer over the protocol.
      event.preventDefault();
      dialogs.set(view, (event as Event & { dialog: object }).dialog);
    });
    frame.addEventListener('newwindow', (event) => {
      const popup = event as Event & {
        targetUrl: string;
        name: string;
        windowOpenDisposition: string;
        window: { attach(frame: Element): void; discard(): void };
      };
      event.preventDefault();
      lastHeld += 1;
      popups.set(lastHeld, popup.window);
      tell({
        report: 'popup',
        view,
        popup: lastHeld,
        url: popup.targetUrl,
        name: popup.name,
        disposition: popup.windowOpenDisposition,
      });
    });
  };

  const followLoads = (view: number, frame: ControlledFrame) => {
    for (const report of ['contentload', 'loadstop'] as const) {
      frame.addEventListener(report, () => tell({ report, view }));
    }
    for (const report of ['loadstart', 'loadredirect', 'loadcommit', 'loadabort'] as const) {
      frame.addEventListener(report, (event) => {
        const load = event as Event & { url: string; newUrl?: string; isTopLevel: boolean; reason: string };
        const { url, newUrl, isTopLevel, reason } = load;
        if (!isTopLevel) return;
        tell(report === 'loadabort' ? { report, view, url, reason } : { report, view, url: newUrl ?? url });
      });
    }
  };

  const make = (view: number, partition: string, style: ViewStyle) => {
    const frame = document.createElement('controlledframe') as ControlledFrame;
    frame.partition = partition;
    Object.assign(frame.style, style);
    frames.set(view, frame);
    listen(view, frame);
    glass.catchStrays(view, frame);
    onMade(frame, view);
    return frame;
  };

  // Tab past a page's last field goes on in this page: not into the next view, nor out of the window.
  const leave = () => tell({ report: 'left' });
  addEventListener('keydown', ({ target }) => {
    if (target === document.body) tell({ report: 'astray' });
  });
  const edges = [0, 1].map(() => document.createElement('div'));
  for (const edge of edges) {
    edge.tabIndex = 0;
    // Chromium scrolls whatever gets the focus into the window, and every view with it.
    edge.style.position = 'fixed';
    edge.addEventListener('focus', () => {
      edge.blur();
      leave();
    });
  }
  const add = (frame: ControlledFrame) => {
    if (!edges[0]!.isConnected) document.documentElement.append(...edges);
    frame.tabIndex = -1;
    edges[1]!.before(frame);
  };

  /** Stands still until the shell has answered. */
  const askAtOnce = (path: string) => {
    const request = new XMLHttpRequest();
    request.open('GET', path, false);
    request.send();
    return request.status < 400;
  };

  const carryOut = (order: HostOrder) => {
    if (order.order === 'create') {
      const frame = make(order.view, order.partition, order.style);
      frame.src = order.start;
      add(frame);
    } else if (order.order === 'adopt') {
      const frame = make(order.view, order.partition, order.style);
      // Any other page's own session tells of them all, and an address can be as long as 2 MB.
      followLoads(order.view, frame);
      add(frame);
      const popup = popups.get(order.popup);
      popups.delete(order.popup);
      if (askAtOnce(order.path)) popup?.attach(frame);
      else popup?.discard();
    } else if (order.order === 'refuse') {
      popups.get(order.popup)?.discard();
      popups.delete(order.popup);
    } else if (order.order === 'title') {
      document.title = order.title;
    } else if (order.order === 'background') {
      document.body.style.background = order.color;
    } else {
      const frame = frames.get(order.view);
      if (!frame) return;
      if (order.order === 'style') {
        Object.assign(frame.style, order.style);
        glass.place(order.view, frame);
      } else if (order.order === 'remove') {
        frames.delete(order.view);
        dialogs.delete(order.view);
        glass.lift(order.view);
        covers.get(order.view)?.remove();
        covers.delete(order.view);
        onRemoved(order.view);
        // Chromium would keep the frame for good, and go through all that it has kept at each event of another.
        frame.contextMenus.removeEventListener('show', hideMenu);
        frame.remove();
      } else {
        (frame as unknown as Record<string, (...args: unknown[]) => unknown>)[order.method]!(...order.args);
      }
    }
  };

  const drawn = () =>
    new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done, 20))));
  let zoom = 1;
  const seenThrough = document.createElement('style');
  const covers = new Map<number, HTMLImageElement>();
  const members = {
    carryOut: (orders: HostOrder[]) => {
      for (const order of orders) carryOut(order);
    },
    answerPermission: (request: number, granted: boolean) => {
      const held = permissions.get(request);
      permissions.delete(request);
      if (granted) held?.allow();
      else held?.deny();
    },
    leave,
    /** Gives a view the focus for a moment, even if it has it. Answers whether it could take it. */
    refocus: (view: number, owner: number) => {
      const frame = frames.get(view);
      (document.activeElement as HTMLElement | null)?.blur();
      frame?.focus();
      const isFocused = document.activeElement === frame;
      if (owner === view) frame?.blur();
      else frames.get(owner)?.focus();
      return isFocused;
    },
    /** Resolves once a view has its page. */
    attached: (view: number) => frames.get(view)!.getZoom(),
    /** `made` hears of every frame before its page begins, and of those that are there now. */
    follow: (made: typeof onMade, removed: typeof onRemoved) => {
      onMade = made;
      onRemoved = removed;
      for (const [view, frame] of frames) made(frame, view);
    },
    /**
     * Whatever the wheel or Chromium's menu has done to this page's zoom. That is known once `scale` tells how large the
     * screen shows a pixel by itself.
     */
    size: (scale?: number) => {
      if (scale) zoom = devicePixelRatio / scale;
      document.documentElement.style.setProperty('--zoom', String(zoom));
      return { width: Math.round(innerWidth * zoom), height: Math.round(innerHeight * zoom), zoom };
    },
    drawn,
    seeThrough: (on: boolean) => {
      seenThrough.textContent = on
        ? 'controlledframe { opacity: 0.998 !important } body { background: none !important }'
        : '';
      if (!seenThrough.isConnected) document.head.append(seenThrough);
    },
    /** Resolves once the person's pointer is no longer in the view. */
    raiseGlass: (view: number) => {
      const frame = frames.get(view);
      if (!frame) return;
      glass.raise(view, frame);
      return drawn();
    },
    liftGlass: (view: number) => glass.lift(view),
    /** Holds a picture (PNG, base64) over a view, behind which its page can be moved about unseen. */
    cover: async (view: number, picture: string) => {
      const frame = frames.get(view);
      if (!frame) return;
      const image = new Image();
      image.srcset = `data:image/png;base64,${picture} ${devicePixelRatio}x`;
      await image.decode();
      const { left, top, width, height, zIndex, clipPath } = frame.style;
      // Not quite opaque, or the page behind would not be drawn.
      const look = { position: 'fixed', opacity: '0.998', pointerEvents: 'none' };
      // Of a page that begins outside the window, the picture may lack that part.
      const { offsetLeft, offsetTop } = frame;
      const objectPosition = `${offsetLeft < 0 ? 'right' : 'left'} ${offsetTop < 0 ? 'bottom' : 'top'}`;
      Object.assign(image.style, {
        left,
        top,
        width,
        height,
        zIndex,
        clipPath,
        ...look,
        objectFit: 'none',
        objectPosition,
      });
      covers.get(view)?.remove();
      covers.set(view, image);
      frame.after(image);
      await drawn();
    },
    uncover: (view: number) => {
      covers.get(view)?.remove();
      covers.delete(view);
    },
    /** A dot of another process that Chromium can't see the shape of, so that it has to ask this page about it. */
    addDot: (left: number, top: number) =>
      new Promise<void>((done) => {
        const dot = document.createElement('iframe');
        dot.setAttribute('sandbox', '');
        const place = { position: 'fixed', left: `${left}px`, top: `${top}px`, width: '1px', height: '1px' };
        Object.assign(dot.style, place, { border: '0', zIndex: '2147483647', clipPath: 'circle(50%)' });
        document.documentElement.append(dot);
        dot.onload = () => drawn().then(done);
        dot.src = 'about:srcdoc';
      }),
    standStill: (path: string) => {
      askAtOnce(path);
    },
    clearData: (view: number, types: object) => frames.get(view)?.clearData({ since: 0 }, types),
  };
  // Other documents come by on the way, and frames have some of their own.
  if (location.protocol !== 'isolated-app:' || self !== top || name in globalThis) return members;
  Object.assign(globalThis, { [name]: members });
  if (document.documentElement) members.carryOut(first);
  else {
    new MutationObserver((_changes, observer) => {
      observer.disconnect();
      members.carryOut(first);
    }).observe(document, { childList: true });
  }
  return members;
}
