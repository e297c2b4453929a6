/*
 * Builds documents from a recorded form page with its accessibility data and checks what is read
 * from its select: the option texts and the current choice.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { atOnce } from '../../../src/base/turns.js';
import { buildAccessibilitySummary } from '../../../src/browser-runtime/dom/accessibility-summary.js';
import { compoundComponentsFor, optionTextsFrom } from '../../../src/browser-runtime/dom/compound-components.js';
import { buildDocuments } from '../../../src/browser-runtime/dom/node-tree.js';
import { recorded } from './fixtures.js';

it('a recorded select tells its options as the page shows them, and the chosen one', () => {
  const { capture, accessibility } = recorded('form');
  const facts = { jsClickListenerBackendIds: new Set<number>(), devicePixelRatio: 1 };
  const documents = atOnce(
    buildDocuments(capture, { ...facts, accessibility: buildAccessibilitySummary(accessibility) }),
  );
  const select = documents.builtDocuments[0]!.nodes.find((node) => node.tag === 'select')!;
  assert.deepEqual(optionTextsFrom(select), ['Free', 'Pro']);
  // The part at position 1 describes the option list; its valuenow is the chosen option's text,
  // not its position.
  assert.equal(compoundComponentsFor(select)[1]?.valuenow, 'Pro');
});
