/*
 * Drives the support view of a running shell from end to end: a crash is sent with its logs and
 * memory, a message with attached files, and one report is left for a second shell to deliver.
 * Clicks and calls go through the page, native dialogs are answered in advance through
 * `platform.ask`, and the outcome is read from the backend, the disk and the page. Each test has a
 * home of its own in one temporary folder, and a shell started again on the same home is what
 * carries reports over.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { MessageBoxOptions } from '../../src/engine/contract.js';
import { type RunningShell, startShell } from '../harness/shell.js';
import { until } from '../harness/until.js';

const folder = mkdtempSync(join(tmpdir(), 'quor-support-'));
// Both tests keep their homes in this folder, so it goes only after the last of them.
after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

interface Post {
  diagnostics: Record<string, { state: string; files: { file: string; bytes: number }[] }>;
  messages: Record<string, { text: string; files: { name: string }[] }>;
}

/** What the support team would have by now. */
const postOf = (shell: RunningShell) => shell.ui.evaluate<Post>(`quorDesktop.api({ path: '/api/dev/support' })`);

/** The page's support view, used by its words. */
async function openSupportView(shell: RunningShell) {
  // The condition is both the label of the wait and the expression that is polled. `Boolean` turns
  // the undefined of a missing element into a plain false.
  const pageHas = (condition: string) => until(condition, () => shell.ui.evaluate(`Boolean(${condition})`));
  await pageHas(`document.querySelector('#status')?.dataset.state === 'connected'`);
  await shell.ui.evaluate(
    `[...document.querySelectorAll('nav button')].find((b) => b.textContent === 'Support').click()`,
  );
  const says = (text: string) =>
    pageHas(`document.querySelector('.support').innerText.includes(${JSON.stringify(text)})`);
  // A title counts before the text, and its beginning is enough. Without a match `find` gives
  // undefined, so the click throws and the test fails.
  const click = (label: string) =>
    shell.ui.evaluate(`[...document.querySelectorAll('.support :is(button, label)')]
      .find((one) => (one.title || one.textContent).startsWith(${JSON.stringify(label)})).click()`);
  return { pageHas, says, click };
}

