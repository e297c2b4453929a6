import { callText, KEYS_HOLDER_ID, methodText } from '../../base/page-script.js';
import { atOnce, inParts, inTurns, type Pieces } from '../../base/turns.js';
import type { DebuggerClient } from '../cdp/debugger-client.js';
import {
  type AccessibilityEntry,
  type AccessibilitySummary,
  type AccessibilityTree,
  accessibilityEntries,
  addContentSizes,
  type ContentSize,
  capturedElements,
  hasContentSizes,
  type SnapshotCapture,
  summarizeAccessibility,
  withoutIcons,
} from '../dom/index.js';
import {
  beginReading,
  endReading,
  type PageAccessibility,
  readAccessibility,
  readContentSize,
  TO_ASK,
  UNTOLD,
} from './accessibility.page.js';

/** Of the engine's own look at a document or an element. */
export const AX_TIMEOUT_MS = 10_000;
/** A page of 100,000 nodes takes seven seconds of a free processor, and several times as long on a busy one. */
export const CAPTURE_LIMIT_MS = 60_000;
/** Each costs a message there and back; for more elements the whole tree is quicker. */
const MOST_ASKED = 200;

type Client = Pick<DebuggerClient, 'send'>;

/** The capture may lack the sizes that `hasContentSizes` asks for unless they are needed. */
export type TakeCapture = (needsSizes: boolean) => Promise<SnapshotCapture>;

/**
 * What assistive technology is told of a captured page, without the engine's whole tree of it. Null when the page doesn't
 * stand still for it or is of another make than its capture. Adds the sizes that the capture lacks when the page can tell
 * them all.
 */
export async function accessibilityOfCapture(
  client: Client,
  { frameId, sessionId }: { frameId: string; sessionId: string | undefined },
  capture: TakeCapture,
): Promise<AccessibilitySummary | null> {
  // There the page's own scripts can't change what is called.
  const world = { frameId, worldName: 'quor-observation' };
  const [{ executionContextId: contextId }, { frameTree }] = await Promise.all([
    client.send('Page.createIsolatedWorld', world, sessionId, AX_TIMEOUT_MS),
    client.send('Page.getFrameTree', undefined, sessionId, AX_TIMEOUT_MS),
    // The engine keeps a tree from the first question on. Without one, a question for an element's role can end its process.
    client.send('Accessibility.getRootAXNode', {}, sessionId, AX_TIMEOUT_MS),
  ]);
  const objectGroup = `quor-browser-accessibility-${Math.random().toString(36).slice(2)}`;
  const begin = callText(beginReading, objectGroup, readAccessibility, UNTOLD, TO_ASK, KEYS_HOLDER_ID, readContentSize);
  const end = callText(endReading, objectGroup);
  // The capture stands between the two: only then do both tell of the same elements. They leave together, so that the page
  // has no time to change.
  const [, snapshot, told] = await Promise.all([
    client.send(
      'Runtime.evaluate',
      { expression: begin, contextId, includeCommandLineAPI: true },
      sessionId,
      AX_TIMEOUT_MS,
    ),
    capture(Boolean(frameTree.childFrames?.length)),
    client.send('Runtime.evaluate', { expression: end, contextId, returnByValue: true }, sessionId, CAPTURE_LIMIT_MS),
  ]);
  const facts = told.result.value as PageAccessibility | null;
  const elements = facts && (await inTurns(toldElements(facts, snapshot)));
  if (elements && !hasContentSizes(snapshot)) {
    const sealed = elements.filter(({ size }) => !size);
    const world = { executionContextId: contextId, objectGroup };
    if (sealed.length <= MOST_ASKED) {
      await Promise.allSettled(sealed.map((element) => askSize(client, sessionId, world, element)));
    }
    await inTurns(addSizes(elements, snapshot));
  }
  client.send('Runtime.releaseObjectGroup', { objectGroup }, sessionId).catch(() => {});
  return elements && summarize(client, sessionId, { elements, kinds: facts.kinds }, snapshot);
}

