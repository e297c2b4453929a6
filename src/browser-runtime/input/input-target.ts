import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

type Params = Record<string, unknown>;

/** How the actions on one indexed element begin, and what becomes of their failures in the page. */
export const inputTargetOperations = {
  /** `assertAllowed` is to be called right before whatever changes the page. */
  async _elementForInput(tabId: string, params: Params, action: string) {
    const entry = this.getWorkbench(tabId);
    const assertAllowed = this._entryActionLease(entry, params, action);
    await this._prepare(entry);
    const element = await this._elementForAction(entry, params.index, params._quorDecisionToken, action);
    return { entry, element, assertAllowed };
  },

  /** Like `_callOnElement`, with the error that makes the agent look again when the element has gone. */
  async _callForInput<Args extends unknown[], Result>(
    entry: WorkbenchEntry,
    element: ObservedElement,
    action: string,
    script: (element: Element, ...args: Args) => Result,
    args: Args,
  ): Promise<Awaited<Result>> {
    return this._callOnElement(entry, element, script, args).catch((error) => {
      throw this._goneElementError(error, element, action);
    });
  },

  /** The failure itself when it means something else. */
  _goneElementError(error: unknown, { index }: ObservedElement, action: string): unknown {
    if (!this._elementFailureLooksStale(error)) return error;
    const message = `Element index ${index} is no longer on the page. Observe again and use a fresh element index.`;
    return this._staleElementError(index, message, action);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type InputTargetOperations = typeof inputTargetOperations;
