/*
 * Gives tests and benchmarks a runtime whose calls end at once or on demand. The calls share one
 * map from session to release function: `hold` puts its function in and `endControl` takes it out
 * and calls it.
 */
import type { RpcRuntime } from '../../src/browser-runtime/action-ledger.js';
import { firstText, type RpcRequest, sessionKey } from '../../src/browser-runtime/rpc-request.js';
import { BrowserRuntimeError } from '../../src/browser-runtime/runtime-error.js';

/**
 * A browser runtime without pages: `health` answers, `echo` gives back its parameters, and `hold` runs until
 * `endControl` comes for its session.
 */
export function createRuntimeStub(): RpcRuntime {
  const held = new Map<string, () => void>();
  return {
    async handleRpc(request: RpcRequest) {
      const action = firstText(request.action);
      const session = sessionKey(request.id, request.workbenchId);
      switch (action) {
        case 'health':
          return { ok: true };
        case 'echo':
          return request.params;
        case 'hold':
          // A second hold in the same session would overwrite this entry and leave the first one
          // pending for good, so holds of one session must run one after another.
          await new Promise<void>((release) => held.set(session, release));
          return { released: true };
        case 'endControl': {
          const release = held.get(session);
          held.delete(session);
          release?.();
          // Without a running hold this is false, which lets a caller repeat endControl until the
          // hold has arrived.
          return { released: Boolean(release) };
        }
        default:
          throw new BrowserRuntimeError('UNKNOWN_ACTION', `unknown browser action: ${action}`);
      }
    },
  };
}
