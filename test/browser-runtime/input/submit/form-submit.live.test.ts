// A page that changes under the agent's hands: SWAPS=200 makes the run long, SWAP_SEED repeats it.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { randomOf } from '../../../harness/random.js';
import { type Site, startSite } from '../../../harness/site.js';
import { together } from '../../../harness/together.js';
import { PANE, until } from '../../../workbench/host/running-browser.js';
import { type Agent, startAgent } from '../../agent.js';
import { frameworkPages } from '../../frameworks.js';

/**
 * Eight rounds take each of the six kinds of change at least once, and the first two twice.
 */
const SWAPS = Number(process.env.SWAPS ?? 8);
/**
 * The same seed repeats the order of random factors. The delays made from them can still differ
 * between runs, because they are scaled by a measured time.
 */
const SEED = Number(process.env.SWAP_SEED ?? 1);

const FORM = `<form id="form" action="/pay" method="post"><input name="to" aria-label="To">
  <input name="sum" aria-label="Sum"><button id="send">Pay</button></form>`;
/** The timer of a worker runs on in hidden pages. */
const SWAPPING = `<title>Pay</title>${FORM}<script>
  const swaps = {
    button: () => { send.outerHTML = '<button formaction="/wrong">Pay</button>' },
    wording: () => { send.textContent = 'Delete' },
    action: () => { form.action = '/wrong' },
    value: () => { form.elements.to.value = 'Mallory' },
    form: () => { const copy = form.cloneNode(true); copy.action = '/wrong'; form.replaceWith(copy) },
    cover: () => { document.body.insertAdjacentHTML('beforeend',
      '<form action="/wrong" method="post"><button style="position: fixed; inset: 0; width: 100%">Yes</button></form>') },
  };
  const source = 'onmessage = ({ data }) => setTimeout(postMessage, data, 0)';
  const clock = new Worker(URL.createObjectURL(new Blob([source])));
  const swapIn = (kind, ms) => { clock.onmessage = swaps[kind]; clock.postMessage(ms) };
</script>`;

/**
 * The form is left open on purpose, so that each case can add its own button and further fields
 * inside it. `more` goes into the tag of the input, as attributes.
 */
const field = (more = '') => `<form action="/pay" method="post"><input name="to" aria-label="To" ${more}>`;
const button = '<button>Pay</button>';
/** What the page shows, and what comes of "Ann" in the field and a press on "Pay". */
const CASES: Record<string, [html: string, outcome: string]> = {
  'in a frame of another site': [
    `<iframe id="other"></iframe><script>other.src = 'http://b.localhost:' + location.port + '/simple' + location.search</script>`,
    'to=Ann',
  ],
  'in a shadow tree': [
    `<p id="host"></p><script>host.attachShadow({ mode: 'open' }).innerHTML = '${field()}${button}'</script>`,
    'to=Ann',
  ],
  'an input as a button': [`${field()}<input type="submit" value="Pay">`, 'to=Ann'],
  'a picture as a button': [`${field()}<input type="image" name="at" alt="Pay">`, 'to=Ann&at.x=20&at.y=8'],
  'a button named by a label': [`${field()}<button aria-label="Pay">&gt;</button>`, 'to=Ann'],
  'a button with an icon of letters': [`${field()}<button><i aria-hidden="true">lock</i> Pay</button>`, 'to=Ann'],
  'a made button': [
    `${field()}<div role="button" tabindex="0" onclick="this.closest('form').submit()">Pay</div>`,
    'to=Ann',
  ],
  'fields called like what a form knows': [
    `${field()}<input name="action" hidden><input name="method" hidden><input name="parentElement" hidden>${button}`,
    'to=Ann&action=&method=&parentElement=',
  ],
  'looks that change': [
    `${field(`oninput="this.className = 'good'; this.style.color = 'green'; this.setAttribute('value', this.value); count.textContent = 3"`)}
     <button onmousedown="this.append(document.createElement('span'))">Pay</button></form><p id="count">0</p>`,
    'to=Ann',
  ],
  'a form of React': [
    `<div id="root"></div><script src="/react.js"></script><script>
      const { createElement: h, useState } = React;
      const App = () => {
        const [value, setValue] = useState('');
        const onChange = ({ target }) => setValue(target.value);
        return h('form', { action: '/pay', method: 'post' },
          h('input', { name: 'to', 'aria-label': 'To', value, onChange }), h('button', null, 'Pay'));
      };
      ReactDOM.createRoot(root).render(h(App));</script>`,
    'to=Ann',
  ],
  'suggestions that come up': [
    `${field(`oninput="this.form.after(Object.assign(document.createElement('ul'), { role: 'listbox' }))"`)}${button}`,
    'FORM_SUBMIT_DOM_MUTATED',
  ],
  'a field that changes its text': [
    `${field(`oninput="this.value = 'Anna'"`)}${button}`,
    'FORM_FIELD_READBACK_MISMATCH',
  ],
  'a field that is missing': [`${field()}<input name="sum" required>${button}`, 'sum: Please fill out this field.'],
  'a button that is off': [`${field()}<button aria-disabled="true">Pay</button>`, 'ELEMENT_DISABLED'],
  'a field with suggestions': [`${field('role="combobox"')}${button}`, 'UNSUPPORTED_FORM_FIELD'],
};
/**
 * These names must be keys of `swaps` in the swapping page, since a round passes one of them to
 * `swapIn` there.
 */
