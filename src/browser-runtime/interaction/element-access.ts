import type { Protocol } from 'devtools-protocol';
import { callText, methodText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/index.js';
import type { KeyClient } from '../input/keys.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { callOnAttachedElement, callOnListedElement, resolveElementEntry } from './resolve-element.page.js';

export interface ElementCallOptions {
  /** The protocol session that reaches the element, when it isn't the element's own. */
  sessionId?: string | undefined;
  /** The page may do what only a user's own act allows, such as opening a window. */
  userGesture?: boolean;
  /** The function also runs on an element that the page has taken out meanwhile. */
  isDetachedToo?: boolean;
  timeoutMs?: number;
}

export const elementAccessOperations = {
  /** The text of the page function `resolveElementEntry`, for scripts that find more than one element at once. */
  _resolveElementFunction(): string {
    return resolveElementEntry.toString();
  },

  /**
   * Runs a page function on an observed element and gives what it returns, or what its promise brings. Fails in a way that
   * `_elementFailureLooksStale` knows when the page no longer has the element, and with the error of the function.
   */
  async _callOnElement<Args extends unknown[], Result>(
    entry: { client: KeyClient },
    element: Partial<ObservedElement>,
    script: (element: Element, ...args: Args) => Result,
    args: Args,
    callOptions: ElementCallOptions = {},
  ): Promise<Awaited<Result>> {
    return (await this._remoteCallOnElement(entry, element, script, args, callOptions))?.value;
  },

  /** The same, with the answer as the protocol tells it: by value, or as an object of the page that is to be released. */
  async _remoteCallOnElement<Args extends unknown[], Result>(
    entry: { client: KeyClient },
    element: Partial<ObservedElement>,
    script: (element: Element, ...args: Args) => Result,
    args: Args,
    callOptions: ElementCallOptions & { returnByValue?: boolean } = {},
  ): Promise<Protocol.Runtime.RemoteObject> {
    const { sessionId = element.sessionId, userGesture = false, isDetachedToo = false, timeoutMs } = callOptions;
    const { client } = entry;
    const options = { returnByValue: callOptions.returnByValue ?? true, awaitPromise: true, userGesture };
    const backendNodeId = Number(element.backendNodeId);
    let answer: Protocol.Runtime.EvaluateResponse;
    if (backendNodeId > 0) {
      const functionDeclaration = isDetachedToo
        ? methodText(script, ...args)
        : methodText(callOnAttachedElement<Args, Result>, script, ...args);
      answer = await this._usingResolvedBackendNode(entry, backendNodeId, sessionId, (objectId) =>
        client.send('Runtime.callFunctionOn', { functionDeclaration, objectId, ...options }, sessionId, timeoutMs),
      );
    } else {
      const key = this._selectorLookupIndex(element);
      const expression = callText(callOnListedElement<Args, Result>, key, resolveElementEntry, script, ...args);
      answer = await client.send('Runtime.evaluate', { expression, ...options }, sessionId, timeoutMs);
    }
    const { result, exceptionDetails } = answer;
    if (exceptionDetails) {
      const { exception, text } = exceptionDetails;
      const [message = ''] = textOf(exception?.description).split('\n', 1);
      throw new Error(message.replace(/^Error: /, '') || text);
    }
    return result;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ElementAccessOperations = typeof elementAccessOperations;
