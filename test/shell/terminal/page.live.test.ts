/*
 * Runs terminals from a real page through `quorDesktop`: a counting script's output must arrive
 * without a gap, and a second terminal must go on after its page is loaded anew. `runs` swaps the
 * shell before that second start, so the order of the steps matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PseudoTerminals } from '../../../src/shell/terminal/pseudo-terminal.js';
import { loadTerminalLibrary } from '../../../src/shell/terminal/terminal-library.js';
import { LINES, openTerminalPage, READ_LINES } from './real-page.js';

const library = loadTerminalLibrary(null) as PseudoTerminals | null;

test('a real page gets 50 MB whole, and its terminals outlive a reload', {
  skip: library ? false : 'the pseudo-terminal library is not installed',
}, async () => {
  const { window, page, terminals, runs, reload, close } = await openTerminalPage(library!);
  try {
    assert.deepEqual(await page.executeJavaScript(READ_LINES), { code: 7, lines: LINES, rest: '' });

    runs('wait', 'exec cat');
    const id = await page.executeJavaScript('quorDesktop.terminal.start({}).then(({ id }) => id)');
    await reload();
    const echo = await page.executeJavaScript(`new Promise((resolve) => {
      quorDesktop.terminal.onData('${id}', resolve);
      quorDesktop.terminal.write('${id}', 'still here');
    })`);
    assert.equal(echo, 'still here');
    // The sessions are counted right after this with no wait, so they must go within the call.
    window.destroy();
    assert.equal(terminals.terminalSessions.size, 0);
  } finally {
    await close();
  }
});
