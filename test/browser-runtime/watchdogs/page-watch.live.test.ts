/*
 * Runs the runtime in a real engine against a local site and checks what it publishes about pages:
 * their steps, requests, dialogs and permissions. One agent and one site serve all the tests, so
 * each test opens tabs under ids of its own. Listeners added at the start push events into one
 * shared list, which is emptied before each test and again wherever a test wants to see just what
 * follows. The helpers steps and traffic are two views of that list, the first for one tab and the
 * second for the network events of all tabs.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { EVENT_TYPES } from '../../../src/browser-runtime/events/event-types.js';
import { type Site, startSite } from '../../harness/site.js';
import { crash, until } from '../../workbench/host/running-browser.js';
import { type Agent, startAgent } from '../agent.js';

let agent: Agent;
let site: Site;
/** What was published of pages, as it came. */
const seen: { type: string; payload: Record<string, unknown> }[] = [];
/**
 * An icon given as a data address keeps the browser from requesting /favicon.ico, which would add
 * to the traffic.
 */
const ICON = '<link rel="icon" href="data:,">';

before(async () => {
  site = await startSite({
    '/framed': (_request, response) => {
      // Worked out for each request, when the site is running and its port is known. The other
      // host name makes the frame one of another site, which gets a protocol session of its own.
      const frame = site.url('/inner', 'b.localhost');
      response
        .writeHead(200, { 'Content-Type': 'text/html' })
        .end(`${ICON}<title>framed</title><iframe src="${frame}"></iframe><script>fetch('/outer-data')</script>`);
    },
    '/inner': `${ICON}<title>inner</title><script>fetch('/inner-data')</script>`,
    '/moving': `${ICON}<title>x</title><script>history.replaceState(0, '', '/moved')</script><img src=/endless>`,
    '/plain': `${ICON}<title>plain</title>`,
    '/endless': (_request, response) => void response.writeHead(200).write('…'),
    '/busy': `${ICON}<script>fetch('/endless'); new SharedWorker('/worker.js'); new Worker('/worker.js')</script>`,
    '/worker.js': (_request, response) => void response.writeHead(200, { 'Content-Type': 'text/javascript' }).end(),
  });
  agent = await startAgent();
  for (const type of Object.values(EVENT_TYPES)) {
    // Events of other kinds are not recorded, so the exact lists expected below say nothing about
    // them.
    if (/^(navigation|render|dialog|popup|network|permission)/.test(type)) {
      agent.runtime.eventBus.on(type, ({ payload }) => seen.push({ type, payload }));
    }
  }
});
after(async () => {
  await agent.stop();
  await site.close();
});
beforeEach(() => {
  // Emptied in place, because the listeners hold on to this very array.
  seen.length = 0;
});

const page = (id: string) => agent.host.livePage(id)!;
const entryOf = (id: string) => agent.runtime.workbenches.get(id)!;

/**
 * Waits until the tab is settled, but the events of this first load are in the list by then. Tests
 * that compare the whole list clear it after this.
 */
async function open(id: string, path: string, host?: string): Promise<void> {
  await agent.run('newTab', id, { url: site.url(path, host) });
  await agent.run('settle', id);
}

/** The tab's steps, each with where it led; the noise of the network is told apart below. */
const steps = (id: string) =>
  seen
    .filter(({ type, payload }) => payload.id === id && !type.startsWith('network'))
    .map(({ type, payload: { url } }) =>
      [type, typeof url === 'string' && new URL(url).pathname].filter(Boolean).join(' '),
    );

/** How often each address was asked for and came to an end. */
const traffic = () => {
  // Each event adds the first letter of the last part of its type: 'network.request.started' adds
  // an s. So 'sf' is one start followed by one end, and a path told twice would give a longer
  // string.
  const counts: Record<string, string> = {};
  for (const { type, payload } of seen) {
    // Some events carry the address themselves, others within their request. Those with neither
    // become empty and are skipped, as are data addresses such as the icon.
    const url = (payload.url ?? (payload.request as { url?: string } | null)?.url ?? '') as string;
    if (!type.startsWith('network') || !url.startsWith('http')) continue;
    const path = new URL(url).pathname;
    counts[path] = (counts[path] ?? '') + type.split('.').at(-1)!.charAt(0);
  }
  return counts;
};

