/*
 * Drives a real browser against small served pages to check what a click leads to, what it reports
 * and when it is refused. Each test opens its own sessions through open, observes them so that
 * elements have indexes, acts by index or by point, and then reads the page to see what really
 * happened. The agent, the site and the download folder are shared by the tests. So are the
 * runtime's tuning values, which is why a test that raises one puts the default back.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { hitTestElement, isTiedByLabel } from '../../../src/browser-runtime/interaction/hit-test.page.js';
import { guardPress } from '../../../src/browser-runtime/interaction/press-guard.page.js';
import { watchForWrongField } from '../../../src/browser-runtime/interaction/wrong-field.page.js';
import { DEFAULT_TUNING } from '../../../src/browser-runtime/runtime-tuning.js';
import type { DownloadInfo } from '../../../src/browser-runtime/watchdogs/watchdog-types.js';
import { type Site, startSite } from '../../harness/site.js';
import { together } from '../../harness/together.js';
import { type Agent, startAgent } from '../agent.js';
import { whileUserTypes } from '../user-at-work.js';

/**
 * Leaves the number of clicks on the button itself as a data attribute. That survives copying of
 * the markup, so a click on a button since replaced by its copy can still be found.
 */
const COUNT = 'this.dataset.count = Number(this.dataset.count ?? 0) + 1';

let agent: Agent;
let site: Site;
const downloads = mkdtempSync(join(tmpdir(), 'quor-click-'));
before(async () => {
  site = await startSite({
    '/start': `<title>Start</title>
      <a href="/next">Same tab</a> <a id="other">Other site</a> <a href="/next" onmousedown="location = this.href">Early</a>
      <script>other.href = '//b.localhost:' + location.port + '/next'</script>
      <a href="/new" target="_blank">New tab</a> <button onclick="window.open('/popup')">Popup</button>
      <button onclick="this.value = confirm('Sure?')">Question</button> <a href="/file" download="notes.txt">Download</a>
      <button onclick="window.print()">Print</button> <button id="paper">Paper</button>
      <script>paper.addEventListener('click', () => print())</script>
      <button onclick="window.close()">Close</button>
      <button onclick="${COUNT}">Count</button>`,
    '/prints': `<title>Start</title><button id="later">Later</button> <button id="twice">Twice</button>
      <button id="framed">Frame</button> <button id="written">Window</button> <button id="opened">Tab</button>
      <a href="/printed" id="next">Next</a> <a href="/printed-later" target="_blank" id="apart">Apart</a>
      <script>
        later.onclick = () => setTimeout(() => print(), 900);
        twice.onclick = () => { print(); setTimeout(() => print(), 300); };
        framed.onclick = () => {
          const frame = document.createElement('iframe');
          frame.srcdoc = '<body onload="print()">';
          document.body.append(frame);
        };
        written.onclick = () => {
          const receipt = open('');
          receipt.document.write('<title>Receipt</title>');
          receipt.print();
          receipt.close();
        };
        opened.onclick = () => open('/printed');
      </script>`,
    '/printed': '<title>Printed</title><body onload="print()">',
    // Nothing reaches the first document of a tab without an opener before it is in place, so one that prints at once is missed.
    '/printed-later': '<title>Printed</title><script src="/script"></script><body onload="print()">',
    '/script': '',
    '/frame': `<iframe id="frame"></iframe><script>frame.src = '//b.localhost:' + location.port + '/count'</script>`,
    '/asking': `<input type="file" hidden><button>Photo</button><script>
      document.querySelector('button').onclick = () => {
        const input = Object.assign(document.createElement('input'), { type: 'file' });
        input.onchange = () => { document.body.dataset.photo = input.files[0].name };
        input.click();
      }</script>`,
    '/chooser': '<input type="file" hidden><button onclick="previousElementSibling.click()">Upload</button>',
    '/count': `<button onclick="${COUNT}">Count</button>`,
    '/form': '<form action="/next"><label>Mail <input required></label><button>Register</button></form>',
    '/player': '<audio controls></audio>',
  });
  agent = await startAgent();
  Object.assign(agent.runtime, { downloadsPath: downloads });
});
// The agent stops before its download folder is removed, so that it no longer writes there.
after(async () => {
  await agent.stop();
  await site.close();
  rmSync(downloads, { recursive: true });
});

/**
 * The sessions that open has used in the current test, emptied after each test. A set, because one
 * test may open several tabs in the same session.
 */
