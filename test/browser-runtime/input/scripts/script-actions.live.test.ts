/*
 * Runs scripts through a live agent against local pages and checks what comes back: the value and
 * its text, the error, or the proof that something is out of reach. One server and one agent serve
 * all tests, and the 'shop' session opened in `before` is used by each of them, so a script that
 * changed that page would show in later tests. `run` is used for calls that must succeed, while
 * `ask` gives the status and body from which an expected error can be read.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../../harness/site.js';
import { type Agent, listBySelectors, startAgent } from '../../agent.js';

let agent: Agent;
let site: Site;
before(async () => {
  // The frame is loaded from b.localhost on the same port, which makes it another origin than the
  // shop page. The tests of what a script can reach and of elements in frames depend on that
  // difference.
  site = await startSite({
    '/shop': `<title>Shop</title><button aria-label="Buy now">Buy</button>
      <iframe id="other"></iframe><script>other.src = 'http://b.localhost:' + location.port + '/inner'</script>`,
    '/inner': '<button>Inside</button>',
  });
  agent = await startAgent();
  await agent.run('newTab', 'shop', { url: site.url('/shop') });
  await agent.run('settle', 'shop');
});
after(async () => {
  await agent.stop();
  await site.close();
});

test('a function of the agent gives its value as it is, and its error too', async () => {
  const { run, ask } = agent;
  // NaN and 2n have no form in JSON, so they come back as the strings 'NaN' and '2n'. A function
  // that returns nothing gives undefined with an empty text.
  const values: [expression: string, args: unknown[] | undefined, value: unknown, text: string][] = [
    [
      '(x) => ({ doubled: x * 2, label: "answer" })',
      [21],
      { doubled: 42, label: 'answer' },
      '{"doubled":42,"label":"answer"}',
    ],
    ['"() => document.title"', undefined, 'Shop', 'Shop'],
    ['() => { return document.title; };\n', undefined, 'Shop', 'Shop'],
    ['async (...all) => [...all, null]', ['a', { b: [1] }], ['a', { b: [1] }, null], '["a",{"b":[1]},null]'],
    ['() => 0 / 0', undefined, 'NaN', 'NaN'],
    ['() => 2n', undefined, '2n', '2n'],
    ['() => {}', undefined, undefined, ''],
  ];
  for (const [expression, args, value, text] of values) {
    const result = await run('evaluate', 'shop', { expression, args });
    assert.deepEqual([result.value, result.text], [value, text], expression);
  }
  // The first two scripts are no arrow functions, and both would set the title if they ran. The
  // title read after the loop shows that they were refused before running.
  const failures: [expression: string, message: RegExp][] = [
    ['document.title = "run"', /arrow function/],
    ['(() => { document.title = "run"; })()', /arrow function/],
    ['() => missing', /^JavaScript execution error: ReferenceError: missing is not defined/],
    ['async () => { throw new RangeError("far") }', /^JavaScript execution error: RangeError: far/],
    ['() => { throw "a text" }', /^JavaScript execution error: a text$/],
    ['() => {{', /^JavaScript execution error: SyntaxError/],
  ];
  for (const [expression, message] of failures) {
    const { status, body } = await ask('evaluate', 'shop', { expression });
    assert.match(body.error, message, expression);
    assert.equal(status, 500);
  }
  assert.equal((await run('evaluate', 'shop', { expression: '() => document.title' })).value, 'Shop');
});

test('a whole script gives a bounded text', async () => {
  // `String.raw` keeps the backslashes, so the script arrives with its quotes escaped and its
  // `\\n` doubled. Only when both are undone does it parse and put a real line break between "Buy"
  // and the 30000 letters.
  const code = String.raw`[...document.querySelectorAll(\"button\")].map((each) => each.textContent).join() + "\\n" + "x".repeat(30000)`;
  const { text, truncated, metadata } = await agent.run('evaluateJavaScript', 'shop', { code });
  assert.match(text, /^Buy\nx+\n\.\.\. \[Truncated after 20000 characters\]$/);
  assert.deepEqual([truncated, metadata], [true, { images: [] }]);
  const { body } = await agent.ask('evaluateJavaScript', 'shop', { code: 'missing()' });
  assert.match(body.error, /^JavaScript execution error: ReferenceError: missing/);
});

test("a script reaches nothing beyond its page: no shell, no other site's frame, no other tab, no file", async () => {
  await agent.run('newTab', 'bank', { url: site.url('/bank', 'bank.localhost') });
  await agent.run('settle', 'bank');
  // An expression that fails has no result, so its error text takes the place of the value in the
  // comparison.
  const reaches = async (expression: string) => {
    const { body } = await agent.ask('evaluate', 'shop', { expression });
    return body.result?.value ?? body.error;
  };
  // `typeof` gives 'undefined' for an undeclared name instead of throwing, hence the word four
  // times. `catch(String)` turns a rejected fetch into a value that can be compared.
  const expected: [expression: string, reached: unknown][] = [
    ['() => typeof require + typeof process + typeof quorDesktop + typeof $0', 'undefined'.repeat(4)],
    ['() => top === window && opener === null', true],
    ['() => other.contentDocument === null', true],
    ['() => fetch("file:///etc/passwd").catch(String)', 'TypeError: Failed to fetch'],
    [`() => fetch("${site.url('/bank', 'bank.localhost')}").catch(String)`, 'TypeError: Failed to fetch'],
  ];
  for (const [expression, reached] of expected) assert.equal(await reaches(expression), reached, expression);
});

test('one element tells of itself and takes a function, in the page and in a frame, whoever has listed it', async () => {
  const { run, ask } = agent;
  const { elements } = await run('observe', 'shop');
  const indexOf = (text: string) => elements.find((element: { text: string }) => element.text === text)?.index;
  // The button may be listed by its label or by its content, so both are tried.
  const ofButton = { index: indexOf('Buy now') ?? indexOf('Buy') };
  assert.deepEqual((await run('element', 'shop', { ...ofButton, operation: 'info' })).attributes, {
    'aria-label': 'Buy now',
  });
  const label = { operation: 'attribute', name: 'aria-label' };
  assert.equal((await run('element', 'shop', { ...ofButton, ...label })).value, 'Buy now');
  assert.equal((await run('element', 'shop', { index: indexOf('Inside'), ...label })).value, null);
  // The function reads the element through `this`, which gives 'Buy' + '!' for the button and
  // 'Inside' + '!' in the frame.
  const call = { operation: 'evaluate', expression: 'async (end) => { return this.textContent + end; };', args: ['!'] };
  assert.equal((await run('element', 'shop', { ...ofButton, ...call })).text, 'Buy!');
  assert.equal((await run('element', 'shop', { index: indexOf('Inside'), ...call })).text, 'Inside!');

  // This listing numbers the elements anew, and index 1 is then the button. The same operations
  // must work with indexes that come from here and not from `observe`.
  await listBySelectors(agent, 'shop');
  assert.equal((await run('element', 'shop', { index: 1, ...call })).text, 'Buy!');
  assert.equal((await run('element', 'shop', { index: 1, ...label })).value, 'Buy now');
  const gone = { index: 1, operation: 'evaluate', expression: '() => { throw new Error("no") }' };
  assert.match((await ask('element', 'shop', gone)).body.error, /no/);
});
