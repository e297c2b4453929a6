/*
 * Checks how a thrown value turns into the plain object sent as an error reply: a text, sometimes
 * a code, sometimes details. Nothing is thrown here; each case builds a value, hands it to
 * serializeRpcError and compares the result. The details are compared as a whole, so a field that
 * slips through fails a test just as a missing one does.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { serializeRpcError } from '../../src/browser-runtime/rpc-error.js';

/**
 * Hangs the fields on an error as its `details` and gives back what is left of them, or undefined
 * when nothing is.
 */
const details = (fields: Record<string, unknown>) =>
  serializeRpcError(Object.assign(new Error('x'), { details: fields })).errorDetails;

test('anything thrown has a text, and a code only when it is a clean one', () => {
  const coded = (code: unknown) => serializeRpcError(Object.assign(new Error('x'), { code })).errorCode;
  assert.deepEqual(serializeRpcError(new Error('boom')), { ok: false, error: 'boom' });
  assert.deepEqual(serializeRpcError(new TypeError()), { ok: false, error: 'TypeError' });
  assert.deepEqual(serializeRpcError('a text'), { ok: false, error: 'a text' });
  assert.deepEqual(serializeRpcError(null), { ok: false, error: 'null' });
  // An object without a prototype has no toString, so a plain String() call on it would throw; the
  // text must come from a fallback.
  assert.deepEqual(serializeRpcError(Object.create(null)), { ok: false, error: '[object Object]' });
  assert.equal(coded(-118), '-118');
  assert.equal(coded('A'.repeat(81)), 'A'.repeat(80));
  // White space is not trimmed from a code: 'LINE\n' gives no code at all rather than 'LINE',
  // while an overlong one is merely cut.
  for (const code of ['TWO WORDS', 'LINE\n', '', null]) assert.equal(coded(code), undefined);
});

test('only the listed details leave the process, each within its bounds', () => {
  // Options that are objects lose their unlisted keys, 5 becomes '5', and the entries with nothing
  // usable drop out. State changes are trimmed, filtered and kept once. 'é' takes two bytes in
  // UTF-8, so the 500 that remain show a limit counted in characters.
  assert.deepEqual(
    details({
      options: [
        { index: 0, text: 'Blue', value: 'b', disabled: false, selector: '#x' },
        'Red',
        5,
        { inner: {} },
        null,
        [],
      ],
      stateChanges: ['active-tab', ' selector-generation ', 'other', 'active-tab', 0],
      retryable: true,
      retried: 'yes',
      text: 'é'.repeat(600),
      reason: '',
      requestedUrl: 'u'.repeat(3000),
      networkErrorCode: -118,
      index: -1,
      password: 'secret',
      nested: { password: 'secret' },
    }),
    {
      options: [{ text: 'Blue', value: 'b', index: 0, disabled: false }, 'Red', '5'],
      stateChanges: ['active-tab', 'selector-generation'],
      retryable: true,
      text: 'é'.repeat(500),
      reason: '',
      requestedUrl: 'u'.repeat(2048),
      networkErrorCode: -118,
    },
  );
  assert.equal(details({ options: [{}], stateChanges: ['other'], index: 1.5 }), undefined);
  assert.equal(details([] as never), undefined);
});

test('decision tokens and elements are told apart; a refused address brings its reason', () => {
  const token = {
    version: 1,
    sessionId: 's',
    activeTabId: 't',
    pageGeneration: 1,
    selectorGeneration: 2,
    tabListGeneration: 3,
  };
  const element = { role: 'button', text: 'Buy', tag: 'button' };
  // `expected` fits both shapes and comes out as the token alone. `current` holds only element
  // fields and is dropped, while `actual` keeps them without `box`.
  assert.deepEqual(
    details({
      expected: { ...token, ...element, viewEpoch: 4 },
      current: { ...element },
      actual: { ...element, box: 1 },
    }),
    {
      expected: token,
      actual: element,
    },
  );
  assert.deepEqual(details({ expected: { ...element, box: 1 } }), { expected: element });
  const decision = {
    allowed: false,
    reason: 'prohibited_domain',
    url: 'https://a.test/',
    host: 'a.test',
    rules: ['a.test'],
  };
  const { rules: _, ...urlPolicy } = decision;
  assert.deepEqual(serializeRpcError(Object.assign(new Error('x'), { decision })).errorDetails, { urlPolicy });
});