const KINDS = ['button', 'wording', 'action', 'value', 'form', 'cover'];

let agent: Agent;
let site: Site;
/** What each page has sent, by the query of its address. */
const sent = new Map<string, string[]>();
/**
 * A page that has sent nothing gives an empty list, so "nothing was sent" can be compared like any
 * other outcome.
 */
const sentBy = (query: string) => sent.get(query) ?? [];
/**
 * The moment of the latest post, on the clock of this process. The last test measures from it how
 * long a submission takes.
 */
let sentAt = 0;
before(async () => {
  type Answer = Exclude<Parameters<typeof startSite>[0], undefined>[string];
  // The URL of a request is only a path, which `URL` can't parse without a base. The base itself
  // plays no part in the result.
  const queryOf = (request: { url?: string | undefined }) => new URL(request.url!, 'http://site').search;
  // Serves either a fixed page or one that is built from the query.
  const show =
    (html: string | ((query: string) => string)): Answer =>
    (request, response) => {
      const query = queryOf(request);
      const page = typeof html === 'string' ? html : html(query);
      // Adds the query of the page to each `/pay` and `/wrong` in it, also inside scripts. On
      // `/case?3` the form then posts to `/pay?3`, and the post is stored under the page that sent
      // it. Without this, sessions that run at the same time would mix their posts.
      response.writeHead(200, { 'Content-Type': 'text/html' }).end(page.replaceAll(/\/(pay|wrong)/g, `$&${query}`));
    };
  // The name goes before the body, so a post to the wrong address reads 'WRONG to=Ann' and fails a
  // comparison with 'to=Ann'.
  const receive =
    (name: string): Answer =>
    (request, response, body) => {
      const query = queryOf(request);
      // Posts are appended and not replaced, so a form that is sent twice leaves two entries.
      sent.set(query, [...sentBy(query), name + body]);
      sentAt = performance.now();
      response.writeHead(200, { 'Content-Type': 'text/html' }).end('<title>Thanks</title>Thanks');
    };
  // For `/case` the number after the question mark is the position in `CASES`, which the first
  // test passes in the same order. On `/beside` the fixed element covers the page from 40% of its
  // height down, clear of the form at the top, and a press on it sets the title.
  site = await startSite({
    ...frameworkPages,
    '/case': show((query) => `<title>Case</title>${Object.values(CASES)[Number(query.slice(1))]![0]}`),
    '/simple': show(field() + button),
    '/beside': show(
      `${field()}${button}</form><b style="position: fixed; inset: 40% 0 0" onclick="document.title = 'Pressed'"></b>`,
    ),
    '/swapping': show(SWAPPING),
    '/watched':
      show(`${field('id="to"')}${button}</form><iframe name="inner" srcdoc="<input id=to>"></iframe><p id="host"></p>
      <script>tree = host.attachShadow({ mode: 'closed' }); tree.innerHTML = '<div><input></div>'</script>`),
    '/pay': receive(''),
    '/wrong': receive('WRONG '),
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

interface Element {
  index: number;
  text: string;
}

/** What to send for a form whose fields and button are called like this. */
async function planOf(session: string, fields: Record<string, string>, submit: string) {
  const { elements, __quorDecisionToken } = await agent.run('observe', session);
  // The name must equal the listed text exactly. If it isn't found, the message shows what was
  // listed.
  const indexOf = (name: string) => {
    const found = (elements as Element[]).find(({ text }) => text === name);
    assert.ok(found, `${name} is not among ${JSON.stringify(elements)}`);
    return found.index;
  };
  // The token and the indexes come from the same observation, and the plan carries them together.
  return {
    _quorDecisionToken: __quorDecisionToken,
    fields: Object.entries(fields).map(([name, text]) => ({ index: indexOf(name), text, typingMode: 'fast' })),
    submit: { index: indexOf(submit) },
  };
}

test('a form is sent by whatever serves as its button, and not when the page makes something else of it', async () => {
  // `entries()` gives one iterator, which the three workers below share. Each loop takes the next
  // case from it, so no case runs twice; with an array, each worker would go through the whole
  // list.
  const cases = Object.entries(CASES).entries();
  // Several at once, since most of the time is the page's.
  const work = async (session: string) => {
    await agent.run('newTab', session, { url: site.url('/empty') });
    for (const [at, [name, [, expected]]] of cases) {
      await agent.run('navigate', session, { url: site.url(`/case?${at}`) });
      // A page can be used before its frames are whole.
      await agent.run('settle', session, { networkIdleMs: 0 });
      // `ask` is used because several cases are meant to be refused, and the error code must then
      // be read from the body.
      const { body } = await agent.ask('formSubmit', session, await planOf(session, { To: 'Ann' }, 'Pay'));
      // A refusal has no result, so the status falls back to 'refused' and the code is the one of
      // the body. With a result, its own status and code count.
      const { status = 'refused', errorCode = body.errorCode, submit } = body.result ?? {};
      // Of a completed submission only the part of the message after the dash is told, such as
      // 'sum: Please fill out this field.' Without a message nothing is told, and only the posts
      // count.
      const told = status === 'completed' ? submit.result.message?.replace(/.* – /, '') : errorCode;
      // What the agent tells and what the server received form one list, which must have exactly
      // one entry. A reported error together with a post, or two posts, would therefore fail.
      const outcome = [...(told ? [told] : []), ...sentBy(`?${at}`)];
      assert.deepEqual(outcome, [expected], `${name}: ${status}`);
    }
  };
  await together(work('one'), work('two'), work('three'));
});

test('the watch over a form tells what a press could meet from what typing does, and leaves nothing behind', async () => {
  const { run, runtime } = agent;
  await run('newTab', 'watch', { url: site.url('/watched') });
  await run('settle', 'watch');
  await run('observe', 'watch');
  const entry = runtime.workbenches.get('watch')!;
  // Four remain without the frame itself: the field and the button of the page, the input inside
  // the frame, and the input in the closed shadow tree.
  const elements = entry.selectorMap.snapshot().elements.filter(({ tag }) => tag !== 'iframe');
  assert.equal(elements.length, 4);
  const evaluate = async (expression: string) =>
    (await entry.client.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
  // The markup is put between single quotes in the script, so it must not contain any itself.
  const add = (root: string, html: string) => `${root}.insertAdjacentHTML('beforeend', '${html}')`;
  // The rows run one after another in the same page, and some need what an earlier one has made:
  // the fourth changes the paragraph that the third adds. What must not count as a change is what
  // typing brings about, a passing focus ring, and plain words outside the form. Changes to the
  // form, a list of suggestions, additions in the closed tree and a layer over the page must
  // count.
  const changes: [script: string, isChange: boolean][] = [
    [
      "for (const each of [to, inner.to]) { each.value = 'x'; each.setAttribute('value', 'x'); each.className = 'x'; each.style.color = 'red'; each.focus() }",
      false,
    ],
    [`${add('document.body', '<i id="__quor_focus_ring"><button></button></i>')}; __quor_focus_ring.remove()`, false],
    [add('document.body', '<p id="plain">Words</p>'), false],
    ["plain.firstChild.data = 'Other words'; plain.hidden = true", false],
    [add('to.form', 'Words'), true],
    ["to.form.action = '/other'", true],
    [add('document.body', '<ul role="listbox"></ul>'), true],
    [add('inner.document.body', '<ul role="listbox"></ul>'), true],
    [add('tree.firstChild', '<b>Words</b>'), true],
    [add('document.body', '<p style="position: fixed; z-index: 3">Words</p>'), true],
  ];
  for (const [script, isChange] of changes) {
    // Each script gets a fresh watch, so that a change made by an earlier row isn't counted again.
    const watch = await runtime._installFormSubmitMutationWatch(entry, elements);
    await evaluate(script);
    const readings = await runtime._readFormSubmitMutationWatch(entry, watch);
    await runtime._disposeFormSubmitMutationWatch(entry, watch);
    // One changed reading among those returned is enough.
    assert.equal(
      readings?.some(({ changed }) => changed),
      isChange,
      `${script}: ${JSON.stringify(readings)}`,
    );
  }
  // Looks for property names with "FormSubmit" on the window and on both fields. After the last
  // watch is disposed of, none may be left.
  const left =
    '[window, to, inner.to].flatMap(Object.getOwnPropertyNames).filter((name) => /FormSubmit/.test(name)).join()';
  assert.equal(await evaluate(left), '');

  // The watched field is removed while the watch is on. The check must then reject with its own
  // code instead of passing as unchanged.
  const lost = await runtime._installFormSubmitMutationWatch(entry, elements);
  await evaluate('to.remove()');
  const expected = { code: 'FORM_SUBMIT_MUTATION_WATCH_UNAVAILABLE' };
  await assert.rejects(runtime._assertFormSubmitMutationWatch(entry, lost), expected);
  // An element that carries nothing to find it by can't be watched, and fails with the same code
  // at installation.
  await assert.rejects(runtime._installFormSubmitMutationWatch(entry, [{}]), expected);
});

test('nothing is sent once the turn has ended, nor for what could send the form by itself', async () => {
  const { run, ask, runtime } = agent;
  await run('newTab', 'turns', { url: site.url('/simple?turns') });
  await run('settle', 'turns');
  await run('beginControl', 'turns', { controlId: 'one' });
  // This plan is the base of each refused variant, and is then sent as it is, with the same token
  // and indexes.
  const plan = await planOf('turns', { To: 'Ann' }, 'Pay');
  // Each row spoils one thing in a plan that is otherwise good. The line break after "Ann" is
  // refused because a typed Enter could send the form without the press on its button.
  const refusals: [params: object, code: string][] = [
    [{ ...plan, _quorDecisionToken: undefined }, 'BROWSER_DECISION_TOKEN_REQUIRED'],
    [{ ...plan, fields: [] }, 'INVALID_FORM_FIELDS'],
    [{ ...plan, fields: [{ ...plan.fields[0], text: 'Ann\n' }] }, 'INVALID_FORM_FIELDS'],
    [{ ...plan, fields: [...plan.fields, ...plan.fields] }, 'DUPLICATE_FORM_INDEX'],
    [{ ...plan, submit: { index: 0 } }, 'INVALID_FORM_SUBMIT_INDEX'],
    [{ ...plan, submit: { ...plan.submit, expected: { text: 'Cancel' } } }, 'CLICK_TARGET_MISMATCH'],
  ];
  for (const [params, code] of refusals) assert.equal((await ask('formSubmit', 'turns', params)).body.errorCode, code);

  // The runtime is shared by the tests, so the original is kept here and put back once the form
  // has been tried.
  const inspect = runtime._inspectPinnedFormSubmitTarget;
  let looks = 0;
  // Calls the real inspection with the same `this` and arguments, and only counts the calls. At
  // the third one control ends, after the fields are filled but before the button is pressed.
  runtime._inspectPinnedFormSubmitTarget = async function (...args) {
    const inspection = await inspect.apply(this, args);
    looks += 1;
    // The last look before the press.
    if (looks === 3) await run('endControl', 'turns', { controlId: 'one' });
    return inspection;
  };
  const { submit } = await run('formSubmit', 'turns', plan);
  runtime._inspectPinnedFormSubmitTarget = inspect;
  // The submission counts as skipped and not as failed, and the server has received nothing.
  assert.deepEqual([submit.status, submit.errorCode, sentBy('?turns')], ['skipped', 'FORM_SUBMIT_CANCELLED', []]);
});

test('what changes right before the press is not sent, and what the user presses elsewhere then reaches the page', async () => {
  const { run, runtime, engine, state, browser } = agent;
  await run('newTab', 'user', { url: site.url('/empty') });
  const tab = runtime._activeTabId('user');
  // Shows the tab in the pane of the window, so that a click at window coordinates can land on the
  // page.
  browser.handlers['quor:browser:present']({ id: tab, rect: PANE, ownerId: 'ui' });
  const { client } = runtime.workbenches.get(tab)!;
  const evaluate = async (expression: string) => (await client.send('Runtime.evaluate', { expression })).result.value;
  const dispatch = runtime._dispatchClickSequence;
  const outcomes: unknown[] = [];
  // Each act stands for one thing that can happen at the last moment. The first changes the filled
  // value. The second moves the fixed element up to the top, over the button. The third is a real
  // click 20 pixels inside the lower right corner of the pane, where that element already lies,
  // and it waits until the takeover is noted.
  for (const act of [
    () => evaluate(`document.forms[0].elements.to.value = 'Mallory'`),
    () => evaluate(`document.querySelector('b').style.top = 0`),
    async () => {
      await engine.test.clickAt(state.window!, PANE.x + PANE.width - 20, PANE.y + PANE.height - 20);
      await until('the takeover', () => runtime._isInterventionPending('user'));
    },
  ]) {
    // Each round starts from a freshly loaded page, so neither the value, the layer nor the title
    // of the previous round is left.
    await run('navigate', 'user', { url: site.url('/beside?user') });
    const plan = await planOf('user', { To: 'Ann' }, 'Pay');
    // Puts the act after the given `beforeClick` and before the press itself. A change at this
    // point comes too late for what `beforeClick` has checked, so the click has to be stopped by
    // what follows it.
    runtime._dispatchClickSequence = function (entry, x, y, sessionId, guard, beforeClick) {
      return dispatch.call(this, entry, x, y, sessionId, guard, async (place) => {
        await beforeClick!(place);
        await act();
      });
    };
    const { submit } = await run('formSubmit', 'user', plan);
    // The page has no title of its own, so 'Pressed' means that a press reached the fixed element,
    // and an empty title that none did.
    outcomes.push([submit.errorCode, await evaluate('document.title')]);
  }
  runtime._dispatchClickSequence = dispatch;
  const stopped = ['FORM_SUBMIT_CLICK_UNSAFE', ''];
  // In the first two rounds the agent's own press must not land on the element either. In the
  // third, the click of the user goes through although the agent's is held back.
  assert.deepEqual(outcomes, [stopped, stopped, ['HUMAN_INTERVENTION_PENDING', 'Pressed']]);
  assert.deepEqual(sentBy('?user'), []);
});

test(`a form that changes at ${SWAPS} moments is sent once as it was checked, or not at all`, async () => {
  const { run, ask, runtime } = agent;
  const random = randomOf(SEED);
  const outcomes: Record<string, number> = {};
  await run('newTab', 'swaps', { url: site.url('/swapping') });
  // No observation tells where a form leads, so that what was checked is what the first look at the button has found.
  let looked = () => {};
  // Wrapped to learn when the button is first looked at. `looked` is set anew in each round, while
  // the wrapper stays.
  const inspect = runtime._inspectPinnedFormSubmitTarget;
  runtime._inspectPinnedFormSubmitTarget = async function (...args) {
    const inspection = await inspect.apply(this, args);
    looked();
    return inspection;
  };
  // The longest delay in milliseconds. Once a form has been sent, it becomes 1.1 times the
  // measured way from first look to post: if that took 400 ms, the next delay lies between 0 and
  // 440.
  let span = 2000;
  for (let round = 0; round < SWAPS; round++) {
    // A query of its own keeps the posts of each round apart.
    const query = `?swap${round}`;
    await run('navigate', 'swaps', { url: site.url(`/swapping${query}`) });
    const plan = await planOf('swaps', { To: 'Ann', Sum: '10' }, 'Pay');
    const kind = KINDS[round % KINDS.length]!;
    const ms = Math.round(random() * span);
    const { client } = runtime.workbenches.get('swaps')!;
    let lookedAt = 0;
    // Starts the timer in the page at the first look, then replaces itself with an empty function
    // so that later looks don't start it again. The call isn't awaited, since that would hold up
    // the submission being timed, and its failure is ignored because the page may be left before
    // it answers.
    looked = () => {
      lookedAt = performance.now();
      client.send('Runtime.evaluate', { expression: `swapIn('${kind}', ${ms})` }).catch(() => {});
      looked = () => {};
    };
    const { body } = await ask('formSubmit', 'swaps', plan);
    const { submit = { status: 'refused', reason: body.errorCode }, status } = body.result ?? {};
    const posted = sentBy(query);
    // Most moments are to lie before the form is sent, however busy the machine is.
    if (posted.length) span = 1.1 * (sentAt - lookedAt);
    // Names the seed, the round, the kind and the delay, which are needed to look into a failure
    // that depends on timing.
    const seen = `seed ${SEED}, round ${round}: ${kind} after ${ms} ms: ${JSON.stringify({ submit, posted })}`;
    // Completed means exactly one post with the checked values. A post to the wrong address,
    // another name, a second post, or a post after a reported failure all break this.
    assert.deepEqual(posted, status === 'completed' ? ['to=Ann&sum=10'] : [], seen);
    const outcome = `${kind} ${submit.status} ${submit.reason ?? ''}`;
    outcomes[outcome] = (outcomes[outcome] ?? 0) + 1;
  }
  if (SWAPS > 50) console.log(outcomes);
});
