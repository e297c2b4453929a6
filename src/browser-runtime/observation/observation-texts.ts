import { type Lines, linesOf } from '../../base/long-texts.js';
import { inTurns, nextTurn } from '../../base/turns.js';
import { countLines, type ObservedElement, type TargetObservation } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { TargetViews } from './attached-targets.js';
import type { DocumentView } from './document-view.js';

export interface ObservationTexts {
  text: Lines;
  compactText: Lines;
  /** Without the frames of other sites. */
  trees: { domTreeText?: Lines; compactDomTreeText?: Lines };
  facts: {
    inlinedTargetFrameCount?: number;
    inlinedCompactTargetFrameCount?: number;
  };
}

/** The page as the agent reads it. Frames of other sites stand where they stand in the page, however deep. */
export async function writeTexts(
  runtime: ElectronBrowserRuntime,
  { enhanced }: DocumentView,
  views: TargetViews,
): Promise<ObservationTexts> {
  const { elements, observations } = views;
  const treeOf = (name: 'text' | 'compactText') => (enhanced && linesOf(enhanced, name)) ?? [];
  if (!enhanced || !treeOf('text').length) {
    const inner = elements.filter(({ source }) => source === 'target-session');
    const text = joined(
      runtime._formatElementsText(elements.filter(({ source }) => source !== 'target-session')),
      observations.length
        ? runtime._formatSupplementalElementsText(inner, { targetObservations: observations })
        : runtime._formatElementsText(inner),
    );
    const lines = text ? [text] : [];
    return { text: lines, compactText: lines, trees: {}, facts: {} };
  }
  const write = (name: 'text' | 'compactText') => {
    const format = name === 'text' ? undefined : 'compact';
    const nested = nestedFrames(runtime, views, format);
    const isNested = ({ sessionId }: { sessionId?: string }) =>
      nested.some(({ frame }) => frame.sessionId === sessionId);
    // What the page itself lists and the capture doesn't show is hidden or covered.
    const extras = elements.filter(
      (element) => element.source && element.source !== 'enhanced-snapshot' && !isNested(element),
    );
    const frames = observations.filter((frame) => !isNested(frame)).map(withOwnOwner);
    if (!extras.length && !frames.length) return { lines: treeOf(name), count: 0 };
    const options = { ...(format && { format }), targetObservations: frames };
    const stitched = runtime._stitchTargetFramesIntoDomText(enhanced[name], enhanced.root, extras, options);
    const { remaining, remainingTargetObservations: left, inlinedTargetFrameCount: count } = stitched;
    const isLeft = remaining.length > 0 || left.length > 0;
    const rest = isLeft
      ? runtime._formatSupplementalElementsText(remaining, { ...options, targetObservations: left })
      : '';
    const text = nested.reduce(
      (whole, each) => insert(runtime, whole, each, views, format),
      joined(stitched.text, rest),
    );
    return { lines: [text], count: count + nested.length };
  };
  if (observations.length) {
    for (const root of [enhanced.root, ...views.roots.values()]) await inTurns(countLines(root));
  }
  const whole = write('text');
  await nextTurn();
  const compact = write('compactText');
  return {
    text: whole.lines,
    compactText: compact.lines,
    trees: { domTreeText: treeOf('text'), compactDomTreeText: treeOf('compactText') },
    facts: {
      inlinedTargetFrameCount: whole.count,
      inlinedCompactTargetFrameCount: compact.count,
    },
  };
}

function joined(...parts: string[]): string {
  return parts.filter(Boolean).join('\n');
}

/** A frame inside a frame of another site. */
interface NestedFrame {
  frame: TargetObservation;
  /** The line of the frame's element in the text of the frame around it. */
  line: number;
}

/** Outer frames first, and of those in one frame the last one first: each keeps the lines before it in their places. */
function nestedFrames(
  runtime: ElectronBrowserRuntime,
  { observations, roots }: TargetViews,
  format: string | undefined,
): NestedFrame[] {
  const depthOf = (frame: TargetObservation | undefined): number =>
    frame ? 1 + depthOf(observations.find(({ sessionId }) => sessionId === frame.parentSessionId)) : 0;
  const nested = Array.from(roots).flatMap(([session, root]) => {
    const inside = observations.filter(({ parentSessionId }) => parentSessionId === session);
    if (!inside.length) return [];
    const lines = runtime._serializedBackendNodeLineIndexes(root, { format });
    return inside.flatMap((frame) => {
      const line = lines.get(String(frame.frameOwnerBackendNodeId));
      return line === undefined ? [] : [{ frame, line }];
    });
  });
  return nested.sort((a, b) => depthOf(a.frame) - depthOf(b.frame) || b.line - a.line);
}

/** The ids of another frame's elements mean others in the page itself. */
function withOwnOwner(frame: TargetObservation): TargetObservation {
  return frame.parentSessionId ? { ...frame, frameOwnerBackendNodeId: null } : frame;
}

function insert(
  runtime: ElectronBrowserRuntime,
  text: string,
  { frame, line }: NestedFrame,
  { elements }: TargetViews,
  format: string | undefined,
): string {
  const lines = text.split('\n');
  const session = ` sessionId=${JSON.stringify(frame.parentSessionId)} `;
  const header = lines.findIndex((each) => /^\t*\|TARGET_FRAME /.test(each) && each.includes(session));
  const own = elements.filter(({ sessionId }: ObservedElement) => sessionId === frame.sessionId);
  // The text of the frame around it begins below its header.
  const at = header < 0 ? lines.length : Math.min(header + 1 + line, lines.length - 1);
  const indent = header < 0 ? '' : `${/^\t*/.exec(lines[at]!)![0]}\t`;
  const block = runtime._formatTargetFrameBlock(own, indent, { observation: frame, ...(format && { format }) });
  lines.splice(at + 1, 0, ...block.split('\n'));
  return lines.join('\n');
}
