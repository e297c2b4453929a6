/*
 * Runs the runtime against real pages in a window and checks what the agent draws there: a frame,
 * a cursor and a focus ring. Each test opens its own session with openSession, while the engine,
 * the window and the site are shared and started once. Drawing is judged from several sides: the
 * elements in the document, the window's picture, and the picture and texts the agent gets. The
 * /held page answers only by half until the test ends it, which gives control over loading and
 * hanging.
 */
import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { after, before, type TestContext, test } from 'node:test';
import {
  buildEnhancedSnapshotState,
  type SnapshotCapture,
  snapshotCaptureParams,
} from '../../../src/browser-runtime/dom/index.js';
import { ElectronBrowserRuntime, type WorkbenchEntry } from '../../../src/browser-runtime/index.js';
import type { BrowserWindow, WebContents, WebContentsView } from '../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../harness/engine.js';
import { type Site, startSite } from '../../harness/site.js';

/**
 * The ids matter beyond the markup, since the scripts run in the page reach both elements as the
 * globals button and field.
 */
const BODY = '<p>Some text</p><button id="button">Buy</button> <input id="field">';
/**
 * Bars inline styles and scripts, and refuses plain strings wherever the page's DOM demands
 * trusted types, so the drawing has to get by without them.
 */
const STRICT = "default-src 'none'; style-src 'self'; require-trusted-types-for 'script'; trusted-types 'none'";
/**
 * Rules of the page that would hide, paint over, shift or slow down drawn elements, or let them
 * catch the pointer, if they took hold.
 */
const HOSTILE =
  '* { pointer-events: auto } div, svg { display: none; background: #fff; margin: 9px; transition: all 1s }';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
/** Tells of each half answer, which the test ends. */
const held = new EventEmitter();

before(async () => {
  const pages: Parameters<typeof startSite>[0] & object = {
    '/light': `<!doctype html>${BODY}`,
    '/dark': `<!doctype html><style>html { background: #111; color: #eee }</style>${BODY}`,
    '/hostile': `<!doctype html><style>${HOSTILE}</style>${BODY}`,
    '/strict': (_request, response) => {
      response
        .writeHead(200, { 'Content-Type': 'text/html', 'Content-Security-Policy': STRICT })
        .end(`<!doctype html>${BODY}`);
    },
    '/held': (_request, response) => {
      // Written but not ended, so the document begins and goes on loading until a test ends the
      // response it gets from held.
      response.writeHead(200, { 'Content-Type': 'text/html' }).write('<!doctype html><p>First half');
      held.emit('request', response);
    },
  };
  site = await startSite(pages);
  // Added after the start, because the second iframe needs the running site's address. It works as
  // long as the site looks pages up in this same object.
  pages['/around'] = `<!doctype html>${BODY}<iframe src="/light"></iframe>
    <iframe src="${site.url('/light', 'b.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, site.url('/light'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

interface Tab {
  page: WebContents;
  entry: WorkbenchEntry;
  go(path: string): Promise<void>;
  /** Everything of the agent in the page, by id or class. */
  drawn(): Promise<string[]>;
}

/** One session with a tab for each path, the first one active. */
async function openSession(context: TestContext, ...paths: string[]) {
  const views = new Map<string, WebContentsView>();
  const runtime = new ElectronBrowserRuntime({ getView: (tabId) => views.get(tabId) });
  // Registered before any tab is opened, so that it also cleans up after a test that fails
  // half-way. The runtime stops before its pages are closed.
  context.after(async () => {
    await runtime.stop();
    for (const view of views.values()) view.webContents?.close();
  });
  const tabs: Tab[] = [];
  for (const path of paths) {
    const id = `s#t${tabs.length + 1}`;
    const { view, page } = addView(engine, window, [0, 0, 800, 600]);
    await load(page, site.url(path));
    views.set(id, view);
    const entry = runtime.getWorkbench(id);
    await runtime._prepare(entry);
    // Looks only at direct children of the html element, beside the body, and at names that begin
    // with __quor. The result is sorted, so the order of drawing does not matter.
    const drawn = `[...document.querySelectorAll('html > [id^=__quor], html > [class^=__quor]')]
      .map((element) => element.id || element.className).sort()`;
    tabs.push({
      page,
      entry,
      go: (to) => load(page, site.url(to)),
      drawn: () => page.executeJavaScript(drawn) as Promise<string[]>,
    });
  }
  // Map keys keep the order of insertion, so the tabs stand in the order of the paths and index 0
  // is s#t1.
  runtime.syncSessionTabs('s', { tabs: [...views.keys()], active: 0 });
  return { runtime, tabs, ...tabs[0]! };
}

/**
 * The picture as the agent gets it through the tab's client, unlike engine.test.picture, which
 * shows the window.
 */
async function picture({ client }: WorkbenchEntry): Promise<string> {
  return (await client.send('Page.captureScreenshot', { format: 'png' })).data;
}

