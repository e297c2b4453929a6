/*
 * Puts small pieces of HTML into one page, has the agent click the element that reads "Go", and
 * compares what the page noticed with the outcome named in CASES. The script in COUNT runs in the
 * page and in its frames and posts a note to the top window for clicks it hears, marking those
 * that a script made. For each case clickAll shows the HTML, observes, clicks and then collects
 * the notes, and that order matters: the click needs the observation, and the notes are complete
 * only after a flush. Three tabs run through the cases side by side: in a pane, zoomed, and as
 * listed by the page.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../harness/site.js';
import { together } from '../../harness/together.js';
import { type Agent, startAgent } from '../agent.js';

/** Counts what the user's own hand could have done: clicks on the target, and presses on anything else. */
const COUNT = `<script>
  const note = (target, trusted) => top.postMessage({ note: (target ? 'hit' : 'miss') + (trusted ? '' : ' by script') }, '*');
  document.addEventListener('click', (event) => {
    const path = event.composedPath();
    const isTarget = path.some((node) => node.matches?.('#target, [for=target]'));
    if (!(path[0].control)) note(isTarget, event.isTrusted);
  }, true);
  addEventListener('message', ({ data }) => data === 'flush' && top.postMessage('flushed', '*'));
  addEventListener('load', () => top !== window && top.postMessage('ready', '*'));
</script>`;
/**
 * COUNT recognises the target by this id, and clickAll finds it by a text that begins with "Go",
 * so a case with its own markup has to keep both.
 */
const BUTTON = '<button id="target">Go</button>';

/**
 * The function show swaps the body and resolves once as many frames have reported 'ready' as the
 * HTML has iframes, at once if there are none. HOST: leads to this server under another host name,
 * PORT: to the port given in the page's hash. The set-up runs last, when its elements exist. In
 * tell, each frame is asked to answer a flush: messages from one window arrive in order, so its
 * earlier notes are in by then. The timeout at the end does the same for notes that the top window
 * posts to itself.
 */
const PAGE = `<!doctype html><style>body { margin: 20px; font: 16px sans-serif }</style><body><script>
  let notes = [];
  let [ready, flushed] = [() => {}, () => {}];
  addEventListener('message', ({ data }) => {
    if (data.note) notes.push(data.note);
    if (data === 'ready') ready();
    if (data === 'flushed') flushed();
  });
  async function show(html, setUp) {
    notes = [];
    let loaded = 0;
    const frames = (html.match(/<iframe/g) ?? []).length;
    const isReady = new Promise((resolve) => { ready = () => ++loaded === frames && resolve(); if (!frames) resolve(); });
    scrollTo(0, 0);
    document.body.innerHTML = html.replaceAll('HOST:', '//b.localhost:' + location.port)
      .replaceAll('PORT:', '//a.localhost:' + location.hash.slice(1));
    await isReady;
    setUp?.();
    document.body.getBoundingClientRect();
  }
  async function tell() {
    for (let at = 0; at < frames.length; at += 1) {
      await new Promise((done) => { flushed = done; frames[at].postMessage('flush', '*'); });
    }
    await new Promise((done) => setTimeout(done));
    return notes;
  }
</script>${COUNT}`;

/**
 * Fills the viewport of its own document, which for a cover inside a frame is just that frame.
 * Cases append further styles after a semicolon, such as pointer-events: none, which makes the
 * cover no obstacle to a press.
 */
const COVER = 'position: fixed; inset: 0; z-index: 9';

