import { textOf } from '../../base/text.js';
import { within } from '../../base/values.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { holdsFocus, readLeftValue } from './focus.page.js';
import type { ActionGuard, KeyClient } from './keys.js';
import { hasNode, type TypedElement } from './typing.js';

type Params = Record<string, unknown>;

/** Whether the field holds what was asked, never what it holds. */
export type TypingReadback =
  | { skipped: true; reason: 'unavailable' | 'error' }
  | { skipped: false; valueMatches: boolean; actualTextLength: number; retried: boolean };

export interface AutocompleteTypingInfo {
  /** The field works on its text by itself, or suggests some. */
  detected: boolean;
  shouldWait: boolean;
  role: string;
  ariaAutocomplete: string;
  hasList: boolean;
  hasPopup: boolean;
}

const SUGGESTIONS_MS = 400;
const LONGEST_SUGGESTIONS_MS = 2000;

/** What follows a typed text. */
export const readbackOperations = {
  /** Never fails. Puts right, once, a field that has kept its old text beside the new one. */
  async _readbackTypingResult(
    client: KeyClient,
    text: unknown,
    sessionId: string | undefined,
    params: Params,
    element: TypedElement,
    actionGuard?: ActionGuard | null,
  ): Promise<TypingReadback> {
    const expected = textOf(text);
    try {
      let actual = await this._readActiveElementValue(client, sessionId);
      if (actual !== expected && hasNode(element)) {
        // Fields for a part of a number hand the keyboard on once they are full.
        const options = { sessionId, isDetachedToo: true };
        const left = await this._callOnElement({ client }, element, readLeftValue, [holdsFocus], options).catch(
          () => null,
        );
        if (left !== null)
          return { skipped: false, valueMatches: left === expected, actualTextLength: left.length, retried: false };
      }
      if (actual === null) return { skipped: true, reason: 'unavailable' };
      const isAround = actual.length > expected.length && (actual.startsWith(expected) || actual.endsWith(expected));
      // Fields with suggestions add to a text as part of their work.
      let retried = isAround && params.clear !== false && !this._autocompleteTypingMetadata(element).detected;
      if (retried) {
        actionGuard?.();
        const answer = await this._assignActiveElementValue(client, expected, sessionId, { onlyFields: true });
        retried = !answer.skipped;
        if (retried) actual = (await this._readActiveElementValue(client, sessionId)) ?? actual;
      }
      const valueMatches =
        actual === expected || (this._isContentEditableElement(element) && holdsLines(actual, expected));
      return { skipped: false, valueMatches, actualTextLength: actual.length, retried };
    } catch {
      return { skipped: true, reason: 'error' };
    }
  },

  _autocompleteTypingMetadata({ role, attributes = {} }: TypedElement): AutocompleteTypingInfo {
    const read = (name: string) => textOf(attributes[name]).toLowerCase();
    const kind = textOf(role || attributes.role).toLowerCase();
    const ariaAutocomplete = read('aria-autocomplete');
    const hasList = 'list' in attributes;
    const hasPopup = !['', 'false'].includes(read('aria-haspopup'));
    const shouldWait = kind === 'combobox' || !['', 'none'].includes(ariaAutocomplete);
    const controlsPopup = hasPopup && ('aria-controls' in attributes || 'aria-owns' in attributes);
    const detected = shouldWait || hasList || controlsPopup;
    return { detected, shouldWait, role: kind, ariaAutocomplete, hasList, hasPopup };
  },

  /** Gives suggestions the time to come, so that the agent's next look shows them. */
  async _settleAutocompleteTyping(
    element: TypedElement,
    params: Params,
  ): Promise<AutocompleteTypingInfo & { waited: boolean; waitMs: number }> {
    const info = this._autocompleteTypingMetadata(element);
    const isOff = params.autocompleteWait === false || params.autocomplete_wait === false;
    const asked = Number(params.autocompleteWaitMs ?? params.autocomplete_wait_ms ?? SUGGESTIONS_MS);
    const isWanted = info.shouldWait && !isOff;
    const waitMs = isWanted ? within(0, LONGEST_SUGGESTIONS_MS, Number.isFinite(asked) ? asked : SUGGESTIONS_MS) : 0;
    await this._sleep(waitMs);
    return { ...info, waited: waitMs > 0, waitMs };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

/** An editor's text content has no break between its lines, and white space around them that nobody sees. */
function holdsLines(content: string, text: string): boolean {
  const fold = (words: string) => words.replace(/\s+/g, ' ').trim();
  let rest = fold(content);
  for (const line of text.split(/[\r\n]+/).map(fold)) {
    if (!rest.startsWith(line)) return false;
    rest = rest.slice(line.length).trimStart();
  }
  return !rest;
}

export type ReadbackOperations = typeof readbackOperations;
