/*
 * Checks how long a token from a screenshot permits a click and what ends it sooner: its use, its
 * age, a changed page or too many newer tokens. The clock is mocked, so the two minutes pass at
 * once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTabs } from '../fake-tabs.js';

test('a token lets the agent click once on the page that its picture showed, within two minutes', (context) => {
  context.mock.timers.enable({ apis: ['Date'], now: 1_000_000 });
  const { runtime, open } = startTabs();
  const entry = open('s');
  const refusal = (params: object, reason: string) => {
    assert.throws(() => runtime._assertVisualEvidence(entry, { ...params }), {
      code: 'VISUAL_EVIDENCE_REQUIRED',
      details: { retryable: true, replanRequired: true, reason: `visual-evidence-${reason}` },
    });
  };
  const issue = () => ({ visualEvidenceToken: runtime._issueVisualEvidence(entry) });
  const used = issue();
  // The limit itself still counts: 120000 ms pass, one more does not.
  context.mock.timers.tick(120_000);
  assert.equal(runtime._assertVisualEvidence(entry, used).activeTabId, 's');
  refusal(used, 'stale');
  refusal({}, 'missing');

  const old = issue();
  context.mock.timers.tick(120_001);
  refusal(old, 'stale');
  const outdated = issue();
  const { generation } = entry.selectorMap;
  entry.selectorMap.generation += 1;
  refusal(outdated, 'stale');
  entry.selectorMap.generation = generation;
  // The generation matches again, but the refused attempt has already used the token up.
  refusal(outdated, 'stale');

  const first = issue();
  // With the first token these make 129, one more than are kept, so the oldest has to go.
  for (let count = 0; count < 128; count += 1) issue();
  assert.equal(runtime._visualEvidence.size, 128);
  refusal(first, 'stale');
});
