/*
 * Checks in a real browser when an observation reports a test for a person, and when it stops
 * doing so. A local site serves small pages, some with a frame on another localhost name, and one
 * agent visits them in sessions of their own. The first test compares the kind that is reported
 * for each page; the second follows one challenge from its detection through a wait that runs out
 * to the click that passes it.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { type Agent, startAgent, untilLoaded } from '../agent.js';

/** A frame of another site, as the services have theirs. */
const frame = (path: string, host = 'b.localhost') =>
  `<iframe id="test" width="300" height="78"></iframe>
   <script>test.src = 'http://${host}:' + location.port + '${path}'</script>`;
/**
 * The click handler sets ariaChecked, which the browser reflects as aria-checked, so passing the
 * test changes nothing but this attribute.
 */
const BOX = `<div role="checkbox" aria-checked="false" tabindex="0" onclick="this.ariaChecked = 'true'">I'm not a robot</div>`;
const WORDS = '<p>Words of a page that has other things to tell, and many of them.</p>'.repeat(20);

/**
 * An undefined kind marks a page that must not be reported, although its words or its frame
 * resemble a test. The sign-in and contact pages differ in the size that their frame asks for:
 * normal is a test to pass, invisible is not.
 */
const PAGES: [path: string, kind: string | undefined, html: string][] = [
  ['/sign-in', 'behavioral', `<form><input name="user">${frame('/recaptcha/anchor?size=normal')}</form>${WORDS}`],
  ['/wall', 'behavioral', '<title>One moment</title><p>Checking your browser before you go on.</p>'],
  ['/slide', 'behavioral', `${WORDS}<div role="slider" tabindex="0" class="geetest_slider">&gt;&gt;</div>`],
  ['/code', 'transcribable', `${WORDS}<input placeholder="Type the captcha">`],
  [
    '/contact',
    undefined,
    `<input name="mail">${frame('/recaptcha/anchor?size=invisible')}<p>Protected by reCAPTCHA, <a href="/terms">terms</a>`,
  ],
  ['/news', undefined, `<title>The security check takes longer</title><p>Are you a human in a hurry?</p>${WORDS}`],
  [
    '/package/recaptcha',
    undefined,
    `<title>recaptcha</title><button>Copy</button><a href="/2">More on captcha</a>${WORDS}`,
  ],
];

let agent: Agent;
let site: Site;
before(async () => {
  const pages = PAGES.map(([path, , html]) => [path, `<!doctype html><meta charset="utf-8">${html}`]);
  // The box is registered under its bare path, while the frames ask for it with a size in the
  // query.
  site = await startSite({ ...Object.fromEntries(pages), '/recaptcha/anchor': BOX });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

test('a page that tests for a person is told from one that only speaks of it', async () => {
  for (const [at, [path, kind]] of PAGES.entries()) {
    const session = `page${at}`;
    await agent.run('newTab', session, { url: site.url(path) });
    await agent.run('settle', session);
    await untilLoaded(agent, session);
    const { captcha } = await agent.run('observe', session);
    assert.equal(captcha.kind, kind, `${path}: ${JSON.stringify(captcha)}`);
  }
});

test("a test in a service's frame stands until the person has passed it, and not longer", async () => {
  const { run, runtime } = agent;
  await run('newTab', 's', { url: site.url('/sign-in') });
  await run('settle', 's');
  await untilLoaded(agent, 's');
  assert.equal((await run('observe', 's')).captcha.requiresUserInput, true);
  // The box is still unticked, so the 100 ms run out; that is an ordinary result with cleared
  // false, not an error.
  assert.equal((await run('waitForCaptcha', 's', { timeoutMs: 100, pollMs: 1 })).cleared, false);
  const { client, targetManager } = runtime.workbenches.get(runtime._activeTabId('s'))!;
  // The frame is of another site and has a target of its own, so the click has to be sent to its
  // session: a query in the page's document would not find the box.
  const { sessionId } = targetManager.attachedTargets()[0]!;
  await client.send('Runtime.evaluate', { expression: "document.querySelector('div').click()" }, sessionId);
  assert.equal((await run('waitForCaptcha', 's', { pollMs: 1 })).cleared, true);
  assert.equal((await run('observe', 's')).captcha.detected, false);
});
