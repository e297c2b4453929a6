import { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import { callText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import {
  assignValue,
  quorComposedContains,
  quorDeepActiveElement,
  readValue,
  setNativeValue,
  type ValueAnswer,
} from './active-element.page.js';
import { type FrameworkEventReport, fireFrameworkEvents } from './framework-events.page.js';
import type { KeyClient } from './keys.js';

/** The control that really has the keyboard, whatever the agent knew of it before. */
export const activeElementOperations = {
  /** The text of the page functions that find it, for scripts that are sent as they stand. */
  _deepActiveElementSource(): string {
    return [quorDeepActiveElementInfo, quorDeepActiveElement, quorComposedContains].join('\n');
  },

  /**
   * With `onlyFields` it leaves alone what a person can't type into, and editors: one whose content is replaced by a
   * script no longer knows what it holds.
   */
  async _assignActiveElementValue(
    client: KeyClient,
    text: unknown,
    sessionId?: string,
    { onlyFields = false } = {},
  ): Promise<ValueAnswer> {
    const expression = callText(assignValue, textOf(text), quorDeepActiveElementInfo, setNativeValue, onlyFields);
    const answer = await evaluateValue<ValueAnswer>(client, expression, sessionId);
    if (!answer?.ok) throw new Error(answer?.error || 'failed to assign active element value');
    return answer;
  },

  async _triggerActiveElementInputEvents(
    client: KeyClient,
    sessionId?: string,
  ): Promise<FrameworkEventReport | Record<string, never>> {
    const expression = callText(fireFrameworkEvents, quorDeepActiveElementInfo);
    return (await evaluateValue<FrameworkEventReport>(client, expression, sessionId)) ?? {};
  },

  /** Null when nothing with a text has the keyboard. */
  async _readActiveElementValue(client: KeyClient, sessionId?: string): Promise<string | null> {
    const expression = callText(readValue, quorDeepActiveElementInfo);
    const answer = await evaluateValue<ValueAnswer>(client, expression, sessionId);
    return answer?.ok ? (answer.value ?? '') : null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ActiveElementOperations = typeof activeElementOperations;

/** What a script gives; nothing when it threw. */
export async function evaluateValue<Value>(
  client: KeyClient,
  expression: string,
  sessionId?: string,
): Promise<Value | undefined> {
  const answer = await client.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId);
  return answer?.exceptionDetails ? undefined : answer?.result?.value;
}
