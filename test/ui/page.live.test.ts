/*
 * Drives a running shell through its page, by keys, clicks and scripts. One shell serves all tests
 * but the last, so they run in order, and each finds the page as the one before left it.
 * Conditions are JavaScript source that is evaluated in the page until it holds, since the page
 * answers in its own time. The last test starts shells of its own over one shared profile, because
 * it has to close them.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { removeProfile } from '../harness/profile.js';
import { type RunningShell, startShell } from '../harness/shell.js';
import { until } from '../harness/until.js';

let shell: RunningShell;
let folder: string;

before(async () => {
  folder = mkdtempSync(join(tmpdir(), 'quor-page-'));
  writeFileSync(join(folder, 'note.txt'), 'first line');
  // The width of 30 is what the file test later reads from the loaded image.
  writeFileSync(join(folder, 'picture.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>');
  shell = await startShell({ env: { QUOR_DESKTOP_CWD: folder } });
});

after(async () => {
  // If the shell never started, the value is undefined and this fails too.
  assert.equal(await shell?.stop(), 0);
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The condition also serves as the name of what is awaited. Boolean turns a found element or a
 * missing one into true or false.
 */
const pageHas = (condition: string) => until(condition, () => shell.ui.evaluate(`Boolean(${condition})`));

/**
 * Gives source text for use inside a condition, not an element; JSON.stringify quotes the
 * selector.
 */
const one = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
/**
 * Trims the empty rows below the text, so that a pattern can look for the prompt at the very end.
 */
const terminal = `${one('.xterm-rows')}.innerText.trimEnd()`;

test('The card leads into the workspace, where the agent answers', async () => {
  // The window is 400 wide with the card and 1220 with the workspace, so the width tells which of
  // them is shown.
  await pageHas(`!${one('#card')}.hidden && innerWidth === 400`);
  await shell.press('Enter');
  await pageHas(`innerWidth === 1220 && ${one('#status')}.dataset.state === 'connected'`);
  // Typed text goes to whatever has the focus, so this must come before the typing.
  await pageHas(`document.activeElement === ${one('.composer textarea')}`);
  await shell.type('Good morning.');
  await shell.press('Enter');
  await pageHas(`${one('article:nth-child(2) p')}?.textContent === 'Good morning.'`);
  await shell.ui.evaluate(`{
    const field = ${one('.composer textarea')};
    field.value = 'line\\n'.repeat(60);
    field.form.requestSubmit();
  }`);
  await pageHas(`${one('article:nth-child(4)')}`);
  // After 60 lines were sent, the composer must still fit into the window.
  assert.ok(await shell.ui.evaluate(`${one('.composer')}.getBoundingClientRect().bottom <= innerHeight`));
  // What was said last stays in sight while the next message grows.
  await shell.ui.evaluate(`${one('.composer textarea')}.value = 'line\\n'.repeat(4)`);
  const [end, edge] = await shell.ui.evaluate<number[]>(
    `[${one('article:last-child')}.getBoundingClientRect().bottom, ${one('.composer')}.getBoundingClientRect().top]`,
  );
  assert.ok(end! <= edge!, `${end} <= ${edge}`);
  await shell.ui.evaluate(`${one('.composer textarea')}.value = ''`);
});

test('An icon that a site lacks is asked for once in each load of its page', async () => {
  // The first request has to fail before the rest begins. The same address is then not asked for
  // again; showing an empty one forgets the failure, as a new load does, and the third call sets
  // the address once more.
  const asked = await shell.ui.evaluate(`import('./dom.js').then(async ({ siteIcon }) => {
    const icon = siteIcon('data:,');
    const image = icon.firstChild;
    await new Promise((resolve) => image.addEventListener('error', resolve));
    return ['data:,', '', 'data:,'].map((url) => {
      icon.show(url);
      return image.getAttribute('src');
    });
  })`);
  assert.deepEqual(asked, [null, null, 'data:,']);
});

test('Files are found, shown, and shown again when they change', async () => {
  await shell.press('Alt+3');
  await pageHas(`${one('.entries')}.innerText.includes('note.txt')`);
  await shell.press('ArrowDown');
  await shell.press('Enter');
  await pageHas(`${one('.files aside pre')}?.textContent === 'first line'`);
  // Changed behind the page's back: it has to notice by itself.
  writeFileSync(join(folder, 'note.txt'), 'second line');
  await pageHas(`${one('.files aside pre')}.textContent === 'second line'`);
  await shell.press('Control+w');
  await pageHas(`${one('.files aside')}.hidden`);
  await shell.press('ArrowDown');
  await shell.press('Enter');
  // A natural width shows that the picture was decoded, not only that an element was added.
  await pageHas(`${one('.files aside img')}?.naturalWidth === 30`);
});

