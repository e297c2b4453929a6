import { textOf } from '../../base/text.js';
import { within } from '../../base/values.js';
import type { ObservedElement } from '../dom/index.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { type ActionGuard, type KeyClient, keyInfoForChar, sendCharacter, sendEnter } from './keys.js';

type Params = Record<string, unknown>;
/** What is known of the field; nothing when the text goes to whatever has the focus. */
export type TypedElement = Partial<ObservedElement>;

/** As key events, as one insertion, or as a value that the caller assigns. */
export type TypingMode = 'human' | 'fast' | 'direct';

export interface TextInputResult {
  mode: TypingMode;
  keyEvents: number;
  delayMs: number;
  /** Only of key events. */
  retriedFirstChar?: boolean;
}

const DEFAULT_DELAY_MS = 18;
const LONGEST_DELAY_MS = 250;
const INSERTING_MODES = new Set(['fast', 'inserttext', 'insert-text']);
/** Their parts can't be typed one after the other in every language of the browser. */
const WHOLE_VALUE_TYPES = new Set(['date', 'time', 'datetime-local', 'month', 'week', 'color', 'range']);
const DATE_PICKER_CLASS = /(^|\s)(datepicker|daterangepicker|datetimepicker|bootstrap-datepicker)(\s|$)/i;
const DATE_PICKER_ATTRIBUTES = ['data-datepicker', 'data-date-format', 'data-provide'];
const CJK = /^[\u4e00-\u9fff\u3400-\u4dbf\uac00-\ud7af\u3040-\u30ff]/;
const WORD_BOUNDARY = /[ .,;:!?，。；：！？、]/;

/** How a text gets into the field that has the focus. */
export const typingOperations = {
  _typingMode(params: Params, element: TypedElement): TypingMode {
    const asked = firstText(params.typingMode, params.typing_mode).toLowerCase();
    if (params.fast === true || INSERTING_MODES.has(asked)) return 'fast';
    return asked === 'direct' || this._requiresDirectValueAssignment(element) ? 'direct' : 'human';
  },

  _requiresDirectValueAssignment({ type, attributes = {} }: TypedElement): boolean {
    const kind = textOf(type || attributes.type).toLowerCase();
    if (kind && kind !== 'text') return WHOLE_VALUE_TYPES.has(kind);
    return (
      DATE_PICKER_CLASS.test(textOf(attributes.class)) || DATE_PICKER_ATTRIBUTES.some((name) => name in attributes)
    );
  },

  _isContentEditableElement({ tag, role, attributes = {} }: TypedElement): boolean {
    if (['', 'true'].includes(attributes.contenteditable?.toLowerCase() ?? 'none')) return true;
    const isField = ['input', 'textarea'].includes(textOf(tag).toLowerCase());
    return textOf(role || attributes.role).toLowerCase() === 'textbox' && !isField;
  },

  _typingDelayMs(params: Params): number {
    return explicitDelay(params) ?? DEFAULT_DELAY_MS;
  },

  _isCjkChar(ch: unknown): boolean {
    return typeof ch === 'string' && CJK.test(ch);
  },

  /** The pause after the character at the index, the same at each call. */
  _humanCadenceDelay(value: string, i: number): number {
    const character = value.charAt(i);
    if (this._isCjkChar(character)) {
      let run = 1;
      while (run <= i && this._isCjkChar(value.charAt(i - run))) run += 1;
      return run % this.cjkBurstSize === 0 ? this.cjkBurstGapMs : this.cjkIntraBurstMs;
    }
    const jitter = (2 * this._seededJitter(i + 1) - 1) * this.typingJitterPct;
    const pausesHere = WORD_BOUNDARY.test(character) && this._seededJitter(7 * i + 3) < this.typingWordPauseProb;
    return Math.round(this.typingBaseDelayMs * (1 + jitter) + (pausesHere ? this.typingWordPauseMs : 0));
  },

  _keyInfoForChar: keyInfoForChar,

  /** Tells how many key events it sent. */
  _dispatchTextCharacter(client: KeyClient, char: string, sessionId?: string): Promise<number> {
    return char === '\n' ? sendEnter(client, sessionId) : sendCharacter(client, char, sessionId);
  },

  /** Types the text key by key. The guard stops it before any character by throwing. */
  async _dispatchHumanText(
    client: KeyClient,
    text: string,
    sessionId: string | undefined,
    params: Params,
    element: TypedElement,
    decisionGuard?: ActionGuard | null,
  ): Promise<TextInputResult> {
    const delayMs = this._typingDelayMs(params);
    const hasCadence = this.operatingVisuals && explicitDelay(params) === null;
    const result = { mode: 'human' as const, keyEvents: 0, delayMs, retriedFirstChar: false };
    const type = async (character: string) => {
      decisionGuard?.();
      result.keyEvents += await this._dispatchTextCharacter(client, character, sessionId);
    };
    let paused = 0;
    let index = 0;
    // By whole characters: half of one would arrive as a replacement mark.
    for (const character of text) {
      await type(character);
      if (index === 0 && params.clear !== false && this._isContentEditableElement(element)) {
        result.retriedFirstChar = await isSwallowed(this, client, character, sessionId);
        if (result.retriedFirstChar) await type(character);
      }
      let pause = delayMs;
      if (hasCadence) {
        pause = paused < this.typingMaxTotalMs ? this._humanCadenceDelay(text, index) : 0;
        paused += pause;
      }
      await this._sleep(pause);
      index += character.length;
    }
    return result;
  },

  /** In "direct" mode the caller still has to assign the text. */
  async _inputText(
    client: KeyClient,
    text: string,
    sessionId: string | undefined,
    params: Params,
    element: TypedElement,
    decisionGuard?: ActionGuard | null,
  ): Promise<TextInputResult> {
    const mode = this._typingMode(params, element);
    if (text && mode === 'human') {
      return this._dispatchHumanText(client, text, sessionId, params, element, decisionGuard);
    }
    if (text && mode === 'fast') {
      decisionGuard?.();
      await client.send('Input.insertText', { text }, sessionId);
    }
    return { mode, keyEvents: 0, delayMs: 0 };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type TypingOperations = typeof typingOperations;

/** Whether the page's own id of the element is known; else the page finds it by its selector. */
export function hasNode({ backendNodeId }: TypedElement): boolean {
  return Number(backendNodeId) > 0;
}

/** Null when the caller gave no pause. */
function explicitDelay({ delayMs, delay_ms, typingDelayMs, typing_delay_ms }: Params): number | null {
  const delay = Number(delayMs ?? delay_ms ?? typingDelayMs ?? typing_delay_ms ?? Number.NaN);
  return Number.isFinite(delay) ? within(0, LONGEST_DELAY_MS, delay) : null;
}

/**
 * Some editors lose the first character. Blank ones are never missed, because editors keep them as elements or as other
 * characters.
 */
async function isSwallowed(
  runtime: ElectronBrowserRuntime,
  client: KeyClient,
  character: string,
  sessionId: string | undefined,
): Promise<boolean> {
  if (!character.trim()) return false;
  const value = await runtime._readActiveElementValue(client, sessionId).catch(() => null);
  return value !== null && !value.includes(character);
}
