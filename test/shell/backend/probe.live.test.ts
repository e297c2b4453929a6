/*
 * Runs the probe against real processes: the host's `python3`, with and without the development
 * backend on its module path, and small scripts that act as faulty interpreters. Every reported
 * failure lands in one list. The checks pop what they have examined, so the last assertion sees
 * the two hanging runs alone.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test from 'node:test';
import { canStartQuorBackend, type ProbeFailure } from '../../../src/shell/backend/probe.js';
import { DEV_BACKEND } from './shell-without-window.js';

test('the probe tells a working interpreter from a broken, a missing and a hanging one', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quor-probe-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const script = (name: string, text: string) => {
    const path = join(folder, name);
    writeFileSync(path, `#!/bin/sh\n${text}\n`);
    chmodSync(path, 0o755);
    return path;
  };
  const failures: ProbeFailure[] = [];
  const probe = (python: string, options = {}) =>
    canStartQuorBackend(python, { timeoutMs: 60_000, onFailure: (failure) => failures.push(failure), ...options });

  assert.equal(probe('python3', { env: { PYTHONPATH: DEV_BACKEND, PYTHONDONTWRITEBYTECODE: '1' } }), true);
  // An empty path gives false without a report, as the empty list below shows.
  assert.equal(probe(''), false);
  assert.equal(failures.length, 0);

  assert.equal(probe('python3', { env: { PYTHONPATH: folder } }), false);
  assert.match(failures.pop()?.stderr ?? '', /ModuleNotFoundError/);
  assert.equal(probe(join(folder, 'missing')), false);
  // The elements are evaluated from left to right, so the entry is read before `pop` removes it.
  assert.deepEqual([failures[0]?.timedOut, failures.pop()?.message.includes('ENOENT')], [false, true]);
  assert.equal(probe(script('loud', 'yes error | head -c 5000 >&2; exit 1')), false);
  // Of the 5000 bytes written, 2000 characters are kept.
  assert.equal(failures.pop()?.stderr.length, 2000);

  // An ignored signal stays ignored across `exec`, so SIGTERM does not end the sleep.
  const hanging = script('hanging', "trap '' TERM; exec sleep 20");
  assert.equal(probe(hanging, { timeoutMs: 200 }), false);
  // The option turns a time-out into a pass, but the failure is still reported.
  assert.equal(probe(hanging, { timeoutMs: 200, allowTimeoutPass: true }), true);
  assert.deepEqual(
    failures.map((failure) => failure.timedOut),
    [true, true],
  );
});