test('The terminal runs a shell and a program that fills the screen, and outlives a reload', async () => {
  await shell.press('Alt+4');
  // Waits for a prompt ending in # or $, since earlier keys might be lost.
  await pageHas(`/[#$]\\s*$/.test(${terminal})`);
  // The variable lives only in this shell process, so finding it after the reload proves that the
  // process is the same. top then takes over the whole screen.
  await shell.type('export KEPT=yes; top');
  await shell.press('Enter');
  await pageHas(`${terminal}.includes('PID')`);
  await shell.press('q');
  await pageHas(`/[#$]\\s*$/.test(${terminal})`);
  // The timer lets the call return before the page goes away.
  await shell.ui.evaluate('void setTimeout(() => location.reload())');
  // The old page had terminal rows, so their absence shows that the new page is up.
  await pageHas(`${one('.shell')} && !${one('.xterm-rows')} && ${one('#status')}.dataset.state === 'connected'`);
  await shell.press('Alt+4');
  await pageHas(`/[#$]\\s*$/.test(${terminal})`);
  // The typed line shows the variable's name, so <yes> can come only from the output.
  await shell.type('echo "<$KEPT>"');
  await shell.press('Enter');
  await pageHas(`${terminal}.includes('<yes>')`);
  // Selects the word under the pointer.
  const [x, y] = await shell.ui.evaluate<[number, number]>(`(() => {
    const line = [...${one('.xterm-rows')}.children].findLast((line) => line.innerText.startsWith('<yes>'));
    const { x, y, height } = line.getBoundingClientRect();
    return [x + 20, y + height / 2];
  })()`);
  await shell.clickAt(x, y, { clickCount: 2 });
  await shell.press('Control+Shift+C');
  await until('the word is copied', async () => (await shell.platform.ask('clipboard')).includes('yes'));
  await pageHas(`${one('#window-buttons')}.style.width === '128px'`);
});

test('A lost backend is told, and starts again on demand', async () => {
  await shell.press('Alt+1');
  await shell.backend.say({ exit: 3 }).catch(() => {
    // It may end before it has answered.
  });
  await pageHas(`${one('#status')}.dataset.state === 'stopped'`);
  await pageHas(`!${one('.boot')}.hidden`);
  // Finds the button by its text, as a user would.
  await shell.ui.evaluate(
    `[...document.querySelectorAll('.boot button')].find((b) => b.textContent === 'Try again').click()`,
  );
  await pageHas(`${one('#status')}.dataset.state === 'connected'`);
});

test('What was being written is still there after the window was closed', async (t) => {
  // The three rounds share this profile, which is what carries the draft from one shell to the
  // next.
  const userData = mkdtempSync(join(tmpdir(), 'quor-draft-'));
  t.after(() => removeProfile(userData));
  const draft = `document.querySelector('.composer textarea')`;
  // Each round names the way to close and the text it must find. The first finds nothing and
  // leaves 'half a thought', the second finds that and adds to it, and the third finds both parts.
  for (const [way, found] of [
    ['quorDesktop.windowControls.close()', ''],
    ['close()', 'half a thought'],
    ['close()', 'half a thought, half a thought'],
  ] as const) {
    const one = await startShell({ userData });
    assert.equal(await one.ui.evaluate(`${draft}.value`), found);
    const more = found ? ', half a thought' : 'half a thought';
    // Setting a value by script fires no input event, so one is sent by hand.
    await one.ui.evaluate(`${draft}.value += '${more}'; ${draft}.dispatchEvent(new Event('input'))`);
    // A crash would leave no time for it.
    assert.equal(await one.ui.evaluate(`localStorage.getItem('quor:dev:draft')`), found + more);
    await one.ui.evaluate(way).catch(() => {
      // The page may go before it can answer.
    });
    assert.equal(await one.exited, 0);
    // Looks for the log line on the quit flush being released with the page's acknowledgement.
    assert.ok(one.log().some((line) => line.endsWith('renderer quit flush released (renderer-ack)')));
  }
});