/**
 * The frame tells that it started but has no completed step of its own, so its start is the last
 * step of a load.
 */
const LOAD = ['navigation.started /framed', 'navigation.completed /framed', 'navigation.started /inner'];

test('each step of a page is told once and in order, after a reload, another attachment and a crash too', async () => {
  await open('steps', '/plain');
  // Counted at the site and not from the events, since the frame's request may go unheard. The
  // site's list keeps growing, so load compares with the count from before.
  const asked = () => site.requests.filter((request) => request.endsWith('/inner-data')).length;
  const load = async (begin: () => unknown) => {
    seen.length = 0;
    const before = asked();
    await begin();
    await until('the frame has asked for its data', () => asked() > before);
    await agent.run('settle', 'steps');
    assert.deepEqual(steps('steps'), LOAD);
    // The frame's data may be missing altogether, but if it was heard, it must have started and
    // ended exactly once.
    const { '/framed': document, '/outer-data': outer, '/inner-data': inner } = traffic();
    // What a frame of another site requests at first can go unheard.
    assert.deepEqual([document, outer, inner ?? 'sf'], ['sf', 'sf', 'sf']);
  };
  await load(() => page('steps').loadURL(site.url('/framed')));
  await load(() => page('steps').reload());
  // Takes the debugger away from outside. The reload after it shows that the steps are told again,
  // and not twice.
  page('steps').debugger.detach();
  await agent.run('settle', 'steps');
  await load(() => page('steps').reload());

  seen.length = 0;
  await crash(page('steps'));
  await until('the tab is back', () => steps('steps').includes(LOAD.at(-1)!));
  await agent.run('settle', 'steps');
  // The crash may or may not cut off a navigation that then counts as failed, so that step is left
  // out of the comparison. The rest has to be one complete load after the crash.
  assert.deepEqual(
    steps('steps').filter((step) => step !== 'navigation.failed /framed'),
    ['render-process.gone', ...LOAD],
  );
  await load(() => page('steps').reload());
});

test('a popup tells of its own steps, beside its opener', async () => {
  await open('opener', '/plain');
  seen.length = 0;
  // The true stands for a user gesture, and void keeps the window object from being the result, as
  // it can't be copied out of the page.
  await page('opener').executeJavaScript(`void window.open('/framed')`, true);
  await until('the popup has its frame', () => steps('opener#t1').includes(LOAD.at(-1)!));
  await agent.run('settle', 'opener#t1');
  assert.deepEqual(steps('opener#t1'), LOAD);
  assert.deepEqual(steps('opener'), ['popup.requested', 'popup.handled /framed']);

  await page('opener').executeJavaScript(`void window.open('/moving')`, true);
  // Two completed steps are expected: the load itself and the change of address by replaceState,
  // which is marked as inPage. The page's image never ends, so this waits for the steps
  // themselves.
  const moves = () =>
    seen
      .filter(({ type, payload }) => type === 'navigation.completed' && payload.id === 'opener#t2')
      .map(({ payload: { url, inPage } }) => [new URL(url as string).pathname, Boolean(inPage)]);
  await until('the popup has given itself another address', () => moves().length === 2);
  assert.deepEqual(moves(), [
    ['/moving', false],
    ['/moved', true],
  ]);
});

test('a page is settled although nobody will tell how some of its requests end', async () => {
  await open('settling', '/framed');
  const count = () => entryOf('settling').watchdog.pendingSettleCount();
  await page('settling').loadURL(site.url('/busy'));
  // The page also starts a shared worker and a worker, whose requests must not stay in the count.
  // What is left is its one fetch of /endless.
  await until('only the endless request is left', () => count() === 1);
  await page('settling').executeJavaScript(`
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = ${JSON.stringify(site.url('/busy', 'b.localhost'))};`);
  await until('the frame has an endless one of its own', () => count() === 2);
  // The frame was declared with const at the top level of the previous script, and such names stay
  // visible to later scripts of the same page.
  await page('settling').executeJavaScript('frame.remove()');
  await until('it went with its frame', () => count() === 1);
  await page('settling').loadURL(site.url('/plain'));
  await until('the page is left with nothing', () => count() === 0);
});

