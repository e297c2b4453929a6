/*
 * Types into many kinds of fields through a live agent and compares what the page then holds with
 * what the agent reports. Most tests follow one path: `open` loads a page and observes it, the
 * indexes found by id go into a typing action, and `read` looks at the page by a script that
 * bypasses the typing code. The server and the agent are shared, but each test opens a session of
 * its own. Indexes come from an observation, so a test looks again where it needs fresh ones.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { until } from '../../harness/until.js';
import { type Agent, startAgent } from '../agent.js';
import { formPages } from './form-pages.js';

let agent: Agent;
let site: Site;
before(async () => {
  site = await startSite(formPages);
  agent = await startAgent();
  // Otherwise each field takes as long as a person needs to follow.
  agent.runtime.operatingVisuals = false;
});
after(async () => {
  // The agent is still undefined if starting it failed, and the site must be closed even then.
  await agent?.stop();
  await site.close();
});

interface Field {
  index: number;
  id: string;
}

/** Opens a page for the session and looks at it. */
async function open(session: string, path: string) {
  await agent.run('newTab', session, { url: site.url(path) });
  // Waits for the page to come to rest before it is observed, so that the indexes aren't taken
  // from a page still loading.
  await agent.run('settle', session);
  return look(session);
}

/** The index of each element by its id, and the state that the next action is decided on. */
async function look(session: string) {
  const { elements, __quorDecisionToken } = await agent.run('observe', session);
  const fields = elements.map(({ index, attributes }: { index: number; attributes: { id: string } }): Field => {
    return { index, id: attributes.id };
  });
  // Gives undefined for an id that isn't among the observed elements.
  const indexOf = (id: string) => fields.find((field: Field) => field.id === id)?.index;
  return { indexOf, token: __quorDecisionToken };
}

/** What a script gives in the page, or in its frame of another site when it has one. */
async function read(session: string, expression: string) {
  const { client, targetManager } = agent.runtime.workbenches.get(agent.runtime._activeTabId(session))!;
  // Takes the session of the first attached frame. Without one it is undefined, and the command
  // goes to the page itself, so the same expression serves pages with and without such a frame.
  const frame = targetManager.attachedTargets().find(({ target }) => target?.type === 'iframe')?.sessionId;
  const { result, exceptionDetails } = await client.send(
    'Runtime.evaluate',
    { expression, returnByValue: true },
    frame,
  );
  // A script that throws doesn't make the call fail; the exception comes beside the result.
  // Unchecked, it would look like a value of undefined.
  assert.equal(exceptionDetails, undefined, JSON.stringify(exceptionDetails));
  return result.value;
}

/**
 * Mixes what is easily broken on the way: accents, Chinese, text from right to left, an emoji
 * joined from several characters, a letter with a separate accent, and quotes, a backslash and a
 * tag that would do harm if put into a script or markup unescaped.
 */
const MIXED = 'Grüße 你好 مرحبا 👩‍💻 e\u0301 "quoted" \\ <b>';

/** What is typed into each field, and what it holds then if that is something else. */
const CASES: [id: string, text: string, held?: string][] = [
  ['text', MIXED],
  ['number', '12.5'],
  ['date', '2026-05-17'],
  ['password', 's3cret Pass!'],
  ['phone', '123456', '123-456'],
  ['amount', '99.50'],
  ['part', '12'],
  ['short', 'abcdefgh', 'abcde'],
  ['city', 'Berlin'],
  ['search', 'hello'],
  ['cell', 'new'],
  ['saved', '7'],
  ['locked', '43', '42'],
  ['area', 'one\ntwo 你好\n'],
  ['editor', 'Hello 👩‍💻 you'],
];

