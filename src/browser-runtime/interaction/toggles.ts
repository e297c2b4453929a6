import { textOf } from '../../base/text.js';
import type { ObservedElement } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { clickToggle, readToggle, type ToggleReading } from './toggles.page.js';

type Entry = Pick<WorkbenchEntry, 'client'>;
type Element = Partial<ObservedElement>;

/** So long the page's own handlers may take to change the state. */
const HANDLING_MS = 50;

export interface ToggleVerdict {
  checked: boolean;
  /** The press had not changed it, so that it was clicked once more. */
  toggleFallback: boolean;
}

/** A real press doesn't always change a checkbox or radio button, so its state is compared. */
export const toggleOperations = {
  _isToggleElement({ tag, type, attributes }: Element): boolean {
    const kind = textOf(type || attributes?.type).toLowerCase();
    return textOf(tag).toLowerCase() === 'input' && (kind === 'checkbox' || kind === 'radio');
  },

  async _readToggleState(entry: Entry, element: Element, sessionId?: string): Promise<ToggleReading | null> {
    if (!this._isToggleElement(element) || !(element.backendNodeId || element.selector)) return null;
    // The click may have made the page put another one in its place.
    const options = { sessionId, isDetachedToo: true };
    const reading = await this._callOnElement(entry, element, readToggle, [], options);
    return typeof reading?.checked === 'boolean' ? reading : null;
  },

  /** What became of the state that was read before the click. Never fails. */
  async _verifyToggleClick(
    entry: Entry,
    element: Element,
    sessionId: string | undefined,
    before: Pick<ToggleReading, 'checked' | 'told'> | null,
  ): Promise<ToggleVerdict | null> {
    if (typeof before?.checked !== 'boolean') return null;
    await this._sleep(HANDLING_MS);
    const after = await this._readToggleState(entry, element, sessionId).catch(() => null);
    if (!after) return null;
    const { checked, wasClicked, told } = after;
    // A page that draws a switch by itself may keep the click from the checkbox behind it.
    if (checked === before.checked && told && told !== before.told) {
      return { checked: told === 'true', toggleFallback: false };
    }
    // A checkbox that got its click and stays is decided by its page, often only after the server's answer.
    const isDecided = wasClicked && textOf(element.type || element.attributes?.type).toLowerCase() === 'checkbox';
    if (checked !== before.checked || isDecided) return { checked, toggleFallback: false };
    const repaired = await this._fallbackToggleClick(entry, element, sessionId).catch(() => null);
    return { checked: repaired?.checked ?? checked, toggleFallback: repaired !== null };
  },

  async _fallbackToggleClick(
    entry: Entry,
    element: Element,
    sessionId?: string,
  ): Promise<{ checked: boolean; fallback: true } | null> {
    if (!(element.backendNodeId || element.selector)) return null;
    const options = { sessionId, userGesture: true, isDetachedToo: true };
    const checked = await this._callOnElement(entry, element, clickToggle, [], options);
    return typeof checked === 'boolean' ? { checked, fallback: true } : null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ToggleOperations = typeof toggleOperations;