async function texts({ client }: WorkbenchEntry) {
  const capture = await client.send('DOMSnapshot.captureSnapshot', snapshotCaptureParams());
  const { text, compactText } = buildEnhancedSnapshotState(capture as unknown as SnapshotCapture);
  return { text, compactText };
}

for (const [path, zoom] of [
  ['/light', 0.58],
  ['/dark', 1],
  ['/hostile', 1],
  ['/strict', 1],
] as const) {
  test(`the user sees the agent on ${path}, which the page's pointer, pictures and texts never do`, async (context) => {
    const { runtime, page, entry, go, drawn } = await openSession(context, path);
    page.setZoomFactor(zoom);
    // The zoom reaches the page with a delay. At 0.58 the 800 pixels become about 1379 CSS pixels,
    // and taking pictures earlier would catch the old layout.
    await page.executeJavaScript(`new Promise((done) => {
      const look = () => (Math.abs(innerWidth - 800 / ${zoom}) < 2 ? done() : requestAnimationFrame(look));
      look();
    })`);
    // Both are taken before the turn, as the measure for what the agent may see during it.
    const before = { picture: await picture(entry), texts: await texts(entry) };
    const bare = await engine.test.picture(window);
    assert.equal((await runtime.beginControl('s', { controlId: 'turn' })).visualReady, true);
    await page.executeJavaScript('field.focus()');
    await runtime._cursorTo(entry, 100, 100, undefined, { focus: true });
    assert.deepEqual((await drawn()).sort(), ['__quor_cursor', '__quor_focus_ring', '__quor_operating_frame']);
    const moving = `document.getElementById('__quor_operating_frame').getAnimations({ subtree: true })
      .filter(({ playState, animationName }) => playState === 'running' && animationName.startsWith('__quor_op_')).length`;
    assert.equal(await page.executeJavaScript(moving), 5);
    // The first point lies in the corner, where the root element must answer, the second within
    // the button. Any drawn element that caught the pointer would be named instead.
    const hit = `(() => { const { x, y } = button.getBoundingClientRect();
      return [[2, 2], [x + 5, y + 5]].map(([x, y]) => document.elementFromPoint(x, y).tagName).join() })()`;
    assert.equal(await page.executeJavaScript(hit), 'HTML,BUTTON');

    // The window has changed, so the drawing is really visible to the user and the equal pictures
    // below are not equal for lack of it.
    assert.ok(!(await engine.test.picture(window)).equals(bare));
    // The turn goes on here, so the comparison shows that the frame is kept out of picture and
    // texts, not that it is gone. The field gives up its focus because the page itself shows that.
    await runtime._removeFocusRing(entry);
    await page.executeJavaScript('field.blur()');
    assert.deepEqual({ picture: await picture(entry), texts: await texts(entry) }, before);

    // A new document gets the frame again by itself, but no cursor until the next move.
    await go('/light');
    assert.deepEqual(await drawn(), ['__quor_operating_frame']);
    await runtime.endControl('s', { controlId: 'turn' });
    assert.deepEqual(await drawn(), []);
    // Loads once more after the end, to show that nothing is left behind that would draw in later
    // documents.
    await go(path);
    assert.deepEqual(await drawn(), []);
  });
}

test('the frame follows the turn to the active tab, and stays out of frames', async (context) => {
  const { runtime, tabs } = await openSession(context, '/light', '/around');
  const [first, second] = tabs as [Tab, Tab];
  await runtime.beginControl('s', { controlId: 'turn' });
  runtime.syncSessionTabs('s', { tabs: ['s#t1', 's#t2'], active: 1 });
  // The sync returns before the pages are redrawn, so the transition it queued has to be awaited
  // before looking.
  await runtime._operatingTransitions.get('s');
  assert.deepEqual([await first.drawn(), await second.drawn()], [[], ['__quor_operating_frame']]);
  // New documents in both tabs: the one in the background must stay bare, though it bore the frame
  // earlier.
  await first.go('/dark');
  await second.go('/around');
  assert.deepEqual([await first.drawn(), await second.drawn()], [[], ['__quor_operating_frame']]);
  // The first iframe comes from the page's own origin, so the page's script may look into it.
  const inFrame = "frames[0].document.querySelectorAll('[id^=__quor]').length";
  assert.equal(await second.page.executeJavaScript(inFrame), 0);

  // The cursor leaves one document when it enters another, and goes with the turn wherever it is.
  const [frame] = second.entry.targetManager.attachedTargets();
  // The attached frame has a session of its own, and the question must be sent there to be
  // answered by its document.
  const inChild = async () => {
    const expression = "document.querySelectorAll('#__quor_cursor').length";
    return (await second.entry.client.send('Runtime.evaluate', { expression }, frame!.sessionId)).result.value;
  };
  await runtime._cursorTo(second.entry, 50, 50);
  await runtime._cursorTo(second.entry, 20, 20, frame!.sessionId);
  assert.deepEqual([await second.drawn(), await inChild()], [['__quor_operating_frame'], 1]);
  await runtime.endControl('s', { controlId: 'turn' });
  assert.deepEqual([await second.drawn(), await inChild()], [[], 0]);
});

