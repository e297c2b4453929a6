/*
 * Observes pages of a local site in a real browser and checks that the result agrees with what the
 * page shows and with what the engine says about it. The tests share one agent and one site, so
 * each opens a session under a name of its own; open() waits for the page and returns the function
 * that observes it. Frames get other localhost names, which makes them other sites with targets of
 * their own. To change a page between two looks, or to watch and replace protocol commands, the
 * tests use the client of the session's workbench directly.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import {
  type AccessibilitySummary,
  capturedElements,
  hasContentSizes,
  type SnapshotCapture,
  snapshotCaptureParams,
} from '../../../src/browser-runtime/dom/index.js';
import { type Site, startSite } from '../../harness/site.js';
import { type Agent, startAgent, untilLoaded } from '../agent.js';

/**
 * The port is known only when the site runs, so a script in the page fills in the source. It
 * reaches the frame through its id as a global variable, so the id has to be a valid name in
 * JavaScript.
 */
const frame = (id: string, path: string, host: string) =>
  `<iframe id="${id}"></iframe><script>${id}.src = 'http://${host}:' + location.port + '${path}'</script>`;

/**
 * Brings together elements whose role, name or state is not plain from their tag. The input in the
 * legend, for instance, stays enabled within the disabled fieldset while the Save button does not,
 * and one table holds data while the other serves only for layout.
 */
const WIDGETS = `<h1>Orders</h1><h2 aria-level="4">Today</h2><a href="/">Home</a><a href="/" aria-disabled="true" accesskey="h">Help</a>
  <button disabled>Off</button><button aria-pressed="mixed">Bold</button><button aria-expanded="false">More</button>
  <button aria-keyshortcuts="Control+K" aria-busy="true"><svg width="9" height="9"><title>Find</title></svg></button>
  <form><fieldset disabled><legend>Address <input name="a"></legend><button>Save</button></fieldset>
    <label><input type="checkbox" checked> News</label> <label for="name">Name</label><input id="name" required value="Ann">
    <input type="radio" required aria-label="One"><input type="file"><input type="range" max="5">
    <select><option>a<option selected>b</select><select multiple><option selected>c</select><textarea>Words</textarea></form>
  <details open><summary>Why</summary>So</details><dialog open aria-label="Sure?"><button>Yes</button></dialog>
  <div role="tablist"><div role="tab" aria-selected="true" tabindex="0">First</div><div role="tab">Second</div></div>
  <ul><li>One<ul><li>Two</li></ul></li></ul><div role="switch" aria-checked="true" tabindex="-1">Dark</div><hr>
  <table border="1"><caption>Sums</caption><tr><th>Name<td>1</table><table><tr><td>Only laid out</table>
  <div aria-live="polite">News</div><div role="alert">Late</div><div inert><button>Not now</button></div>
  <div aria-hidden="true"><a href="/">Hidden</a></div><div contenteditable><p>Letter</p></div>
  <div id="open"><i>In its slot</i></div><div id="sealed"><b>In its slot</b></div><script>
    open = document.getElementById('open').attachShadow({ mode: 'open' });
    open.innerHTML = '<button>In the open</button><slot></slot>';
    sealed.attachShadow({ mode: 'closed' }).innerHTML = '<button>In the closed</button><slot></slot>';
  </script>`;

let agent: Agent;
let site: Site;
let isDrawn: () => void;
/**
 * Joins two routes of the site: a request for /drawn resolves it, and /rest does not answer before
 * that. It resolves only once, so a second load of /late would no longer be held up.
 */
