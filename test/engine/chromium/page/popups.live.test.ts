/*
 * Opens windows from page scripts, links, forms and frames in a real engine, and checks what the
 * window open handler is told, how the popup it gets is adopted and loaded, and what happens when
 * a renderer crashes on the way. Most tests use the shared opener page and replace its handler
 * through answer(); those that crash or navigate the opening page make one of their own. The site
 * records its requests across tests, so the checks on that record depend on the order in which the
 * tests run.
 */
import assert from 'node:assert/strict';
import { after, before, type TestContext, test } from 'node:test';
import { Host } from '../../../../src/engine/chromium/host/host.js';
import { ProtocolSession } from '../../../../src/engine/chromium/protocol/connection.js';
import type {
  BrowserWindow,
  CreateWindowOptions,
  WebContents,
  WindowOpenDetails,
} from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let opener: WebContents;
/** Answers the request for a late document. */
let arrive = () => {};
/**
 * Called when '/late' is requested. It settles the promise that holds back the response to
 * '/leaving', so a script that waits for '/leaving' knows that its navigation has reached the
 * server.
 */
let leave = () => {};
const leaving = new Promise<void>((resolve) => {
  leave = resolve;
});

before(async () => {
  const pages: Parameters<typeof startSite>[0] = {
    '/inner': '<script>onmessage = ({ data }) => open(data)</script>',
    '/opener': `<a id="link" href="/linked" target="_blank">link</a>
      <form id="form" method="post" action="/posted" target="posted"><input name="a" value="1 2"></form>`,
    '/frames': '<iframe src="/inner"></iframe>'.repeat(10),
    '/popup': '<title>popup</title><body><script>document.write(!!opener, " ", document.referrer)</script>',
    '/late': (_request, response) => {
      leave();
      arrive = () => response.end('late');
    },
    '/leaving': (_request, response) => {
      void leaving.then(() => response.end());
    },
    '/posted': (_request, response, body) =>
      response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<title>posted</title><body>${body}`),
  };
  site = await startSite(pages);
  // Added after the start because the address of the inner frame comes from the running site.
  pages['/frame'] = `<iframe src="${site.url('/inner', 'b.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  opener = addView(engine, window, [0, 0, 400, 300]).page;
  await load(opener, site.url('/opener'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

/** Answers the page's next requests for windows and gives what was asked, and the popups. */
function answer(createWindow: ((options: CreateWindowOptions) => WebContents | null) | null) {
  // Each call makes new lists and replaces the handler, so requests from then on no longer reach
  // the lists of an earlier call.
  const asked: WindowOpenDetails[] = [];
  const popups: WebContents[] = [];
  opener.setWindowOpenHandler((details) => {
    asked.push(details);
    if (!createWindow) return { action: 'deny' };
    return {
      action: 'allow',
      createWindow: (options) => {
        // Noted before createWindow runs, so a popup is on the list even where the callback
        // returns null or throws.
        popups.push(options.webContents!);
        return createWindow(options);
      },
    };
  });
  return { asked, popups };
}

/**
 * `opened` becomes a global of the page, which lets a later script look at the same window again.
 */
const OPEN_ALL = `opened = window.open('/popup', 'named', 'width=300'); link.click(); form.submit()`;

test('a refused window leaves no trace, however it was refused', async () => {
  const refusals: [name: string, createWindow: (() => null) | null][] = [
    ['deny', null],
    ['null', () => null],
    [
      'exception',
      () => {
        throw new Error('no window');
      },
    ],
  ];
  for (const [name, createWindow] of refusals) {
    const { asked, popups } = answer(createWindow);
    // Each round names its window anew: the last one may still be closing, and would be used again.
    await opener.executeJavaScript(`form.target = '${name}'; ${OPEN_ALL}`);
    // A denied window.open() gives null, so `opened?.closed` is undefined and the promise resolves
    // at once. Otherwise the page looks every 5 ms until the window it was given reports itself
    // closed.
    const closed = `new Promise((resolve) => { const look = () => opened?.closed === false ? setTimeout(look, 5) : resolve(true); look(); })`;
    assert.equal(await opener.executeJavaScript(closed), true, name);
    // Each round trip to the page gives requests that are still under way time to reach the
    // handler.
    while (asked.length < 3) await opener.executeJavaScript('1');
    // A request that slipped through would be there before this one's answer.
    await opener.executeJavaScript(`fetch('/${name}').then(() => 1)`);
    assert.deepEqual(
      asked.map(({ url, frameName, disposition }) => [url.replace(site.url('/'), '/'), frameName, disposition]),
      [
        ['/popup', 'named', 'new-window'],
        ['/linked', '', 'foreground-tab'],
        ['/posted', name, 'foreground-tab'],
      ],
      name,
    );
    // With 'deny' createWindow is never offered, so the list is empty and this holds trivially;
    // the other two rounds are the ones that test it.
    assert.ok(popups.every((page) => page.isDestroyed()));
  }
  // None of the three addresses may have reached the server. The fetches of '/deny', '/null' and
  // '/exception' don't match the pattern.
  assert.deepEqual(
    site.requests.filter((request) => /popup|linked|posted/.test(request)),
    [],
  );
});

test('an adopted window keeps its opener, posted body and written content', async () => {
  // The text of '/popup' shows that opener and referrer survived. The posted value "1 2" arrives
  // form-encoded as "1+2".
  const cases: [open: string, path: string, title: string, text: string][] = [
    [`window.open('/popup')`, '/popup', 'popup', `true ${site.url('/opener')}`],
    ['form.submit()', '/posted', 'posted', 'a=1+2'],
    ['link.click()', '/linked', '/linked', '/linked'],
    [`open().document.write('<title>written</title><body>content')`, 'about:blank', 'written', 'content'],
  ];
  for (const [open, path, title, text] of cases) {
    const stopped = new Promise<string[]>((resolve) => {
      answer(({ webContents }) => {
        const view = new engine.WebContentsView({ webContents: webContents! });
        assert.equal(view.webContents, webContents);
        // Contents belong to one view at a time, so a second view for the same popup is rejected.
        assert.throws(() => new engine.WebContentsView({ webContents: webContents! }), /already have a view/);
        window.contentView.addChildView(view);
        const seen: string[] = [];
        for (const name of ['did-start-navigation', 'did-navigate', 'dom-ready', 'did-finish-load'] as const) {
          // The cast gives `on` one plain signature, as `name` is a union of event names here.
          (webContents!.on as (name: string, listener: () => void) => void)(name, () => seen.push(name));
        }
        // By the time loading stops the four events must have come, so the list is handed over
        // then and compared as a whole: a missing, repeated or misplaced event fails the test.
        webContents!.once('did-stop-loading', () => resolve(seen));
        return webContents!;
      });
    });
    // Not awaited, since the test goes on when the popup has stopped loading.
    opener.executeJavaScript(`${open}; 1`).catch(() => {});
    assert.deepEqual(await stopped, ['did-start-navigation', 'did-navigate', 'dom-ready', 'did-finish-load'], open);
    // The callback added the popup's view last, so it is the last child of the window.
    const popup = window.contentView.children.at(-1)!.webContents!;
    assert.equal(popup.getURL().replace(site.url('/'), '/'), path);
    assert.equal(popup.getTitle(), title);
    assert.equal(await popup.executeJavaScript('document.body.innerText'), text);
    // From here on it is a page like any other.
    await load(popup, site.url('/next'));
    const gone = next(popup, 'destroyed');
    popup.close();
    await gone;
  }
  // Each address was requested once and the form kept its method, so adopting a window doesn't
  // load it a second time. The record starts with the first test of the file, and later tests
  // request '/popup' again, so this check has to run before them.
  assert.deepEqual(
    site.requests.filter((request) => /popup|linked|posted/.test(request)),
    ['GET /popup', 'POST /posted', 'GET /linked'],
  );
});

test('a window that loses its opener at once is loaded all the same', async () => {
  // The first window is cut off by its own opener's script; the second loses the frame that opened
  // it, which is removed in the same script.
  const openings = [
    (url: string) => `open('${url}').opener = null`,
    (url: string) => `{
      const frame = document.createElement('iframe');
      document.body.append(frame);
      frame.contentWindow.open('${url}');
      frame.remove();
    }`,
  ];
  for (const host of ['a.localhost', 'b.localhost']) {
    for (const opening of openings) {
      const arrived = new Promise<WebContents>((resolve) => {
        answer(({ webContents: page }) => {
          page!.once('did-finish-load', () => resolve(page!));
          return page!;
        });
      });
      await opener.executeJavaScript(`${opening(site.url('/popup', host))}; 1`);
      const page = await arrived;
      // '/popup' writes first whether it has an opener, so the text starts with "false" for a
      // window that was cut off.
      assert.match(String(await page.executeJavaScript('document.body.innerText')), /^false/);
      page.close();
    }
  }
});

test('an empty window that is sent elsewhere at once tells of both documents in order', async () => {
  for (const host of ['a.localhost', 'b.localhost']) {
    const url = site.url('/sent', host);
    const told: unknown[] = [];
    const arrived = new Promise<WebContents>((resolve) => {
      answer(({ webContents }) => {
        const page = webContents!;
        page.on('did-start-navigation', (_event, to) => told.push(to, page.isLoading()));
        page.on('did-navigate', (_event, at) => told.push(at));
        page.on('did-stop-loading', () => {
          told.push(page.isLoading());
          // Loading stops twice. After the blank document the address is still 'about:blank', so
          // only the second stop resolves.
          if (page.getURL() === url) resolve(page);
        });
        return page;
      });
    });
    await opener.executeJavaScript(`open('about:blank').location = '${url}'; 1`);
    (await arrived).close();
    const blank = 'about:blank';
    // Both documents tell the same four things: the address at the start, loading true, the
    // address once navigated, and loading false at the stop. The blank one must be through before
    // the second begins.
    assert.deepEqual(told, [blank, true, blank, false, url, true, url, false]);
  }
});

/** Popups get no frames until the result is called. */
function holdFrames(t: TestContext): () => void {
  let go = () => {};
  const free = new Promise<void>((resolve) => {
    go = resolve;
  });
  // The originals are taken before the mocks replace them, so that the held calls can still be
  // carried out. The test context restores the prototype when the test ends.
  const { order, ask } = Host.prototype;
  t.mock.method(Host.prototype, 'order', function (this: Host, ...args: Parameters<typeof order>) {
    // Held calls wait on one promise, whose reactions run in the order they were added, so the
    // orders go out in the sequence they were given.
    void free.then(() => order.apply(this, args));
  });
  t.mock.method(Host.prototype, 'ask', async function (this: Host, ...args: Parameters<typeof ask>) {
    // Unlike `order`, the caller of `ask` needs the answer, so it stays pending until the frames
    // are let go.
    await free;
    return ask.apply(this, args);
  });
  return go;
}

test('a popup is loaded only once it is in its frame', async (t) => {
  const url = site.url('/chosen', 'b.localhost');
  const steps: string[] = [];
  const { ask } = Host.prototype;
  t.mock.method(Host.prototype, 'ask', async function (this: Host, ...args: Parameters<typeof ask>) {
    const answer = await ask.apply(this, args);
    // Noted after the host has answered, so 'placed' means that the attaching is done and not
    // merely asked for.
    if (args[0] === 'attached') steps.push('placed');
    return answer;
  });
  const { sendAny } = ProtocolSession.prototype;
  t.mock.method(
    ProtocolSession.prototype,
    'sendAny',
    function (this: ProtocolSession, method: string, params?: object) {
      // Noted before the command is sent, and only for the chosen address, so other navigations
      // leave no 'load' step.
      if (method === 'Page.navigate' && (params as { url: string }).url === url) steps.push('load');
      return sendAny.call(this, method, params);
    },
  );
  for (const own of ['', '/popup']) {
    // Emptied in place, because both mocks write to this same array.
    steps.length = 0;
    const loaded = new Promise<WebContents>((resolve, reject) => {
      answer(({ webContents }) => {
        webContents!.loadURL(url).then(() => resolve(webContents!), reject);
        return webContents!;
      });
    });
    await opener.executeJavaScript(`open('${own}'); 1`);
    const page = await loaded;
    // A load sent too early would stand first in the list. Comparing just the first and last step
    // leaves room for more than one placing.
    assert.deepEqual([page.getURL(), steps[0], steps.at(-1)], [url, 'placed', 'load']);
    page.close();
  }
});

test('a popup that crashes on its way into its frame is closed, once whoever takes its place knows', async (t) => {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/opener'));
  page.debugger.attach('1.3');
  // From here on calls to the host wait, which keeps the popup on its way into its frame until
  // go() is called.
  const go = holdFrames(t);
  let popup: WebContents;
  const isClosedThen = new Promise<boolean>((resolve) => {
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      createWindow: ({ webContents }) => {
        popup = webContents!;
        // Looked at one microtask after the event: the popup has to exist still when its owner
        // hears of the crash, hence false. When the test goes on it must be destroyed.
        popup.on('render-process-gone', () => queueMicrotask(() => resolve(popup.isDestroyed())));
        // The popup comes from the same site and shares the renderer process, so crashing the
        // opening page takes it down too.
        page.debugger.sendCommand('Page.crash').catch(() => {});
        return popup;
      },
    }));
  });
  // Without its opener Chromium loads it as it gets its frame.
  const opening = `document.body.append(frame); frame.contentWindow.open('/popup'); frame.remove(); 1`;
  page.executeJavaScript(`const frame = document.createElement('iframe'); ${opening}`).catch(() => {});
  assert.equal(await isClosedThen, false);
  assert.ok(popup!.isDestroyed());
  go();
  // The held calls are let go after the popup has been destroyed, and the crashed page must still
  // be able to load again.
  await load(page, site.url('/next'));
});

test('a window that a page opens on its way to another site is told to have crashed, and frees their process', async () => {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/opener'));
  const isGone = new Promise<boolean>((resolve) => {
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      createWindow: ({ webContents: popup }) => {
        // 'destroyed' is listened for only after 'render-process-gone', so the promise resolves
        // only if the crash is told first.
        popup!.once('render-process-gone', () => popup!.once('destroyed', () => resolve(popup!.isCrashed())));
        // The new document may arrive now that the window is being created, which makes the page
        // leave for the other site at just this moment.
        arrive();
        return popup!;
      },
    }));
  });
  // The order is forced by the site: the request for '/late' frees '/leaving', whose response lets
  // the script open the popup, whose creation in turn answers '/late'. Without this chain the
  // navigation could finish before open() ran.
  const script = `location.href = '${site.url('/late', 'b.localhost')}'; fetch('/leaving').then(() => open('/popup')); 1`;
  page.executeJavaScript(script).catch(() => {});
  assert.equal(await isGone, true);
  await load(page, site.url('/next'));
  page.close();
});

