/*
 * Reads real pages through a running agent and compares the result with what a user would see. A
 * local site serves the pages, and the agent opens them in named sessions; the session "s" with
 * the article is shared by several tests. Content is read as markdown, text and HTML, then once
 * more through the script that runs inside the page, and finally searched by words and by
 * selectors. The last test adds text to the shared article, so a test that compares the whole
 * article has to run before it.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { buildPageContentExpression } from '../../../src/browser-runtime/content/page-content.js';
import { type Site, startSite } from '../../harness/site.js';
import { type Agent, startAgent } from '../agent.js';

/**
 * One line of 849 characters, far longer than the pieces of 300 asked for below, so it shows
 * whether a long line stays whole.
 */
const LONG = Array.from({ length: 120 }, (_, at) => `word${at}`).join(' ');
/**
 * The word Secret stands just in parts that are not shown: hidden elements and a frame without
 * size. One search for it therefore finds a leak of any of them. The closed shadow root, the frame
 * from another host and the section far below the view are shown to a user or can be scrolled to,
 * and must be read.
 */
const ARTICLE = `<title>Pens</title><main>
  <h1>All   pens</h1>
  <p>Click <a href="/blue">the <b>blue</b> one</a> to see it, or <i>wait</i>.</p>
  <p hidden>Secret</p> <div style="display: none">Secret</div>
  <p>${LONG}</p>
  <ol><li>One</li><li hidden>None</li><li>Two <ul><li>Inner</li></ul></li>
    <li>Type <pre>if so:
  go</pre> and wait.</li></ol>
  <dl><dt>Ink<dd>Black</dl>
  <table><caption>Stock</caption><tr><td>12</table>
  <table><tr><td><p>Made</p> of<td><table><tr><td>Wood</table></table>
  <table><tr><th>Name<th>Price</tr><tr><td>Blue|dark<td>12</tr></table>
  <pre>first
  second<i style="display: none">Secret</i></pre>
  <img src="/pen.png" alt="A pen">
  <div id="host"></div> <input type="password" value="known">
  <section style="content-visibility: auto; contain-intrinsic-size: 100px 20000px; margin-top: 20000px">
    <p>Far below ${LONG}</p>
  </section>
  <iframe srcdoc="<p>Same site</p>"></iframe><iframe id="other"></iframe>
  <iframe id="counter" width="0" height="0" style="border: 0"></iframe>
</main><script>
  host.attachShadow({ mode: 'closed' }).innerHTML = '<p>In the shadow</p>';
  other.src = 'http://b.localhost:' + location.port + '/inner';
  counter.src = 'http://c.localhost:' + location.port + '/secret';
</script>`;

/**
 * Builds 1,500 nested elements while the page is loading. The words above and below show that
 * reading carries on after the deep branch.
 */
const DEEP = `<p>Above</p><script>
  let at = document.body;
  for (let depth = 0; depth < 1500; depth++) at = at.appendChild(document.createElement('div'));
  at.innerHTML = '<h1>Deep <i>down</i></h1>';
</script><p>Below</p>`;

/** Pieces of pages, and their lines. */
const PIECES: [html: string, lines: string[]][] = [
  [
    '<p>A<b> bold </b>word, <i>an</i>other, a <code><b>call</b>(<i>x</i>)</code>',
    ['A **bold** word, *an*other, a `call(x)`'],
  ],
  ['<p style="display: flex"><span>Price</span><span>12</span></p>', ['Price 12']],
  ['<table><tr><td><a href="/apt">apt</a>(8)<td><p>One<p>Two<br>Three</table>', ['| apt(8) | One Two Three |']],
  [
    '<div style="display: none"><a href="/none"></a><img alt="None"><pre>None</pre><code>None</code></div>' +
      '<details><summary>More</summary><a href="/none">None</a></details>',
    ['More'],
  ],
  [
    '<table><tr><th colspan="2">Pen<th rowspan="2">Price<tr><th>Colour<th>Ink<tr><td rowspan="2">Blue<td>Dry<td>1' +
      '<tr><td>Wet<td>2<tr><td colspan="99">All sold</table>',
    [
      '| Pen |  | Price |',
      '| --- | --- | --- |',
      '| Colour | Ink |  |',
      '| Blue | Dry | 1 |',
      '|  | Wet | 2 |',
      '| All sold |  |  |',
    ],
  ],
  ['<button>Save</button><button>Cancel</button>', ['Save Cancel']],
  ['<div style="display: contents"><p>Here</div>', ['Here']],
  [
    '<ol start="4"><li>Four<li value="7">Seven</ol><ol reversed><li>B<li>A</ol>',
    ['4. Four', '7. Seven', '2. B', '1. A'],
  ],
  ['<ol style="list-style: none"><li>Home</ol>', ['- Home']],
  [
    '<p>2<sup>31</sup>, the 1<sup>st</sup>, <math><semantics><mfrac><mi>a</mi><mn>2</mn></mfrac>' +
      '<annotation encoding="application/x-tex">\\frac a2</annotation></semantics></math>',
    ['2^31, the 1st, \\frac a2'],
  ],
  ['<h2>Pens <pre>1.2</pre></h2>', ['## Pens `1.2`']],
  [
    '<ul><li>Out<div><ul><li>In<div><ul><li>Inmost</ul></div></ul></div><table><tr><td>Cell</table>after</ul>',
    ['- Out', '  - In', '    - Inmost', '| Cell |', 'after'],
  ],
  ['<a id="open"><table><tr><td>Anchored</table><ul><li>Item</ul></a>', ['| Anchored |', '- Item']],
  ['<pre><div>  first</div><div>then<br>last</div></pre>', ['```', '  first', 'then', 'last', '```']],
  ['<section style="content-visibility: auto; margin-top: 20000px"><p>Far below</section>', ['Far below']],
];

