/*
 * Starts real backends from a separate Node process and checks what is left once that process has
 * ended. `inOwnShell` wraps the given text in a module, runs it to its end and returns what it
 * printed, so the output shows how far the script came. The process list then shows whether a
 * backend outlived it.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import test from 'node:test';
import { until } from '../../harness/until.js';
import { backendsOf } from './shell-without-window.js';

/**
 * The process id keeps backends of other test runs out of the count.
 */
const HOME = `/nowhere/${process.pid}`;

/** Runs the text in a shell process of its own, where `start()` starts a backend that doesn't end by itself. */
function inOwnShell(text: string): string {
  const source = `
    import { openSync } from 'node:fs';
    import { endChild, spawnBackend } from ${JSON.stringify(new URL('../../../src/shell/backend/child.js', import.meta.url))};
    const settings = { home: '${HOME}', token: 't', runtime: { token: 'r' } };
    const start = (log = () => {}, code = '') => {
      const args = ['-e', code + 'setInterval(() => {}, 1000)'];
      return spawnBackend({ command: process.execPath, args, env: {} }, process.env, settings, log);
    };
    ${text}`;
  // The low limit lets the last test use up all descriptors quickly. `$0` is the Node binary and
  // `$1` the source, which therefore needs no shell quoting.
  const command = 'ulimit -n 256; exec "$0" --input-type=module -e "$1"';
  return spawnSync('/bin/sh', ['-c', command, process.execPath, source], { encoding: 'utf8', timeout: 20_000 }).stdout;
}

test('a fault that ends the shell ends its backend', async () => {
  const output = inOwnShell(`
    start().once('spawn', () => {
      console.log('started');
      throw new Error('a fault');
    });`);
  assert.equal(output, 'started\n');
  await until('the backend to end', () => backendsOf(HOME).length === 0);
});

test('a quit right after a backend was told to end leaves none that hangs', async () => {
  // The backend prints only after its SIGTERM handler is in place, so `endChild` meets a process
  // that ignores the signal. The exit follows at once, and no timer of this shell can run
  // afterwards.
  const output = inOwnShell(`
    const deaf = 'process.on("SIGTERM", () => {}); console.log("deaf");';
    const child = start((text) => {
      console.log(text.trim());
      endChild(child, 60_000);
      process.exit();
    }, deaf);`);
  assert.equal(output, 'deaf\n');
  await until('the backend to end', () => backendsOf(HOME).length === 0);
});

test('a shell without a free file for the pipes hears of it by the error event', () => {
  const output = inOwnShell(`
    try {
      for (;;) openSync('/dev/null');
    } catch {}
    start().once('error', ({ code }) => console.log(code));`);
  assert.equal(output, 'EMFILE\n');
});