const sessions = new Set<string>();
// The browser takes only so many tabs, and on a busy machine none of them has been quiet for long enough to make room.
afterEach(async () => {
  await Promise.all([...sessions].map((id) => agent.browser.handlers['quor:browser:destroy']({ id })));
  sessions.clear();
});

/**
 * Opens a tab, waits for it to settle and returns ways to look into it. The finders read the
 * selector map when they are called, so a test has to observe first and gets the indexes of its
 * latest look.
 */
async function open(session: string, path: string) {
  const { run, runtime } = agent;
  sessions.add(session);
  await run('newTab', session, { url: site.url(path) });
  await run('settle', session);
  // Taken after the tab has settled, for the tab that is active in the session now. Earlier tabs
  // of the session have entries of their own.
  const entry = runtime.workbenches.get(runtime._activeTabId(session))!;
  const find = (text: string) => [...entry.selectorMap.items.values()].find((element) => element.text === text)!;
  // With frame given, the expression runs in the protocol session of that frame, otherwise in the
  // tab's main document. The result comes back by value, so an element that is found is an object
  // and only a missing one is null.
  const evaluate = async (expression: string, frame?: string) =>
    (await entry.client.send('Runtime.evaluate', { expression, returnByValue: true }, frame)).result.value;
  return { entry, find, evaluate };
}

test('a click ends where it has led, and says what else it has done', async () => {
  const { run, runtime } = agent;
  type Case = [text: string, tabs: string, told: string];
  // Runs one case in a session named after its button, such as "Same-tab", which lets the cases of
  // a group run side by side.
  const check = async ([text, tabs, expected]: Case) => {
    const session = text.replace(' ', '-');
    // A tab that stays behind the one under test, so that the session still has a tab when the
    // button closes its own.
    await open(session, '/first');
    const { find } = await open(session, '/start');
    const { __quorDecisionToken } = await run('observe', session);
    const { index } = find(text);
    // A slow machine takes its time to begin a download or a print.
    const patience = /\.\w+$/.test(expected) ? { downloadStartTimeoutMs: 5000 } : {};
    // The token of the look goes along, so the click counts only for the page as it was observed.
    // Only cases that expect a file name, such as "notes.txt", get the longer patience.
    const result = await run('click', session, { index, ...patience, _quorDecisionToken: __quorDecisionToken });
    assert.equal(result.clicked, index);
    const { effect, dialogs = [], download } = result;
    const said = dialogs.map(({ type, message, accepted }: Record<string, string>) => `${type} ${message} ${accepted}`);
    // Joins effect, dialogs and file into one text and leaves out what is missing. Print and Paper
    // both save a Start.pdf in the same folder, so one of them may carry a " (1)", which is
    // dropped here.
    const told = [effect, ...said, download?.completed && download.fileName.replace(/ \(1\)/, '')]
      .filter(Boolean)
      .join(', ');
    const shown = runtime
      .listTabs(session)
      .tabs.map(({ url, current }) => (current ? '*' : '') + new URL(url).pathname);
    assert.deepEqual([shown.slice(1).join(' '), told], [tabs, expected], text);
  };
  const staying: Case[] = [
    ['Question', '*/start', 'dom-structure, confirm Sure? true'],
    ['Download', '*/start', 'dom-structure, notes.txt'],
    ['Print', '*/start', 'dom-structure, Start.pdf'],
    ['Paper', '*/start', 'dom-structure, Start.pdf'],
  ];
  const leading: Case[] = [
    ['Same tab', '*/next', 'navigation'],
    ['Other site', '*/next', 'navigation'],
    ['Early', '*/next', 'navigation'],
    ['New tab', '/start */new', 'tab-change'],
    ['Popup', '/start */popup', 'tab-change'],
    ['Close', '', 'tab-change'],
  ];
  // However slow the machine is.
  runtime.clickPrintWatchMs = 600_000;
  // The groups run one after the other because each needs another value in the tuning that all
  // sessions share.
  await together(...staying.map(check));
  runtime.clickPrintWatchMs = DEFAULT_TUNING.clickPrintWatchMs;
  // It ends with the first sign of another page, however slow the machine is.
  runtime.postClickNavProbeMs = 30_000;
  await together(...leading.map(check));
  runtime.postClickNavProbeMs = DEFAULT_TUNING.postClickNavProbeMs;
});

