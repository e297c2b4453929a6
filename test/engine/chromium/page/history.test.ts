/*
 * Feeds PageHistory scripted protocol answers instead of a real browser, so that the time and
 * content of each answer are in the test's hands. One test counts the requests that fifty
 * overlapping reads cause, the other checks which entry is taken for a page whose first answers
 * have no address.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PageHistory } from '../../../../src/engine/chromium/page/history.js';
import type { ProtocolSession } from '../../../../src/engine/chromium/protocol/connection.js';

const entryOf = (url: string, id: number) => ({ id, url, userTypedURL: url, title: '', transitionType: 'link' });

test('a page that moves many times at once has its history read once more, not once for each move', async () => {
  const urls = Array.from({ length: 50 }, (_, index) => `http://site/#${index}`);
  const entries = urls.map(entryOf);
  const answers: (() => void)[] = [];
  const session = {
    ended: false,
    // Each request stays open until the test calls its item in answers, so the length of that list
    // is the number of requests sent.
    send: () =>
      new Promise((resolve) => {
        answers.push(() => resolve({ currentIndex: entries.length - 1, entries }));
      }),
  } as unknown as ProtocolSession;
  const history = new PageHistory(() => {});
  const read = Promise.all(urls.map((url) => history.read(session, url)));
  answers[0]!();
  // Lets the reactions to the first answer run, so that a request that follows from it has been
  // sent before it is answered.
  await new Promise(setImmediate);
  answers[1]?.();
  await read;
  assert.equal(answers.length, 2);
  assert.ok(history.canGoBack());
  assert.equal(history.current?.url, urls.at(-1));
});

test("a page's first entry is that of its document, not the one without an address before", async () => {
  // One entry is handed out for each request, so id 2 can be reached only by a third one.
  const shown = [entryOf('', 1), entryOf('', 1), entryOf('http://site/', 2)];
  const session = {
    ended: false,
    send: async () => ({ currentIndex: 0, entries: [shown.shift()] }),
  } as unknown as ProtocolSession;
  const history = new PageHistory(() => {});
  await history.read(session, 'http://site/');
  assert.equal(history.current?.id, 2);
});
