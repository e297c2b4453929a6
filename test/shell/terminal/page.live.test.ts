import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { type MessageHandlers, type RequestHandlers, registerHandlers } from '../../../src/bridge/index.js';
import type { PseudoTerminals } from '../../../src/shell/terminal/pseudo-terminal.js';
import { loadTerminalLibrary } from '../../../src/shell/terminal/terminal-library.js';
import { Terminals, terminalHandlers } from '../../../src/shell/terminal/terminals.js';
import { load, startEngine } from '../../harness/engine.js';
import { startSite } from '../../harness/site.js';

const library = loadTerminalLibrary(null) as PseudoTerminals | null;
const LINES = 6_500_000;

/** In the page: starts the terminal, reads its lines and notes how long the page stood still. */
const READ = `new Promise(async (resolve, reject) => {
  const { terminal } = quorDesktop;
  let expected = 1, rest = '', stall = 0, last = performance.now();
  const beat = setInterval(() => {
    const now = performance.now();
    stall = Math.max(stall, now - last);
    last = now;
  }, 4);
  const { id } = await terminal.start({});
  terminal.onData(id, (text) => {
    const lines = (rest + text).split('\\n');
    rest = lines.pop();
    for (const line of lines) if (Number(line) === expected) expected += 1;
    else return reject(new Error('line ' + expected + ' is ' + line));
  });
  terminal.onExit(id, ({ code }) => {
    clearInterval(beat);
    resolve({ code, lines: expected - 1, rest, stall });
  });
})`;

test('a real page gets 50 MB whole and goes on living, and its terminals outlive a reload', {
  skip: library ? false : 'the pseudo-terminal library is not installed',
}, async () => {
  const home = mkdtempSync(join(tmpdir(), 'quor-terminal-page-'));
  const shell = (name: string, script: string) => {
    const path = join(home, name);
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
    return path;
  };
  const site = await startSite();
  const engine = await startEngine();
  try {
    const env: NodeJS.ProcessEnv = {
      PATH: process.env.PATH,
      SHELL: shell('burst', `stty -onlcr; seq 1 ${LINES}; exit 7`),
    };
    const terminals = new Terminals({ library, appVersion: '1', homeFolder: home, env });
    const preload = fileURLToPath(new URL('../../../src/bridge/quor-desktop.preload.cjs', import.meta.url));
    const window = new engine.BrowserWindow({ width: 800, height: 600, webPreferences: { preload } });
    registerHandlers(
      { ipcMain: engine.ipcMain, getMainWindow: () => window, log: console.error },
      terminalHandlers(terminals) as unknown as RequestHandlers,
      {} as MessageHandlers,
    );
    const page = window.webContents;
    await load(page, site.url('/'));
    const { stall, ...read } = (await page.executeJavaScript(READ)) as Record<string, number>;
    assert.deepEqual(read, { code: 7, lines: LINES, rest: '' });
    assert.ok(Number(stall) < 500, `the page stood still for ${stall} ms`);

    env.SHELL = shell('wait', 'exec cat');
    const id = await page.executeJavaScript('quorDesktop.terminal.start({}).then(({ id }) => id)');
    await load(page, site.url('/again'));
    const echo = await page.executeJavaScript(`new Promise((resolve) => {
      quorDesktop.terminal.onData('${id}', resolve);
      quorDesktop.terminal.write('${id}', 'still here');
    })`);
    assert.equal(echo, 'still here');
    window.destroy();
    assert.equal(terminals.terminalSessions.size, 0);
  } finally {
    await engine.stop();
    await site.close();
    rmSync(home, { recursive: true });
  }
});
