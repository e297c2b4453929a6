import { methodText } from '../../base/page-script.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { buildObserveExpression } from './collector.js';
import { viewDocument } from './document-view.js';
import { isOwnerShown } from './frame-owner.page.js';

const LIMIT_MS = 20_000;
const MOST_ELEMENTS = 300;

/** What the page's own script lists, without a trace in the page. */
export async function probePage({ client }: WorkbenchEntry): Promise<unknown> {
  const expression = buildObserveExpression({ maxElements: MOST_ELEMENTS, publishSelectorMap: false });
  const request = { expression, returnByValue: true, awaitPromise: true };
  return (await client.send('Runtime.evaluate', request, undefined, LIMIT_MS)).result?.value;
}

/** What the frames of other sites show that are still there and to be seen. */
export async function probeFrames(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  sessions: readonly string[],
): Promise<ObservedElement[]> {
  const frames = entry.targetManager.attachedTargets().filter(({ sessionId }) => sessions.includes(sessionId));
  const looks = { includeAccessibility: false, includeDomDocument: false, includeJsListeners: false };
  const found = frames.map(async ({ sessionId, targetId, target }) => {
    if (!(await isFrameShown(entry, targetId))) return [];
    const frame = { sessionId, url: target?.url ?? '' };
    const options = { ...looks, frame, maxElements: MOST_ELEMENTS, includeSnapshot: true };
    const { elements } = await viewDocument(runtime, entry, options);
    return elements.map((element) => ({ ...element, sessionId }));
  });
  return (await Promise.all(found)).flat();
}

/** Services push the frame of a test away once it is done. */
async function isFrameShown({ client }: WorkbenchEntry, frameId: string): Promise<boolean> {
  try {
    const { backendNodeId } = await client.send('DOM.getFrameOwner', { frameId });
    const { object } = await client.send('DOM.resolveNode', { backendNodeId });
    const functionDeclaration = methodText(isOwnerShown);
    const request = { objectId: object.objectId!, functionDeclaration, returnByValue: true };
    return (await client.send('Runtime.callFunctionOn', request)).result.value !== false;
  } catch {
    // The owner of a frame within another one is not known here.
    return true;
  }
}
