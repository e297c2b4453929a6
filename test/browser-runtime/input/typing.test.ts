/*
 * Checks the typing methods of the runtime without a browser: which mode and pauses are chosen,
 * how text goes out, and what is done once it has been typed. The tests are mostly tables of
 * cases, run against a runtime from startTabs whose reading, writing or sleeping methods are
 * replaced by stubs. Those stubs record calls or stand for the field, so a result can be compared
 * with what would have been sent, waited or held.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TypedElement } from '../../../src/browser-runtime/input/typing.js';
import { startTabs } from '../fake-tabs.js';

/**
 * Tests that share this runtime leave their changes on it, such as a replaced _sleep or
 * typingWordPauseProb. Those that need fresh state start their own under the same name.
 */
const { runtime } = startTabs();

const input = (attributes: Record<string, string> = {}): TypedElement => ({ tag: 'input', attributes });

test('the way of typing follows from what was asked and from the field', () => {
  // An empty typingMode gives way to typing_mode, and case does not matter. The flag fast has to
  // be the boolean true, and then wins even over a date field. A date field is filled directly
  // although 'human' was asked for. The element's own type outranks its type attribute, and a
  // class that merely contains "datepicker" does not count.
  const cases: [params: Record<string, unknown>, element: TypedElement, mode: string][] = [
    [{}, input(), 'human'],
    [{ typingMode: 'insertText' }, input(), 'fast'],
    [{ typingMode: '', typing_mode: 'FAST' }, input(), 'fast'],
    [{ fast: true, typingMode: 'direct' }, input({ type: 'date' }), 'fast'],
    [{ fast: 'true' }, input(), 'human'],
    [{ typingMode: 'human' }, input({ type: 'DATE' }), 'direct'],
    [{}, { ...input({ type: 'date' }), type: 'search' }, 'human'],
    [{}, input({ class: 'form-control bootstrap-datepicker' }), 'direct'],
    [{}, input({ class: 'my-datepicker-2' }), 'human'],
    [{}, input({ type: 'text', 'data-provide': '' }), 'direct'],
    [{}, input({ type: 'tel', 'data-provide': '' }), 'human'],
  ];
  for (const [params, element, mode] of cases) assert.equal(runtime._typingMode(params, element), mode);
});

test('a given pause is taken in its bounds', () => {
  // Numbers are held between 0 and 250, and text that is no number gives the default of 18. Null
  // passes on to delay_ms, whereas an empty string counts as 0.
  const cases: [params: Record<string, unknown>, ms: number][] = [
    [{}, 18],
    [{ delayMs: 500 }, 250],
    [{ delayMs: -5 }, 0],
    [{ delayMs: 'abc' }, 18],
    [{ delayMs: null, delay_ms: 40 }, 40],
    [{ typing_delay_ms: '' }, 0],
  ];
  for (const [params, ms] of cases) assert.equal(runtime._typingDelayMs(params), ms);
});

test('the cadence is the same at each call, and bursts where an input method commits', () => {
  const pauses = (text: string) => [...text].map((_, at) => runtime._humanCadenceDelay(text, at));
  const { cjkIntraBurstMs: short, cjkBurstGapMs: long, typingBaseDelayMs, typingJitterPct } = runtime;
  // The long pause comes after each third character of a run, here at positions 2 and 5.
  assert.deepEqual(pauses('杨国福麻辣烫'), [short, short, long, short, short, long]);
  // Punctuation starts the count anew, so 福麻辣 is a run of three that ends at position 5. Were the
  // mark merely skipped, 辣 would be the fifth character and get a short pause.
  assert.equal(pauses('杨国。福麻辣')[5], long);
  // An exact value can be expected because the jitter is worked out from the text and the
  // position, not drawn at random.
  assert.equal(pauses('hello world')[0], Math.round(typingBaseDelayMs * (1 - 0.365806 * typingJitterPct)));
  const spaceWith = (probability: number) => {
    runtime.typingWordPauseProb = probability;
    return runtime._humanCadenceDelay('hello world', 5);
  };
  // Position 5 is the space. Its fixed share lies between the two probabilities, so the pause is
  // added at 0.222 and not at 0.221; the jitter is equal in both calls and cancels out.
  assert.equal(spaceWith(0.222) - spaceWith(0.221), runtime.typingWordPauseMs);
});