test('a click that asks for a tab of its own gives the address alone, and later windows theirs', async () => {
  const { asked, popups } = answer(() => null);
  opener.debugger.attach('1.3');
  // The edges of a DOMRect are accessors and not own properties; the detour through JSON makes a
  // plain object of them.
  const rect = 'JSON.parse(JSON.stringify(link.getBoundingClientRect()))';
  const { x, y, width, height } = (await opener.executeJavaScript(rect)) as DOMRect;
  const at = { x: x + width / 2, y: y + height / 2, clickCount: 1 };
  // Modifiers are bits of the DevTools protocol: 2 is Ctrl and 8 is Shift.
  const clicks: [button: string, modifiers: number, disposition: string][] = [
    ['middle', 0, 'background-tab'],
    ['left', 2, 'background-tab'],
    ['left', 8, 'new-window'],
  ];
  for (const [button, modifiers, disposition] of clicks) {
    for (const type of ['mousePressed', 'mouseReleased']) {
      await opener.debugger.sendCommand('Input.dispatchMouseEvent', { type, button, modifiers, ...at });
    }
    while (!asked.length) await opener.executeJavaScript('1');
    const { url, disposition: wanted } = asked.pop()!;
    // createWindow was called, but its options held no webContents: such a click gives only the
    // address, and whoever adopts it has to load that.
    assert.deepEqual([url, wanted, popups.pop()], [site.url('/linked'), disposition, undefined]);
  }
  opener.debugger.detach();
  // A later window.open() must bring its contents again, so the clicks before it leave nothing
  // behind that would affect it.
  await opener.executeJavaScript(`window.open('/popup'); 1`);
  while (!asked.length) await opener.executeJavaScript('1');
  assert.equal(asked[0]!.url, site.url('/popup'));
  assert.ok(popups[0]);
});

