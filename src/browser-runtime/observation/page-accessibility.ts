import { callText } from '../../base/page-script.js';
import type { DebuggerClient } from '../cdp/debugger-client.js';
import {
  type AccessibilityEntry,
  type AccessibilitySummary,
  accessibilityEntries,
  capturedElements,
  type SnapshotCapture,
  summarizeAccessibility,
  withoutIcons,
} from '../dom/index.js';
import { type PageAccessibility, readAccessibility, TO_ASK, UNTOLD } from './accessibility.page.js';

/** Of the engine's own look at a document or an element. */
export const AX_TIMEOUT_MS = 10_000;
/** A page of 100,000 nodes takes seven seconds of a free processor, and several times as long on a busy one. */
export const CAPTURE_LIMIT_MS = 60_000;
/** Each costs a message there and back; for more elements the whole tree is quicker. */
const MOST_ASKED = 200;

type Client = Pick<DebuggerClient, 'send'>;

/**
 * What assistive technology is told of a captured page, without the engine's whole tree of it. Null when the page doesn't
 * stand still for it or is of another make than its capture.
 */
export async function accessibilityOfCapture(
  client: Client,
  sessionId: string | undefined,
  captured: () => Promise<SnapshotCapture | null>,
): Promise<AccessibilitySummary | null> {
  const objectGroup = `quor-browser-accessibility-${Math.random().toString(36).slice(2)}`;
  const expression = callText(readAccessibility, UNTOLD, TO_ASK);
  const request = { expression, includeCommandLineAPI: true, objectGroup };
  // Leaves before the capture, and is asked once more after it: only then do both tell of the same elements.
  const { result } = await client.send('Runtime.evaluate', request, sessionId, AX_TIMEOUT_MS);
  const { objectId } = result;
  if (result.type !== 'function' || !objectId) return null;
  const end = { objectId, functionDeclaration: 'function () { return this(); }', returnByValue: true };
  const [told, capture] = await Promise.all([
    client.send('Runtime.callFunctionOn', end, sessionId, CAPTURE_LIMIT_MS),
    captured(),
  ]);
  client.send('Runtime.releaseObjectGroup', { objectGroup }, sessionId).catch(() => {});
  const facts = told.result.value as PageAccessibility | null;
  return facts && capture && join(client, sessionId, facts, capture);
}

async function join(
  client: Client,
  sessionId: string | undefined,
  { tags, kinds, kindOf, names }: PageAccessibility,
  capture: SnapshotCapture,
): Promise<AccessibilitySummary | null> {
  const elements = capturedElements(capture);
  const known = elements.filter(({ isSealed }) => !isSealed);
  if (known.map(({ tag }) => tag).join(' ') !== tags) return null;
  let place = 0;
  const kindFor = (isSealed: boolean) => (isSealed ? TO_ASK : kindOf[place++]!);
  const places = elements.map((element) => ({ ...element, place, kind: kindFor(element.isSealed) }));
  const toAsk = places.filter(({ kind }) => kind === TO_ASK);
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
  const answers = new Map(
    asked.flatMap((answer, at) =>
      answer.status === 'fulfilled' ? [[toAsk[at]!.backendNodeId, accessibilityEntries(answer.value)] as const] : [],
    ),
  );
  const entries = places.flatMap(({ backendNodeId, place, kind }): AccessibilityEntry[] => {
    if (kind === TO_ASK) return answers.get(backendNodeId) ?? [];
    if (kind === UNTOLD) return [];
    return [
      { nodeId: '', backendNodeId, ...kinds[kind]!, name: withoutIcons(names[place]!), value: '', ignored: false },
    ];
  });
  const inFrames = trees.flatMap((tree) => (tree.status === 'fulfilled' ? accessibilityEntries(tree.value) : []));
  return summarizeAccessibility([...entries, ...inFrames], elements.length + inFrames.length);
}