/** No script finds the elements of a closed shadow tree, but it can look at one that it is given. */
async function askSize(
  client: Client,
  sessionId: string | undefined,
  world: { executionContextId: number; objectGroup: string },
  element: ToldElement,
): Promise<void> {
  const node = { backendNodeId: element.backendNodeId, ...world };
  const { object } = await client.send('DOM.resolveNode', node, sessionId, AX_TIMEOUT_MS);
  const functionDeclaration = methodText(readContentSize);
  const call = { objectId: object.objectId!, functionDeclaration, returnByValue: true };
  const { result } = await client.send('Runtime.callFunctionOn', call, sessionId, AX_TIMEOUT_MS);
  element.size = result.value as ContentSize;
}

async function summarize(
  client: Client,
  sessionId: string | undefined,
  { elements, kinds }: { elements: ToldElement[]; kinds: PageAccessibility['kinds'] },
  capture: SnapshotCapture,
): Promise<AccessibilitySummary | null> {
  const toAsk = elements.filter(({ kind }) => kind === TO_ASK);
  if (toAsk.length > MOST_ASKED) return null;

  const ask = async ({ backendNodeId }: { backendNodeId: number }) => {
    const element = { backendNodeId, fetchRelatives: false };
    return client.send('Accessibility.getPartialAXTree', element, sessionId, AX_TIMEOUT_MS);
  };
  const frames = (capture.documents ?? []).slice(1).map(({ frameId }) => capture.strings?.[frameId ?? -1] ?? '');
  const read = (frameId: string) => client.send('Accessibility.getFullAXTree', { frameId }, sessionId, AX_TIMEOUT_MS);
  const [asked, trees] = await Promise.all([
    Promise.allSettled(toAsk.map(ask)),
    Promise.allSettled(frames.filter(Boolean).map(read)),
  ]);
  return inTurns(summaryOf(elements, kinds, asked.map(treeOf), trees.map(treeOf)));
}

/** What could not be read is missing, and nothing else is. */
function treeOf(answer: PromiseSettledResult<object>): AccessibilityTree | null {
  return answer.status === 'fulfilled' ? answer.value : null;
}

interface ToldElement {
  nodeIndex: number;
  backendNodeId: number;
  kind: number;
  name: string;
  /** Null where only the engine knows. */
  size: ContentSize | null;
}

/** The elements of a capture with what their page tells of them; null when it tells of others. */
function* toldElements(
  { tags, kindOf, names, sizes, sizeOf }: PageAccessibility,
  capture: SnapshotCapture,
): Pieces<ToldElement[] | null> {
  const told = tags.split(' ');
  const elements: ToldElement[] = [];
  let place = 0;
  for (const { nodeIndex, tag, backendNodeId, isSealed } of capturedElements(capture)) {
    if (elements.length % 256 === 255) yield;
    if (isSealed) elements.push({ nodeIndex, backendNodeId, kind: TO_ASK, name: '', size: null });
    else if (tag !== told[place]) return null;
    else {
      const size = sizes[sizeOf[place]!]!;
      elements.push({ nodeIndex, backendNodeId, kind: kindOf[place]!, name: names[place]!, size });
      place += 1;
    }
  }
  return place === told.length ? elements : null;
}

function* addSizes(elements: ToldElement[], capture: SnapshotCapture): Pieces<void> {
  const sizes = new Map<number, ContentSize>();
  for (const { nodeIndex, size } of elements) {
    if (!size) return;
    if (sizes.set(nodeIndex, size).size % 1024 === 0) yield;
  }
  yield* addContentSizes(capture, sizes);
}

/** `asked` has the answers for the elements of which the page can't tell, in their order. */
function* summaryOf(
  elements: ToldElement[],
  kinds: PageAccessibility['kinds'],
  asked: (AccessibilityTree | null)[],
  frames: (AccessibilityTree | null)[],
): Pieces<AccessibilitySummary> {
  const answers = asked.values();
  const entryOf = ({ backendNodeId, kind, name }: ToldElement): AccessibilityEntry[] => {
    if (kind === TO_ASK) return atOnce(accessibilityEntries(answers.next().value));
    if (kind === UNTOLD) return [];
    return [{ nodeId: '', backendNodeId, ...kinds[kind]!, name: withoutIcons(name), value: '', ignored: false }];
  };
  const own = yield* inParts(elements, (part) => part.flatMap(entryOf));
  const inFrames: AccessibilityEntry[] = [];
  for (const frame of frames) for (const entry of yield* accessibilityEntries(frame)) inFrames.push(entry);
  return yield* summarizeAccessibility([...own, ...inFrames], elements.length + inFrames.length);
}