test('a user sends a crash with its memory, and files with a message', async () => {
  const home = join(folder, 'home');
  const first = await startShell({ home });
  // The first shell only leaves the crash behind. It is stopped in good order, and the next one on
  // the same home has to find the dump and offer it.
  await first.platform.ask('crashPage');
  assert.equal(await first.stop(), 0);
  const dumps = () =>
    readdirSync(join(home, 'support', 'diagnostics', 'crash-dumps'), { recursive: true, encoding: 'utf8' }).filter(
      (name) => name.endsWith('.dmp'),
    );
  const staged = () => readdirSync(join(home, 'support', 'attachments', 'staging'));

  const shell = await startShell({ home });
  const { pageHas, says, click } = await openSupportView(shell);
  await says('This page crashed');
  assert.equal(dumps().length, 1);
  await click('With the logs');
  await click('With the memory');
  // The answer is laid down before the click that opens the dialog. Response 0 declines, so
  // nothing may have reached the backend afterwards, while response 1 further down agrees.
  await shell.platform.ask('answerDialog', { response: 0 });
  await click('Send…');
  await until('the question', async () => (await shell.platform.ask('dialogs')).length === 1);
  // The question has been asked, but the view may still be busy with the answer. A second click on
  // a disabled button would do nothing.
  await pageHas(`!document.querySelector('.support .card .primary').disabled`);
  assert.deepEqual(await postOf(shell), { diagnostics: {}, messages: {} });
  await shell.platform.ask('answerDialog', { response: 1 });
  await click('Send…');
  await says('Sent with the logs and the memory. Its number is 1001.');
  // Index 1 is the second question, as the declined one is still first in the list. In the pattern
  // `.` stops at the end of a line, so the line about the dump must directly follow the one with
  // the log.
  const { detail } = (await shell.platform.ask('dialogs'))[1]!.options as MessageBoxOptions;
  assert.match(detail!, /desktop\.log.*\n崩溃转储：发送/);
  const [[id, row] = []] = Object.entries((await postOf(shell)).diagnostics);
  assert.deepEqual(
    row!.files.map(({ file, bytes }) => [file, bytes > 0]),
    [
      [`${id}-desktop.log`, true],
      [`${id}.dmp`, true],
    ],
  );
  // Once it is sent, the dump no longer lies on the disk.
  assert.deepEqual(dumps(), []);

  const [picture, log, link] = ['screen.png', 'fan.log', 'link.log'].map((name) => join(folder, name)) as string[];
  writeFileSync(picture!, Buffer.from(PIXEL, 'base64'));
  writeFileSync(log!, 'It hums.');
  // The link points to a file that is itself accepted, so its refusal is due to the link alone.
  symlinkSync(log!, link!);
  await shell.platform.ask('answerDialog', { filePaths: [picture!, log!, link!] });
  await click('Attach files…');
  // A natural width of 1 shows that the preview was really decoded; an image that failed to load
  // would have 0.
  await pageHas(`document.querySelector('.attachments img')?.naturalWidth === 1`);
  await says('link.log: 只能选择普通文件，不能选择目录或符号链接');
  assert.equal(staged().length, 4);
  await click('Remove screen.png');
  await pageHas(`!document.querySelector('.attachments img')`);
  // Setting the value from a script fires no input event, so the text has to be read from the
  // field when it is sent.
  await shell.ui.evaluate(`document.querySelector('.support textarea').value = 'Listen'`);
  // The click and the look at the field share one evaluation, so the field must be disabled before
  // the click returns. Two evaluations would leave a gap in between.
  const sending = `document.querySelector('.support fieldset .primary').click(),
    document.querySelector('.support textarea').matches(':disabled')`;
  assert.ok(await shell.ui.evaluate(sending), 'what is sent could be changed');
  await says('Handed over');
  const [message] = Object.values((await postOf(shell)).messages);
  assert.deepEqual([message!.text, message!.files.map(({ name }) => name)], ['Listen', ['fan.log']]);
  assert.deepEqual(staged(), []);

  const privately = `quorDesktop.api({ path: '/api/support/diagnostics/internal/preview' })`;
  await assert.rejects(shell.ui.evaluate(privately), /403/);
  assert.equal(await shell.stop(), 0);
});

test('what the user has agreed to is sent by the next shell when this one can not', async () => {
  const home = join(folder, 'later');
  const shell = await startShell({ home });
  const { id } = await shell.ui.evaluate<{ id: string }>('quorDesktop.supportDiagnostics.createManual()');
  // The address holds the id, so the report has to exist before its failure can be arranged. The
  // 503 leaves the report agreed to but paused.
  await shell.backend.say({ answer: `/api/support/diagnostics/internal/${id}/retry`, status: 503 });
  await shell.platform.ask('answerDialog', { response: 1 });
  const sent = await shell.ui.evaluate<{ queue: object }>(
    `quorDesktop.supportDiagnostics.submit({ id: '${id}', includeLogs: false, includeDump: false })`,
  );
  assert.ok(!('accountBinding' in sent.queue));
  assert.equal((await postOf(shell)).diagnostics[id]?.state, 'PAUSED');
  // SIGKILL leaves no time to tidy up, so the next shell has only what is already on the disk.
  // Waiting for the exit keeps two shells from using one home.
  process.kill(shell.pid, 'SIGKILL');
  await shell.exited;

  const next = await startShell({ home });
  // No dialog is answered for this shell: the consent given to the first one has to be enough.
  await until('it is sent', async () => (await postOf(next)).diagnostics[id]?.state === 'SENT');
  const record = () => readFileSync(join(home, 'support', 'diagnostics', 'pending-diagnostics.json'), 'utf8');
  // The backend has the report before the shell has written down the outcome, so the record needs
  // a wait of its own.
  await until('the shell knows', () => record().includes('"SENT"'), record);
  assert.equal(await next.stop(), 0);
});