test('an element that is no longer the one that the agent saw is not clicked', async () => {
  const { ask, run } = agent;
  // Uses ask instead of run to get at the error code in the answer's body. A click that went
  // through has none, so the comparison with a code would fail.
  const click = async (session: string, index: number) =>
    (await ask('click', session, { index, waitForDownload: false })).body.errorCode;
  const { find, evaluate } = await open('replaced', '/count');
  // The second look leaves out the snapshot and the DOM document. The replaced button has to be
  // noticed after either kind.
  for (const look of [{}, { includeSnapshot: false, includeDomDocument: false }]) {
    await run('observe', 'replaced', look);
    const { index } = find('Count');
    // Another one of the same look stands in its place.
    await evaluate('document.body.innerHTML = document.body.innerHTML');
    assert.equal(await click('replaced', index), 'STALE_ELEMENT_REFERENCE');
  }
  // Here the button changes only as the pointer arrives, after the index has been looked up. The
  // click has to notice that between moving and pressing.
  for (const [deed, code, place] of [
    ['this.replaceWith(this.cloneNode(true))', 'STALE_ELEMENT_REFERENCE', '50px'],
    ['this.disabled = true', 'ELEMENT_DISABLED', '150px'],
  ]) {
    // Another padding for each case moves the button away from where the pointer last stood, so
    // that the next move enters it and sets off the handler.
    await evaluate(`document.body.style.padding = '${place}'`);
    await run('observe', 'replaced');
    // Installed after the look, so that the agent has seen the button unchanged. It is a plain
    // function because the deed needs this to be the button.
    await evaluate(`document.querySelector('button').onpointerenter = function () { ${deed} }`);
    assert.equal(await click('replaced', find('Count').index), code);
  }
  // Neither of the refused presses may have counted. The copies would have taken over the
  // attribute of a button that was clicked.
  assert.equal(await evaluate('document.querySelector("[data-count]")'), null);

  const { entry, ...page } = await open('frame', '/frame');
  await run('observe', 'frame');
  // Both are kept from the look at the old document. The index must be refused later, and the
  // session is where the new document is inspected.
  const { index, sessionId } = page.find('Count');
  // The frame keeps its session, and its new process may give the same ids to other elements.
  await page.evaluate(`frame.src = '//c.localhost:' + location.port + '/count'`);
  await run('settle', 'frame');
  // Makes sure that the case is the one meant: if the frame had got a new session, the old index
  // would be refused for a simpler reason.
  assert.ok(entry.targetManager.sessions.has(sessionId!));
  assert.equal(await click('frame', index), 'STALE_ELEMENT_REFERENCE');
  assert.equal(await page.evaluate('document.querySelector("[data-count]")', sessionId), null);
});

test("a button that asks for a file doesn't open the desktop's file chooser", async () => {
  const { entry, find, evaluate } = await open('chooser', '/chooser');
  await agent.run('observe', 'chooser');
  // Listens before the click, since the event could otherwise pass unnoticed. Chromium sends it
  // only while file choosers are intercepted, so its arrival shows that no dialog of the desktop
  // was opened.
  const asked = new Promise<void>((resolve) => {
    agent.runtime.eventBus.on('cdp.message', ({ payload }) => {
      if (payload.method === 'Page.fileChooserOpened') resolve();
    });
  });
  await agent.run('click', 'chooser', { index: find('Upload').index, waitForDownload: false });
  await asked;

  // An agent's key press goes first, so that the page is in the agent's hands when its print
  // function is examined.
  await agent.run('sendKeys', 'chooser', { keys: 'Shift' });
  const isPrintCaught = () => evaluate('Boolean(print.own)');
  assert.equal(await isPrintCaught(), true);
  // Input by the user hands the page back: print no longer has the agent's mark, and a print that
  // the user asks for opens the usual dialog.
  agent.runtime._noteUserInput(entry);
  assert.equal(await isPrintCaught(), false, 'the person gets a dialog');
});

test('the file that a button asks for is given on that button', async () => {
  const { run } = agent;
  // The page holds a hidden file input that has nothing to do with the button, which creates
  // another one outside the document. Only that second input writes data-photo, so a file given to
  // the hidden one would not pass the test.
  const { find, evaluate } = await open('asking', '/asking');
  await run('observe', 'asking');
  const { index } = find('Photo');
  const { message } = await run('click', 'asking', { index });
  assert.match(message, /upload/);
  await run('observe', 'asking');
  // The index is that of the button, not of an input, and still stands for it after the second
  // look. The file is this running module, whose name is the one expected below.
  await run('upload', 'asking', { index, files: [fileURLToPath(import.meta.url)] });
  assert.equal(await evaluate('document.body.dataset.photo'), 'click.live.test.js');
});