let agent: Agent;
let site: Site;
// The site comes first, as its address with the port is needed to open the tab.
before(async () => {
  // All pieces share one page, each in its own div, so they are read in one go and in the order of
  // the table.
  site = await startSite({
    '/article': ARTICLE,
    '/inner': '<p>From elsewhere</p>',
    '/secret': '<p>Secret</p>',
    '/deep': DEEP,
    '/pieces': `<!doctype html>${PIECES.map(([html]) => `<div>${html}</div>`).join('')}`,
  });
  agent = await startAgent();
  await agent.run('newTab', 's', { url: site.url('/article') });
  await agent.run('settle', 's');
});
after(async () => {
  await agent.stop();
  await site.close();
});

/**
 * The expected lines that the capture and the page's own script have in common. URL is replaced
 * once the site's address is known; replace changes the first one in a line, so a line can hold
 * one link or image. The hidden list item takes no number, which makes "Two" the second. Tables
 * without header cells get no separator row, and the one that holds another table is written as
 * plain lines.
 */
const WORDS = [
  '# All pens',
  `Click [the **blue** one](URL/blue) to see it, or *wait*.`,
  LONG,
  '1. One',
  '2. Two',
  '  - Inner',
  '3. Type',
  '```',
  'if so:',
  '  go',
  '```',
  'and wait.',
  'Ink',
  'Black',
  'Stock',
  '| 12 |',
  'Made',
  'of',
  '| Wood |',
  '| Name | Price |',
  '| --- | --- |',
  '| Blue\\|dark | 12 |',
  '```',
  'first',
  '  second',
  '```',
  '![A pen](URL/pen.png)',
];

test('a page reads like what its user sees, frames and shadow trees included', async () => {
  const { run } = agent;
  const wanted = { extract_links: true, extract_images: true };
  const { content, stats } = await run('pageContent', 's', wanted);
  // The order is that of the document: shadow tree, far section, then the two frames. Neither the
  // password field's value nor the frame without size adds a line.
  const lines = [...WORDS, 'In the shadow', `Far below ${LONG}`, 'Same site', 'From elsewhere'];
  assert.deepEqual(
    content.split('\n'),
    lines.map((line) => line.replace('URL', site.url(''))),
  );
  assert.equal(stats.truncated, false);

  const pieces: string[] = [];
  // Follows nextStartChar until it is null. Without overlap the pieces must join with a line break
  // into exactly the whole content, so no piece may end inside a line.
  for (let start: number | null = 0; start !== null; ) {
    const piece = { ...wanted, max_chars: 300, start_from_char: start, overlap_lines: 0 };
    const part = await run('pageContent', 's', piece);
    pieces.push(part.content);
    start = part.stats.nextStartChar;
  }
  // Makes sure the content was really split, or the comparison after it would prove little.
  assert.ok(pieces.length > 3);
  assert.equal(pieces.join('\n'), content);

  // Links were not asked for this time, so the anchor stays but has no address.
  const html = (await run('pageContent', 's', { format: 'html' })).content;
  assert.match(html, /<a>the <b>blue<\/b> one<\/a> to see/);
  assert.match(html, /<thead><tr><th>Name<\/th><th>Price<\/th><\/tr><\/thead><tbody>/);
  assert.match(html, /<ol><li>One<\/li><li>Two/);
  assert.match(html, /<template shadowroot="closed"><p>In the shadow<\/p><\/template>/);
  const text = (await run('pageContent', 's', { format: 'text' })).content;
  for (const where of [html, text]) assert.doesNotMatch(where, /Secret/);
});

test("the page's own script, which stands in for the capture, writes the same", async () => {
  const expression = buildPageContentExpression({ extractLinks: true, extractImages: true });
  const { client } = agent.runtime.workbenches.get('s')!;
  const { result } = await client.send('Runtime.evaluate', { expression, returnByValue: true });
  const { content, stats, error } = result.value;
  // Shorter than the capture's list: a closed shadow root cannot be reached by a script in the
  // page, and the frames are not part of its result either.
  const lines = [...WORDS, `Far below ${LONG}`];
  // The error is compared along with the lines, so a failing script shows its message in the
  // report.
  assert.deepEqual([error, content.split('\n')], [undefined, lines.map((line) => line.replace('URL', site.url('')))]);
  assert.equal(stats.title, 'Pens');
});