for (const path of ['/fields', '/framed', '/shadow']) {
  test(`every kind of field holds what was typed, or the answer says that it doesn't: ${path}`, async () => {
    for (const typingMode of ['human', 'fast']) {
      const { indexOf } = await open('fields', path);
      // The date is only typed key by key, and is left out when texts are set at once.
      const cases = typingMode === 'fast' ? CASES.filter(([id]) => id !== 'date') : CASES;
      const fields = cases.map(([id, text]) => {
        return { index: indexOf(id), text, typingMode, delayMs: 0, autocompleteWaitMs: 1 };
      });
      const filled = await agent.run('fillForm', 'fields', { fields });
      // The editor has no `value`, so its text content is read instead.
      const held = await read(
        'fields',
        `${JSON.stringify(cases)}.map(([id]) => byId(id).value ?? byId(id).textContent)`,
      );
      const answers = filled.fields.map(({ readback }: { readback: object }) => readback);
      // A case without a third entry must hold just what was typed. For 'phone' the text '123456'
      // becomes '123-456', so the answer must say that it doesn't match and that the length is 7.
      assert.deepEqual(
        cases.map(([id], at) => [id, held[at], answers[at].valueMatches, answers[at].actualTextLength]),
        cases.map(([id, text, other = text]) => [id, other, other === text, other.length]),
        typingMode,
      );
      // The form counts as completed even when a field holds something else; that is told in the
      // readback of the field alone.
      assert.deepEqual([filled.status, filled.effect], ['completed', 'value-only']);
    }
  });
}

test('a text that is added to a field comes last, or where the agent has gone in it', async () => {
  const { indexOf } = await open('added', '/fields');
  const add = (id: string) => agent.run('type', 'added', { index: indexOf(id), text: '+', clear: false, delayMs: 0 });
  for (const id of ['text', 'area', 'editor']) await add(id);
  // The editor was typed into last and still has the focus, so these keys move its caret to the
  // start. The next "+" must go there and not to the end, which gives '+old words+'.
  await agent.run('sendKeys', 'added', { keys: 'Control+Home' });
  await add('editor');
  const held = await read('added', '[byId("text").value, byId("area").value, byId("editor").textContent]');
  assert.deepEqual(held, ['old text+', 'old\nlines+', '+old words+']);
});

test('a frame that shares the process of its page, but not its origin, is typed into as well', async () => {
  const { indexOf } = await open('part', '/part');
  for (const [id, text, typingMode] of [
    ['text', 'by keys', 'human'],
    ['text', 'at once', 'fast'],
    ['date', '2026-05-17', 'human'],
  ]) {
    const index = indexOf(id!);
    const { readback } = await agent.run('type', 'part', { index, text, typingMode, delayMs: 0 });
    // The value is read through the element itself, because `read` only finds frames that are
    // attached as targets of their own, and one in the process of its page isn't.
    const held = { index, operation: 'evaluate', expression: '() => this.value' };
    assert.equal(readback.valueMatches, true);
    assert.equal((await agent.run('element', 'part', held)).text, text);
  }
});

test('frameworks that control their fields learn of the text', async () => {
  for (const path of ['/react', '/vue', '/lit']) {
    for (const typingMode of ['human', 'fast']) {
      const { indexOf } = await open('frameworks', path);
      const fill = (id: string, text: string) => ({ index: indexOf(id), text, typingMode, delayMs: 0 });
      const { fields } = await agent.run('fillForm', 'frameworks', {
        fields: [fill('name', 'Ann Lee'), fill('code', 'ab1')],
      });
      // Looks into the shadow root of `my-form` where there is one, and into the document
      // otherwise.
      const state = () =>
        read(
          'frameworks',
          `(document.querySelector('my-form')?.shadowRoot ?? document).querySelector('#state').textContent`,
        );
      // The state is waited for, since a framework may render it some time after the input event.
      await until('the state of the page', async () => (await state()) === '{"name":"Ann Lee","code":"AB1"}', state);
      const matches = fields.map(({ readback }: { readback: { valueMatches: boolean } }) => readback.valueMatches);
      // The page turns 'ab1' into 'AB1', so the second field holds its text but doesn't match what
      // was typed.
      assert.deepEqual(matches, [true, false], `${path} ${typingMode}`);
    }
  }
});

