/*
 * Asks the page what a press at a point would meet, in two ways that share the same page function.
 * One starts from a backend node id and, when the page itself can't tell, has the browser name the
 * node at that place and asks again with it. The other finds the element by its key in the list
 * that an observation left in the page. Failed calls end as null rather than as an error, so
 * callers have to treat null as unknown and not as a free way.
 */
import { callText, methodText } from '../../base/page-script.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type HitAnswer, hitTestByKey, hitTestElement, isTiedByLabel } from './hit-test.page.js';
import { resolveElementEntry } from './resolve-element.page.js';

/** A real press lands on whatever lies on top. Null means that nobody can tell what that is. */
export const hitTestOperations = {
  /** Points are in the viewport of the protocol session. */
  async _hitTestBackendNode(
    entry: Pick<WorkbenchEntry, 'client'>,
    element: Partial<ObservedElement>,
    x: number,
    y: number,
    sessionId?: string,
  ): Promise<HitAnswer | null> {
    // A missing id has to become NaN, because Number(null) would be 0 and pass the check below.
    const backendNodeId = Number(element.backendNodeId ?? Number.NaN);
    if (!Number.isFinite(backendNodeId)) return null;
    // These arguments are written into the function's text. The node found at the place is a live
    // page object, so it can only follow as a protocol argument, in the last parameter.
    const functionDeclaration = methodText(hitTestElement, x, y, isTiedByLabel, false);
    const test = async (objectId: string, hit?: string): Promise<HitAnswer | null> => {
      const request = {
        functionDeclaration,
        objectId,
        returnByValue: true,
        ...(hit && { arguments: [{ objectId: hit }] }),
      };
      const { result, exceptionDetails } = await entry.client.send('Runtime.callFunctionOn', request, sessionId);
      // Throwing differs from null here: null from the first test leads on to the browser's own
      // lookup, whereas an error in a test with a found node leads to the frame's owner.
      if (exceptionDetails) throw new Error(exceptionDetails.text);
      return typeof result?.value?.occluded === 'boolean' ? result.value : null;
    };
    const testLocation = async (objectId: string): Promise<HitAnswer | null> => {
      const { cssLayoutViewport: page } = await entry.client.send('Page.getLayoutMetrics', undefined, sessionId);
      // The lookup counts from the document's beginning and takes whole numbers, so the scroll
      // offset is added first: y 120.4 in a page scrolled by 800 becomes 920.
      const place = { x: Math.round(x + page.pageX), y: Math.round(y + page.pageY) };
      const hit = await entry.client.send('DOM.getNodeForLocation', place, sessionId);
      const testNode = (id: number) =>
        this._usingResolvedBackendNode(entry, id, sessionId, (hitId) => test(objectId, hitId));
      return testNode(hit.backendNodeId).catch(async () => {
        // It lies in another document than the target, so its frame is what lies on top here.
        const owner = await entry.client.send('DOM.getFrameOwner', { frameId: hit.frameId }, sessionId);
        return testNode(owner.backendNodeId);
      });
    };
    // Both tests run inside one callback and so use the same resolved target. The second runs only
    // when the first gives null.
    return this._usingResolvedBackendNode(
      entry,
      backendNodeId,
      sessionId,
      async (objectId) => (await test(objectId)) ?? (await testLocation(objectId)),
    ).catch(() => null);
  },

  async _selectorHitTest(
    entry: Pick<WorkbenchEntry, 'client'>,
    element: Partial<ObservedElement>,
    x: number,
    y: number,
    sessionId?: string,
  ): Promise<HitAnswer | null> {
    const key = this._selectorLookupIndex(element);
    const expression = callText(hitTestByKey, key, x, y, resolveElementEntry, hitTestElement, isTiedByLabel);
    const request = { expression, returnByValue: true };
    const answer = await entry.client.send('Runtime.evaluate', request, sessionId).catch(() => null);
    const value = answer?.result?.value;
    // Checking the shape covers a failed call, a script that threw and an element that has gone,
    // all of which give null.
    return typeof value?.occluded === 'boolean' ? value : null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type HitTestOperations = typeof hitTestOperations;
