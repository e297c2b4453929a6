/*
 * Sends 50 MB from a shell script through the terminal code and compares it with the same script
 * on a bare pseudo-terminal. The first part uses a fake page and measures time, messages and
 * stalls in this process. The second uses a real page and measures how long that page is held up.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PseudoTerminals } from '../../src/shell/terminal/pseudo-terminal.js';
import { loadTerminalLibrary } from '../../src/shell/terminal/terminal-library.js';
import { Terminals } from '../../src/shell/terminal/terminals.js';
import { longestStall } from './stall.js';
import { FakePage } from './terminal/fake-page.js';
import { openTerminalPage, READ_LINES } from './terminal/real-page.js';

const BYTES = 52_428_800;

export async function run(report: (line: string) => void): Promise<void> {
  const library = loadTerminalLibrary(null) as PseudoTerminals | null;
  if (!library) return report('terminal: the pseudo-terminal library is not installed');
  const home = mkdtempSync(join(tmpdir(), 'quor-terminal-bench-'));
  try {
    const shell = join(home, 'shell');
    // tr turns the zero bytes into x. The doubled backslash leaves one for the script.
    writeFileSync(shell, `#!/bin/sh\nhead -c ${BYTES} /dev/zero | tr '\\0' x\n`);
    // The script is started as a program itself, so it needs the execute bit.
    chmodSync(shell, 0o755);

    const bare = await timeOf(async () => {
      const terminal = library.spawn(shell, [], { name: 'xterm', cols: 80, rows: 24, cwd: home, env: {} });
      // Drains the output, or the script would block on a full terminal and not exit.
      terminal.onData(() => {});
      await new Promise((resolve) => terminal.onExit(resolve));
    });

    // SHELL points to the script, so starting a terminal runs it.
    const terminals = new Terminals({ library, appVersion: '1', homeFolder: home, env: { SHELL: shell } });
    const page = new FakePage();
    let stall = 0;
    const time = await timeOf(async () => {
      stall = await longestStall(async () => {
        const { id } = terminals.start(page.asPage, {});
        // The exit message ends the wait; until looks again after each message sent.
        await page.until(() => page.exit(id));
      });
    });
    report(
      `terminal, 50 MB: ${(time / bare).toFixed(2)} times the bare pseudo-terminal (${time.toFixed(0)} ms), ` +
        `${page.sent.length} messages, longest stall ${stall.toFixed(1)} ms`,
    );
  } finally {
    rmSync(home, { recursive: true });
  }
  const { page, close } = await openTerminalPage(library);
  // The beat runs inside the page, so the longest gap between two beats is the page's own stall.
  // An idle page already shows about the 4 ms of the interval.
  const stall = (await page.executeJavaScript(`(async () => {
    let stall = 0, last = performance.now();
    const beat = setInterval(() => {
      stall = Math.max(stall, performance.now() - last);
      last = performance.now();
    }, 4);
    await ${READ_LINES};
    clearInterval(beat);
    return stall;
  })()`)) as number;
  await close();
  report(`terminal, 50 MB to a real page: the page's longest stall ${stall.toFixed(0)} ms`);
}

async function timeOf(run: () => Promise<void>): Promise<number> {
  const started = performance.now();
  await run();
  return performance.now() - started;
}
