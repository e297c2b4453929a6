/*
 * Runs PageDialog without an engine, on an event emitter that takes the part of the session. Each
 * opening event leads to a question or to an answer without one; the answer is recorded and the
 * dialog reported as closed at once, so the next can open. The calls build on each other, because
 * silence lasts from one dialog to the next.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { PageDialog } from '../../../../src/engine/chromium/page/dialog.js';
import type { ProtocolSession } from '../../../../src/engine/chromium/protocol/connection.js';

test('who sees a page answers its dialogs, and can silence it', async () => {
  const answers: object[] = [];
  const session = Object.assign(new EventEmitter(), {
    post: (_method: string, answer: object) => {
      answers.push(answer);
      session.emit('Page.javascriptDialogClosed', {});
    },
  });
  const asked: string[][] = [];
  let chosen = '';
  let isSeen = true;
  const dialog = new PageDialog({
    run: (command) => command(session as unknown as ProtocolSession),
    isLeftToClient: () => false,
    ask: ({ message, buttons, entry }) => {
      if (!isSeen) return null;
      // The entry is null unless the dialog has a text field, so the preset text is noted for a
      // prompt only.
      asked.push([message, ...buttons, ...(entry === null ? [] : [entry])]);
      return Promise.resolve({ response: buttons.indexOf(chosen), entry: 'typed' });
    },
  });
  dialog.listen(session as unknown as ProtocolSession);
  const open = async (type: string, choice: string, url = 'http://a.localhost:80/x') => {
    chosen = choice;
    session.emit('Page.javascriptDialogOpening', { type, url, message: 'Well?', defaultPrompt: 'preset' });
    // The choice arrives through a promise, so the last answer is read one turn later.
    await Promise.resolve();
    return answers.at(-1);
  };
  assert.deepEqual(await open('confirm', 'OK'), { accept: true });
  assert.deepEqual(await open('prompt', 'OK'), { accept: true, promptText: 'typed' });
  assert.deepEqual(await open('confirm', 'Silence this page'), { accept: false });
  assert.deepEqual(await open('alert', 'OK'), { accept: true });
  assert.deepEqual(await open('confirm', 'OK', 'http://b.localhost/'), { accept: true });
  assert.deepEqual(await open('beforeunload', 'OK', 'http://b.localhost/'), { accept: false });
  isSeen = false;
  assert.deepEqual(await open('confirm', 'OK', 'http://b.localhost/'), { accept: false });
  // Seven dialogs led to four questions. The alert after the silence, the one before unloading and
  // the one nobody could see were answered without being noted here. The button for silence
  // appears from a host's second dialog on, and the other host starts afresh.
  assert.deepEqual(asked, [
    ['a.localhost says', 'Cancel', 'OK'],
    ['a.localhost says', 'Silence this page', 'Cancel', 'OK', 'preset'],
    ['a.localhost says', 'Silence this page', 'Cancel', 'OK'],
    ['b.localhost says', 'Cancel', 'OK'],
  ]);
});
