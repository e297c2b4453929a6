/*
 * Builds a window that loads a page of a local test site, with `Terminals` answering its requests
 * over the bridge, and gives the test the means to change the shell, load again and clean up. The
 * shell is a script written to a temporary folder, and `env.SHELL` names it. `Terminals` is handed
 * that same `env` object, so a later `runs` changes the shell without building a new `Terminals`.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type MessageHandlers, type RequestHandlers, registerHandlers } from '../../../src/bridge/index.js';
import type { PseudoTerminals } from '../../../src/shell/terminal/pseudo-terminal.js';
import { Terminals, terminalHandlers } from '../../../src/shell/terminal/terminals.js';
import { load, startEngine } from '../../harness/engine.js';
import { startSite } from '../../harness/site.js';

/** Lines that make 50 MB. */
export const LINES = 6_500_000;

/** In the page: starts a terminal that counts to `LINES`, and reads it. */
export const READ_LINES = `new Promise(async (resolve, reject) => {
  const { terminal } = quorDesktop;
  let expected = 1, rest = '';
  const { id } = await terminal.start({});
  terminal.onData(id, (text) => {
    const lines = (rest + text).split('\\n');
    rest = lines.pop();
    for (const line of lines) if (Number(line) === expected) expected += 1;
    else return reject(new Error('line ' + expected + ' is ' + line));
  });
  terminal.onExit(id, ({ code }) => resolve({ code, lines: expected - 1, rest }));
})`;

/** A real page with terminals, whose shell is the script that was given last. */
export async function openTerminalPage(library: PseudoTerminals) {
  const home = mkdtempSync(join(tmpdir(), 'quor-terminal-page-'));
  const env: NodeJS.ProcessEnv = { PATH: process.env.PATH };
  const runs = (name: string, script: string) => {
    env.SHELL = join(home, name);
    writeFileSync(env.SHELL, `#!/bin/sh\n${script}\n`);
    chmodSync(env.SHELL, 0o755);
  };
  // `stty -onlcr` keeps the terminal from putting a carriage return before each newline. The
  // numbers with their newlines are then 50,888,896 bytes: 6,888,888 for those up to 999,999, and
  // 5,500,001 times 8 for the rest.
  runs('count', `stty -onlcr; seq 1 ${LINES}; exit 7`);
  const site = await startSite();
  const engine = await startEngine();
  const terminals = new Terminals({ library, appVersion: '1', homeFolder: home, env });
  const preload = fileURLToPath(new URL('../../../src/bridge/quor-desktop.preload.cjs', import.meta.url));
  const window = new engine.BrowserWindow({ width: 800, height: 600, webPreferences: { preload } });
  registerHandlers(
    { ipcMain: engine.ipcMain, getMainWindow: () => window, log: console.error },
    terminalHandlers(terminals) as unknown as RequestHandlers,
    {} as MessageHandlers,
  );
  await load(window.webContents, site.url('/'));
  return {
    window,
    page: window.webContents,
    terminals,
    runs,
    // Another path of the same site replaces the document, while the window and `terminals` stay.
    reload: () => load(window.webContents, site.url('/again')),
    close: async () => {
      await engine.stop();
      await site.close();
      rmSync(home, { recursive: true });
    },
  };
}
