/*
 * Cuts page content into pieces that are read one after another, each answer carrying the offset
 * to ask for next. HTML and plain text are cut by length from the given offset. Markdown is parsed
 * into whole blocks, which are packed into runs up to the limit and given overlap lines; the
 * answer is the first run that reaches past the offset. Nothing is kept between calls, so a reader
 * has to repeat the same content and limit for the Markdown offsets to meet the cuts.
 */
import { textOf } from '../../base/text.js';
import { within } from '../../base/values.js';

const CHUNK = { standard: 100_000, least: 1, most: 500_000 };
const OVERLAP = { standard: 5, least: 0, most: 50 };
/** A cut by length goes to the last line end, or else blank, beyond this part of the limit. */
const EARLIEST_CUT = 0.6;

const TABLE_ROW_RE = /^\s*\|.*\|\s*$/;
const LIST_ITEM_RE = /^\s*(?:[-*+]|\d+[.)]) /;
const LIST_CONTINUATION_RE = /^(?:\s{2}|\t)/;

type BlockType = 'header' | 'code_fence' | 'table' | 'list_item' | 'paragraph' | 'blank';

/** A piece of Markdown that is never cut. */
interface MarkdownBlock {
  blockType: BlockType;
  lines: string[];
  charStart: number;
  /** Past its last line end. */
  charEnd: number;
}

export interface ContentChunk {
  content: string;
  chunkIndex: number;
  totalChunks: number;
  charOffsetStart: number;
  charOffsetEnd: number;
  /** Lines of the chunk before, so that this one can be read by itself. */
  overlapPrefix: string;
  hasMore: boolean;
}

export interface ChunkedContent {
  content: string;
  startFromChar: number;
  maxChars: number;
  contentLength: number;
  truncated: boolean;
  hasMore: boolean;
  /** Where to go on reading. */
  nextStartChar: number | null;
  // Of Markdown only:
  chunkIndex?: number | null;
  totalChunks?: number;
  charOffsetStart?: number | null;
  charOffsetEnd?: number | null;
  overlapPrefix?: string;
}

export type ContentFormat = 'markdown' | 'html' | 'text';

export function coerceFormat(value: unknown): ContentFormat {
  const format = textOf(value).toLowerCase();
  return format === 'html' || format === 'text' ? format : 'markdown';
}

/** One piece of a page's content, and where the next one begins. */
export function chunkContent(
  content: unknown,
  options: { startFromChar?: unknown; maxChars?: unknown; format?: unknown; overlapLines?: unknown } = {},
): ChunkedContent {
  const text = textOf(content);
  const startFromChar = startOf(options.startFromChar);
  const maxChars = limitOf(options.maxChars);
  const read = { startFromChar, maxChars, contentLength: text.length };
  if (coerceFormat(options.format) !== 'markdown') return { ...read, ...naiveChunkContent(text, read) };
  const { overlapLines } = options;
  // The run that holds the offset comes back from its own beginning: with runs of 0–900 and
  // 900–1500, a start of 950 gives the second one from 900.
  const [chunk] = chunkMarkdownByStructure(text, { maxChunkChars: maxChars, overlapLines, startFromChar });
  if (!chunk) {
    const nothing = { content: '', truncated: false, hasMore: false, nextStartChar: null };
    const nowhere = { chunkIndex: null, totalChunks: 0, charOffsetStart: null, charOffsetEnd: null, overlapPrefix: '' };
    return { ...read, ...nothing, ...nowhere };
  }
  const { hasMore, overlapPrefix, chunkIndex, totalChunks, charOffsetStart, charOffsetEnd } = chunk;
  // The prefix comes on top of the limit, and the offsets leave it out, so that the next start
  // neither skips nor repeats text.
  return {
    ...read,
    content: (overlapPrefix ? `${overlapPrefix}\n${chunk.content}` : chunk.content).trim(),
    truncated: hasMore,
    hasMore,
    nextStartChar: hasMore ? charOffsetEnd : null,
    chunkIndex,
    totalChunks,
    charOffsetStart,
    charOffsetEnd,
    overlapPrefix,
  };
}

