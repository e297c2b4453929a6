/*
 * Groups the elements that come from frame targets by frame, writes each group as a header with
 * indented lines, and fits these blocks into a page's element-tree text. Stitching puts a block
 * under the line of the iframe that owns the frame. A group without such a line is handed back in
 * the shape that the supplemental text takes, so stitching has to come first for a frame to be
 * written once. Both ways share the same grouping and block writer, and no state is kept between
 * calls.
 */
import { serializedBackendNodeLineIndexes } from './dom-text.js';
import { formatElementsText } from './element-lines.js';
import { LINE_INDEX_MARK, quotedFact, textOfLines } from './text-lines.js';
import type { ObservedElement, TargetFrameFacts, TargetObservation, TextIndexKind } from './types.js';

const TARGET_SOURCE = 'target-session';

/** What the texts of one frame target are written from. */
interface FrameGroup {
  /**
   * Empty when an observation matches no element; the frame still gets its block.
   */
  elements: ObservedElement[];
  /**
   * Null when only elements tell of the frame; header and owner then come from the first of them.
   */
  observation: TargetObservation | null;
}

export interface FrameTextOptions {
  targetObservations?: TargetObservation[];
  /** "compact" for the compact text; anything else is the enhanced one. */
  format?: string;
}

export interface FrameBlockOptions {
  observation?: TargetObservation | null;
  format?: string;
}

/** The runtime host may put its own in place of any inner writer. */
export interface FrameBlockWriters {
  targetFrameHeaderAttrs?: typeof targetFrameHeaderAttrs;
  remapTargetFrameText?: typeof remapTargetFrameText;
  formatElementsText?: typeof formatElementsText;
}

export interface SupplementWriters {
  formatElementsText?: typeof formatElementsText;
  formatTargetFrameBlock?: typeof formatTargetFrameBlock;
}

export interface StitchWriters {
  serializedBackendNodeLineIndexes?: typeof serializedBackendNodeLineIndexes;
  formatTargetFrameBlock?: typeof formatTargetFrameBlock;
}

export interface StitchedDomText {
  text: string;
  /** What is still to be written after the text. */
  remaining: ObservedElement[];
  /**
   * Observations of the unplaced groups only; groups made from elements alone add nothing here.
   */
  remainingTargetObservations: TargetObservation[];
  inlinedTargetFrameCount: number;
}

function isTargetElement(element: ObservedElement): boolean {
  return element.source === TARGET_SOURCE;
}

/**
 * One shared id is enough. An id that the observation lacks is passed over, so two missing values
 * never count as a match.
 */
function belongsTo(element: ObservedElement, observation: TargetObservation): boolean {
  return (['sessionId', 'targetId', 'frameId'] as const).some(
    (name) => observation[name] && observation[name] === element[name],
  );
}

/** One group for each observation, then one for each frame that only elements tell of. */
function frameGroups(elements: ObservedElement[], observations: TargetObservation[]): FrameGroup[] {
  // Keeps the second pass from grouping an element again. The first pass does not consult it, so
  // an element that matches two observations is in both of their groups.
  const covered = new Set<ObservedElement>();
  const groups: FrameGroup[] = observations.map((observation) => {
    const own = elements.filter((element) => belongsTo(element, observation));
    for (const element of own) covered.add(element);
    return { elements: own, observation };
  });
  const unmatched = new Map<string, ObservedElement[]>();
  for (const element of elements) {
    if (covered.has(element)) continue;
    // The frame id comes first because it is the narrowest: two frames of one session stay apart
    // when their elements carry it. Elements without any id share one group.
    const key = element.frameId || element.targetId || element.sessionId || TARGET_SOURCE;
    const group = unmatched.get(key);
    if (group) group.push(element);
    else unmatched.set(key, [element]);
  }
  return [...groups, ...[...unmatched.values()].map((own) => ({ elements: own, observation: null }))];
}

function observationsOf(options: FrameTextOptions): TargetObservation[] {
  return Array.isArray(options.targetObservations) ? options.targetObservations : [];
}

/**
 * Facts that are missing or empty leave no trace in the header. The owner is tested against null
 * instead, so an owner id of 0 would still be written.
 */