/** What the page shows, what it does besides, and what a click on "Go" leads to. */
const CASES: Record<string, [html: string, setUp: string, outcome: string]> = {
  'a plain button': [BUTTON, '', 'hit'],
  'in a form whose field bears the name of what leads out of it': [
    `<form onsubmit="return false"><input name="parentElement">${BUTTON}</form>`,
    '',
    'hit',
  ],
  'below the fold': [`<p style="height: 3000px"></p>${BUTTON}<p style="height: 3000px"></p>`, '', 'hit'],
  'in a menu that closes on the way there': [
    BUTTON,
    'onmousemove = () => { target.hidden = true; onmousemove = null }',
    'hit by script',
  ],
  'in a scrolled box': [
    `<div style="height: 100px; overflow: auto"><p style="height: 900px"></p>${BUTTON}<p style="height: 900px"></p></div>`,
    '',
    'hit',
  ],
  'in a row that its list uses for another thing once it is scrolled': [
    `<div id="list" style="height: 100px; overflow: auto"><div style="height: 5000px; position: relative">
      <p id="row" style="position: absolute; top: 150px"><i>Order 3</i> <span>${BUTTON}</span></p></div></div>`,
    `list.onscroll = () => {
      row.style.top = list.scrollTop + 150 + 'px';
      row.firstChild.textContent = 'Order ' + list.scrollTop;
    }`,
    'STALE_ELEMENT_REFERENCE',
  ],
  'below a list that grows once it is scrolled': [
    `<div><p style="height: 3000px"></p>${BUTTON}</div>`,
    `addEventListener('scroll', () => target.before('One more'), { once: true })`,
    'hit',
  ],
  'under a transform': [
    `<div style="transform: rotate(20deg) scale(1.4) translate(80px, 40px); width: 200px">${BUTTON}</div>`,
    '',
    'hit',
  ],
  'in a frame': [`<p>Above</p><iframe src="/frame" style="border: 7px solid; margin: 9px"></iframe>`, '', 'hit'],
  'in a frame of another site': [
    `<p>Above</p><iframe src="HOST:/frame" style="border: 7px solid; margin: 9px"></iframe>`,
    '',
    'hit',
  ],
  'in a frame of another origin of this site': ['<p>Above</p><iframe src="PORT:/frame"></iframe>', '', 'hit'],
  'covered in a frame of another origin of this site': ['<iframe src="PORT:/covered"></iframe>', '', 'hit by script'],
  'in a scaled frame': [
    `<iframe src="/frame" style="transform: scale(1.5); transform-origin: 0 0"></iframe>`,
    '',
    'hit',
  ],
  'below the fold of its frame': [`<p style="height: 2000px"></p><iframe src="HOST:/long"></iframe>`, '', 'hit'],
  'in an open shadow tree': ['<p id="host"></p>', `host.attachShadow({ mode: 'open' }).innerHTML = '${BUTTON}'`, 'hit'],
  'in a closed shadow tree': [
    '<p id="target"></p>',
    `target.attachShadow({ mode: 'closed' }).innerHTML = '<button>Go</button>'`,
    'hit',
  ],
  'a link over two lines': [
    `<div style="width: 260px">Words before the link <a id="target" href="#">Go on and on and on</a> and words after</div>`,
    '',
    'hit',
  ],
  'covered by a banner': [`${BUTTON}<div style="${COVER}; background: red">Cookies</div>`, '', 'hit by script'],
  'covered by a transparent layer': [`${BUTTON}<div style="${COVER}"></div>`, '', 'hit by script'],
  'covered by a layer that lets presses through': [
    `${BUTTON}<div style="${COVER}; pointer-events: none"></div>`,
    '',
    'hit',
  ],
  'covered for a moment': [
    `${BUTTON}<div id="cover" style="${COVER}">Loading</div>`,
    'setTimeout(() => cover.remove(), 300)',
    'hit',
  ],
  'covered in a closed shadow tree': [
    '<p id="target"></p>',
    `target.attachShadow({ mode: 'closed' }).innerHTML = '<button>Go</button><i style="${COVER}"></i>'`,
    'hit by script',
  ],
  'behind a sticky header': [
    `<div style="position: sticky; top: 0; height: 60px; background: gold">Head</div><p style="height: 900px"></p>${BUTTON}
     <p style="height: 3000px"></p>`,
    'scrollTo(0, target.offsetTop - 10)',
    'hit',
  ],
  'covered in its frame': [`<iframe src="/covered"></iframe>`, '', 'hit by script'],
  'covered in its frame of another site': [`<iframe src="HOST:/covered"></iframe>`, '', 'hit by script'],
  'moves for a while': [
    `<style>@keyframes slide { from { margin-left: 300px } }</style><div style="animation: slide 500ms linear">${BUTTON}</div>`,
    '',
    'hit',
  ],
  'moves when the pointer is on its way': [
    `<div id="space"></div>${BUTTON}`,
    `addEventListener('pointermove', () => { space.style.height = '200px' }, { once: true })`,
    'hit',
  ],
  'moves away right before the press': [
    `<div id="space"></div>${BUTTON}<p style="height: 90px" onclick="">Words</p>`,
    `addEventListener('pointerdown', () => { space.style.height = '90px' }, { once: true, capture: true })`,
    'hit',
  ],
  'shows a wave at the press': [
    '<button id="target" style="position: relative"><b>Go</b></button>',
    `const wave = document.createElement('i');
     wave.style = 'position: absolute; inset: 0';
     target.onpointerdown = () => target.append(wave)`,
    'hit',
  ],
  'moves away with the press': [
    `<a href="#wrong">Card<div id="space"></div>${BUTTON}</a>`,
    `target.onmousedown = () => { space.style.height = '90px' }`,
    'lost',
  ],
  'in a page that keeps clicks to itself': [
    BUTTON,
    `addEventListener('click', (event) => {
      notes.push('kept');
      event.stopImmediatePropagation();
    }, { once: true, capture: true })`,
    'kept',
  ],
  'gets covered as the pointer comes': [
    `${BUTTON}<div id="cover" style="${COVER}; display: none"></div>`,
    `addEventListener('pointermove', () => { cover.style.display = 'block' }, { once: true })`,
    'hit by script',
  ],
  'a custom checkbox': [
    `<style>#target { opacity: 0; position: absolute }</style>
     <input type="checkbox" id="target" aria-label="Go"><label for="target" style="padding: 20px; background: gold">Yes</label>`,
    '',
    'hit',
  ],
  'a checkbox that only its label shows': [
    `<style>#target { position: absolute; clip: rect(0 0 0 0); width: 1px; height: 1px; margin: -1px }</style>
     <p onmousedown="note(false, true)"><input type="checkbox" id="target" aria-label="Go"></p>
     <label for="target"><a href="#terms" onclick="note(false, true)">All our terms are mine too</a> Yes</label>`,
    '',
    'hit',
  ],
  'a checkbox that its page decides about': [
    '<input type="checkbox" id="target" aria-label="Go">',
    `document.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
    }, { once: true, capture: true })`,
    'hit',
  ],
};

