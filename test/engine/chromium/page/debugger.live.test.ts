/*
 * Drives a page through its debugger as a client of the protocol would, and checks sessions,
 * headers, limits of reach, dialogs, crashes and commands that are cut off. One engine, one hidden
 * window and two pages in separate partitions serve all tests. The tests depend on their order:
 * the first leaves the debugger attached for the next ones, the one about dialogs detaches it, and
 * the one about the dead page attaches it again for the rest.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, next, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;
let page: WebContents;
let stranger: WebContents;
/** The header of the last request for the frame's script. */
let agentTold: unknown;

// Each answer is read in one place, where its shape is known.
// biome-ignore lint/suspicious/noExplicitAny: the protocol's answers
type Answer = any;
type Message = [method: string, params: Answer, sessionId: string];

before(async () => {
  // The pages with frames contain addresses of the site, which are known only once it has started.
  // They are therefore added afterwards to the same object that the site was given.
  const pages: Parameters<typeof startSite>[0] = {
    '/deep': '<title>deep</title>',
    '/script': ({ headers }, response) => {
      response.end();
      // Node gives header names in lower case, whatever the sender wrote.
      agentTold = headers['x-agent'];
    },
  };
  site = await startSite(pages);
  // Every level has a host of its own, so the frames belong to other sites and get sessions of
  // their own.
  pages['/frames'] = `<title>top</title><iframe src="${site.url('/inner', 'b.localhost')}"></iframe>`;
  pages['/inner'] = `<title>inner</title><script src="/script"></script>
    <iframe src="${site.url('/deep', 'c.localhost')}"></iframe>`;
  engine = await startEngine();
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
  page = addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition: 'one' } }).page;
  stranger = addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition: 'two' } }).page;
  await Promise.all([load(page, site.url('/frames')), load(stranger, site.url('/stranger'))]);
});

after(async () => {
  await engine.stop();
  await site.close();
});

/**
 * Without a session the command goes to the page itself, with one to the frame it belongs to.
 */
const send = (method: string, params?: object, sessionId?: string): Promise<Answer> =>
  page.debugger.sendCommand(method, params, sessionId);
const evaluate = async (expression: string, sessionId?: string): Promise<unknown> =>
  (await send('Runtime.evaluate', { expression }, sessionId)).result.value;

/** Resolves with the first message that fits. */
function message(method: string, fits: (params: Answer) => boolean = () => true): Promise<Message> {
  // Nothing is kept from before the call, so callers must ask for the message first and only then
  // send what causes it. The listener removes itself at the first fit; if none comes, the promise
  // stays open.
  return new Promise((resolve) => {
    const listener = (_event: unknown, ...seen: unknown[]) => {
      if (seen[0] !== method || !fits(seen[1])) return;
      page.debugger.removeListener('message', listener);
      resolve(seen as Message);
    };
    page.debugger.on('message', listener);
  });
}

/** Gives the session of the frame of another site that lies in the page, or in the frame of the given session. */
async function attachFrame(sessionId?: string): Promise<string> {
  // The message can come before the answer to the command, so the wait begins first.
  const attached = message('Target.attachedToTarget');
  await send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }, sessionId);
  const [, params, from] = await attached;
  // Messages from the page itself carry an empty session, those from a frame the session of that
  // frame.
  assert.equal(from, sessionId ?? '');
  return params.sessionId;
}

