import { setTimeout as sleep } from 'node:timers/promises';
import { withoutShift } from '../../base/shifted-keys.js';
import { textOf } from '../../base/text.js';
import type { DebuggerClient } from '../cdp/debugger-client.js';
import { ALIASES, KEY_INFO, MODIFIER_BITS, SPECIAL_KEYS } from './key-table.js';

/** What sends the keys of a tab. */
export type KeyClient = Pick<DebuggerClient, 'send'>;

/** Throws when the action may not go on. */
export type ActionGuard = () => void;

/** The event fields of one typed character. */
export interface CharKeyInfo {
  key: string;
  code: string;
  modifiers: number;
  windowsVirtualKeyCode: number;
}

export interface KeyCombo {
  key: string;
  modifiers: number;
  /** As they were given, repeats too. */
  modifierNames: string[];
}

export interface SendKeyResult {
  mode: 'combo' | 'special' | 'text';
  key: string;
  events: number;
}

type KeyEventType = 'keyDown' | 'keyUp';

const AFTER_CHARACTER_MS = 10;
const ENTER = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 };

/**
 * Presses a key ("Enter") or a combination ("Control+a"), or types any other text. The guard is asked before each
 * character, and once for a key or combination, which is never left half pressed.
 */
export async function sendKey(
  client: KeyClient,
  key: unknown,
  sessionId?: string,
  guard?: ActionGuard | null,
): Promise<SendKeyResult> {
  const text = textOf(key);
  const { key: name, modifiers, modifierNames } = normalizeCombo(text);
  if (modifiers || SPECIAL_KEYS.has(name)) guard?.();
  if (modifiers) {
    for (const modifier of modifierNames) await dispatchKeyEvent(client, 'keyDown', modifier, sessionId);
    await dispatchKeyEvent(client, 'keyDown', name, sessionId, modifiers);
    await dispatchKeyEvent(client, 'keyUp', name, sessionId, modifiers);
    for (const modifier of modifierNames.toReversed()) await dispatchKeyEvent(client, 'keyUp', modifier, sessionId);
    return { mode: 'combo', key: text, events: 2 * modifierNames.length + 2 };
  }
  if (name === 'Enter') return { mode: 'special', key: text, events: await sendEnter(client, sessionId) };
  if (SPECIAL_KEYS.has(name)) {
    await dispatchKeyEvent(client, 'keyDown', name, sessionId);
    await dispatchKeyEvent(client, 'keyUp', name, sessionId);
    return { mode: 'special', key: text, events: 2 };
  }
  const isSpaceKey = ALIASES.get(text.trim().toLowerCase()) === ' ';
  let events = 0;
  for (const character of isSpaceKey ? ' ' : text) {
    guard?.();
    events += await sendTextCharacter(client, character, sessionId);
    await sleep(AFTER_CHARACTER_MS);
  }
  return { mode: 'text', key: text, events };
}

/** The last part is the key; parts before it that are no modifiers don't count. */
export function normalizeCombo(raw: unknown): KeyCombo {
  const parts = textOf(raw).split('+').filter(Boolean).map(normalizeKey);
  const key = parts.pop();
  if (key === undefined) throw new Error('key is required');
  const modifierNames = parts.filter((part) => MODIFIER_BITS.has(part));
  const modifiers = modifierNames.reduce((bits, name) => bits | MODIFIER_BITS.get(name)!, 0);
  return { key, modifiers, modifierNames };
}

function normalizeKey(key: string): string {
  const text = key.trim();
  if (!text) throw new Error('key is required');
  const alias = ALIASES.get(text.toLowerCase());
  if (alias) return alias;
  const upper = text.toUpperCase();
  return !KEY_INFO.has(text) && KEY_INFO.has(upper) ? upper : text;
}

/** On a US keyboard. A character that it doesn't have gets a key of its own. */
export function keyInfoForChar(char: string): CharKeyInfo {
  const key = withoutShift(char);
  const modifiers = key === char ? 0 : MODIFIER_BITS.get('Shift')!;
  const isOnKeyboard = /^[a-z\d]$/.test(key) || KEY_INFO.has(key);
  if (!isOnKeyboard) return { key, code: `Key${key}`, modifiers, windowsVirtualKeyCode: 0 };
  return { key, code: codeFor(key), modifiers, windowsVirtualKeyCode: vkFor(key) };
}

/** Tells how many events it sent, as the next two do. */
export async function sendTextCharacter(client: KeyClient, char: string, sessionId?: string): Promise<number> {
  return char === '\n' || char === '\r' ? sendEnter(client, sessionId) : sendCharacter(client, char, sessionId);
}

export async function sendEnter(client: KeyClient, sessionId?: string): Promise<number> {
  return sendTriple(client, ENTER, { text: '\r', key: 'Enter' }, sessionId);
}

/** Any character by its own key, line breaks too. */
export async function sendCharacter(client: KeyClient, char: string, sessionId?: string): Promise<number> {
  return sendTriple(client, keyInfoForChar(char), { text: char, key: char }, sessionId);
}

async function sendTriple(
  client: KeyClient,
  info: Omit<CharKeyInfo, 'modifiers'>,
  char: { text: string; key: string },
  sessionId: string | undefined,
): Promise<number> {
  await client.send('Input.dispatchKeyEvent', { type: 'keyDown', ...info }, sessionId);
  await client.send('Input.dispatchKeyEvent', { type: 'char', ...char }, sessionId);
  await client.send('Input.dispatchKeyEvent', { type: 'keyUp', ...info }, sessionId);
  return 3;
}

async function dispatchKeyEvent(
  client: KeyClient,
  type: KeyEventType,
  key: string,
  sessionId: string | undefined,
  modifiers = 0,
): Promise<void> {
  await client.send('Input.dispatchKeyEvent', keyEventParams(type, key, modifiers), sessionId);
}

function keyEventParams(type: KeyEventType, key: string, modifiers: number) {
  const info = { key, code: codeFor(key), windowsVirtualKeyCode: vkFor(key) };
  return { type, ...info, ...(modifiers && { modifiers }) };
}

function codeFor(key: string): string {
  const known = KEY_INFO.get(key)?.[0];
  if (known) return known;
  if (/^[a-z]$/i.test(key)) return `Key${key.toUpperCase()}`;
  return /^\d$/.test(key) ? `Digit${key}` : key;
}

function vkFor(key: string): number {
  return KEY_INFO.get(key)?.[1] ?? (key.length === 1 ? key.toUpperCase().charCodeAt(0) : 0);
}
