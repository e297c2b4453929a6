/*
 * Lets a person, through the window, and agents, through the debuggers of their pages, type and
 * click at the same time, and checks that each key ends up in the right page and only there. The
 * pages note the events they hear, so a test can compare both the text and the way it came about.
 * All tests share one window, whose own page is the person's, and its field keeps its text from
 * one test to the next. A test that depends on that text therefore empties it first. The pages of
 * the agents are opened by each test and closed at its end.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { callText } from '../../../../src/base/page-script.js';
import { keepWordsWhole } from '../../../../src/engine/chromium/input/whole-words.page.js';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';
import { click, mouse, press } from './client.js';

/**
 * Notes the kind of each event, with "made" after it if a script created it, so a comparison with
 * TYPED also proves that the events are real. The listeners sit on the window and blur does not
 * bubble, so the blur heard here is that of the whole page, not of the field.
 */
const FORM = `<!doctype html><style>textarea, button { position: absolute; left: 0; top: 0; width: 200px; height: 40px }</style>
  <textarea id="field"></textarea><button id="button" style="top: 50px">0</button>
  <script>
    seen = [];
    for (const type of ['keydown', 'keypress', 'beforeinput', 'input', 'keyup', 'blur']) {
      addEventListener(type, (event) => seen.push(type + (event.isTrusted ? '' : ' made')));
    }
    button.onclick = () => { button.textContent = Number(button.textContent) + 1 };
  </script>`;