test('a form that is not sent says which field is wrong', async () => {
  const { run } = agent;
  const { find, evaluate } = await open('form', '/form');
  // Returns the click's message together with the path after it, to tell a form that stayed from
  // one that was sent.
  const register = async () => {
    await run('observe', 'form');
    const { message = '' } = await run('click', 'form', { index: find('Register').index });
    return [message, await evaluate('location.pathname')];
  };
  const [message, path] = await register();
  // Only the label and some word after it are checked, because the browser words the complaint
  // itself.
  assert.match(message, /Mail: \w+/);
  assert.equal(path, '/form');
  await evaluate('document.querySelector("input").value = "ann"');
  // With the required field filled the same click leads on and has nothing to tell, so the missing
  // message becomes an empty text.
  assert.deepEqual(await register(), ['', '/next']);
});

test('no page is waited for to tell of a press on the controls of its player', async () => {
  const { entry } = await open('player', '/player');
  await agent.run('observe', 'player');
  const player = [...entry.selectorMap.items.values()].find(({ tag }) => tag === 'audio')!;
  // The point is worked out from the page as it is now, as the press guard needs a place on the
  // player.
  const { x, y } = await agent.runtime._livePoint(entry, player, 'click');
  const never = 1e6;
  // Code that runs in the page can't reach the imports of this module, so the guard gets its
  // helper functions as arguments.
  const scripts = [hitTestElement, isTiedByLabel, false, watchForWrongField] as const;
  const answer = await agent.runtime._callOnElement(entry, player, guardPress, [x, y, never, ...scripts]);
  assert.equal(answer?.occluded, false);
});

test('a click in a tab behind takes neither the keyboard nor the pointer from the user', async () => {
  const { find, evaluate } = await open('behind', '/count');
  await agent.run('observe', 'behind');
  const { index } = find('Count');
  // The click runs while the user is typing elsewhere, and it still has to reach the page of the
  // tab behind.
  await whileUserTypes(agent, () => agent.run('click', 'behind', { index, waitForDownload: false }));
  // Exactly one click arrived. It is a text because data attributes hold nothing else.
  assert.equal(await evaluate('document.querySelector("button").dataset.count'), '1');
});

test('whatever an action has printed becomes a file, however late, and wherever it is printed from', async () => {
  const { run, runtime } = agent;
  // However slow the machine is.
  runtime.clickPrintWatchMs = 600_000;
  // Each key is at once the session's name and either the id of a button or link on the page or
  // the name of an action listed in act. The values are the titles expected as file names, one for
  // each print.
  const cases = {
    later: ['Start'],
    twice: ['Start', 'Start'],
    framed: ['Start'],
    written: ['Receipt'],
    opened: ['Printed'],
    next: ['Printed'],
    apart: ['Printed'],
    navigate: ['Printed'],
    sendKeys: ['Start', 'Start'],
    evaluate: ['Start'],
  };
  // The cases that are not clicks. Enter presses the button "twice", which has the focus, and that
  // is why sendKeys expects two files.
  const act: Record<string, object> = {
    navigate: { url: site.url('/printed') },
    sendKeys: { keys: 'Enter' },
    evaluate: { expression: '() => print()' },
  };
  const check = async ([id, expected]: [string, string[]]) => {
    const { evaluate } = await open(id, '/prints');
    // The block's last expression is its value, the middle of the element in the viewport. An
    // action such as navigate has no element of its name, so the place of "twice" stands in and
    // goes unused.
    const place = await evaluate(`{
      const { x, y, width, height } = (globalThis.${id} ?? twice).getBoundingClientRect();
      twice.focus();
      ({ x: x + width / 2, y: y + height / 2 });
    }`);
    const files: string[] = [];
    const printed = new Promise<void>((resolve) => {
      // Listens before anything is printed. All cases share this bus, so each takes only the
      // downloads whose id starts with its own name, and no key may therefore be the beginning of
      // another.
      runtime.eventBus.on('download.updated', ({ payload }) => {
        if (!String(payload.id).startsWith(id)) return;
        // The cases save into one folder at the same time and their names get numbered: "Start
        // (3).pdf" counts as "Start".
        files.push((payload.download as DownloadInfo).filename.replace(/( \(\d+\))?\.pdf/, ''));
        if (files.length === expected.length) resolve();
      });
    });
    if (act[id]) await run(id, id, act[id]);
    else await run('click', id, { ...place, waitForDownload: false });
    await printed;
    assert.deepEqual(files, expected, id);
  };
  await together(...Object.entries(cases).map(check));
  runtime.clickPrintWatchMs = DEFAULT_TUNING.clickPrintWatchMs;
});