test('the cursor arrives where the real pointer goes, also on a pinched page and after a navigation', async (context) => {
  const { runtime, page, entry, go } = await openSession(context, '/light');
  const place = async () => {
    const expression = `(() => {
      const { e, f } = new DOMMatrix(getComputedStyle(document.getElementById('__quor_cursor')).transform);
      return [e, f].map(Math.round);
    })()`;
    return (await page.executeJavaScript(expression)) as number[];
  };
  // Resolves to 0 because the animations themselves could not be handed back from the page.
  const arrived = () =>
    page.executeJavaScript(`Promise.all(
      document.getElementById('__quor_cursor').getAnimations().map((animation) => animation.finished)).then(() => 0)`);
  // Spares the waiting times, so that _cursorTo may return while the cursor still glides; arrived
  // waits for the end instead.
  runtime._sleep = async () => {};
  await runtime._cursorTo(entry, 300, 200);
  await go('/dark');
  await entry.client.send('Animation.enable');
  // Rate 0 stops the glide at its first moment. It must start at 300, 200, the place from before
  // the navigation, although the new document has never had a cursor.
  await entry.client.send('Animation.setPlaybackRate', { playbackRate: 0 });
  await runtime._cursorTo(entry, 30, 100, undefined, { click: true });
  assert.deepEqual(await place(), [300, 200]);
  await entry.client.send('Animation.setPlaybackRate', { playbackRate: 1 });
  await arrived();
  assert.deepEqual(await place(), [30, 100]);

  await entry.client.send('Emulation.setPageScaleFactor', { pageScaleFactor: 2 });
  // Starts to watch before the wheel turns; the offset is reached some frames later, and the
  // pointer must not be measured before.
  const panned = page.executeJavaScript(`new Promise((done) => {
    const look = () => (visualViewport.offsetTop > 10 ? done() : requestAnimationFrame(look));
    look();
  })`);
  const pointer = { x: 100, y: 100 };
  await entry.client.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...pointer, deltaX: 40, deltaY: 60 });
  await panned;
  // Has to listen before the mouse moves. On the panned page at scale 2, the event's coordinates
  // differ from the 100, 100 that was sent, and the cursor must be drawn where the event says.
  await page.executeJavaScript("addEventListener('mousemove', ({ x, y }) => { hit = [x, y] })");
  await entry.client.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...pointer });
  await runtime._cursorTo(entry, pointer.x, pointer.y);
  await arrived();
  assert.deepEqual(await place(), await page.executeJavaScript('hit'));
});

test('nothing stays of a turn that ended while its page could not be reached', async (context) => {
  const { runtime, page, entry, go, drawn } = await openSession(context, '/light');
  const begin = async (controlId: string) => {
    await runtime.beginControl('s', { controlId });
    // Without a frame there at first, the empty lists below would prove nothing.
    assert.deepEqual(await drawn(), ['__quor_operating_frame']);
  };
  const end = async () => {
    // The end has to be reported as done even when the page cannot take part in it.
    assert.equal((await runtime.endControl('s', { force: true })).ended, true);
  };

  // Its next document has begun, but not its content.
  await begin('loading');
  // Not awaited, since loading cannot finish before document.end below.
  const loading = go('/held');
  const [document] = (await once(held, 'request')) as [ServerResponse];
  // Waits until the new document has replaced the old one. The address is checked first, because
  // the event may already have passed.
  while (page.getURL() !== site.url('/held')) await next(page, 'did-navigate');
  await end();
  document.end();
  await loading;
  assert.deepEqual(await drawn(), []);

  // It does nothing but wait.
  await begin('hung');
  // The last argument of open makes the request synchronous, so it blocks the page until the
  // answer ends. The timer lets this call return before that.
  page.executeJavaScript(`setTimeout(() => {
    const request = new XMLHttpRequest();
    request.open('GET', '/held', false);
    request.send();
  }); 0`);
  const [answer] = (await once(held, 'request')) as [ServerResponse];
  await end();
  // Frees the page, which can now carry out what the end asked of it.
  answer.end();
  assert.deepEqual(await drawn(), []);
  await go('/light');
  assert.deepEqual(await drawn(), []);

  await begin('crashed');
  // Listening starts before the crash, so that the event is not missed. The command's own failure
  // is expected and ignored.
  const gone = next(page, 'render-process-gone');
  entry.client.sendAny('Page.crash').catch(() => {});
  await gone;
  await end();
  const reloaded = next(page, 'did-stop-loading');
  page.reload();
  await reloaded;
  // The reloaded page may still have a transition queued, and looking earlier could miss a frame
  // that it draws.
  await runtime._operatingTransitions.get('s');
  assert.deepEqual(await drawn(), []);

  await begin('inspected');
  page.debugger.detach();
  // Stays on through the end and the look at the page, so the frame must go while the debugger is
  // detached.
  engine.test.settings.debuggerTaken = true;
  await end();
  assert.deepEqual(await drawn(), []);
  // The engine is shared by all tests here, so the setting is put back.
  engine.test.settings.debuggerTaken = false;
});