test('the pauses of a text have a budget, and the rest follows without', async () => {
  const { runtime } = startTabs({ operatingVisuals: true });
  const pauses: number[] = [];
  runtime._sleep = async (ms = 0) => void pauses.push(ms);
  runtime.typingMaxTotalMs = 100;
  const client = { send: async () => ({}) } as never;
  await runtime._inputText(client, 'abcdefgh', undefined, {}, {});
  const free = pauses.indexOf(0);
  const sum = (list: number[]) => list.reduce((total, ms) => total + ms, 0);
  // The pause that crosses the budget is still made in full. Pauses of 40, 40, 40, 0 would give
  // free = 3: the first two make 80, below 100, and the sum of 120 is above it.
  assert.ok(sum(pauses.slice(0, free - 1)) < 100 && sum(pauses) >= 100, `${pauses}`);
  assert.ok(free > 0 && pauses.slice(free).every((ms) => ms === 0));
  pauses.length = 0;
  // A given delay is used as it is, without jitter, once for each character. The array was emptied
  // in place because the stub above keeps hold of it.
  await runtime._inputText(client, 'ab', undefined, { delayMs: 7 }, {});
  assert.deepEqual(pauses, [7, 7]);
});

test('an editor that loses the first character gets it once more, a blank one never', async () => {
  const editor = { tag: 'div', attributes: { contenteditable: 'true' } };
  // The first character is sent again only if a rich editor was to be cleared and then reads as
  // empty. Other content, an unreadable value (null), clear: false or a plain input rules that
  // out, and so does a first character that is a blank or a line break, since an editor may not
  // show it as typed.
  const cases: [
    text: string,
    held: string | null,
    params: Record<string, unknown>,
    element: TypedElement,
    typed: string,
  ][] = [
    ['ab', '', {}, editor, 'aab'],
    ['ab', 'xa', {}, editor, 'ab'],
    ['ab', null, {}, editor, 'ab'],
    ['ab', '', { clear: false }, editor, 'ab'],
    ['ab', '', {}, input(), 'ab'],
    [' b', '\u00a0', {}, editor, ' b'],
    ['\nb', '', {}, editor, '\nb'],
  ];
  for (const [text, held, params, element, expected] of cases) {
    const { runtime } = startTabs();
    let typed = '';
    runtime._dispatchTextCharacter = async (_client, char) => {
      typed += char;
      // Stands for the number of key events per character, so 'aab' has to add up to 9. The log
      // holds what was sent, not what an editor would show.
      return 3;
    };
    runtime._readActiveElementValue = async () => held;
    const result = await runtime._inputText({} as never, text, undefined, { ...params, delayMs: 0 }, element);
    assert.deepEqual(
      [typed, result.keyEvents, result.retriedFirstChar],
      [expected, 3 * expected.length, expected.length > text.length],
    );
  }
});

test('fields that suggest are told from others, and waited for', async () => {
  const combobox = { role: 'combobox', attributes: { 'aria-autocomplete': 'list', 'aria-controls': 'x' } };
  // The wait is capped at 2000 ms, falls back to 400 for text that is no number, and is none for a
  // negative one. A datalist or a listbox popup on a plain input is detected but not waited for,
  // and aria-haspopup="false" is no popup.
  const cases: [element: TypedElement, params: Record<string, unknown>, expected: object][] = [
    [combobox, { autocompleteWaitMs: 1 }, { detected: true, shouldWait: true, waited: true, waitMs: 1 }],
    [combobox, { autocompleteWaitMs: 5000 }, { waited: true, waitMs: 2000 }],
    [combobox, { autocomplete_wait_ms: 'soon' }, { waited: true, waitMs: 400 }],
    [combobox, { autocompleteWaitMs: -1 }, { waited: false, waitMs: 0 }],
    [combobox, { autocompleteWait: false }, { waited: false, waitMs: 0 }],
    [input({ list: 'cities' }), {}, { detected: true, shouldWait: false, hasList: true, waited: false, waitMs: 0 }],
    [input({ 'aria-haspopup': 'listbox', 'aria-owns': 'x' }), {}, { detected: true, shouldWait: false }],
    [input({ 'aria-haspopup': 'false', 'aria-controls': 'x' }), {}, { detected: false, hasPopup: false }],
  ];
  const waits: number[] = [];
  runtime._sleep = async (ms = 0) => void waits.push(ms);
  for (const [element, params, expected] of cases) {
    const info = await runtime._settleAutocompleteTyping(element, params);
    // Compares just the keys that the case names, since the others are taken over from info
    // itself.
    assert.deepEqual({ ...info, ...expected }, info);
    // _sleep has to be called even for a wait of 0, or pop would give undefined.
    assert.equal(waits.pop(), info.waitMs);
  }
});

