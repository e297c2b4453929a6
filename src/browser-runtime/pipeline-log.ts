import { closeSync, constants, existsSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * A log for developers: how an observation of a page becomes the text that the agent gets. It writes summaries, masks
 * passwords, and never throws, so that an observation is the same with and without it.
 */

const FILE_NAME = 'dom-pipeline.log';
const OFF = ['0', 'false', 'off', 'no'];
const RULE_LENGTH = 60;
/** Characters of a text on its own, of one in a record, and of a nested value's JSON. */
const LONGEST_TEXT = 200;
const LONGEST_FIELD = 60;
const LONGEST_JSON = 220;
const MOST_FIELDS = 14;
const MOST_NESTED_FIELDS = 8;
const MASK = '***';
const VALUE_ATTRIBUTES = ['value', 'valuetext', 'valuenow', 'aria-valuetext', 'aria-valuenow'];
/** In a line of the text for the agent, which declares each field with its attributes. */
const PASSWORD_TYPE = /(?<![\w-])type\s*=\s*(["']?)password\1(?![\w-])/i;

// Both are decided once for the process.
let isOn: boolean | undefined;
let path: string | undefined;

export function enabled(): boolean {
  isOn ??= decide();
  return isOn;
}

export function begin(observeId: string, url?: string): void {
  write(() => ['', rule('▼'), `DOM 流水线 · observe(${observeId})  ${url ?? ''}`, rule('▼')]);
}

export function stage(n: number, name: string, inObj?: unknown, outObj?: unknown): void {
  const summary = (value: unknown) => (value === undefined || value === null ? '—' : brief(value, 1));
  write(() => [`[${n}] ${name}`, `     入: ${summary(inObj)}`, `     出: ${summary(outObj)}`]);
}

export function sample(label: string, item: unknown, maxStr = 160): void {
  write(() => [`     ◦ ${label}:`, ...sampleLines(item, maxStr)]);
}

/** What the agent gets. */
export function final(text: string, sampleLines = 12): void {
  write(() => {
    // Never all lines at once: a large page has many.
    let lines = 1;
    let end = text.length;
    for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
      if (lines === sampleLines) end = at;
      lines += 1;
    }
    const size = `${lines} 行 / ${text.length} 字符`;
    return [
      rule('▲'),
      `最终回传 Python 的 dom(= 发给 LLM 的那串)· ${size}:`,
      masked(text.slice(0, end)),
      ...(lines > sampleLines ? [`… (共 ${size},完整内容见 llm-io.log 的工具结果)`] : []),
      rule('▲'),
    ];
  });
}

function decide(): boolean {
  try {
    const wish = (process.env.QUOR_DOM_PIPELINE_LOG ?? '').trim().toLowerCase();
    if (wish) return !OFF.includes(wish);
    const checkout = fileURLToPath(new URL('../../../.git', import.meta.url));
    return Boolean(process.env.QUOR_DESKTOP_DEV_SERVER) || existsSync(checkout);
  } catch {
    return false;
  }
}

function logPath(): string {
  const home = process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
  const folder =
    process.env.QUOR_HOME || (process.platform === 'win32' ? join(home, 'quor') : join(homedir(), '.quor'));
  try {
    mkdirSync(folder, { recursive: true });
    return join(folder, FILE_NAME);
  } catch {
    return join(tmpdir(), FILE_NAME);
  }
}

function write(lines: () => string[]): void {
  if (!enabled()) return;
  try {
    const record = lines().join('\n');
    append(`${record}\n`);
    console.log(record);
  } catch {
    // No observation fails because of its log.
  }
}

function append(record: string): void {
  try {
    path ??= logPath();
    // It may lie in the folder for temporary files, where others can put a link in its place.
    const flags = constants.O_WRONLY | constants.O_APPEND | constants.O_CREAT | (constants.O_NOFOLLOW ?? 0);
    const file = openSync(path, flags, 0o600);
    try {
      writeSync(file, record);
    } finally {
      closeSync(file);
    }
  } catch {
    // The record still goes to the standard output.
  }
}

function rule(character: string): string {
  return character.repeat(RULE_LENGTH);
}

/** One line for any value. Of a list, the first so many items are shown. */
function brief(value: unknown, samples: number): string {
  try {
    if (typeof value === 'string') {
      const size = value.length > LONGEST_TEXT ? `(${value.length} 字符)` : '';
      return `${quoted(value, LONGEST_TEXT)}${size}`;
    }
    if (Array.isArray(value)) {
      const shown = value.slice(0, samples).map((item) => brief(item, 0));
      return `数组[${value.length}]${shown.length ? ` 样本: ${shown.join(' | ')}` : ''}`;
    }
    if (!isRecord(value)) return String(value);
    const fields = Object.entries(withoutPassword(value)).slice(0, MOST_FIELDS);
    return `{${fields.flatMap(([key, field]) => briefField(key, field)).join(', ')}}`;
  } catch {
    return '<brief失败>';
  }
}

function briefField(key: string, value: unknown): string[] {
  if (typeof value === 'string') return [`${key}=${quoted(value, LONGEST_FIELD)}`];
  if (Array.isArray(value)) return [`${key}[${value.length}]`];
  if (isRecord(value)) {
    const plain = Object.entries(withoutPassword(value)).filter(([, field]) => isPlain(field));
    const shown = plain.slice(0, MOST_NESTED_FIELDS).map(([name, field]) => `${name}=${field}`);
    return [`${key}{${shown.join(' ') || '…'}}`];
  }
  return value === undefined || value === null || isPlain(value) ? [`${key}=${value}`] : [];
}

function sampleLines(item: unknown, maxStr: number): string[] {
  if (typeof item === 'string') {
    const text = masked(item);
    return [item.length > maxStr ? `${escaped(text.slice(0, maxStr))}…(共 ${item.length} 字符)` : text];
  }
  if (!isRecord(item)) return [String(item)];
  return Object.entries(withoutPassword(item))
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `         ${key}: ${sampleField(value, maxStr)}`);
}

function sampleField(value: unknown, maxStr: number): string {
  if (typeof value === 'string') return quoted(value, maxStr);
  if (!isRecord(value)) return String(value);
  const json = JSON.stringify(value, (_, nested) => (isRecord(nested) ? withoutPassword(nested) : nested));
  return json.length > LONGEST_JSON ? `${json.slice(0, LONGEST_JSON)}…` : json;
}

function quoted(value: string, longest: number): string {
  const text = masked(value);
  return `"${escaped(text.slice(0, longest))}${text.length > longest ? '…' : ''}"`;
}

function escaped(text: string): string {
  return text.replaceAll('\n', '\\n');
}

/** Lists count as records too. */
function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}

function isPlain(value: unknown): boolean {
  return typeof value === 'number' || typeof value === 'boolean';
}

/** The record of a page's element, without what the user or the agent typed into it when it is a password. */
function withoutPassword(record: Record<string, unknown>): Record<string, unknown> {
  if (Array.isArray(record)) return record;
  const attributes = isRecord(record.attributes) ? record.attributes : {};
  const isPassword = [record.type, attributes.type].some((type) => String(type).toLowerCase() === 'password');
  if (!isPassword) return record;
  const hide = (fields: Record<string, unknown>, names: string[]) =>
    Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, names.includes(name) ? MASK : value]));
  const hidden = hide(record, ['value', 'text']);
  return record.attributes ? { ...hidden, attributes: hide(attributes, VALUE_ATTRIBUTES) } : hidden;
}

function masked(text: string): string {
  if (!PASSWORD_TYPE.test(text)) return text;
  return text
    .split('\n')
    .map((line) => (PASSWORD_TYPE.test(line) ? MASK : line))
    .join('\n');
}