/** Those that a page can list by itself, which is what the agent gets when no picture of the page can be had. */
const LISTED = [
  'a plain button',
  'under a transform',
  'in a frame',
  'in a frame of another site',
  'in a scaled frame',
  'in an open shadow tree',
  'a link over two lines',
  'covered in its frame',
  'covered in its frame of another site',
];

let agent: Agent;
let site: Site;
/** The same site by its name, and another origin. */
let neighbour: Site;
before(async () => {
  // Frames need COUNT as well: without its 'ready' message show would wait forever, and without
  // its answer to 'flush' so would tell. It leaves out a click whose innermost element is a label
  // with a control, because the browser then sends the control a click of its own and one press
  // would count twice.
  const inner = `${COUNT}<body style="margin: 0">`;
  // An iframe is 150px high unless told otherwise, so the 250px in '/long' put the button below
  // the fold of its frame.
  const frames = {
    '/frame': `${inner}<p>In the frame</p>${BUTTON}`,
    '/long': `${inner}<p style="height: 250px"></p>${BUTTON}`,
    '/covered': `${inner}${BUTTON}<div style="${COVER}"></div>`,
  };
  // The page with the cases is served here alone; the neighbour needs just the frames, which PORT:
  // addresses reach.
  site = await startSite({ '/cases': PAGE, ...frames });
  neighbour = await startSite(frames);
  agent = await startAgent();
  // Set once for the three tabs, since they share this runtime.
  Object.assign(agent.runtime, { operatingVisuals: false, postClickSettle: false });
});
after(async () => {
  await agent.stop();
  await site.close();
  await neighbour.close();
});