test('a popup whose first load fails, opened by a frame of another site', async () => {
  const page = addView(engine, window, [0, 0, 400, 300]).page;
  await load(page, site.url('/frame'));
  const seen: string[] = [];
  const stopped = new Promise((resolve) => {
    page.setWindowOpenHandler(() => ({
      action: 'allow',
      createWindow: ({ webContents }) => {
        for (const name of ['did-fail-load', 'did-navigate', 'did-finish-load'] as const) {
          (webContents!.on as (name: string, listener: () => void) => void)(name, () => seen.push(name));
        }
        webContents!.once('did-stop-loading', resolve);
        return webContents!;
      },
    }));
  });
  // The inner frame opens whatever address it is sent, so the request comes from the other site's
  // frame and not from the page itself.
  await page.executeJavaScript(`frames[0].postMessage('http://a.localhost:65534/', '*')`);
  await stopped;
  // A failed first load reports just the failure, with neither a navigation nor a finish.
  assert.deepEqual(seen, ['did-fail-load']);
});

test('frames that are on their way while a window is opened get there', async () => {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/frames'));
  // All ten frames are sent off in the same script that opens the window, so their navigations are
  // under way as the popup comes. If one got lost, its load event would never fire and Promise.all
  // would stay pending.
  await page.executeJavaScript(`(() => {
    const loads = [...document.querySelectorAll('iframe')].map((frame) => {
      frame.src = '/next';
      return new Promise((resolve) => frame.addEventListener('load', resolve));
    });
    open('/popup');
    return Promise.all(loads).then(() => 1);
  })()`);
  page.close();
});