test('what belongs together stays so, and what is apart or hidden too', async () => {
  const { run } = agent;
  await run('newTab', 'pieces', { url: site.url('/pieces') });
  await run('settle', 'pieces');
  // The lines of all pieces run on without a gap, so a piece that leaks into its neighbour or adds
  // an empty line breaks the comparison.
  const lines = PIECES.flatMap(([, wanted]) => wanted);
  assert.deepEqual((await run('pageContent', 'pieces')).content.split('\n'), lines);
  const { content } = await run('pageContent', 'pieces', { extract_links: true });
  // The bracket follows the link directly, as in the source: adding the address must not put a
  // blank between them.
  assert.ok(content.includes(`| [apt](${site.url('/apt')})(8) | One Two Three |`), content);
});

test('a script may nest elements deeper than a stack goes', async () => {
  const { run } = agent;
  await run('newTab', 'deep', { url: site.url('/deep') });
  await run('settle', 'deep');
  // The three formats are asked for at the same time on one tab, so the reads must not disturb
  // each other.
  const [content, text, html] = await Promise.all(
    ['markdown', 'text', 'html'].map(async (format) => (await run('pageContent', 'deep', { format })).content),
  );
  assert.deepEqual([content.split('\n'), text], [['Above', '# Deep *down*', 'Below'], 'Above Deep down Below']);
  // The dot does not match a line break, so this also demands that the HTML comes on a single
  // line.
  assert.match(html, /^<p>Above<\/p><div>.*<h1>Deep <i>down<\/i><\/h1>.*<p>Below<\/p>$/);
  const { client } = agent.runtime.workbenches.get('deep')!;
  const request = { expression: buildPageContentExpression(), returnByValue: true };
  // The script inside the page has to get through the same depth and give the same markdown.
  assert.equal((await client.send('Runtime.evaluate', request)).result.value.content, content);
  assert.match((await run('observe', 'deep', { domFormat: 'compact' })).text, /\nDeep\ndown\n/);
  assert.equal((await run('searchPage', 'deep', { pattern: 'Deep', css_scope: 'h1' })).total, 1);
  assert.equal((await run('findElements', 'deep', { selector: 'div > h1' })).total, 1);
});

test('words and elements are found without reading the page', async () => {
  const { run } = agent;
  const search = (pattern: string, params: object = {}) => run('searchPage', 's', { pattern, ...params });
  // Case is ignored, and the total counts both "blue" and "Blue" although one result is returned.
  // Four characters of context on either side give "the blue one".
  const found = await search('BLUE', { css_scope: 'main', context_chars: 4, max_results: 1 });
  assert.deepEqual([found.total, found.contextChars, found.maxResults], [2, 4, 1]);
  assert.match(found.formatted, /\[1\] \.\.\.the blue one\.\.\. \(in main > p > a > b\)/);
  // The bar is plain text here. Read as a regular expression it would match three times: blue,
  // Blue and dark.
  assert.equal((await search('blue|dark')).total, 1);
  // No x occurs, so the pattern matches the empty string at each of the 10 characters and once at
  // the end, 11 in all. This proves that the source's three blanks are kept and that empty matches
  // move the search on.
  assert.equal((await search('x*', { regex: true, css_scope: 'h1' })).total, 'All   pens'.length + 1);
  // The words are on two lines of the source, or in two cells without a blank between them.
  assert.equal((await search('so: go')).total, 1);
  assert.equal((await search('\\bPrice\\b', { regex: true })).total, 1);
  for (const [params, error] of [
    [{ css_scope: '#nothing' }, 'CSS scope selector not found: #nothing'],
    [{ regex: true }, /^Invalid regex pattern: /],
  ] as const) {
    // The same bracket serves both cases: as plain text it gets as far as the missing scope, as a
    // regular expression it cannot be compiled.
    assert.match((await search('(', params)).error, new RegExp(error));
  }
  const { client } = agent.runtime.workbenches.get('s')!;
  // Adds 60 times x with no y after it. The pattern below can split that run in a vast number of
  // ways before it gives up, so the search has to be cut off and report an error.
  const expression = `document.querySelector('main').append('${'x'.repeat(60)}')`;
  await client.send('Runtime.evaluate', { expression });
  assert.match((await search('(x+x+)+y', { regex: true })).error, /without an end/);
  // The attribute "none" does not exist on the link and is left out of the line, not shown as
  // empty.
  const links = await run('findElements', 's', { selector: 'a', attributes: ['href', 'none'], max_results: 1 });
  assert.match(links.formatted, /\[0\] <a> "the blue one" \{href="http.*\/blue"\} \(1 children\)/);
  const fields = await run('findElements', 's', { selector: 'input', attributes: ['type', 'value'] });
  // The value of a password field is replaced by stars, while its type is given as it is.
  assert.match(fields.formatted, /\{type="password", value="\*\*\*"\}/);
  // A bad selector comes back as an error in the result; the call itself does not reject.
  assert.match((await run('findElements', 's', { selector: 'a[' })).error, /^Invalid CSS selector: /);
});