/** What became of a click in each case, on a tab of its own that the page has got ready for. */
async function clickAll(session: string, names: string[], look: object = {}): Promise<Record<string, string>> {
  const { run, ask, runtime } = agent;
  // Taken once per session, but its selectorMap is read anew after each observe, as the indexes of
  // one case mean nothing in the next.
  const entry = runtime.getWorkbench(session);
  const evaluate = async (expression: string) => {
    // Both show and tell are async, so the reply has to wait for their promise, and the notes have
    // to come back as plain data rather than as a reference to an array in the page.
    const request = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await entry.client.send('Runtime.evaluate', request);
    // An error thrown in the page arrives as part of an ordinary reply. Unless it is raised here,
    // a broken set-up would pass for a strange outcome of the click.
    if (exceptionDetails) throw new Error(JSON.stringify(exceptionDetails));
    return result.value;
  };
  const found: Record<string, string> = {};
  // The cases share one document, and show replaces just its body. A listener that a set-up puts
  // on window or document outlives its case unless it removes itself, hence { once: true } and the
  // handler that sets itself to null.
  for (const name of names) {
    const [html, setUp] = CASES[name]!;
    // The HTML goes in as a quoted string, the set-up as code in a function body, where it can use
    // the page's own names, such as notes, and elements by their id.
    await evaluate(`show(${JSON.stringify(html)}, () => { ${setUp} })`);
    // The token belongs to this very observation and goes along with the click below.
    const { __quorDecisionToken: _quorDecisionToken, text } = await run('observe', session, look);
    // The text may come from a label as well as from content, since the checkboxes carry
    // aria-label="Go". If nothing matches, the click is sent without an index, and the outcome
    // shows what came of that.
    const target = [...entry.selectorMap.items.values()].find((element) => /^Go/.test(element.text));
    const request = { index: target?.index, waitForDownload: false, _quorDecisionToken };
    // The raw body is wanted here because an error can be the right outcome: the row that its list
    // reuses has to end in STALE_ELEMENT_REFERENCE.
    const { body } = await ask('click', session, request);
    // A click that the agent itself reports as lost goes before an error code. This is what the
    // button that moves away with the press has to give.
    const failure = body.result?.clickLost ? 'lost' : body.errorCode;
    // Notes and failure are joined with commas, so a second click gives 'hit,hit' and does not
    // equal 'hit'; that is how the test proves there was exactly one. With no notes and no failure
    // the joined text is empty, and the reply and the observed text take its place to explain the
    // mismatch.
    found[name] =
      [...(await evaluate('tell()')), ...(failure ? [failure] : [])].join() ||
      `nothing: ${JSON.stringify(body)} of ${text}`;
  }
  return found;
}

test('each element gets one click of its own, whatever its page looks like', async () => {
  const all = Object.keys(CASES);
  // 'hit' stands for a trusted click on the target, 'hit by script' for one that a script made, as
  // is expected where a cover stays in the way.
  const expected = (names: string[]) => Object.fromEntries(names.map((name) => [name, CASES[name]![2]]));
  // The hash tells the page the neighbour's port, without which PORT: addresses could not be
  // filled in.
  const open = async (session: string) => {
    await agent.run('newTab', session, { url: site.url(`/cases#${neighbour.port}`) });
    await agent.run('settle', session);
    return agent.runtime.getWorkbench(session).webContents;
  };
  // The functions are called on the spot, so the three tabs are under way together, while within a
  // tab the cases follow one another.
  await together(
    (async () => {
      await open('shown');
      // It reaches out of the window, and its page is zoomed to fit.
      const rect = { x: 500, y: 400, width: 740, height: 600 };
      // The id is the name of the session, so its tab has to be open before it can be presented.
      await agent.browser.handlers['quor:browser:present']({ id: 'shown', rect, ownerId: 'ui' });
      assert.deepEqual(await clickAll('shown', all), expected(all), 'in a pane');
    })(),
    (async () => {
      // At this zoom one CSS pixel covers two of the view, so a position that is not converted
      // would miss the target.
      (await open('large')).setZoomFactor(2);
      assert.deepEqual(await clickAll('large', all), expected(all), 'zoomed');
    })(),
    (async () => {
      await open('listed');
      // Without a snapshot and a DOM document the elements come from what the page lists by
      // itself, which is why this tab runs just the cases in LISTED.
      const look = { includeSnapshot: false, includeDomDocument: false };
      assert.deepEqual(await clickAll('listed', LISTED, look), expected(LISTED), 'as the page lists them');
    })(),
  );
});
