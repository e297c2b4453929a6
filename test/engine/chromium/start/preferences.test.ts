/*
 * Prepares the preferences of one temporary profile again and again and reads back what is on
 * disk: first with no file, then with torn or unsuitable contents, last with contents that already
 * fit. The result of the first run is the measure for the later ones.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { preparePreferences } from '../../../../src/engine/chromium/start/preferences.js';

test('Chromium gets its settings, whatever its file holds', (t) => {
  const userData = mkdtempSync(join(tmpdir(), 'quor-preferences-'));
  t.after(() => rmSync(userData, { recursive: true }));
  const file = join(userData, 'Default', 'Preferences');
  const prepared = () => {
    preparePreferences(userData);
    return JSON.parse(readFileSync(file, 'utf8'));
  };
  const fresh = prepared();
  assert.equal(fresh.custom_handlers.registered_protocol_handlers[0].protocol, 'mailto');
  const cases: [content: string, kept: object][] = [
    ['null', {}],
    ['5', {}],
    ['[]', {}],
    ['{"torn', {}],
    ['{"custom_handlers":null,"a":1}', { a: 1 }],
    ['{"custom_handlers":{"registered_protocol_handlers":[null]},"a":1}', { a: 1 }],
    ['{"storage_partitions":{"should_garbage_collect":true},"a":1}', { a: 1 }],
  ];
  mkdirSync(join(userData, 'Default'), { recursive: true });
  for (const [content, kept] of cases) {
    writeFileSync(file, content);
    // The file's own "a" survives beside the fresh settings, while null, 5, [] and torn text leave
    // nothing but those settings.
    assert.deepEqual(prepared(), { ...fresh, ...kept }, content);
  }
  // JSON.parse skips the leading space and JSON.stringify writes none, so the space is still there
  // only if the file wasn't written again.
  writeFileSync(file, ` ${JSON.stringify(fresh)}`);
  prepared();
  assert.equal(readFileSync(file, 'utf8')[0], ' ', 'a file that needs nothing is left alone');
});