test('old text that was left beside the new one is put right once, but not where the field works on its text', async () => {
  const combobox = { tag: 'input', role: 'combobox', attributes: {} };
  // Old text counts as left over when the new text stands at the start or the end of what is held.
  // '(Hello)' has it in the middle, which looks like the field's own formatting, so it is reported
  // and not overwritten. With clear: false, or in a combobox, extra text is left alone as well.
  const cases: [held: string | null, params: Record<string, unknown>, element: TypedElement, expected: object][] = [
    ['Hello', {}, input(), { valueMatches: true, actualTextLength: 5, retried: false }],
    ['OldHello', {}, input(), { valueMatches: true, actualTextLength: 5, retried: true }],
    ['Hello again', {}, input(), { valueMatches: true, actualTextLength: 5, retried: true }],
    ['(Hello)', {}, input(), { valueMatches: false, actualTextLength: 7, retried: false }],
    ['Hell', {}, input(), { valueMatches: false, actualTextLength: 4, retried: false }],
    ['OldHello', { clear: false }, input(), { valueMatches: false, actualTextLength: 8, retried: false }],
    ['OldHello', {}, combobox, { valueMatches: false, actualTextLength: 8, retried: false }],
    [null, {}, input(), { skipped: true, reason: 'unavailable' }],
  ];
  for (const [held, params, element, expected] of cases) {
    const { runtime } = startTabs();
    let value = held;
    runtime._readActiveElementValue = async () => value;
    // Writes to the same variable that the reading stub returns, so the second read sees the
    // corrected text of length 5.
    runtime._assignActiveElementValue = async (_client, text) => {
      value = String(text);
      return { ok: true };
    };
    const readback = await runtime._readbackTypingResult({} as never, 'Hello', undefined, params, element);
    assert.deepEqual(readback, { skipped: false, ...expected });
  }
  const guard = () => {
    throw new Error('The user has taken over');
  };
  const { runtime } = startTabs();
  runtime._readActiveElementValue = async () => 'OldHello';
  // The guard's error does not reach the caller: the readback turns it into a skipped result.
  const stopped = await runtime._readbackTypingResult({} as never, 'Hello', undefined, {}, input(), guard);
  assert.deepEqual(stopped, { skipped: true, reason: 'error' });
});

test('the lines of an editor are compared one by one, since its text content runs them together', async () => {
  const editor = { tag: 'div', role: 'textbox', attributes: { contenteditable: 'true' } };
  // Line breaks may be missing, and a no-break space equals a plain one, but each line has to be
  // there in full with nothing added. A textarea keeps its line breaks in its value, so there the
  // same run-together text is a mismatch.
  const cases: [element: TypedElement, held: string, valueMatches: boolean][] = [
    [editor, 'Dear Ann,see you\u00a0soon.Bob', true],
    [editor, '\n  Dear Ann, see you soon.\n  Bob\n', true],
    [editor, 'Dear Ann,seeyou soon.Bob', false],
    [editor, 'Dear Ann,see you soon.Bob Hello', false],
    [editor, 'Dear Ann,see you soon.', false],
    [{ tag: 'textarea', role: 'textbox' }, 'Dear Ann,see you soon.Bob', false],
  ];
  for (const [element, held, valueMatches] of cases) {
    runtime._readActiveElementValue = async () => held;
    const text = 'Dear Ann,\n\nsee you soon.\nBob';
    // With clear: false nothing is rewritten, so retried stays false and the length is that of the
    // raw held text.
    const readback = await runtime._readbackTypingResult({} as never, text, undefined, { clear: false }, element);
    assert.deepEqual(readback, { skipped: false, valueMatches, actualTextLength: held.length, retried: false });
  }
});
