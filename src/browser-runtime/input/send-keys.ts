import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { type SendKeyResult, sendKey } from './keys.js';

export const sendKeysOperations = {
  /** Presses keys or types a text, in whatever has the keyboard in the tab. */
  async sendKeys(
    id: string,
    params: Record<string, unknown> = {},
  ): Promise<{ sent: unknown[]; details: SendKeyResult[] }> {
    const entry = this.getWorkbench(id);
    const guard = this._entryActionLease(entry, params, 'sendKeys');
    await this._prepare(entry);
    // A text is one item, whatever blanks it has.
    const sent = [params.keys].flat();
    const details: SendKeyResult[] = [];
    try {
      for (const item of sent) details.push(await sendKey(entry.client, item, undefined, guard));
    } finally {
      entry.selectorMap.clear('keys');
    }
    return { sent, details };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type SendKeysOperations = typeof sendKeysOperations;