export function targetFrameHeaderAttrs(frame?: Partial<TargetFrameFacts> | null): string[] {
  const { frameId, parentFrameId, targetId, sessionId, targetUrl, frameOwnerBackendNodeId: owner } = frame ?? {};
  return [
    frameId ? quotedFact('frameId', frameId) : '',
    parentFrameId ? quotedFact('parentFrameId', parentFrameId) : '',
    targetId ? quotedFact('targetId', targetId) : '',
    sessionId ? quotedFact('sessionId', sessionId) : '',
    owner == null ? '' : `ownerBackendNodeId=${JSON.stringify(owner)}`,
    frame?.frameOwnerUnavailable ? 'ownerUnavailable=true' : '',
    targetUrl ? quotedFact('url', targetUrl) : '',
  ].filter(Boolean);
}

/** Puts the agent's indexes in place of the target's own, at the start of lines only. */
export function remapTargetFrameText(
  text = '',
  elements: ObservedElement[] = [],
  indexKind: TextIndexKind = 'backendNodeId',
): string {
  // Keyed by the target's own number as a string, since that is what the pattern captures from a
  // line. With an element of backend node id 12 and index 40, "\t*[12]<a>" becomes "\t*[40]<a>"; a
  // number without an entry stays as it is.
  const indexes = new Map<string, string>();
  for (const element of elements) {
    const own = Number(indexKind === 'selectorIndex' ? element.selectorIndex : element.backendNodeId);
    if (Number.isFinite(own) && Number.isFinite(Number(element.index))) indexes.set(String(own), String(element.index));
  }
  return text
    .split('\n')
    .map((line) =>
      line.replace(
        LINE_INDEX_MARK,
        (_mark, before: string, start: string, own: string) => `${before}${start}${indexes.get(own) ?? own}]`,
      ),
    )
    .join('\n');
}

/**
 * Keeps the indent and a shadow prefix, and drops the star, the scroll mark and the number:
 * "\t|scroll element[7]<div>" becomes "\t<div>".
 */
export function withoutIndexMarks(text: string): string {
  return text
    .split('\n')
    .map((line) => line.replace(LINE_INDEX_MARK, '$1'))
    .join('\n');
}

/**
 * Compares the agent's indexes, so the text must have been remapped before. Lines without a mark
 * add undefined to the set, which equals no index string.
 */
function elementsWithoutLine(elements: ObservedElement[], text: string): ObservedElement[] {
  const marked = new Set(text.split('\n').map((line) => LINE_INDEX_MARK.exec(line)?.[3]));
  return elements.filter((element) => !marked.has(String(element.index)));
}

/** All that is known of one frame target, as a header and the indented lines of its own texts and elements. */
export function formatTargetFrameBlock(
  elements: ObservedElement[] = [],
  indent = '',
  options: FrameBlockOptions = {},
  writers: FrameBlockWriters = {},
): string {
  const { observation, format } = options;
  const header = (writers.targetFrameHeaderAttrs ?? targetFrameHeaderAttrs)(observation ?? elements[0] ?? {});
  const compact = format === 'compact';
  // May be undefined. Remapping then falls back to backend node ids, while the page text below is
  // still included, because only an explicit "backendNodeId" leaves it out.
  const kind = compact ? observation?.compactTextIndexKind : observation?.textIndexKind;
  const own = (compact ? observation?.compactText : observation?.text) ?? '';
  const text = (writers.remapTargetFrameText ?? remapTargetFrameText)(own, elements, kind);
  const body = [
    // A tree text holds the page's words already; the page script's list of elements does not.
    kind === 'backendNodeId' ? '' : (observation?.pageText ?? ''),
    text,
    (writers.formatElementsText ?? formatElementsText)(elementsWithoutLine(elements, text)),
  ];
  // Sections can hold several lines each, so they are split before indenting; otherwise only the
  // first line of a section would get the indent. Empty lines and empty sections drop out here.
  const lines = body.flatMap((section) => section.split('\n')).filter(Boolean);
  return textOfLines(
    (function* () {
      yield `${indent}|TARGET_FRAME ${header.join(' ')}|`;
      for (const line of lines) yield `${indent}\t${line}`;
    })(),
  );
}

