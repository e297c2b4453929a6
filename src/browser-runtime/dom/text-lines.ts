import type { Lines } from '../../base/long-texts.js';
import { atOnce, type Pieces } from '../../base/turns.js';
import type { ObservedElement, SnapshotNode } from './types.js';

/** Units. Far above any text that a page made for people gives, far below the longest string that the engine can hold. */
const LONGEST_TEXT = 16 * 1024 * 1024;
const CUT_LINE = '... (page too large - the rest is left out)';

/** Units that are joined at once. */
const PIECE = 16 * 1024;

/** As deep as the HTML parser nests. Only a script nests deeper, and its lines would be tabs for the most part. */
const DEEPEST_INDENT = 512;

/** Joins lines up to the length limit. Lines past it are not even asked for, so a hostile page costs no more either. */
export function textOfLines(lines: Iterable<string>): string {
  return atOnce(linesInPieces(lines)).join('\n');
}

export function* linesInPieces(lines: Iterable<string>): Pieces<Lines> {
  const pieces: string[] = [];
  let open: string[] = [];
  let units = 0;
  let joined = 0;
  for (const line of lines) {
    units += line.length + 1;
    if (units > LONGEST_TEXT) {
      open.push(CUT_LINE);
      break;
    }
    open.push(line);
    if (units - joined >= PIECE) {
      pieces.push(open.join('\n'));
      open = [];
      joined = units;
    }
    yield;
  }
  if (open.length) pieces.push(open.join('\n'));
  return pieces;
}

export function indentFor(depth: number): string {
  return '\t'.repeat(Math.min(depth, DEEPEST_INDENT));
}

/** `name="value"`, the form of every quoted fact in a line. */
export function quotedFact(name: string, value: string): string {
  return `${name}=${JSON.stringify(value)}`;
}

/** The number by which the agent addresses an element, with a star when the last observation did not have it. */
export function indexMark(
  { isNew, index }: Pick<ObservedElement | SnapshotNode, 'isNew' | 'index'>,
  before = '',
): string {
  return `${isNew ? '*' : ''}${before}[${index}]`;
}

export const SCROLL_MARK = '|scroll element';

/** An index mark where a line may carry one: what stands before it, its beginning, and the number. */
export const LINE_INDEX_MARK = /^(\s*(?:\|SHADOW\([^)]*\)\|)?)(\*?(?:\|scroll element)?\[)([0-9]+)\](?=<)/;
