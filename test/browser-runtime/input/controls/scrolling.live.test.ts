/*
 * Scrolls a long page, its boxes and its nested frames in a live browser and compares where they
 * end up with positions worked out from the page. The whole run is repeated at two zoom factors,
 * each in a tab of its own, with the agent and the site shared. Expected distances are multiples
 * of a visible height, so that height is read only after the zoom has taken effect. The steps
 * depend on their order: the second scroll starts where the first one ended.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Site, startSite } from '../../../harness/site.js';
import { until } from '../../../harness/until.js';
import { type Agent, startAgent } from '../../agent.js';

/**
 * Put before and after the targets, so that they start far outside the view and have room to be
 * scrolled to the middle.
 */
const filler = '<p style="height: 3000px">-</p>';

let agent: Agent;
let site: Site;
before(async () => {
  // The frames are nested: /long holds /middle, which holds /inner, each under another host name.
  // Smooth scrolling is switched on in /long, so a position read too early would be one from the
  // middle of the movement.
  site = await startSite({
    '/long': `<title>Long</title><style>html { scroll-behavior: smooth } body { margin: 0 }</style>
      <button id="in-box" style="position: fixed; top: 0">Top</button>${filler}
      <div id="box" tabindex="0" aria-label="Box" style="height: 200px; overflow: auto">${filler}<p>In the <b>bo</b>x</p>${filler}</div>
      <div id="terms" style="height: 100px; overflow: auto; white-space: pre">${'Terms\n'.repeat(99)}The last word</div>
      <p style="display: none">Far below</p>
      <form><input name="children"><input name="parentElement" hidden><h2>Far   <i>below</i>, really</h2></form>${filler}
      <iframe id="other" width="400" height="300"></iframe>${filler}
      <iframe id="tall" width="400" height="5000"></iframe>${filler}<div id="host"></div>${filler}
      <script>
        other.src = 'http://b.localhost:' + location.port + '/middle';
        tall.src = 'http://c.localhost:' + location.port + '/tall';
        host.attachShadow({ mode: 'open' }).innerHTML = '<p>In the shadow</p>';
      </script>`,
    '/middle': `${filler}<iframe id="inner" width="300" height="200"></iframe>${filler}
      <script>inner.src = 'http://d.localhost:' + location.port + '/inner'</script>`,
    '/inner': `${filler}<p id="deep">Deep inside</p>${filler}`,
    '/tall': `<p style="height: 4000px">-</p><p id="deep">Down the tall frame</p>`,
  });
  agent = await startAgent();
});
after(async () => {
  await agent.stop();
  await site.close();
});