/** What an element-tree text lacks: elements that it has no line for, and frames that found no place in it. */
export function formatSupplementalElementsText(
  elements: ObservedElement[] = [],
  options: FrameTextOptions = {},
  writers: SupplementWriters = {},
): string {
  const writeBlock = writers.formatTargetFrameBlock ?? formatTargetFrameBlock;
  const ordinary = elements.filter((element) => !isTargetElement(element));
  const groups = frameGroups(elements.filter(isTargetElement), observationsOf(options));
  const sections = groups.map(({ elements: own, observation }) =>
    writeBlock(own, '', { observation, format: options.format }),
  );
  // Put in front, so that ordinary elements come before all frame blocks.
  if (ordinary.length)
    sections.unshift(`|ADDITIONAL|\n${(writers.formatElementsText ?? formatElementsText)(ordinary)}`);
  return sections.join('\n');
}

function ownerLine(group: FrameGroup, lineIndexes: Map<string, number>): number | undefined {
  // An observation takes precedence even if it names no owner; the elements are not asked in that
  // case, and the group stays unplaced.
  const owner = (group.observation ?? group.elements[0])?.frameOwnerBackendNodeId;
  return owner == null ? undefined : lineIndexes.get(String(owner));
}

/** Puts the blocks of frame targets under the lines of the iframes that own them, and hands back what has no such line. */
export function stitchTargetFramesIntoDomText(
  domText = '',
  root: Parameters<typeof serializedBackendNodeLineIndexes>[0],
  elements: ObservedElement[] = [],
  options: FrameTextOptions = {},
  writers: StitchWriters = {},
): StitchedDomText {
  const observations = observationsOf(options);
  const targets = elements.filter(isTargetElement);
  const unchanged = {
    text: domText,
    remaining: elements,
    remainingTargetObservations: observations,
    inlinedTargetFrameCount: 0,
  };
  if (!root || !(targets.length || observations.length)) return unchanged;

  const { format } = options;
  // The format must be the one that the text was written in, since the two texts can have
  // different lines and these numbers are counted from 0 in one of them.
  const lineIndexes = (writers.serializedBackendNodeLineIndexes ?? serializedBackendNodeLineIndexes)(root, { format });
  const groups = frameGroups(targets, observations);
  const placed = new Map<number, FrameGroup[]>();
  const unplaced: FrameGroup[] = [];
  for (const group of groups) {
    const line = ownerLine(group, lineIndexes);
    // Several frames can share one owner line; their blocks follow each other in group order.
    if (line === undefined) unplaced.push(group);
    else placed.set(line, [...(placed.get(line) ?? []), group]);
  }
  const writeBlock = writers.formatTargetFrameBlock ?? formatTargetFrameBlock;
  const endOfLine = (start: number) => {
    const end = domText.indexOf('\n', start);
    return end < 0 ? domText.length : end;
  };
  // A large page has too many lines to take them apart for a few frames.
  const sections: string[] = [];
  let written = 0;
  let line = 0;
  let start = 0;
  // Ascending order is required: the walk through the text only moves forward, and each copy
  // starts where the last one ended.
  for (const number of [...placed.keys()].sort((a, b) => a - b)) {
    let end = endOfLine(start);
    for (; line < number && end < domText.length; end = endOfLine(start)) {
      start = end + 1;
      line += 1;
    }
    // False when an earlier block already used up the text, as with two numbers beyond the last
    // line; nothing is copied twice then.
    if (written <= end) sections.push(domText.slice(written, end));
    written = end + 1;
    // One level deeper than the owner's line. If the text ends before that line, there is no
    // indent to read, and the block goes to the end with a single tab.
    const indent = line === number ? `${/^\t*/.exec(domText.slice(start, end))![0]}\t` : '\t';
    for (const { elements: own, observation } of placed.get(number)!) {
      sections.push(writeBlock(own, indent, { observation, format }));
    }
  }
  // After a block on the last line this start lies one past the length, so no empty section is
  // added. A text that ends in a line break keeps it.
  if (written <= domText.length) sections.push(domText.slice(written));
  return {
    text: textOfLines(sections),
    remaining: [...elements.filter((one) => !isTargetElement(one)), ...unplaced.flatMap((group) => group.elements)],
    remainingTargetObservations: unplaced.flatMap(({ observation }) => observation ?? []),
    inlinedTargetFrameCount: groups.length - unplaced.length,
  };
}
