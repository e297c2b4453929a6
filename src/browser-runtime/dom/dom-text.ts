import type { Lines } from '../../base/long-texts.js';
import { atOnce, type Pieces } from '../../base/turns.js';
import { COMPACT_FORMAT } from './compact-text.js';
import { ENHANCED_FORMAT } from './enhanced-text.js';
import { indentFor, linesInPieces } from './text-lines.js';
import { linesOfTree, type TreeTextFormat } from './text-tree.js';
import type { EnhancedSnapshotStats, SnapshotNode, SnapshotRoot } from './types.js';

type TextCounts = Pick<EnhancedSnapshotStats, 'serializedNodeCount' | 'compactSerializedNodeCount'>;

function* writtenLines(root: SnapshotRoot, format: TreeTextFormat, countElement: () => void): Generator<string> {
  for (const { depth, element, text } of linesOfTree(root, format)) {
    if (element) countElement();
    yield indentFor(depth) + (element ? format.elementLine(element) : text);
  }
}

/** The enhanced DOM text of a finished tree. Adds its element lines to `serializedNodeCount`. */
export function enhancedDomText(root: SnapshotRoot, stats: TextCounts): Pieces<Lines> {
  return linesInPieces(writtenLines(root, ENHANCED_FORMAT, () => stats.serializedNodeCount++));
}

/** The compact DOM text of a finished tree. Adds its element lines to `compactSerializedNodeCount`. */
export function compactDomText(root: SnapshotRoot, stats: TextCounts): Pieces<Lines> {
  return linesInPieces(writtenLines(root, COMPACT_FORMAT, () => stats.compactSerializedNodeCount++));
}

function asRoot(root: SnapshotRoot | SnapshotNode): SnapshotRoot {
  if (root.tag === '#documents' || root.tag === '#document') return root as SnapshotRoot;
  const children = [root as SnapshotNode];
  const marks = { shouldDisplay: false, hasDisplayDescendant: true } as const;
  return { tag: '#document', nodeType: 9, documentUrl: '', frameId: '', children, ...marks };
}

type LineIndexes = Map<string, number>;

const countedLines = new Map(
  [ENHANCED_FORMAT, COMPACT_FORMAT].map((format) => [format, new WeakMap<object, LineIndexes>()]),
);

/** The number of each element's own line, from 0, by its backend node id, in the enhanced or the compact text. */
export function serializedBackendNodeLineIndexes(
  root: SnapshotRoot | SnapshotNode | null | undefined,
  options: { format?: string | undefined } = {},
): LineIndexes {
  if (!root) return new Map();
  const format = options.format?.toLowerCase() === 'compact' ? COMPACT_FORMAT : ENHANCED_FORMAT;
  return countedLines.get(format)!.get(root) ?? atOnce(lineIndexesIn(root, format));
}

/** Counts the lines of a finished tree ahead and in pieces. */
export function* countLines(root: SnapshotRoot): Pieces<void> {
  for (const [format, known] of countedLines) known.set(root, yield* lineIndexesIn(root, format));
}

function* lineIndexesIn(root: SnapshotRoot | SnapshotNode, format: TreeTextFormat): Pieces<LineIndexes> {
  const lineIndexes: LineIndexes = new Map();
  let line = 0;
  for (const { element } of linesOfTree(asRoot(root), format)) {
    if (element && element.backendNodeId != null) lineIndexes.set(String(element.backendNodeId), line);
    line += 1;
    yield;
  }
  return lineIndexes;
}
