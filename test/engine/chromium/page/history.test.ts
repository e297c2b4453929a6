import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PageHistory } from '../../../../src/engine/chromium/page/history.js';
import type { ProtocolSession } from '../../../../src/engine/chromium/protocol/connection.js';

test('a page that moves many times at once has its history read once more, not once for each move', async () => {
  const urls = Array.from({ length: 50 }, (_, index) => `http://site/#${index}`);
  const entries = urls.map((url, id) => ({ id, url, userTypedURL: url, title: '', transitionType: 'link' }));
  const answers: (() => void)[] = [];
  const session = {
    ended: false,
    send: () =>
      new Promise((resolve) => {
        answers.push(() => resolve({ currentIndex: entries.length - 1, entries }));
      }),
  } as unknown as ProtocolSession;
  const history = new PageHistory(() => {});
  const read = Promise.all(urls.map((url) => history.read(session, url)));
  answers[0]!();
  await new Promise(setImmediate);
  answers[1]?.();
  await read;
  assert.equal(answers.length, 2);
  assert.ok(history.canGoBack());
  assert.equal(history.current?.url, urls.at(-1));
});
