// Recorded page events and calls go in, and what the UI is sent comes out.
//
// A case is a file of JSON lines: what it is about, then one line for each input, followed by all that came out for it. To
// add one, write the inputs, run `REPLAY=write node scripts/test.mjs model/replay`, and check what came out.
import { deepEqual } from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { type ReplayStep, replay } from './replay.js';

const cases = new URL('../../../../../test/workbench/model/replay/fixtures/', import.meta.url);

for (const name of readdirSync(cases)) {
  const file = new URL(name, cases);
  const [about, ...steps] = readFileSync(file, 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line)) as [{ about: string }, ...ReplayStep[]];
  test(`${name}: ${about.about}`, async () => {
    const outcome = await replay(steps.map(([input]) => input));
    if (process.env.REPLAY === 'write') {
      writeFileSync(file, [about, ...outcome].map((line) => `${JSON.stringify(line)}\n`).join(''));
    } else {
      deepEqual(outcome, steps);
    }
  });
}