test('a long text arrives whole, and ends at once when the user takes over', async () => {
  // 21 characters repeated 250 times make 5250, which are cut to 5000.
  const text = 'The quick brown fox. '.repeat(250).slice(0, 5000);
  const { indexOf } = await open('long', '/fields');
  const index = indexOf('area');
  const { readback, keyEvents } = await agent.run('type', 'long', { index, text, delayMs: 0 });
  // Three key events for each of the 5000 characters.
  assert.deepEqual([readback.valueMatches, keyEvents], [true, 15_000]);
  assert.equal(await read('long', 'byId("area").value'), text);

  // Not awaited, so that the takeover can come while typing is under way. No `delayMs` of zero is
  // given here, which would rush the text through.
  const typing = agent.ask('type', 'long', { index: (await look('long')).indexOf('text'), text });
  const typed = () => read('long', 'byId("text").value.length');
  await until('the first characters', async () => (await typed()) > 3 && (await typed()) < 1000);
  agent.runtime.flagIntervention('long', { kind: 'tab' });
  const { status, body } = await typing;
  const length = await typed();
  assert.ok(length < 1000, `${length} characters`);
  assert.equal(status, 500);
  assert.match(body.error, /refusing to type.*the user has taken over/);
  // Unlike the interrupted typing, keys sent after the takeover don't fail. The call reports that
  // it was blocked, and the length of the text shows that nothing arrived.
  const next = await agent.run('sendKeys', 'long', { keys: 'x' });
  assert.equal(next.blocked, 'human-intervention');
  assert.equal(await typed(), length);
});

test('a text never goes to another control than the one that was meant', async () => {
  const { indexOf } = await open('lost', '/odd');
  // Only a press on it leads to its field.
  const opened = await agent.run('type', 'lost', { index: indexOf('wrapper'), text: 'in', delayMs: 0 });
  assert.deepEqual([opened.focus.method, opened.readback.valueMatches], ['mouse-click', true]);
  for (const id of ['covered', 'plain']) {
    const { indexOf } = await look('lost');
    // The cover is shown only after the look, so the agent acts on an index from before the field
    // was covered.
    await read('lost', 'byId("cover").hidden = false');
    const { status, body } = await agent.ask('type', 'lost', { index: indexOf(id), text: 'out', delayMs: 0 });
    assert.equal(status, 500, id);
    assert.match(body.error, /refusing to type into an unknown active element/);
  }
  // The inner field keeps the 'in' from the first step, so neither refused text has ended up
  // there.
  assert.equal(await read('lost', 'byId("inner").value + " " + clicks'), 'in 0');
});

test('a search that changes the address at each letter is typed to its end', async () => {
  const { indexOf, token } = await open('filter', '/filter');
  const text = 'what I look for';
  // The token comes from before the first letter. It must stay good although the address changes
  // while the text is typed.
  const { readback } = await agent.run('type', 'filter', {
    index: indexOf('query'),
    text,
    delayMs: 0,
    _quorDecisionToken: token,
  });
  assert.equal(readback.valueMatches, true);
  assert.equal(await read('filter', 'new URL(location).searchParams.get("q")'), text);
});

