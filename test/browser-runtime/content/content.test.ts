/*
 * Feeds small fixed texts to the content helpers and compares the exact results. chunkContent
 * returns one piece and the offset of the next, so a reader passes nextStartChar back as
 * startFromChar until it is null; chunkMarkdownByStructure returns its pieces together as an
 * array. The tests share no state and can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { chunkContent, chunkMarkdownByStructure } from '../../../src/browser-runtime/content/content-chunks.js';
import { preprocessMarkdownContent } from '../../../src/browser-runtime/content/markdown-cleanup.js';
import {
  coerceLimitedInteger,
  formatFindElementsResults,
  formatSearchPageResults,
} from '../../../src/browser-runtime/content/page-queries.js';

test('Markdown is cut between its blocks, and each piece can be read by itself', () => {
  const prose = '# Header\nFirst paragraph\nSecond paragraph\nThird paragraph';
  // The three paragraph lines form one block of 48 characters. Header and first line would fit
  // into 30, but the block is not split, so the piece ends after 8 characters and the next starts
  // at 9.
  const first = chunkContent(prose, { maxChars: 30 });
  assert.deepEqual([first.content, first.hasMore, first.nextStartChar], ['# Header', true, 9]);
  assert.deepEqual([chunkContent(prose, { startFromChar: 9 }).content], [prose]);

  const line = (letter: string) => letter.repeat(18);
  const chapters = `# Intro\n${line('a')}\n# Products\n${line('b')}\n# Checkout\n${line('c')}`;
  // Intro takes 26 characters, so the bare line "# Products" would still fit into 45, but with its
  // text the piece would be 56. The heading moves on with its text instead.
  const chunks = chunkMarkdownByStructure(chapters, { maxChunkChars: 45, overlapLines: 1 });
  assert.deepEqual(
    chunks.map(({ content, overlapPrefix, hasMore }) => [content, overlapPrefix, hasMore]),
    [
      [`# Intro\n${line('a')}`, '', true],
      [`# Products\n${line('b')}`, line('a'), true],
      [`# Checkout\n${line('c')}`, line('b'), false],
    ],
  );

  const head = '| Name | Price |\n| --- | --- |';
  const table = `${head}\n| Blue | 12 |\n| Black | 18 |\n| Green | 20 |`;
  const pieces: string[] = [];
  for (let start: number | null = 0; start !== null; ) {
    // The head has 30 characters and the first row would make it 44, so it stands alone. Blue and
    // Black count 28, and Green would make 43. The repeated head is not counted against 42, hence
    // a piece of 59.
    const { content, nextStartChar } = chunkContent(table, { maxChars: 42, startFromChar: start, overlapLines: 0 });
    pieces.push(content);
    start = nextStartChar;
  }
  assert.deepEqual(pieces, [head, `${head}\n| Blue | 12 |\n| Black | 18 |`, `${head}\n| Green | 20 |`]);
});

test('other texts are cut by length, at a line end when one is near', () => {
  const cases: [lineEnd: number, next: number][] = [
    [80, 80],
    [50, 100],
  ];
  for (const [lineEnd, next] of cases) {
    // A line end at 80 is near enough to the limit of 100 to cut there; one at 50 is not, so that
    // text is cut at 100.
    const html = `${'x'.repeat(lineEnd)}\n${'x'.repeat(1000 - lineEnd - 1)}`;
    assert.equal(chunkContent(html, { format: 'HTML', maxChars: 100 }).nextStartChar, next);
  }
  assert.deepEqual(
    [0, 'abc', 900_000, 0.5].map((maxChars) => chunkContent('x', { maxChars }).maxChars),
    [100_000, 100_000, 500_000, 1],
  );
  // Neither words nor letters are cut in half.
  for (const [text, pieces] of [
    ['one two three', ['one two', 'three']],
    ['漢字仮名交じり文', ['漢字仮名交じり', '文']],
    ['123456😀8', ['123456😀', '8']],
  ] as const) {
    // The emoji fills code units 6 and 7. A cut at 7 would split it, so this piece runs to 8
    // units, one over the limit.
    const first = chunkContent(text, { format: 'text', maxChars: 7 });
    const rest = chunkContent(text, { format: 'text', startFromChar: first.nextStartChar });
    assert.deepEqual([first.content, rest.content], pieces);
  }
  const { content, nextStartChar, totalChunks } = chunkContent('x', { startFromChar: 1 });
  assert.deepEqual([content, nextStartChar, totalChunks], ['', null, 0]);
});

test('what applications keep among their words is taken out of them', () => {
  const data = JSON.stringify({ payload: 'x'.repeat(120) });
  const link = `[${'label '.repeat(30)}](http://site/${'%20'.repeat(60)})`;
  const noise = `\`{"$type":"x"}\``;
  const kept = [link, '{not data}', 'Say `{name}`, `{id: 1}` or `{open:`.', 'And `}`.', '```', data, '```'];
  const given = ['# Title', '', `${noise}State`, data, `[${data}]`, `A\`${data}\``, ...kept].join('\n');
  const { content, filteredCharsRemoved } = preprocessMarkdownContent(given);
  // Words beside removed data stay, "State" behind it and "A" before it, while the same data
  // inside a fence is kept.
  assert.deepEqual(content.split('\n'), ['# Title', 'State', 'A', ...kept]);
  assert.equal(filteredCharsRemoved, given.length - content.length);
});

test('the agent reads what a query has found', () => {
  const match = { context: '...blue pen...', element_path: 'main > a' };
  assert.equal(
    formatSearchPageResults({ matches: [match], total: 2, has_more: true }, 'pen'),
    'Found 2 matches for "pen" on page:\n\n[1] ...blue pen... (in main > a)\n\n' +
      '... showing 1 of 2 total matches. Increase max_results to see more.',
  );
  const element = { index: 0, tag: 'a', text: 'Blue \n pen', attrs: { href: '/blue' }, children_count: 1 };
  assert.equal(
    formatFindElementsResults({ elements: [element], total: 3, showing: 1 }, 'a.product'),
    'Found 3 elements matching "a.product":\n\n[0] <a> "Blue pen" {href="/blue"} (1 children)\n\n' +
      'Showing 1 of 3 total elements. Increase max_results to see more.',
  );
  assert.equal(
    formatSearchPageResults({ error: 'x', matches: [], total: 0 }, 'pen'),
    'No matches found for "pen" on page.',
  );
  assert.equal(formatFindElementsResults('x', 'a'), 'find_elements returned unexpected result: x');
  // A fraction is dropped, a word gives the default 5, and 99 is held to the upper bound 20.
  assert.deepEqual(
    ['12.9', 'none', 99].map((value) => coerceLimitedInteger(value, 5, 1, 20)),
    [12, 5, 20],
  );
});