/** Where the cuts are depends on the content and the limit alone, so that the pieces fit together. */
export function chunkMarkdownByStructure(
  content: unknown,
  options: { maxChunkChars?: unknown; overlapLines?: unknown; startFromChar?: unknown } = {},
): ContentChunk[] {
  const text = textOf(content);
  const start = startOf(options.startFromChar);
  const offsets = { charOffsetStart: 0, charOffsetEnd: 0 };
  // Tested before the start: empty content gives one empty chunk for any offset, while a start at
  // or past the end of other content gives none.
  if (!text) return [{ content: '', chunkIndex: 0, totalChunks: 1, ...offsets, overlapPrefix: '', hasMore: false }];
  if (start >= text.length) return [];
  const runs = packBlocks(parseAtomicMarkdownBlocks(text), limitOf(options.maxChunkChars));
  const contents = runs.map((run) => run.map(({ lines }) => lines.join('\n')).join('\n'));
  const prefixes = overlapPrefixes(runs, contents, overlapOf(options.overlapLines));
  // Numbered before the filter, so that index and total speak of the whole content. A run that
  // ends exactly at the start has been read and is dropped.
  return runs
    .map((run, chunkIndex) => ({
      content: contents[chunkIndex]!,
      chunkIndex,
      totalChunks: runs.length,
      charOffsetStart: run[0]!.charStart,
      charOffsetEnd: run.at(-1)!.charEnd,
      overlapPrefix: prefixes[chunkIndex]!,
      hasMore: chunkIndex < runs.length - 1,
    }))
    .filter(({ charOffsetEnd }) => start === 0 || charOffsetEnd > start);
}

/**
 * Fills a run until the next block would pass the limit. A block longer than the limit stays
 * whole, so its run exceeds it.
 */
function packBlocks(blocks: readonly MarkdownBlock[], limit: number): MarkdownBlock[][] {
  const runs: MarkdownBlock[][] = [];
  let run: MarkdownBlock[] = [];
  for (const block of blocks) {
    if (run.length && sizeOf(run) + sizeOf([block]) > limit) {
      const split = splitPoint(run, limit);
      runs.push(run.slice(0, split));
      run = run.slice(split);
    }
    run.push(block);
  }
  return run.length ? [...runs, run] : runs;
}

/** Blocks follow each other without gaps. */
function sizeOf(run: readonly MarkdownBlock[]): number {
  return run.length ? run.at(-1)!.charEnd - run[0]!.charStart : 0;
}

/** A last heading goes with what follows it, unless that leaves too little. */
function splitPoint(run: readonly MarkdownBlock[], limit: number): number {
  // With a limit of 100, a 70-character paragraph and a 10-character heading, a block of 40 no
  // longer fits; 70 is at least 50, so the heading moves on with it. After only 30 characters it
  // would stay. An index above 0 keeps the finished run from being empty.
  const at = run.findLastIndex(
    ({ blockType }, index) => index > 0 && blockType === 'header' && sizeOf(run.slice(0, index)) >= limit / 2,
  );
  return at < 0 ? run.length : at;
}

function overlapPrefixes(runs: readonly MarkdownBlock[][], contents: readonly string[], count: number): string[] {
  let tableHead: string[] | null = null;
  return runs.map((run, index) => {
    // No overlap needs its own case, because slice(-0) would take the whole chunk before.
    const last = index && count ? contents[index - 1]!.split('\n').slice(-count) : [];
    const goesOnWithTable = index > 0 && tableHead !== null && run[0]!.blockType === 'table';
    // Table rows are blocks of their own, so a cut can fall between them, and the head is then
    // repeated. It is copied because withoutRepeats adds to the list it gets, which would change
    // the block's own lines.
    const prefix = goesOnWithTable ? withoutRepeats([...tableHead!], last) : last;
    // Noted after the prefix is made, so that a run is given a head from an earlier run and not
    // one it contains.
    for (const block of run) if (isTableHead(block)) tableHead = block.lines;
    return prefix.join('\n');
  });
}

function withoutRepeats(lines: string[], more: readonly string[]): string[] {
  for (const line of more) if (!lines.includes(line)) lines.push(line);
  return lines;
}

/**
 * The length tells a head from the other rows, which blockAt counts singly.
 */
function isTableHead({ blockType, lines }: MarkdownBlock): boolean {
  return blockType === 'table' && lines.length === 2 && lines[1]!.includes('---');
}