test('a dialog holds up neither its page nor another one', async () => {
  await open('dialogs', '/plain');
  // The last expression is a promise, which executeJavaScript waits for, so the frame has loaded
  // before its session is looked up.
  await page('dialogs').executeJavaScript(`
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = ${JSON.stringify(site.url('/plain', 'b.localhost'))};
    new Promise((loaded) => { frame.onload = () => loaded(true); })`);
  await agent.run('settle', 'dialogs');
  const { client, targetManager } = entryOf('dialogs');
  const [frame] = targetManager.attachedTargets();
  const answers = `[alert('a'), confirm('b'), prompt('c', 'd')].join()`;
  // Without a session id the command goes to the page itself, and with the frame's id into the
  // frame. Both must get their answers without anyone stepping in.
  for (const sessionId of [undefined, frame!.sessionId]) {
    seen.length = 0;
    const { result } = await client.send('Runtime.evaluate', { expression: answers }, sessionId);
    // The alert gives undefined, which join writes as nothing, and the confirm gives true. The
    // prompt gives null or an empty text, which look the same here, but not its default 'd'.
    assert.equal(result.value, ',true,');
    assert.deepEqual(
      steps('dialogs').join(),
      ['dialog.opened', 'dialog.closed', 'dialog.opened', 'dialog.closed', 'dialog.opened', 'dialog.closed'].join(),
    );
  }
  // The dialog opens from a timer, after the script itself has returned, and awaitPromise waits
  // for its answer. The user gesture is needed for the next step, as Chromium shows a beforeunload
  // dialog only on a page that the user has interacted with.
  const { result } = await client.send('Runtime.evaluate', {
    expression: `onbeforeunload = (event) => event.preventDefault(); new Promise((done) => setTimeout(() => done(confirm('later')), 1))`,
    awaitPromise: true,
    userGesture: true,
  });
  assert.equal(result.value, true);
  await page('dialogs').loadURL(site.url('/framed'));
  assert.equal(entryOf('dialogs').recentDialogs.at(-1)!.type, 'beforeunload');

  entryOf('dialogs').dialogPolicy = 'manual';
  seen.length = 0;
  // Not awaited yet: confirm holds the evaluation until the dialog is answered, which happens
  // further down. Awaiting it here would hang.
  const asked = client.send('Runtime.evaluate', { expression: `confirm('mine')` });
  await until('it is open', () => entryOf('dialogs').pendingDialog);
  // While the first tab's dialog is open, another tab must still load, settle and run a script.
  await open('beside', '/plain');
  assert.equal(await page('beside').executeJavaScript('document.title'), 'plain');
  await agent.run('dialog', 'dialogs', { accept: false });
  assert.equal((await asked).result.value, false);
  assert.equal(entryOf('dialogs').pendingDialog, null);
  // Left open: the end of the browser must not wait for it either.
  client.send('Runtime.evaluate', { expression: `alert('bye')` }).catch(() => {});
  await until('it is open', () => entryOf('dialogs').pendingDialog);
});

test('a tab has the permissions that it was granted, and no other has them', async () => {
  // Chromium grants to an origin, in whatever tab.
  await open('granted', '/plain', 'granted.localhost');
  await open('refused', '/plain', 'refused.localhost');
  // The other tab is given no policy here, so its refusal below is what a tab gets by default.
  entryOf('granted').permissionPolicy = { granted: new Set(['notifications']) };
  const ask = (id: string) => page(id).executeJavaScript('Notification.requestPermission()', true);
  seen.length = 0;
  // The awaits in the array run one after the other, so the second tab asks when the first has its
  // answer. The order of the events below relies on this.
  assert.deepEqual([await ask('granted'), await ask('refused')], ['granted', 'denied']);
  const told = seen.filter(({ type }) => type.startsWith('permission'));
  assert.deepEqual(
    told.map(({ type, payload: { id, permission, allowed } }) => [type, id, permission, allowed].join(' ')),
    [
      'permission.requested granted notifications true',
      'permission.resolved granted notifications true',
      'permission.requested refused notifications false',
      'permission.resolved refused notifications false',
    ],
  );
});