const FIELD = { x: 50, y: 20 };
const BUTTON = { x: 50, y: 70 };
/** What a page hears of one letter. */
const TYPED = 'keydown,keypress,beforeinput,input,keyup';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  // Serves the same form under a given policy for its content, to show that keys also arrive where
  // a page restricts its frames.
  const withPolicy = (policy: string) => (_request: IncomingMessage, response: ServerResponse) => {
    response.writeHead(200, { 'Content-Type': 'text/html', 'Content-Security-Policy': policy }).end(FORM);
  };
  const pages: Parameters<typeof startSite>[0] & object = {
    '/form': FORM,
    '/focused': `${FORM}<script>field.focus()</script>`,
    '/fields': `<form><input id="first"><input id="second"><button>Send</button></form><dialog id="dialog">Done</dialog><script>
      sent = 0;
      document.forms[0].onsubmit = (event) => { event.preventDefault(); sent += 1 };
    </script>`,
    '/slow': (_request, response) => void setTimeout(() => response.end(), 500),
    '/own': withPolicy("default-src 'self' 'unsafe-inline'"),
    '/none': withPolicy("frame-src 'none'"),
    '/isolated': (_request, response) => {
      // With both headers a page is isolated from other origins, and frames in it have to meet
      // stricter demands.
      const headers = { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' };
      response.writeHead(200, { 'Content-Type': 'text/html', ...headers }).end(FORM);
    },
    // Both keep the way in for keys from being there for long.
    '/stopping': `${FORM}<script>onload = () => setInterval(stop, 1)</script>`,
    '/tidy': `${FORM}<script>
      const remove = (changes) => { for (const { addedNodes } of changes) for (const node of addedNodes) node.remove() };
      new MutationObserver(remove).observe(document.documentElement, { childList: true, subtree: true });
    </script>`,
    '/framed': '<style>body { margin: 0 } iframe { border: 0 }</style><iframe src="/form"></iframe>',
  };
  site = await startSite(pages);
  // These two need the address of the running site. Their frames come from another host, so the
  // page around them is of a different site than its frame.
  pages['/taking'] = `<iframe src="${site.url('/focused', 'b.localhost')}"></iframe>`;
  pages['/around'] = `<style>body { margin: 0 } iframe { border: 0 }</style>
    <iframe src="${site.url('/form', 'b.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: true, width: 800, height: 600 });
  await load(window.webContents, site.url('/form'));
});

after(async () => {
  await engine.stop();
  await site.close();
});

/**
 * Gives a page with a client attached, in a view whose left edge is at 300. A place in the page is
 * thus 300 further right in the window, as in the clicks of the person below. A hidden page is
 * hidden only after its load. The caller closes it.
 */
async function open(path: string, isVisible = true): Promise<WebContents> {
  const { page, view } = addView(engine, window, [300, 0, 300, 300]);
  await load(page, site.url(path));
  view.setVisible(isVisible);
  page.debugger.attach('1.3');
  return page;
}

test('a person and two agents type and click at once, each into a page of their own', async () => {
  const agents = [await open('/form'), await open('/form', false)];
  await engine.test.clickAt(window, FIELD.x, FIELD.y);
  await window.webContents.executeJavaScript('seen.length = 0');
  const digits = '0123456789'.repeat(6);
  const work = agents.map(async (page) => {
    await click(page, FIELD);
    for (const [index, digit] of [...digits].entries()) {
      await press(page, digit);
      // Goes on only after each tenth digit, at the indexes 9, 19 and so on to 59. That makes six
      // clicks for sixty digits. The button takes the focus, so a script gives it back to the
      // field before the next digit.
      if (index % 10 !== 9) continue;
      await click(page, BUTTON);
      await page.debugger.sendCommand('Runtime.evaluate', { expression: 'field.focus()' });
    }
  });
  const words = 'the person goes on writing all the while';
  for (const letter of words) {
    await engine.test.press(window, letter);
    // Waits until the page draws again, so that the person's letters are spread over the work of
    // the agents.
    await window.webContents.executeJavaScript('new Promise(requestAnimationFrame)');
  }
  await Promise.all(work);
  assert.equal(await window.webContents.executeJavaScript('field.value'), words);
  // It is not enough that the letters arrived: the person's page must not have lost the focus even
  // for a moment.
  assert.equal(await window.webContents.executeJavaScript('seen.includes("blur")'), false);
  for (const page of agents) {
    assert.equal(await page.executeJavaScript('field.value + " " + button.textContent'), `${digits} 6`);
    // Each agent's page believes that it has the focus, although the keyboard is the person's. The
    // length is the window's number of frames, so scripts of the page see none.
    assert.equal(await page.executeJavaScript('document.hasFocus() && !length'), true);
    page.close();
  }
  assert.equal(window.webContents.isFocused(), true);
});

test('the person keeps a keyboard that they take while the shell gives it to another page', async () => {
  const own = window.webContents;
  const page = await open('/form');
  await own.executeJavaScript('field.value = ""');
  // The page tells late of the press.
  const standStill = `const request = new XMLHttpRequest(); request.open('GET', '/slow', false); request.send()`;
  // Started from a timer, so executeJavaScript is answered before the page stands still. The
  // request is synchronous and its answer takes half a second, in which the page can tell nothing
  // of a press.
  await own.executeJavaScript(`void setTimeout(() => { ${standStill} })`);
  page.focus();
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await engine.test.point(window, type, FIELD.x, FIELD.y, true);
  await until('the shell has heard of it', () => own.isFocused());
  await engine.test.press(window, 'x');
  assert.equal(await own.executeJavaScript('field.value'), 'x');
  page.close();
});

test('keys are real ones in any page, and reach the frame that has the page’s focus', async () => {
  for (const path of ['/own', '/none', '/isolated', '/stopping', '/tidy']) {
    const page = await open(path);
    await page.executeJavaScript('field.focus(); seen.length = 0');
    await press(page, 'a');
    // The array turns into text with commas, as in TYPED. The field must hold one letter, and the
    // page must have heard exactly the five real events for it, in their order.
    assert.equal(await page.executeJavaScript('field.value + seen'), `a${TYPED}`);
    await page.debugger.sendCommand('Input.insertText', { text: 'é 世😀' });
    assert.equal(await page.executeJavaScript('field.value'), 'aé 世😀');
    // Many editors insert by themselves.
    await page.executeJavaScript(`field.addEventListener('beforeinput', (event) => {
      event.preventDefault();
      field.value = event.inputType + ' ' + event.data;
    })`);
    // The page refuses the event and writes down what it was told. Each event overwrites the
    // field, so two words in the result mean that the text came in one piece.
    await page.debugger.sendCommand('Input.insertText', { text: 'two words' });
    assert.equal(await page.executeJavaScript('field.value'), 'insertText two words');
    page.close();
  }
  const page = await open('/around');
  // Chromium can miss a frame that has only just been drawn.
  await until('the frame has the focus', async () => {
    await click(page, FIELD);
    return page.executeJavaScript('document.activeElement.localName === "iframe"');
  });
  await press(page, 'b');
  // Listens before attaching is switched on, so the message about the frame cannot be missed. The
  // page's own scripts may not read a frame of another site, but the client can, through a session
  // with that frame.
  const frame = new Promise<string>((resolve) => {
    page.debugger.on('message', (_event, method, params) => {
      if (method === 'Target.attachedToTarget') resolve((params as { sessionId: string }).sessionId);
    });
  });
  await page.debugger.sendCommand('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
  });
  const request = { expression: 'field.value', returnByValue: true };
  const { result } = (await page.debugger.sendCommand('Runtime.evaluate', request, await frame)) as {
    result: { value: string };
  };
  assert.equal(result.value, 'b');
  page.close();
  // The letters for the agent's pages must not have landed with the person either.
  assert.equal(await window.webContents.executeJavaScript('/[ab]$/.test(field.value)'), false);
});

test('keys that need the window’s keyboard reach their page while another agent clicks', async () => {
  const own = window.webContents;
  await engine.test.clickAt(window, FIELD.x, FIELD.y);
  await own.executeJavaScript('field.value = ""');
  const [page, clicked] = [await open('/tidy'), await open('/form', false)];
  await page.executeJavaScript('field.focus(); seen.length = 0');
  let isTyping = true;
  // Clicks without a break in the hidden page for as long as the letters take, and is awaited
  // afterwards so that no click meets a closed page.
  const clicks = (async () => {
    while (isTyping) await click(clicked, BUTTON);
  })();
  for (const letter of 'letters') await press(page, letter);
  isTyping = false;
  await clicks;
  // Seven letters, each with its full set of events. An array within a template joins with commas,
  // just as the page's own list does.
  assert.equal(await page.executeJavaScript('field.value + seen'), `letters${Array(7).fill(TYPED)}`);
  assert.equal(await own.executeJavaScript('field.value'), '');
  for (const view of [page, clicked]) view.close();
});

test('a frame of the same site keeps the focus that the client gives it', async () => {
  const page = await open('/framed');
  for (const letter of 'abc') {
    await click(page, FIELD);
    await press(page, letter);
  }
  // The frame has the same origin, so the page can read its field directly.
  assert.equal(await page.executeJavaScript('frames[0].field.value'), 'abc');
  page.close();
});

test('the person keeps the keyboard when a frame goes that had the focus of a page', async () => {
  const own = window.webContents;
  const clickOwn = () => engine.test.clickAt(window, FIELD.x, FIELD.y);
  // Presses a key in the window and gives back what the person's field then holds, whether or not
  // the key arrived there.
  const type = async (letter: string) => {
    await engine.test.press(window, letter);
    return (await own.executeJavaScript('field.value')) as string;
  };
  const remove = (page: WebContents) => page.executeJavaScript('document.querySelector("iframe").remove()');
  // Two ways to lose the frame: the page goes to another document, or it stays and the frame is
  // taken out. In the second case the client waits until Chromium has reported the frame as gone,
  // so the next click comes after that.
  const ways = {
    leave: (page: WebContents) => load(page, site.url('/form')),
    remove: async (page: WebContents) => {
      await page.debugger.sendCommand('Page.enable');
      const gone = new Promise<void>((resolve) => {
        page.debugger.on('message', (_event, method) => method === 'Page.frameDetached' && resolve());
      });
      await remove(page);
      await gone;
    },
  };
  const typeInto = (page: WebContents) => press(page, 'q');
  const pressInto = (page: WebContents) => click(page, FIELD);
  await clickOwn();
  for (const [way, lose] of Object.entries(ways)) {
    // A frame of the same site, one of another site, and one that takes the focus by a script of
    // its own. The last needs no click, so a key is sent to it at once.
    for (const [path, use] of [
      ['/framed', pressInto],
      ['/around', pressInto],
      ['/taking', typeInto],
    ] as const) {
      for (const isVisible of [true, false]) {
        const page = await open(path, isVisible);
        await use(page);
        await lose(page);
        // Here only the agent used the page. After its frame has gone and it clicks once more, the
        // person's next letter must still reach the person's field.
        await click(page, BUTTON);
        await own.executeJavaScript('field.value = ""');
        assert.equal(await type('x'), 'x', `${path} ${way} ${isVisible}`);
        page.close();
      }
      const page = await open(path);
      // Now the person is in the page when the frame goes. The page has to get the focus back, and
      // the person must then be able to click away from it. The letter y comes before the page
      // closes and z after it, so "yz" shows that neither step cost the keyboard.
      await engine.test.clickAt(window, 300 + FIELD.x, FIELD.y);
      await until('the page has the keyboard', () => page.isFocused());
      await lose(page);
      await until('the page has the focus again', () => page.executeJavaScript('document.hasFocus()'));
      await clickOwn();
      await own.executeJavaScript('field.value = ""');
      await type('y');
      page.close();
      assert.equal(await type('z'), 'yz', `${path} ${way}`);
    }
  }
  const page = await open('/around');
  await pressInto(page);
  await remove(page);
  // The shell may only hear later that the frame has gone.
  await click(page, BUTTON);
  // Types until a letter arrives. Several may have come by then, so only the end of the text
  // counts.
  await until('keys arrive again', async () => (await type('w')).endsWith('w'));
  page.close();
});

test('keys that are no letters do in the page what they do everywhere', async () => {
  // Hidden, so these keys have to work in a page that nobody sees.
  const page = await open('/fields', false);
  const state = () =>
    page.executeJavaScript('[first.value, first.selectionStart, document.activeElement.id, sent, dialog.open]');
  await page.executeJavaScript('first.focus()');
  for (const key of ['a', 'b', 'ArrowLeft', 'c']) await press(page, key);
  // After a and b the arrow puts the caret between them, and c goes there: "acb" with the caret at
  // 2.
  assert.deepEqual(await state(), ['acb', 2, 'first', 0, false]);
  for (const key of ['Enter', 'Control+a', 'd', 'Tab', 'e']) await press(page, key);
  // Enter sends the form once and writes nothing. Control+a selects "acb", which d replaces, and
  // Tab takes e to the second field, so the first one keeps "d".
  assert.deepEqual(await state(), ['d', 1, 'second', 1, false]);
  await page.executeJavaScript('dialog.showModal()');
  await press(page, 'Escape');
  // The same as before the dialog: Escape has closed it, and the focus is back in the second
  // field.
  assert.deepEqual(await state(), ['d', 1, 'second', 1, false]);
  page.close();
});

test('the character of a key that the page refuses is not written', async () => {
  const page = await open('/fields', false);
  // A handler that returns false refuses the key. The client sends the character as an event of
  // its own, after the key went down without any text, so x has to be held back there.
  await page.executeJavaScript("first.onkeydown = ({ key }) => key !== 'x'; first.focus()");
  for (const key of ['a', 'x', 'b']) {
    for (const event of [{ type: 'keyDown' }, { type: 'char', text: key }, { type: 'keyUp' }]) {
      await page.debugger.sendCommand('Input.dispatchKeyEvent', { key, ...event });
    }
  }
  assert.equal(await page.executeJavaScript('first.value'), 'ab');
  page.close();
});

test('what the person does in a page is told at once, and nothing that its client does', async () => {
  const page = await open('/form');
  const told: string[] = [];
  page.on('user-input', (_event, kind) => told.push(kind));
  // The first round is the client's alone and must tell nothing. The list is not emptied in
  // between, so the second round would also show what was told late.
  for (const byPerson of [false, true]) {
    await click(page, FIELD);
    const work = (async () => {
      for (let turn = 0; turn < 40; turn++) {
        await press(page, 'x');
        // At the turns 5, 15, 25 and 35, so that clicks of the client come in between as well.
        if (turn % 10 === 5) await click(page, FIELD);
      }
    })();
    if (byPerson) {
      const seen = next(page, 'user-input');
      await engine.test.clickAt(window, 300 + FIELD.x, FIELD.y);
      assert.deepEqual(await seen, ['press']);
      // The same key as the client's, in the middle of its work.
      for (let turn = 0; turn < 5; turn++) await engine.test.press(window, 'x');
    }
    await work;
    // The text stays from one round to the next: 40 letters after the first, and 40 more with the
    // person's 5 after the second.
    assert.equal(await page.executeJavaScript('field.value.length'), byPerson ? 85 : 40);
    const persons = byPerson ? ['press', 'key', 'key', 'key', 'key', 'key'] : [];
    await until('the last to be told', () => told.length >= persons.length);
    assert.deepEqual(told, persons);
  }
  page.close();
});

test('what the person presses while one page gives way to the next is told, and nothing that the client does', async () => {
  let page: WebContents;
  // Not every client names its keys.
  const inClient = { windowsVirtualKeyCode: 27 };
  // Each puts something down before the new document is there and, apart from the touch, lets it
  // go afterwards. The promise they get is fulfilled when the page has stopped loading. The names
  // without "client" are also the kinds that must be told.
  const acts: Record<string, (isThere: Promise<unknown>) => Promise<unknown>> = {
    async press(isThere) {
      // Chromium may not answer for the document that goes.
      engine.test.point(window, 'mousePressed', 300 + FIELD.x, FIELD.y, true).catch(() => {});
      await isThere;
      await engine.test.point(window, 'mouseReleased', 300 + FIELD.x, FIELD.y, true);
    },
    key: (isThere) => engine.test.press(window, 'Escape', isThere),
    async 'press of the client'(isThere) {
      const pressed = mouse(page, 'mousePressed', FIELD);
      await isThere;
      await Promise.all([pressed, mouse(page, 'mouseReleased', FIELD)]);
    },
    async 'key of the client'(isThere) {
      const pressed = page.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...inClient });
      await isThere;
      await Promise.all([pressed, page.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyUp', ...inClient })]);
    },
    async 'touch of the client'(isThere) {
      const touch = (type: string, ...touchPoints: object[]) =>
        page.debugger.sendCommand('Input.dispatchTouchEvent', { type, touchPoints });
      await Promise.all([touch('touchStart', FIELD), touch('touchEnd'), isThere]);
    },
  };
  for (const [name, act] of Object.entries(acts)) {
    // What is still on its way from the last one would be told of this one.
    page = await open('/form');
    await engine.test.clickAt(window, 300 + FIELD.x, FIELD.y);
    const told: string[] = [];
    page.on('user-input', (_event, kind) => told.push(kind));
    let cameAt = 0;
    page.on('did-navigate', () => {
      cameAt = Date.now();
    });
    // Ten moments from 0 to 27 ms after the reload, so the press falls into different stages of
    // the change from one document to the next.
    for (let moment = 0; moment < 30; moment += 3) {
      const isThere = next(page, 'did-stop-loading');
      await page.executeJavaScript('location.reload()');
      await sleep(moment);
      // What came before this act belongs to the reload or to the round before.
      told.length = 0;
      await act(isThere);
      // Where nobody saw it go down, it counts by going up in the page's first second. A busy machine can miss that.
      if (!name.includes('client') && !told.length && Date.now() - cameAt > 900) {
        // The loop adds 3 again, so the same moment is tried once more.
        moment -= 3;
        continue;
      }
      if (!name.includes('client')) await until(`the ${name} to be told`, () => told.includes(name));
      // What the page has told by now has arrived with the answer.
      else await page.executeJavaScript('0');
      // Compared as sets: it matters which kinds were told, not how often.
      assert.deepEqual(new Set(told), new Set(name.includes('client') ? [] : [name]), `${name} after ${moment} ms`);
    }
    page.close();
  }
});

test('keys that the person pressed elsewhere are not told when they go up in a new page', async () => {
  const page = await open('/form');
  const { webContents: own } = window;
  const texts = () => own.executeJavaScript('field.value');
  await engine.test.clickAt(window, FIELD.x, FIELD.y);
  await own.executeJavaScript('field.value = ""');
  const told: string[] = [];
  page.on('user-input', (_event, kind) => told.push(kind));
  const pressedAt = Date.now();
  // Both letters go down in the person's field. Meanwhile the other page loads anew and takes the
  // keyboard, and only when that is done do the keys go up, now in a page that never saw them go
  // down.
  const moved = (async () => {
    await until('both letters', async () => String(await texts()).length === 2, texts);
    await load(page, site.url('/form'));
    page.focus();
    await until('the page to have the keyboard', () => page.executeJavaScript('document.hasFocus()'));
  })();
  // The presses get the promise that they wait for before the keys go up. It depends in turn on
  // both letters being written, so the two must be pressed together and not one after the other.
  await Promise.all(['a', 'b'].map((key) => engine.test.press(window, key, moved)));
  await until('both to go up', () => page.executeJavaScript('seen.filter((type) => type === "keyup").length === 2'));
  // Nobody holds a letter for a second without writing more of it, but a busy machine can take that long over the load.
  if (Date.now() - pressedAt < 1000) assert.deepEqual(told, []);
  page.close();
});

test('a page’s client hears nothing of the frame that its keys pass through', async () => {
  const page = await open('/form');
  const heard: [string, object][] = [];
  page.debugger.on('message', (_event, method, params) => heard.push([method, params as object]));
  const command = (method: string, params?: object) => page.debugger.sendCommand(method, params);
  // Everything is switched on that could speak of a frame before the first key is sent, so a
  // message about it would be heard.
  for (const domain of ['Page', 'Runtime', 'DOM', 'Network']) await command(`${domain}.enable`);
  const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
  await Promise.all([
    command('Page.setLifecycleEventsEnabled', { enabled: true }),
    command('DOM.getDocument', { depth: -1, pierce: true }),
    command('Target.setDiscoverTargets', { discover: true }),
    command('Target.setAutoAttach', attach),
  ]);
  const loads: string[] = [];
  page.on('did-start-loading', () => loads.push('started'));
  await page.executeJavaScript('field.focus()');
  await press(page, 'a');
  const snapshot = (await command('DOMSnapshot.captureSnapshot', { computedStyles: [] })) as {
    strings: string[];
    documents: { nodes: { nodeName: number[]; parentIndex: number[]; nodeType: number[] } }[];
  };
  const { nodeName, parentIndex, nodeType } = snapshot.documents[0]!.nodes;
  // A snapshot keeps its texts in one table, and the nodes hold indexes into it. The form has
  // neither an IFRAME nor a DIV, so one found here would not be the page's own.
  const names = nodeName.map((name) => snapshot.strings[name]);
  assert.equal(names.filter((name) => name === 'IFRAME' || name === 'DIV').length, 0);
  // The lists run side by side, with one entry for each node. Whoever takes a node out has to take
  // it out of all of them, or the entries after it would belong to the wrong nodes.
  assert.deepEqual([parentIndex.length, nodeType.length], [names.length, names.length]);
  const told = JSON.stringify([
    heard,
    await command('DOM.getDocument', { depth: -1, pierce: true }),
    await command('Page.getFrameTree'),
    await command('Target.getTargets'),
  ]);
  assert.doesNotMatch(told, /srcdoc|data:|__quor/);
  // Collects each frame id that was mentioned anywhere, also as a parent. Only the page's main
  // frame may be among them.
  const frames = new Set(told.match(/(?<="(?:frameId|parentFrameId)":")\w+/g));
  assert.equal(frames.size, 1);
  assert.deepEqual(loads, []);
  // The page's own scripts must see nothing either: no element after the body here, and below no
  // frame in the window and no loaded frame among the resources. The "a00" is the letter and two
  // zeros.
  assert.equal(await page.executeJavaScript('document.body.matches(":last-child")'), true);
  assert.equal(
    await page.executeJavaScript(
      'field.value + length + performance.getEntriesByType("resource").filter((entry) => entry.initiatorType === "iframe").length',
    ),
    'a00',
  );
  page.close();
});

test('the keyboard stays with a view between two documents, and of one that goes is that of its heir', async () => {
  const tabs = [0, 1].map(() => addView(engine, window, [300, 0, 300, 300]));
  const [first, second] = tabs as [(typeof tabs)[0], (typeof tabs)[0]];
  for (const { page } of tabs) await load(page, site.url('/form'));
  const own = window.webContents;
  // Types one letter and gives the fields of all pages that still exist: the window's own, then
  // the first, then the second. A closed page is left out, which is why the last comparison has
  // only two entries.
  const typed = async (letter: string) => {
    await engine.test.press(window, letter);
    const pages = [own, first.page, second.page].filter((page) => !page.isDestroyed());
    return Promise.all(pages.map((page) => page.executeJavaScript('field.value')));
  };
  const start = String(await own.executeJavaScript('field.value = ""; field.focus(); field.value'));
  for (const { page } of tabs) await page.executeJavaScript('field.focus()');
  const focused = async (page: WebContents) => {
    await next(page, 'focus');
    // A page that is only about to be shown gets the keys once it can take them.
    await until('the keyboard to be there', () => page.executeJavaScript('document.hasFocus()'));
  };

  second.view.setVisible(false);
  first.page.focus();
  // Has to listen before the views change, or the focus could come before anybody waits for it.
  let told = focused(second.page);
  // The first view has the keyboard when it is hidden and the second one takes its place. Nobody
  // calls focus on the second: it inherits the keyboard.
  first.view.setVisible(false);
  second.view.setVisible(true);
  await told;
  assert.deepEqual(await typed('a'), [start, '', 'a']);
  second.view.setVisible(false);
  // A new document in a hidden view. Once it is shown again the keyboard must be in it, and its
  // field begins empty, so only b is there.
  await load(second.page, site.url('/focused'));
  second.view.setVisible(true);
  await until('the keyboard to be back', () => second.page.executeJavaScript('document.hasFocus()'));
  assert.deepEqual(await typed('b'), [start, '', 'b']);
  told = focused(own);
  // No other view is shown now, so the keyboard falls to the window's own page. The removed page
  // still exists and keeps its text.
  window.contentView.removeChildView(second.view);
  await told;
  assert.deepEqual(await typed('b'), ['b', '', 'b']);
  first.view.setVisible(true);
  first.page.focus();
  told = focused(own);
  // Closing a page that has the keyboard must have the same effect as taking its view away.
  first.page.close();
  await told;
  assert.deepEqual(await typed('c'), ['bc', 'b']);
  second.page.close();
});

test('a field that lost a character says once more what it is, and is then as before', async () => {
  const page = await open('/form');
  await click(page, FIELD);
  // The observer is told of changes after the script that made them. Two entries therefore mean
  // that the field was changed and put back in separate steps: both at once would give a single
  // "search".
  await page.executeJavaScript(`field.enterKeyHint = 'search', hints = [];
    new MutationObserver(() => hints.push(field.enterKeyHint)).observe(field, { attributes: true })`);
  await press(page, 'a');
  await press(page, 'ArrowLeft');
  // A letter that was written and a key that writes nothing must leave the field alone.
  assert.equal(await page.executeJavaScript('hints.join()'), '');
  // The key goes down and up without a text, and no character follows, so the letter is lost on
  // its way.
  const lost = { key: 'b', windowsVirtualKeyCode: 66 };
  await page.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...lost });
  await page.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyUp', ...lost });
  const hints = () => page.executeJavaScript('hints.join()');
  await until('the field to be as before', async () => (await hints()) === 'done,search', hints);
  page.close();
});

test('a word that ends because the keyboard is lent goes on as one', async () => {
  const page = await open('/form');
  const command = (name: string, params: object) => page.debugger.sendCommand(`Input.${name}`, params);
  const compose = async (code: string, text: string) => {
    // A key that an input method takes for itself reaches the page as Process with the code 229.
    // Without a text, only the key is sent and the word stays as it is.
    await command('dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', code, windowsVirtualKeyCode: 229 });
    if (text) await command('imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  };
  // Here the engine's own world hears of no loan, but this one does.
  await page.executeJavaScript(`${callText(keepWordsWhole)};
    addEventListener('compositionend', () => { ended += 1 })`);
  // The person has ended the second one with a key.
  for (const isOver of [false, true]) {
    await page.executeJavaScript('field.value = ""; field.focus()');
    page.focus();
    // Set to zero after the page has the focus, so that only the end caused by taking the keyboard
    // away is counted.
    await page.executeJavaScript('ended = 0; quorKeyboard.expectLoan()');
    await compose('KeyW', '我');
    if (isOver) await compose('Space', '');
    window.webContents.focus();
    await until('the word to end', () => page.executeJavaScript('ended'));
    page.focus();
    await compose('KeyO', '我们');
    // The word that was merely interrupted is replaced by its longer form. The one that the person
    // had ended stays, and the new word comes after it: 我 and 我们 make 我我们.
    assert.equal(await page.executeJavaScript('field.value'), isOver ? '我我们' : '我们');
  }
  page.close();
});