test('attaching, detaching and the sessions of frames inside frames', async () => {
  await assert.rejects(send('Page.enable'), /No target/);
  page.debugger.attach('1.3');
  assert.throws(() => page.debugger.attach('1.3'), /already attached/);
  // An empty session is refused in a command, though messages of the page carry one. To mean the
  // page, it is left out.
  await assert.rejects(send('Page.enable', {}, ''), /session id/);
  // The frames have to be attached from the outside in, since the deep one is announced in the
  // session of the inner one.
  const inner = await attachFrame();
  const deep = await attachFrame(inner);
  assert.deepEqual(
    [await evaluate('document.title'), await evaluate('document.title', inner), await evaluate('document.title', deep)],
    ['top', 'inner', 'deep'],
  );
  await send('Runtime.enable', {}, deep);
  await send('Runtime.addBinding', { name: 'bound' }, deep);
  const called = message('Runtime.bindingCalled');
  // The listener is already there when the page calls the binding, and the message has to name the
  // deep frame as its origin.
  await evaluate('bound("text")', deep);
  assert.equal((await called)[2], deep);

  // The expression never settles, so the command is surely still open when the debugger detaches.
  const open = send('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true });
  const detached = new Promise((resolve) => page.debugger.once('detach', resolve));
  page.debugger.detach();
  await assert.rejects(open, /target closed while handling command/);
  await detached;
  assert.equal(page.debugger.isAttached(), false);
  page.debugger.attach('1.3');
  assert.equal(await evaluate('document.title'), 'top');
  // Sessions end with the attachment they came from. Attaching again does not revive them.
  await assert.rejects(evaluate('1', deep), /Session with given id not found/);
});

test('what a frame of another site requests first has the headers that its page was given', async () => {
  await send('Network.enable');
  // The headers are given to the page's session alone, yet the script is requested by the frame on
  // the other host. The frame must have them before its first request leaves.
  await send('Network.setExtraHTTPHeaders', { headers: { 'X-Agent': 'a' } });
  await load(page, site.url('/frames'));
  assert.equal(agentTold, 'a');
});

test('a reload takes only this page, and no other partition can be seen or reached', async () => {
  // The page must count as loading as soon as the command is answered. Otherwise the wait for the
  // end could miss this reload.
  await send('Page.reload', { ignoreCache: true });
  assert.equal(page.isLoading(), true);
  await next(page, 'did-stop-loading');
  assert.equal(await stranger.executeJavaScript('location.pathname'), '/stranger');

  stranger.debugger.attach('1.3');
  const { targetInfo } = (await stranger.debugger.sendCommand('Target.getTargetInfo')) as Answer;
  // Only the page itself is listed, with the name of its partition as its context; the other page
  // does not appear.
  const { targetInfos } = await send('Target.getTargets');
  assert.deepEqual(
    targetInfos.map(({ type, url, browserContextId }: Answer) => [type, url, browserContextId]),
    [['page', site.url('/frames'), 'one']],
  );
  // The other page's identity comes from its own debugger and is real, so these commands are
  // refused although the target exists.
  const refused: [method: string, params?: object][] = [
    ['Target.getTargetInfo', targetInfo],
    ['Target.attachToTarget', { targetId: targetInfo.targetId, flatten: true }],
    ['Target.closeTarget', { targetId: targetInfo.targetId }],
    ['Target.createTarget', { url: 'about:blank' }],
    ['Target.attachToBrowserTarget'],
    ['Browser.close'],
    ['Tracing.start'],
  ];
  for (const [method, params] of refused) await assert.rejects(send(method, params), /No target|Not allowed/, method);
});

test('dialogs are the debugger’s to answer while it is attached, and else answered by themselves', async () => {
  await send('Page.enable');
  const opened = message('Page.javascriptDialogOpening');
  // The script stands still in the dialog, so its result can be awaited only after the dialog has
  // been answered.
  const confirmed = page.executeJavaScript(`confirm('sure?')`);
  assert.equal((await opened)[1].message, 'sure?');
  await send('Page.handleJavaScriptDialog', { accept: true });
  assert.equal(await confirmed, true);
  const left = message('Page.javascriptDialogOpening');
  // The first dialog is open when the debugger detaches, the other two come later. They give
  // false, undefined and null, and join writes the last two as nothing: "false,,".
  const answers = page.executeJavaScript(`[confirm('sure?'), alert('so'), prompt('what?')].join()`);
  await left;
  page.debugger.detach();
  assert.equal(await answers, 'false,,');
});

test('no command waits for a dead page, and those after a reload reach the new one', async () => {
  page.debugger.attach('1.3');
  // This one is waiting when the page dies and must be rejected along with the command that caused
  // the crash.
  const open = send('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true });
  const gone = next(page, 'render-process-gone');
  await Promise.all([assert.rejects(send('Page.crash'), /crashed/), assert.rejects(open, /crashed/), gone]);
  // Nobody asked for the dump, so it must lie where the next start clears it.
  assert.ok(readdirSync(join(engine.userData, 'Crashpad', 'pending')).length > 0);
  // Commands sent after the crash fail as well, instead of waiting for an answer.
  await assert.rejects(evaluate('1'), /crashed/);
  await assert.rejects(page.executeJavaScript('1'), /crashed/);
  // The next command is sent without waiting for the load, and must still reach the new process.
  page.reload();
  assert.equal(await evaluate('1'), 1);
  await next(page, 'did-stop-loading');
  // The protocol's own way back counts too.
  await assert.rejects(send('Page.crash'), /crashed/);
  const stopped = next(page, 'did-stop-loading');
  await send('Page.navigate', { url: site.url('/after') });
  await stopped;
  assert.deepEqual([page.isCrashed(), await evaluate('location.pathname')], [false, '/after']);
});

test('commands to a frame inside a frame end when the page leaves', async () => {
  await load(page, site.url('/frames'));
  const deep = await attachFrame(await attachFrame());
  // Here nothing is detached: the page just goes elsewhere, and the frames vanish with the command
  // still open in the inner one's child.
  const open = send('Runtime.evaluate', { expression: 'new Promise(() => {})', awaitPromise: true }, deep);
  await Promise.all([assert.rejects(open, /target closed/), load(page, site.url('/after'))]);
});