function parseAtomicMarkdownBlocks(content: string): MarkdownBlock[] {
  const lines = content.split('\n');
  const blocks: MarkdownBlock[] = [];
  let charStart = 0;
  for (let at = 0; at < lines.length; ) {
    const { blockType, count } = blockAt(lines, at);
    const own = lines.slice(at, at + count);
    // One more for each line end that split removed. The last line has none, hence the cap below:
    // in "# A\n\nText" the blocks span 0–4, 4–5 and 5–9, where the sum alone would end at 10.
    const length = own.reduce((sum, line) => sum + line.length + 1, 0);
    const charEnd = Math.min(charStart + length, content.length);
    blocks.push({ blockType, lines: own, charStart, charEnd });
    charStart = charEnd;
    at += count;
  }
  return blocks;
}

function blockAt(lines: readonly string[], at: number): { blockType: BlockType; count: number } {
  const line = lines[at]!;
  /** How many lines it is until one that is not such. */
  const until = (isEnd: (line: string) => boolean) => {
    let end = at + 1;
    while (end < lines.length && !isEnd(lines[end]!)) end += 1;
    return end - at;
  };
  const isBlank = (each: string) => !each.trim();
  const isFence = (each: string) => each.trim().startsWith('```');
  const isHeader = (each: string) => each.trimStart().startsWith('#');
  const isRow = (each: string) => TABLE_ROW_RE.test(each);
  const isItem = (each: string) => LIST_ITEM_RE.test(each);

  if (isBlank(line)) return { blockType: 'blank', count: 1 };
  // Takes the closing fence too, so that a # or a bar within code begins no block. An unclosed
  // fence runs to the end of the content, and the minimum keeps the count from passing it.
  if (isFence(line)) return { blockType: 'code_fence', count: Math.min(until(isFence) + 1, lines.length - at) };
  if (isHeader(line)) return { blockType: 'header', count: 1 };
  if (isRow(line)) {
    const next = lines[at + 1] ?? '';
    // The line before must not be a row, or a row of dashes further down a table would make a
    // second head.
    const isHead = !isRow(lines[at - 1] ?? '') && isRow(next) && next.includes('---');
    return { blockType: 'table', count: isHead ? 2 : 1 };
  }
  if (isItem(line)) {
    // Neighbouring items and their indented lines form one block. Blank lines are tested
    // separately, since one made of spaces would pass for indentation.
    const count = until((each) => !isItem(each) && (isBlank(each) || !LIST_CONTINUATION_RE.test(each)));
    return { blockType: 'list_item', count };
  }
  const count = until((each) => isBlank(each) || isHeader(each) || isFence(each) || isRow(each) || isItem(each));
  return { blockType: 'paragraph', count };
}

function naiveChunkContent(
  content: string,
  { startFromChar: start, maxChars }: { startFromChar: number; maxChars: number },
) {
  if (start >= content.length) return { content: '', truncated: false, hasMore: false, nextStartChar: null };
  let end = Math.min(start + maxChars, content.length);
  if (end < content.length) {
    // From 0 with a limit of 1,000 this is 600: a line end at 700 wins over a blank at 990, but
    // one at 500 gives way to it. Such a cut lies past the start, so reading moves on.
    const earliest = start + Math.floor(maxChars * EARLIEST_CUT);
    const lineEnd = content.lastIndexOf('\n', end);
    const blank = content.lastIndexOf(' ', end);
    if (lineEnd > earliest) end = lineEnd;
    else if (blank > earliest) end = blank;
    // A letter of two units, cut in half, would be none.
    else if (/[\ud800-\udbff]/.test(content[end - 1]!)) end += 1;
  }
  const truncated = end < content.length;
  const piece = content.slice(start, end).trim();
  // The offset is that of the cut, not of the trimmed piece. The white space at the cut begins the
  // next piece and is trimmed there.
  return { content: piece, truncated, hasMore: truncated, nextStartChar: truncated ? end : null };
}

function startOf(value: unknown): number {
  // What is no number becomes 0, as does a negative start.
  return Math.max(Math.trunc(Number(value)) || 0, 0);
}

function limitOf(value: unknown): number {
  // Zero and what is no number mean the standard limit, whereas a negative number is raised to the
  // least.
  return within(CHUNK.least, CHUNK.most, Math.trunc(Number(value) || CHUNK.standard));
}

function overlapOf(value: unknown): number {
  // Only undefined means the standard here; null and unreadable values become 0, which is no
  // overlap.
  return value === undefined ? OVERLAP.standard : within(OVERLAP.least, OVERLAP.most, Math.trunc(Number(value)) || 0);
}
