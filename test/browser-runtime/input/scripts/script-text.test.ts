/*
 * Checks, without a browser, the text work done around a script: cleaning and repairing its
 * source, telling whether it is an arrow function, rewriting it for use on an element, and turning
 * its value into bounded text. The tests are tables of an input and the exact text or error it
 * must give.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  elementFunctionDeclaration,
  fixJavascriptString,
  formatJavaScriptEvaluationResult,
  isArrowFunction,
  stringifyEvaluateValue,
  validateAndFixJavaScript,
} from '../../../../src/browser-runtime/input/scripts/script-text.js';

test('a script keeps its meaning when the quotes around it and its doubled escapes go', () => {
  // A pair that doesn't match, as in `"a'`, stays. So do the quotes around `(x) => "a"`, while
  // those around `() => "a"` go.
  const cleaned = [
    ['  () => 7 ', '() => 7'],
    ['"() => document.title"', '() => document.title'],
    [`'() => "a"'`, '() => "a"'],
    [`'(x) => "a"'`, `'(x) => "a"'`],
    ['"plain"', 'plain'],
    [`"a'`, `"a'`],
  ];
  for (const [given, fixed] of cleaned) assert.equal(fixJavascriptString(given), fixed);
  // A lone quote, an empty pair and a pair around a blank all leave nothing, and fail just as a
  // missing script does.
  for (const empty of [undefined, ' ', '"', '""', "' '"]) {
    assert.throws(() => fixJavascriptString(empty), { message: 'JavaScript code is empty after cleaning' });
  }

  // The single string argument of a selector call moves into backticks, but `querySelectorAll("i",
  // 1)` has a second argument and stays as it is. Blank or missing input doesn't throw here,
  // unlike in `fixJavascriptString`.
  const repaired = [
    [
      String.raw`document.querySelector(\"#cart\").closest( "form" )`,
      'document.querySelector(`#cart`).closest(`form`)',
    ],
    [String.raw`/\\d+\\.\\w/.test("a\\nb")`, String.raw`/\d+\.\w/.test("a\nb")`],
    ['document.evaluate ( "//a" , document)', 'document.evaluate(`//a`, document)'],
    ['a.matches("b") && a.querySelectorAll("i", 1)', 'a.matches(`b`) && a.querySelectorAll("i", 1)'],
    [' ', ' '],
    [undefined, ''],
  ];
  for (const [given, fixed] of repaired) assert.equal(validateAndFixJavaScript(given), fixed);
});

test('a value becomes a text of bounded length without pictures', () => {
  const values: [unknown, string][] = [
    [null, ''],
    [undefined, ''],
    ['a', 'a'],
    [7, '7'],
    [[1, { a: true }], '[1,{"a":true}]'],
  ];
  for (const [value, text] of values) assert.equal(stringifyEvaluateValue(value), text);

  const image = 'data:image/png;base64,QUJDRA==';
  // The picture stays whole in `value` and is listed in `images`; only the text has "[Image]" in
  // its place.
  assert.deepEqual(formatJavaScriptEvaluationResult({ value: { ok: true, image } }), {
    value: { ok: true, image },
    text: '{"ok":true,"image":"[Image]"}',
    images: [image],
    truncated: false,
  });
  // Missing and null values are spelled out here, whereas `stringifyEvaluateValue` gives an empty
  // text for both.
  assert.deepEqual(formatJavaScriptEvaluationResult(), { text: 'undefined', images: [], truncated: false });
  assert.equal(formatJavaScriptEvaluationResult({ value: null }).text, 'null');
  // The cut is made at 19950 characters, so that the text with its closing note of 39 stays below
  // 20000.
  const long = formatJavaScriptEvaluationResult({ value: 'x'.repeat(25_000) });
  assert.equal(long.text, `${'x'.repeat(19_950)}\n... [Truncated after 20000 characters]`);
  // A limit of 500 is raised to 1000, which 1001 characters just exceed.
  assert.match(formatJavaScriptEvaluationResult({ value: 'x'.repeat(1001) }, 500).text, /after 1000 characters/);
});

test('an arrow function is told from what only contains one, and can be applied to an element', () => {
  // The second script has a closing parenthesis inside a string, so counting parentheses alone
  // would end its parameters too early.
  const functions = ['() => 7', 'async (a, b = f(")")) => a', 'x => x', '({ a }) => { return (a) }', 'async x=>x'];
  for (const script of functions) assert.ok(isArrowFunction(script), script);
  const others = ['document.title', '(() => 7)()', '(function () { return [].map((x) => x) })()', '(', 'f(() => 7)'];
  for (const script of others) assert.ok(!isArrowFunction(script), script);

  // A plain function gets its own `this`, which an arrow function lacks. A body that is an
  // expression needs an added `return`; a body in braces is kept as it is.
  const declarations = [
    ['(value) => value.trim()', 'function(value) { return value.trim(); }'],
    ['async (value) => { return await value }', 'async function(value) { return await value }'],
    ['() => ({ text: this.textContent })', 'function() { return ({ text: this.textContent }); }'],
  ];
  for (const [arrow, declaration] of declarations) assert.equal(elementFunctionDeclaration(arrow), declaration);
  // `x => x` counts as an arrow function above, but is refused here because its parameter has no
  // parentheses.
  for (const expression of ['x => x', '', '(x)']) {
    assert.throws(() => elementFunctionDeclaration(expression), /^Error: expression must start with \(\.\.\.args\) =>/);
  }
  assert.throws(() => elementFunctionDeclaration('(a = f()) => a'), /^Error: Could not parse element arrow function$/);
});