for (const zoom of [1, 0.58]) {
  test(`pages, boxes and texts are scrolled to where they were asked for, at zoom ${zoom}`, async () => {
    const { run, ask, runtime } = agent;
    const session = `zoom-${zoom}`;
    await run('newTab', session, { url: site.url('/long') });
    await run('settle', session);
    const { webContents, client } = runtime.workbenches.get(session)!;
    webContents.setZoomFactor(zoom);
    const read = async (expression: string) =>
      (await run('evaluate', session, { expression: `() => ${expression}` })).value;
    // The new zoom does not show in the page at once, and innerHeight changes with it.
    await until('the page has its zoom', async () => Math.abs((await read('devicePixelRatio')) - zoom) < 0.01);
    const height = await read('innerHeight');
    const isNear = (actual: number, expected: number) =>
      assert.ok(Math.abs(actual - expected) < 3, `${actual} in place of ${expected}`);

    const down = await run('scroll', session, { pages: 2.5 });
    const steps = down.steps.map(({ pages }: { pages: number }) => pages);
    assert.deepEqual([down.method, down.completedPages, steps], ['cdp-gesture', 2.5, [1, 1, 0.5]]);
    isNear(down.scrollY, 2.5 * height);
    // Without pages one page is meant, so going up from 2.5 heights ends at 1.5.
    isNear((await run('scroll', session, { down: false })).scrollY, 1.5 * height);

    const { elements } = await run('observe', session);
    const within = async (id: string, pages: number) => {
      const found = elements.find(({ attributes }: { attributes: Record<string, string> }) => attributes.id === id);
      const { targetKind, scrollTop } = await run('scroll', session, { index: found.index, pages });
      return [targetKind, Math.round(scrollTop)];
    };
    // A page is the visible height of the thing scrolled: 2 × 200 is 400 for the box, 1.5 × 300 is
    // 450 for the outer frame and 0.5 × 200 is 100 for the inner one.
    assert.deepEqual(await within('box', 2), ['element', 400]);
    assert.deepEqual(await within('other', 1.5), ['iframe-content', 450]);
    assert.deepEqual(await within('inner', 0.5), ['iframe-content', 100]);

    // Case and runs of spaces are ignored, and the hidden paragraph with the same words, which
    // comes first, is passed over. The heading sits in a form whose inputs are named children and
    // parentElement; they hide the form's own properties of these names from a script that walks
    // the tree.
    const found = await run('scrollToText', session, { text: 'far BELOW' });
    assert.deepEqual([found.text, found.tag], ['Far below, really', 'h2']);
    isNear(
      await read('(([a]) => a.getBoundingClientRect().top + a.offsetHeight / 2)(document.querySelectorAll("h2"))'),
      height / 2,
    );
    // The words are split by a b element, yet the paragraph that holds them all is the one
    // reported.
    assert.equal((await run('scrollToText', session, { text: 'In the box' })).tag, 'p');
    assert.ok(
      await read(
        '(({ top, bottom }, rect) => rect.top >= top && rect.bottom <= bottom)(box.getBoundingClientRect(), box.querySelector("b").getBoundingClientRect())',
      ),
    );
    // The whole box is a single text of a hundred lines, so showing the element is not enough: the
    // box has to be scrolled to its end, where the last word stands.
    assert.equal((await run('scrollToText', session, { text: 'The last word' })).tag, 'div');
    isNear(await read('terms.scrollTop + terms.clientHeight'), await read('terms.scrollHeight'));
    assert.equal((await run('scrollToText', session, { text: 'In the shadow' })).tag, 'p');

    /** Where an element stands in the document of its session. */
    const topOf = async (name: string, sessionId?: string): Promise<number> => {
      // The content of a frame begins below its top border, so clientTop is added before positions
      // are summed across frames.
      const expression = `${name}.getBoundingClientRect().top + ${name}.clientTop`;
      return (await client.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId)).result.value;
    };
    const sessionOf = (path: string) =>
      runtime.workbenches
        .get(session)!
        .targetManager.attachedTargets()
        .find(({ target }) => target?.url.endsWith(path))!.sessionId;
    const deep = await run('scrollToText', session, { text: 'Deep inside' });
    const chain = deep.frameOwnerScrollChain.map(({ scrolled }: { scrolled: boolean }) => scrolled);
    // Both frame owners have to be scrolled, inner within /middle and other within /long.
    assert.deepEqual([deep.source, deep.sessionId, chain], ['target-session', sessionOf('/inner'), [true, true]]);
    const isSeen = (top: number) => assert.ok(top >= 0 && top < height, `${top} of ${height}`);
    const [inMiddle, inInner] = [await topOf('inner', sessionOf('/middle')), await topOf('deep', sessionOf('/inner'))];
    isSeen((await topOf('other')) + inMiddle + inInner);
    // This frame is 5000 pixels high and does not scroll itself. The text lies about 4000 pixels
    // down, so the page around it must go to that point and not just to the frame.
    await run('scrollToText', session, { text: 'Down the tall frame' });
    isSeen((await topOf('tall')) + (await topOf('deep', sessionOf('/tall'))));
    assert.match((await ask('scrollToText', session, { text: 'Nowhere' })).body.error, /"Nowhere" is not on the page/);
  });
}
