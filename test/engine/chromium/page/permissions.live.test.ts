/*
 * Runs page scripts in a real engine that ask for microphone, camera, location and notifications,
 * and compares the answers with the handlers set on the page's session. The tests share one
 * engine, one hidden window and one site, but each opens its page in a partition of its own, so a
 * handler from one test doesn't answer for the next. The script ASK folds four outcomes into one
 * string, in the order microphone, camera, location, notifications.
 */
import assert from 'node:assert/strict';
import { after, afterEach, before, test } from 'node:test';
import type { BrowserWindow, WebContents } from '../../../../src/engine/contract.js';
import { addView, load, startEngine, type TestEngine } from '../../../harness/engine.js';
import { type Site, startSite } from '../../../harness/site.js';

let engine: TestEngine;
let window: BrowserWindow;
let site: Site;

before(async () => {
  site = await startSite();
  // With Chromium's fake devices a refusal can't come from a machine that lacks a camera or
  // microphone, which ASK would also report as "refused".
  engine = await startEngine({ switches: { 'use-fake-device-for-media-stream': undefined } });
  window = new engine.BrowserWindow({ show: false, width: 800, height: 600 });
});
after(async () => {
  await engine.stop();
  await site.close();
});

const opened: WebContents[] = [];
afterEach(() => {
  // splice(0) empties the list as it hands the pages over, so the cleanup of a later test doesn't
  // close them again.
  for (const page of opened.splice(0)) page.close();
});

function open(partition: string): WebContents {
  const { page } = addView(engine, window, [0, 0, 400, 300], { webPreferences: { partition } });
  opened.push(page);
  return page;
}

/** What a page gets when it asks for everything, by name; "refused" or what came. */
const ASK = `(async () => {
  const outcome = (promise) => promise.then((got) => (typeof got === 'string' ? got : 'got it'), () => 'refused');
  const media = (wanted) => outcome(navigator.mediaDevices.getUserMedia(wanted));
  return [
    await media({ audio: true }),
    await media({ video: true }),
    await outcome(new Promise((resolve, reject) => navigator.geolocation.getCurrentPosition(() => resolve('place'), reject))),
    await outcome(Notification.requestPermission()),
  ].join(', ');
})()`;

async function askAll(page: WebContents): Promise<unknown> {
  // One test asks twice on the same page, and the debugger is still attached from the first time.
  if (!page.debugger.isAttached()) page.debugger.attach('1.3');
  // A fixed position makes the location answer depend on the permission alone, not on what the
  // machine knows about its place.
  const place = { latitude: 1, longitude: 2, accuracy: 3 };
  await page.debugger.sendCommand('Emulation.setGeolocationOverride', place);
  return page.executeJavaScript(ASK, true);
}

test('nothing is granted without handlers', async () => {
  const page = open('none');
  await load(page, site.url('/'));
  // The last word differs because Notification.requestPermission() resolves with its verdict,
  // where the other three reject.
  assert.equal(await askAll(page), 'refused, refused, refused, denied');
});

test('what the check handler grants is there without a question', async () => {
  const page = open('checked');
  const asked: unknown[] = [];
  page.session.setPermissionCheckHandler((from, permission, origin, details) => {
    asked.push([from === page, origin]);
    return permission === 'media' && details.mediaType !== 'video';
  });
  await load(page, site.url('/', 'checked.localhost'));
  // A permission query reads the state without asking the user, so the check handler alone decides
  // here.
  const query = `navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state)`;
  assert.equal(await page.executeJavaScript(query), 'granted');
  assert.deepEqual(asked[0], [true, `http://checked.localhost:${site.port}/`]);
  // Of another partition, but of the same origin: Chromium can't tell them apart, so neither gets it.
  const other = open('unchecked');
  await load(other, site.url('/', 'checked.localhost'));
  assert.notEqual(await other.executeJavaScript(query), 'granted');
});

test('a question of the page reaches the request handler, whose answer may come later', async () => {
  const page = open('asked');
  const asked: unknown[] = [];
  page.session.setPermissionRequestHandler((from, permission, callback, details) => {
    assert.equal(from, page);
    asked.push([permission, details.mediaTypes, details.requestingUrl, details.isMainFrame]);
    // The answer is given after the handler has returned. For the camera both sides are false
    // ('media', and the first type is 'video'), so it is refused; location and notifications pass
    // on the first comparison.
    setImmediate(() => callback(permission !== 'media' || details.mediaTypes?.[0] === 'audio'));
  });
  const url = site.url('/', 'asked.localhost');
  await load(page, url);
  assert.equal(await askAll(page), 'got it, refused, place, granted');
  assert.deepEqual(asked, [
    ['media', ['audio'], url, true],
    ['media', ['video'], url, true],
    ['geolocation', undefined, url, true],
    ['notifications', undefined, url, true],
  ]);
  // The page must not notice the engine's part in this: getUserMedia keeps its name and native
  // look, and no enumerable global has a telling name.
  const looks = `[navigator.mediaDevices.getUserMedia.name, navigator.mediaDevices.getUserMedia.toString().includes('native'),
    Object.keys(globalThis).filter((name) => /quor/i.test(name)).length].join()`;
  assert.equal(await page.executeJavaScript(looks), 'getUserMedia,true,0');
  // Taking the handler away brings back the refusals on the same page, so the earlier grants don't
  // outlive it.
  page.session.setPermissionRequestHandler(null);
  assert.equal(await askAll(page), 'refused, refused, refused, denied');
});

test('a request handler that fails grants nothing, and the page hears so', async () => {
  const page = open('failing');
  // The callback is never called here. ASK awaits each answer before it asks on, so a question
  // left open would hang the test instead of giving "refused".
  page.session.setPermissionRequestHandler(() => {
    throw new Error('No answer');
  });
  await load(page, site.url('/', 'failing.localhost'));
  assert.equal(await askAll(page), 'refused, refused, refused, denied');
});
