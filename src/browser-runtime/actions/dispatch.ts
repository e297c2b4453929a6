import { firstText, type RpcRequest } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

export const dispatchOperations = {
  /** One request of the agent, from its gates to its answer. */
  async handleRpc(request: RpcRequest): Promise<unknown> {
    const action = firstText(request.action);
    if (action === 'health') return { ok: true };
    throw new BrowserRuntimeError('UNKNOWN_ACTION', `unknown browser action: ${action}`);
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type DispatchOperations = typeof dispatchOperations;
