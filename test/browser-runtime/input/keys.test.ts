import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ALIASES, KEY_INFO, SPECIAL_KEYS } from '../../../src/browser-runtime/input/key-table.js';
import { type KeyClient, sendKey } from '../../../src/browser-runtime/input/keys.js';

/** Presses the key and tells each event as a word, beside the result. */
async function press(key: unknown, guard?: () => void) {
  const sent: Record<string, unknown>[] = [];
  const client = {
    // A copy is kept, so the record stays right even if the sender changes the event object
    // afterwards.
    send: async (_method: string, event: object) => void sent.push({ ...event }),
  } as unknown as KeyClient;
  const result = await sendKey(client, key, undefined, guard);
  return { result, sent };
}

const told = ({ type, key, text, code, windowsVirtualKeyCode: vk, modifiers }: Record<string, unknown>) =>
  type === 'char' ? `char ${JSON.stringify(text)} ${key}` : `${type} ${key} ${code} ${vk} ${modifiers ?? '-'}`;

test('the tables are whole', () => {
  assert.deepEqual([KEY_INFO.size, SPECIAL_KEYS.size, ALIASES.size], [96, 84, 49]);
  assert.deepEqual(
    ['MetaRight', 'ShiftRight', 'F24', 'Numpad9', "'"].map((key) => KEY_INFO.get(key)),
    [
      ['MetaRight', 92],
      ['ShiftRight', 16],
      ['F24', 135],
      ['Numpad9', 105],
      ['Quote', 222],
    ],
  );
});

test('names are pressed, combinations held down, and everything else is typed', async () => {
  // Names match in any case, and "a+Tab" presses Tab alone. The last number is the modifier mask:
  // Shift is 8 and Meta 4, so Meta+Shift+z carries 12. "?" is typed as a shifted slash. A
  // character without a key of its own gets code 0, and an emoji counts as one press although it
  // takes two units in a string.
  const cases: [key: string, mode: string, events: string[]][] = [
    ['enter', 'special', ['keyDown Enter Enter 13 -', 'char "\\r" Enter', 'keyUp Enter Enter 13 -']],
    ['f13', 'special', ['keyDown F13 F13 124 -', 'keyUp F13 F13 124 -']],
    ['ctrl', 'special', ['keyDown Control ControlLeft 17 -', 'keyUp Control ControlLeft 17 -']],
    ['a+Tab', 'special', ['keyDown Tab Tab 9 -', 'keyUp Tab Tab 9 -']],
    [
      'Meta+Shift+z',
      'combo',
      [
        'keyDown Meta MetaLeft 91 -',
        'keyDown Shift ShiftLeft 16 -',
        'keyDown z KeyZ 90 12',
        'keyUp z KeyZ 90 12',
        'keyUp Shift ShiftLeft 16 -',
        'keyUp Meta MetaLeft 91 -',
      ],
    ],
    ['space', 'text', ['keyDown   Space 32 0', 'char " "  ', 'keyUp   Space 32 0']],
    ['?', 'text', ['keyDown / Slash 191 8', 'char "?" ?', 'keyUp / Slash 191 8']],
    ['A', 'text', ['keyDown a KeyA 65 8', 'char "A" A', 'keyUp a KeyA 65 8']],
    ['中', 'text', ['keyDown 中 Key中 0 0', 'char "中" 中', 'keyUp 中 Key中 0 0']],
    ['😀', 'text', ['keyDown 😀 Key😀 0 0', 'char "😀" 😀', 'keyUp 😀 Key😀 0 0']],
  ];
  for (const [key, mode, events] of cases) {
    const { result, sent } = await press(key);
    assert.deepEqual(sent.map(told), events, key);
    assert.deepEqual(result, { mode, key, events: events.length });
  }
  // A repeated modifier is pressed and released each time: two down, a down and up, two up make
  // six events.
  const { sent } = await press('Control+Control+a');
  assert.equal(sent.length, 6);
});

test('a text is typed as it came', async () => {
  for (const text of ['hi there', 'x++', 'ShiftLeft+a', 'numpad5', ' -']) {
    const { result, sent } = await press(text);
    const typed = sent.filter(({ type }) => type === 'char').map((event) => event.text);
    // Each character takes three events, down, char and up, so "x++" makes nine.
    assert.deepEqual([typed.join(''), result.events], [text, 3 * text.length]);
  }
});

test('nothing is sent for a key without a name, nor once the guard has thrown', async () => {
  // An empty part between two plus signs is refused as well, as in "a+ +b", while "x++" above
  // counts as text.
  for (const key of ['', '  ', '+', '++', undefined, 'a+ +b'])
    await assert.rejects(press(key), /^Error: key is required$/);
  // The third call throws. A count of exactly 3 shows that the guard is not asked again, so typing
  // "three" ended there.
  let asked = 0;
  const guard = () => {
    asked += 1;
    if (asked > 2) throw new Error('stopped');
  };
  await assert.rejects(press('three', guard), /stopped/);
  assert.equal(asked, 3);
});
