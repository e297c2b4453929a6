import { quorDeepActiveElementInfo } from '../../base/active-element.page.js';
import { callText } from '../../base/page-script.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { evaluateValue } from './active-element.js';
import { quorComposedContains, setNativeValue } from './active-element.page.js';
import { boxOfField, clearField, type FieldBox, type ScriptedClear } from './field-clearing.page.js';
import { type ActionGuard, type KeyClient, sendKey } from './keys.js';

export interface FieldClearResult {
  cleared: boolean;
  /** What emptied the field, or was tried last. */
  method: 'value' | 'javascript' | 'triple-click-delete' | 'keyboard' | 'failed';
  remainingTextLength?: number;
}

/** Frameworks put the old text back a moment after a script has removed it. */
const BEFORE_SECOND_LOOK_MS = 60;
const SELECT_ALL = process.platform === 'darwin' ? 'Meta+a' : 'Control+a';

export const fieldClearingOperations = {
  /** Empties the field that has the keyboard: by a script, else as a person does. Never fails. */
  async _clearActiveTextField(
    client: KeyClient,
    sessionId?: string,
    actionGuard?: ActionGuard | null,
    /** The field is told of its change with the text that follows. */
    isTextComing = false,
  ): Promise<FieldClearResult> {
    const field = { client, sessionId, guard: () => actionGuard?.(), isTextComing };
    // What fails in one way may work in the next. A guard that has thrown stops each of them before it does anything.
    for (const clear of [clearByScript, clearByMouse]) {
      const result = await clear(this, field).catch(() => null);
      if (result) return result;
    }
    return clearByKeyboard(this, field).catch(() => ({ cleared: false, method: 'failed' }));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type FieldClearingOperations = typeof fieldClearingOperations;

interface Field {
  client: KeyClient;
  sessionId: string | undefined;
  guard: ActionGuard;
  isTextComing: boolean;
}

async function clearByScript(runtime: ElectronBrowserRuntime, field: Field): Promise<FieldClearResult | null> {
  const { client, sessionId, guard, isTextComing } = field;
  guard();
  const expression = callText(clearField, quorDeepActiveElementInfo, setNativeValue, isTextComing);
  const answer = await evaluateValue<ScriptedClear>(client, expression, sessionId);
  if (!answer?.cleared || answer.finalText?.trim()) return null;
  await runtime._sleep(BEFORE_SECOND_LOOK_MS);
  if (await textLeft(runtime, field)) return null;
  return { cleared: true, method: answer.method === 'value' ? 'value' : 'javascript' };
}

async function clearByMouse(runtime: ElectronBrowserRuntime, field: Field): Promise<FieldClearResult | null> {
  const { client, sessionId, guard } = field;
  const expression = callText(boxOfField, quorDeepActiveElementInfo, quorComposedContains);
  const box = await evaluateValue<FieldBox>(client, expression, sessionId);
  if (!box?.ok) return null;
  const x = Math.max(0, box.x + box.width / 2);
  const y = Math.max(0, box.y + box.height / 2);
  guard();
  await runtime._markActingOn(client, sessionId);
  guard();
  const press = { x, y, button: 'left', clickCount: 3 } as const;
  await client.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press }, sessionId);
  await client.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }, sessionId);
  guard();
  await sendKey(client, 'Delete', sessionId);
  return (await textLeft(runtime, field)) ? null : { cleared: true, method: 'triple-click-delete' };
}

async function clearByKeyboard(runtime: ElectronBrowserRuntime, field: Field): Promise<FieldClearResult> {
  const { client, sessionId, guard } = field;
  guard();
  await sendKey(client, SELECT_ALL, sessionId);
  guard();
  await sendKey(client, 'Backspace', sessionId);
  const left = await textLeft(runtime, field);
  return { cleared: !left, method: 'keyboard', ...(left && { remainingTextLength: left }) };
}

/** The length of what the field still holds; 0 for white space alone, and for a text that can't be read. */
async function textLeft(runtime: ElectronBrowserRuntime, { client, sessionId }: Field): Promise<number> {
  const text = await runtime._readActiveElementValue(client, sessionId).catch(() => null);
  return text?.trim() ? text.length : 0;
}
