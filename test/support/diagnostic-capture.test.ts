import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import {
  createSupportDiagnosticsStore,
  recordSupportDiagnostic,
  startLocalCrashReporter,
} from '../../src/support/index.js';

const root = mkdtempSync(join(tmpdir(), 'quor-capture-'));
after(() => rmSync(root, { recursive: true }));

test('the crash reporter starts only once its dumps have a private place', () => {
  const calls: unknown[] = [];
  const warnings: string[] = [];
  const start = (setPath: () => void) =>
    startLocalCrashReporter({
      app: {
        setPath: (...args) => {
          calls.push(args);
          setPath();
        },
      },
      crashReporter: { start: (options) => calls.push(options) },
      diagnosticsRoot: root,
      appVersion: 'v'.repeat(100),
      buildCommit: '',
      logger: { warn: (line) => warnings.push(line) },
    });
  const crashDumpsDir = join(root, 'crash-dumps');
  assert.deepEqual(
    start(() => {}),
    { crashDumpsDir, started: true },
  );
  assert.ok(existsSync(crashDumpsDir));
  assert.deepEqual(calls, [
    ['crashDumps', crashDumpsDir],
    {
      companyName: 'Quor',
      productName: 'Quor',
      submitURL: 'https://127.0.0.1/quor-crash-upload-disabled',
      uploadToServer: false,
      compress: false,
      globalExtra: { app_version: 'v'.repeat(64), build_commit: '' },
    },
  ]);
  const failing = start(() => {
    throw new Error('no such path');
  });
  assert.deepEqual(failing, { crashDumpsDir, started: false });
  assert.equal(calls.length, 3);
  assert.deepEqual(warnings, ['[support-diagnostics] Crashpad start failed: no such path']);
});

test('recording never fails its caller', () => {
  const warnings: string[] = [];
  const logger = { warn: (line: string) => void warnings.push(line) };
  assert.equal(recordSupportDiagnostic(null, 'BACKEND_EXIT', {}, logger), null);
  const blocked = join(root, 'blocked');
  writeFileSync(blocked, '');
  const store = createSupportDiagnosticsStore({ rootDir: blocked });
  assert.equal(recordSupportDiagnostic(store, 'BACKEND_EXIT', {}, logger), null);
  assert.equal(warnings.length, 1);
  assert.match(warnings[0]!, /^\[support-diagnostics\] capture failed: E/);
});