const drawn = new Promise<void>((resolve) => {
  isDrawn = resolve;
});
before(async () => {
  // The frames are nested, each on another host: /shop holds /first, that holds /second, and that
  // holds /third. The word Hidden stands only in what must not be shown, so a single search for it
  // covers the button without display and the invisible frame.
  site = await startSite({
    '/shop': `<title>Shop</title><h1>Pens</h1>
      <a href="/blue">Blue pen</a> <button id="buy">Buy</button> <button style="display: none">Hidden</button>
      <div id="host"></div> ${frame('first', '/first', 'b.localhost')}
      <input type="password" value="secret" aria-label="Code"><p>After the frame</p>
      <style>#counter { visibility: hidden }</style>${frame('counter', '/counter', 'f.localhost')}
      <script>host.attachShadow({ mode: 'closed' }).innerHTML = '<button>In the shadow</button>'</script>`,
    '/counter': '<p>Hidden</p><button>Hidden</button>',
    '/others': '<p>Others</p><button>Four</button>',
    '/first': `<p>First</p><button>One</button>${frame('second', '/second', 'c.localhost')}`,
    '/second': `<p>Second</p><button>Two</button>${frame('third', '/third', 'd.localhost')}`,
    '/third': '<p>Third</p><button>Three</button>',
    // As old libraries do.
    '/widgets': `${WIDGETS}<script>
      Array.prototype.toJSON = () => 'list';
      Element.prototype.getAttribute = Element.prototype.matches = () => 'true';
    </script>`,
    '/boxes': `<style>div { width: 90px; height: 40px; overflow: auto; border: 2px solid }</style>
      <div id="down">Some<p>words</p>below</div><div dir="rtl"><p style="width: 300px">Wide</p></div>
      <div style="zoom: 1.3"><p>Large</p><button>Send</button></div><span>Line</span><textarea>1\n2\n3\n4</textarea>
      <script>for (const box of document.querySelectorAll('div')) box.scrollBy(-20, 11)</script>`,
    '/sealed': `<input aria-label="Name"><div id="host"></div><script>host.attachShadow({ mode: 'closed' }).innerHTML =
      '<div style="height: 50px; overflow: auto"><p style="height: 200px">Terms</p></div>'</script>`,
    // Its table is drawn before it gets the lines that make it one of data.
    '/late': `<script>requestAnimationFrame(() => requestAnimationFrame(() => fetch('/drawn')))</script>
      <table><tr><td>Pen<td>2<tr><td>Ink<td>3</table><script src="/rest"></script><style>td { border: 1px solid }</style>`,
    '/rest': (_request, response) => {
      // The parser stops at this script, so the table is drawn without the style that follows it.
      // Two animation frames later the page asks for /drawn, which lets this answer go and the
      // borders appear.
      drawn.then(() => response.end());
    },
    '/drawn': (_request, response) => {
      isDrawn();
      response.end();
    },
    '/asks': `${frame('pay', '/third', 'b.localhost')}<dialog id="ask">Sure?<button>Yes</button></dialog>`,
    '/hung': `<button>Here</button>${frame('stuck', '/stuck', 'e.localhost')}`,
    '/stuck': '<button>Never</button><script>onload = () => { for (;;); }</script>',
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

async function open(session: string, path: string, { loads = true } = {}) {
  await agent.run('newTab', session, { url: site.url(path) });
  await agent.run('settle', session);
  // The page at /hung has a frame that loops for ever in its load handler, so its test does
  // without this wait.
  if (loads) await untilLoaded(agent, session);
  return (params: object = {}) => agent.run('observe', session, params);
}

/** The number that stands at the words, or at what holds them. */
function indexOf(text: string, words: string): number {
  // Takes the lines up to the first one with the words and goes back to the nearest that has a
  // number: with "[12]<button />" above "Buy", the answer is 12. If the words or a number are
  // missing the result is NaN, which fails a check for more than 0.
  const lines = text.split('\n');
  const above = lines.slice(0, lines.findIndex((line) => line.includes(words)) + 1);
  return Number(above.findLast((line) => /\[\d+\]</.test(line))?.match(/\[(\d+)\]/)?.[1]);
}

test('a page reads in its order, its frames of other sites too, and each control has a number', async () => {
  const observe = await open('shop', '/shop');
  const compact = { domFormat: 'compact' };
  const { text, elements, title, flatText, selectorGeneration } = await observe(compact);
  assert.equal(title, 'Shop');
  const order = [
    'Pens',
    'Blue pen',
    'Buy',
    'In the shadow',
    'First',
    'One',
    'Second',
    'Two',
    'Third',
    'Three',
    'After the frame',
  ];
  const places = order.map((words) => text.indexOf(words));
  assert.deepEqual(
    places.toSorted((a, b) => a - b),
    places,
    text,
  );
  // Words that are missing have the place -1, and at the head of the list that would still count
  // as sorted.
  assert.ok(!places.includes(-1), text);
  assert.doesNotMatch(text, /Hidden/);
  const names = ['Blue pen', 'Buy', 'In the shadow', 'One', 'Two', 'Three'];
  for (const name of names) assert.ok(indexOf(text, name) > 0, `${name} has no number:\n${text}`);
  // The flat text has to reach the innermost frame as well.
  assert.match(flatText, /Three/);

  // The page changes, and what was there keeps its number.
  const { client } = agent.runtime.workbenches.get('shop')!;
  // Kept from the first look, as the numbers that each later round has to show again.
  const numbers = names.map((name) => indexOf(text, name));
  for (let round = 0; round < 10; round++) {
    // The new button goes in front of Buy, so Buy and all that follows it move on by one place in
    // each round.
    await client.send('Runtime.evaluate', {
      expression: `buy.before(Object.assign(document.createElement('button'), { textContent: 'New${round}' }))`,
    });
    const next = await observe(compact);
    assert.deepEqual(
      names.map((name) => indexOf(next.text, name)),
      numbers,
    );
    assert.ok(!numbers.includes(indexOf(next.text, `New${round}`)));
  }
  // Each observation raises the generation by one: ten in the loop and this one make eleven.
  assert.equal((await observe()).selectorGeneration, selectorGeneration + 11);
  // The second name is Buy, so its number has to lead back to a button in the map that is kept for
  // the session.
  assert.equal(agent.runtime.workbenches.get('shop')!.selectorMap.get(numbers[1]!)?.tag, 'button');
  assert.ok(elements.length >= names.length);
});

test('a frame that goes to another site gives none of its old numbers to what is there', async () => {
  const observe = await open('swap', '/shop');
  // Includes the numbers of the elements inside the frames, which are the ones that must not come
  // back.
  const old = (await observe()).elements.map(({ index }: { index: number }) => index);
  const { client } = agent.runtime.workbenches.get('swap')!;
  const expression = `new Promise((done) => { first.onload = done; first.src = '${site.url('/others', 'g.localhost')}' })`;
  // Waits for the promise in the page, so the new document has loaded in the frame before the next
  // look.
  await client.send('Runtime.evaluate', { expression, awaitPromise: true });
  const { text } = await observe();
  assert.ok(indexOf(text, 'Four') > 0 && !old.includes(indexOf(text, 'Four')), text);
});

test('what a dialog covers in a frame can be read but not used, and has its number again afterwards', async () => {
  const observe = await open('asks', '/asks');
  const { client } = agent.runtime.workbenches.get('asks')!;
  const numbers = [];
  // The first expression changes nothing and gives the state to compare with. showModal() then
  // makes the rest of the page inert, the frame included, and close() ends that.
  for (const expression of ['0', 'ask.showModal()', 'ask.close()']) {
    await client.send('Runtime.evaluate', { expression });
    const { text, elements } = await observe({ domFormat: 'compact' });
    assert.match(text, /Three/);
    // Matches only if the numbered button stands directly above its text. While the dialog covers
    // the frame the text is there without a number, and the result is NaN.
    const index = Number(text.match(/\[(\d+)\]<button \/>\n\t*Three/)?.[1]);
    // A number in the text has to belong to exactly one listed element. NaN equals nothing, so the
    // covered button is expected in the list zero times.
    assert.equal(elements.filter((each: { index: number }) => each.index === index).length, index ? 1 : 0);
    numbers.push(index);
  }
  const [before, covered, after] = numbers;
  assert.ok(before && !covered && after === before, `${numbers}`);
});

test('a frame that never answers costs only itself', async () => {
  const observe = await open('hung', '/hung', { loads: false });
  // The observation has to come to an end although the frame's script never does, and the page
  // around it keeps its numbers.
  const { text, tabs } = await observe();
  assert.ok(indexOf(text, 'Here') > 0, text);
  assert.deepEqual(tabs, []);
});

test('a page that is too large to be captured is an error, and not an empty page', async (t) => {
  const observe = await open('large', '/shop');
  await observe();
  const { client } = agent.runtime.workbenches.get('large')!;
  // Bound before the method is replaced, since the mock would otherwise call itself for the
  // commands it passes on.
  const send = client.sendAny.bind(client);
  // Only the capture fails, with the code of a command that took too long; everything else still
  // reaches the browser. The earlier look has shown that this page can be observed when nothing
  // fails.
  t.mock.method(client, 'sendAny', (...[method, ...rest]: Parameters<typeof send>) =>
    method === 'DOMSnapshot.captureSnapshot'
      ? Promise.reject(Object.assign(new Error('late'), { code: 'CDP_COMMAND_TIMEOUT' }))
      : send(method, ...rest),
  );
  // ask() hands back the status and the body, so the failure can be examined here as an answer.
  const { status, body } = await agent.ask('observe', 'large');
  assert.notEqual(status, 200);
  assert.equal(body.errorCode, 'CDP_COMMAND_TIMEOUT');
});

test('an observation is of one document: whole, or of the next one, or an error', async () => {
  const observe = await open('moving', '/shop');
  const { client } = agent.runtime.workbenches.get('moving')!;
  for (let round = 0; round < 5; round++) {
    // The session starts on /shop and round 0 goes to /second, so each round leaves for the other
    // page.
    const path = round % 2 ? '/shop' : '/second';
    // Not awaited before the observation, so that both run at once. The evaluation may fail when
    // its document goes away, and that is no concern of this test.
    const going = client.send('Runtime.evaluate', { expression: `location.href = '${path}'` }).catch(() => {});
    const { status, body } = await agent.ask('observe', 'moving');
    await going;
    // An error is allowed, but only the one that says that the document changed.
    if (status !== 200) {
      assert.equal(body.errorCode, 'STALE_DOCUMENT');
      continue;
    }
    const { url, text, documentRevision } = body.result;
    // Words that belong to the other page: on /shop these are a line or an element that starts
    // with Second, on /second it is the blue pen.
    const other = new URL(url).pathname === '/shop' ? />Second|^\s*Second/m : /Blue pen/;
    // /shop has Second too, in a nested frame, so only the text before the first frame of another
    // target is searched.
    assert.doesNotMatch(text.split('|TARGET_FRAME')[0], other);
    assert.ok(documentRevision > 0);
  }
  await agent.run('settle', 'moving');
  assert.equal((await observe()).captcha.detected, false);
});

test('without a capture the page itself tells what it has', async () => {
  const observe = await open('plain', '/third');
  // The page has a single button, and a limit of 1 is still reported as truncated: reaching the
  // limit is enough.
  const result = await observe({ includeSnapshot: false, maxElements: 1 });
  assert.equal(result.elements.length, 1);
  assert.deepEqual([result.truncated, result.maxElements], [true, 1]);
  assert.match(result.text, /\[\d+\]<button/);
});

test("the page tells of its elements what the engine's accessibility tree does", async () => {
  // The page replaces getAttribute and matches on Element.prototype and gives arrays a toJSON. An
  // account that went through these would find 'true' for every attribute.
  await open('widgets', '/widgets');
  const { runtime } = agent;
  const entry = runtime.workbenches.get('widgets')!;
  const capture = async () =>
    (await entry.client.send('DOMSnapshot.captureSnapshot', snapshotCaptureParams())) as unknown as SnapshotCapture;
  const captured = [...capturedElements(await capture())];
  // Limits the comparison to the nodes that the capture has, and gives their tags for a readable
  // difference.
  const elements = new Map(captured.map(({ backendNodeId, tag }) => [backendNodeId, tag]));
  // The options of a closed list have no place in the page.
  const told = ({ byBackendNodeId }: AccessibilitySummary) =>
    [...byBackendNodeId].flatMap(([id, { role, name, value, attributes }]) =>
      elements.has(id) && role !== 'generic' && role !== 'option'
        ? { tag: elements.get(id), role, name, value, attributes }
        : [],
    );
  // Neither the order of the entries nor that of their keys matters for the comparison, so both
  // are sorted.
  const inOrder = (entries: object[]) => entries.map((each) => JSON.stringify(each, sortedKeys)).sort();
  const tree = await runtime._captureAccessibility(entry);
  // With a capture to go by, the page is asked about its own elements; the call above has none and
  // takes the engine's tree.
  const quick = await runtime._captureAccessibility(entry, undefined, capture);
  assert.deepEqual(inOrder(told(quick)), inOrder(told(tree)));
  assert.ok(quick.stats.nodeCount < tree.stats.nodeCount, 'without its texts');

  // Leaves after the page was asked, and before its capture.
  const expression = "(tabs => tabs.prepend(tabs.lastElementChild))(document.querySelector('[role=tablist]'))";
  // The capture is the moment between the page's answer and the picture of it, so the last tab is
  // moved to the front right there. The answer then no longer fits the order of the captured
  // elements.
  const changed = await runtime._captureAccessibility(entry, undefined, async () => {
    await entry.client.send('Runtime.evaluate', { expression });
    return capture();
  });
  // More nodes than in the quick account show that the engine's tree was used once the two did not
  // fit together.
  assert.ok(changed.stats.nodeCount > quick.stats.nodeCount, 'elements that have moved get no names of others');
});

test('a table that was drawn while its page loaded is shown as what it has become', async () => {
  const observe = await open('late', '/shop');
  // Gives the session a finished observation of another page before it goes on to the one that is
  // still being drawn.
  await observe();
  await agent.run('navigate', 'late', { url: site.url('/late') });
  // A row has its role only in a table that counts as data, and this one does so only since it has
  // borders.
  assert.match((await observe()).text, /\]<tr role="row"/);
});

test('a page tells how far its boxes scroll as the engine does', async () => {
  const observe = await open('boxes', '/boxes');
  const { runtime } = agent;
  const entry = runtime.workbenches.get('boxes')!;
  const capture = async (includeDOMRects: boolean) => {
    // The engine adds the sizes of the boxes only on request, so the same capture can be taken
    // without them and with them.
    const params = { ...snapshotCaptureParams(), includeDOMRects };
    return (await entry.client.send('DOMSnapshot.captureSnapshot', params)) as unknown as SnapshotCapture;
  };
  const told = await capture(false);
  assert.ok(!hasContentSizes(told));
  // The callback hands over the capture made above, and the sizes that the page tells are written
  // into that very object. That is why told is read again below.
  await runtime._captureAccessibility(entry, undefined, async () => told);
  const sizesOf = ({ documents }: SnapshotCapture) => {
    const { clientRects, scrollRects } = documents![0]!.layout!;
    // Drops the left and top of each client rectangle and keeps its width and height; the scroll
    // rectangles are compared whole.
    return { client: clientRects!.map((rect) => rect.slice(2)), scroll: scrollRects };
  };
  const sizes = sizesOf(told);
  assert.deepEqual(sizes, sizesOf(await capture(true)));
  // The second number is how far a box is scrolled down. The script of the page scrolls its three
  // div boxes, so three are expected, which also rules out that two empty lists were found equal.
  assert.equal(sizes.scroll!.filter(([, top]) => top).length, 3);
  assert.match((await observe()).text, /pages below/);
});

test('one capture is enough, also of a page that was typed into and has a closed shadow tree', async (t) => {
  const observe = await open('sealed', '/sealed');
  // Typing comes before the count begins, since it needs a look of its own to find the number of
  // the field.
  await agent.run('type', 'sealed', { index: indexOf((await observe()).text, 'Name'), text: 'Ann' });
  const sent = t.mock.method(agent.runtime.workbenches.get('sealed')!.client, 'sendAny');
  // The page itself is short; what lies below is the 200 pixel text in the 50 pixel box of the
  // closed shadow tree.
  assert.match((await observe()).text, /pages below/);
  // Keeps the two costly kinds of command, captures and full accessibility trees. The comparison
  // then demands one capture and no tree.
  const looks = sent.mock.calls
    .map(({ arguments: [method] }) => method)
    .filter((method) => /Snapshot|Full/.test(method));
  assert.deepEqual(looks, ['DOMSnapshot.captureSnapshot']);
});

/**
 * JSON.stringify calls this for each value, also for those in the objects it returns, so keys are
 * sorted at every depth: role and name come out as name and role. Arrays turn into objects with
 * their positions as keys, which does no harm as both sides are treated alike.
 */
function sortedKeys(_key: string, value: unknown): unknown {
  return value && typeof value === 'object' ? Object.fromEntries(Object.entries(value).sort()) : value;
}