test('keys go to what has the focus', async () => {
  const { indexOf } = await open('keys', '/fields');
  const { focused, backendNodeId } = await agent.run('focus', 'keys', { index: indexOf('area') });
  // The index of an element is the id of its node in the browser, so both answers are the same
  // number.
  assert.deepEqual([focused, backendNodeId], [indexOf('area'), indexOf('area')]);
  for (const keys of ['Control+a', 'Delete', 'hi there', 'Enter', 'x++', 'ArrowLeft', 'Backspace']) {
    assert.deepEqual((await agent.run('sendKeys', 'keys', { keys })).sent, [keys]);
  }
  // Select all and Delete empty the area, then 'hi there', a line break and 'x++' are written.
  // ArrowLeft goes between the two plus signs, and Backspace removes the first. 'x++' must be
  // taken as text and not as a combination of keys.
  assert.equal(await read('keys', 'byId("area").value'), 'hi there\nx+');
  // Without an index the text goes to whatever has the focus, and the answer names the page as its
  // target.
  const typed = await agent.run('type', 'keys', { text: 'all new', clear: true, delayMs: 0 });
  assert.deepEqual([typed.typed, typed.target, typed.clear], [null, 'page', { cleared: true, method: 'value' }]);
  assert.equal(await read('keys', 'byId("area").value'), 'all new');
});

test('a page that writes by the keys that it hears gets what Shift makes of them', async () => {
  await open('shifted', '/fields');
  // Names assigned without a declaration become globals, so a later `read` can get at them. The
  // closing 1 makes the script give a plain number instead of the handler.
  await read('shifted', 'keys = []; onkeydown = ({ key }) => { keys.push(key) }; 1');
  for (const keys of ['Ab2?', 'Control+Shift+z']) await agent.run('sendKeys', 'shifted', { keys });
  // The capital A and the question mark come without a Shift key of their own, while the
  // combination sends Control and Shift first and then makes a capital of the z.
  assert.deepEqual(await read('shifted', 'keys'), ['A', 'b', '2', '?', 'Control', 'Shift', 'Z']);
});

test('keys reach the page that stands for one that could not be loaded', async () => {
  await agent.run('newTab', 'failed', { url: 'http://a.localhost:1/' });
  await agent.run('settle', 'failed');
  await read('failed', 'onkeydown = ({ key }) => { heard = key }; 1');
  await agent.run('sendKeys', 'failed', { keys: 'Escape' });
  assert.equal(await read('failed', 'heard'), 'Escape');
});

test('a page has heard what keys select before the next key comes', async () => {
  const { indexOf } = await open('selected', '/fields');
  await agent.run('focus', 'selected', { index: indexOf('editor') });
  // Browsers report a changed selection a little later and not within the key press. The handler
  // of Delete copies what had been reported by then, so it would miss the selection if the keys
  // came too close together.
  await read(
    'selected',
    `document.onselectionchange = () => { selected = String(getSelection()); };
      onkeydown = ({ key }) => { if (key === 'Delete') deleted = selected; }; 1`,
  );
  // Both keys go in one call, so the pause between them has to come from the agent.
  await agent.run('sendKeys', 'selected', { keys: ['Control+a', 'Delete'] });
  assert.equal(await read('selected', 'deleted'), 'old words');
});

test('a form is filled until its page changes', async () => {
  const { indexOf, token } = await open('form', '/form');
  const numbers = Array.from({ length: 30 }, (_, at) => at + 1);
  const fields = numbers.map((number) => ({ index: indexOf(`field-${number}`), text: `new ${number}`, delayMs: 0 }));
  const filled = await agent.run('fillForm', 'form', { fields, _quorDecisionToken: token });
  assert.deepEqual(
    [filled.status, filled.completedCount, filled.observation.elements.length > 29],
    ['completed', 30, true],
  );
  const held = await read('form', '[...document.querySelectorAll("input")].map(({ value }) => value).join()');
  assert.equal(held, numbers.map((number) => `new ${number}`).join());

  await read('form', 'document.querySelector("#field-2").oninput = () => { location.href = "/next" }; 1');
  // The second field now leads away as soon as it is typed into. Two fields are answered for, the
  // second is named as the failed one, and the other 28 aren't tried, since their indexes belong
  // to the page that was left.
  const left = await agent.run('fillForm', 'form', { fields });
  assert.deepEqual(
    [left.status, left.fields.length, left.failedIndex, left.effect],
    ['partial', 2, fields[1]!.index, 'navigation'],
  );
});