test('a page that crashes as it opens a window takes no other one along', async () => {
  // The crash races with the creation of the popup, so several turns give both outcomes a chance.
  for (let turn = 0; turn < 5; turn += 1) {
    const { page } = addView(engine, window, [0, 0, 400, 300]);
    await load(page, site.url('/popup'));
    page.debugger.attach('1.3');
    const ended = new Promise<void>((resolve) => {
      page.setWindowOpenHandler(() => ({
        action: 'allow',
        createWindow: ({ webContents: popup }) => {
          popup!.once('destroyed', () => resolve());
          // Where it was in its frame by then, it can be used again; otherwise it is about to be closed.
          popup!.once('render-process-gone', () => {
            // Either way ends in 'destroyed': if the load succeeds the popup is closed here, and
            // if it fails it is being closed already, so the error is dropped.
            load(popup!, site.url('/popup')).then(
              () => popup!.close(),
              () => {},
            );
          });
          page.debugger.sendCommand('Page.crash').catch(() => {});
          return popup!;
        },
      }));
    });
    page.executeJavaScript('open(); 1').catch(() => {});
    await ended;
    page.close();
  }
  // The shared opener still answers, so its renderer survived the five crashes.
  assert.equal(await opener.executeJavaScript('1'), 1);
});

test('a page that calls another program stays', async () => {
  const { page } = addView(engine, window, [0, 0, 400, 300]);
  await load(page, site.url('/calls'));
  // Listeners on one target run in the order they were added, so this late one sees whether an
  // earlier one has cancelled the navigation.
  const isPrevented = (call: string) => `new Promise((resolve) => {
    navigation.addEventListener('navigate', (event) => resolve(event.defaultPrevented), { once: true });
    ${call};
  })`;
  assert.equal(await page.executeJavaScript(isPrevented(`location.href = 'meeting:1'`)), true);
  // A move within the document must go through, so not every navigation is cancelled.
  assert.equal(await page.executeJavaScript(isPrevented(`location.hash = 'next'`)), false);
  page.close();
});
