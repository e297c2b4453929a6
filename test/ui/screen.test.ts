/*
 * Feeds terminal output to the `Screen` class and compares the cells, history, replies and title
 * that come of it. The class is imported at run time from `dev/ui/screen.js` below the working
 * directory, so the tests must start in the directory that holds `dev`. Each test makes screens of
 * its own and shares nothing with the others.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';

interface Cell {
  text: string;
  style: Record<string, unknown>;
}
interface Screen {
  lines: Cell[][];
  history: Cell[][];
  x: number;
  y: number;
  title: string;
  write(text: string): void;
  resize(cols: number, rows: number): void;
}
type Constructor = new (cols: number, rows: number, reply?: (text: string) => void) => Screen;

const source = pathToFileURL(join(process.cwd(), 'dev', 'ui', 'screen.js')).href;
/**
 * The cast is the only link between the interfaces above and the loaded module: a member that
 * changes there makes a test fail, not the type check.
 */
const { Screen } = (await import(source)) as { Screen: Constructor };

/**
 * Trailing blanks are cut, so an erased cell and one never written compare as equal.
 */
const textOf = (lines: Cell[][]) =>
  lines.map((line) =>
    line
      .map((cell) => cell.text)
      .join('')
      .trimEnd(),
  );

test('Programs draw what they mean to', () => {
  // In 'a region scrolls alone' rows 2 and 3 form the region and the cursor stands on row 3. The
  // line feed pushes `b` out and moves `c` up, while `a` and `d` stay.
  const cases: [what: string, output: string, lines: string[]][] = [
    ['wrapping waits for the next character', '1234567890\r\nx', ['1234567890', 'x', '', '']],
    ['and then goes on below', '12345678901', ['1234567890', '1', '', '']],
    ['places and erasing', 'abcdef\x1b[1;3H\x1b[K\x1b[3;2Hx\x1b[1J', ['', '', '', '']],
    ['erasing below', 'a\r\nb\r\nc\x1b[2;1H\x1b[J', ['a', '', '', '']],
    ['a region scrolls alone', 'a\r\nb\r\nc\r\nd\x1b[2;3r\x1b[3;1H\n', ['a', 'c', '', 'd']],
    ['and backwards', 'a\r\nb\r\nc\r\nd\x1b[2;3r\x1b[2;1H\x1bM', ['a', '', 'b', 'd']],
    ['lines and characters come and go', 'abc\r\nd\x1b[1;2H\x1b[P\x1b[2@\x1b[L', ['', 'a  c', 'd', '']],
    ['line drawing', '\x1b(0lqk\x1b(B-', ['┌─┐-', '', '', '']],
    ['wide and combining characters', '日本e\u0301x\x1b[1;5Hy', ['日本yx', '', '', '']],
    ['unknown sequences are skipped', 'a\x1b[?12$p\x1bP+q544e\x1b\\\x1b[>4;2m\x1b]8;;u\x07b', ['ab', '', '', '']],
    ['a soft reset keeps the text and the cursor', 'a\x1b[4h\x1b[!pb\rc', ['cb', '', '', '']],
    ['an editor leaves no trace', 'sh\x1b[?1049h\x1b[2J\x1b[Hvi\x1b[?1049l$', ['sh$', '', '', '']],
  ];
  for (const [what, output, lines] of cases) {
    const whole = new Screen(10, 4);
    whole.write(output);
    assert.deepEqual(textOf(whole.lines), lines, what);
    const split = new Screen(10, 4);
    // Escape sequences now arrive in pieces, so the parser has to keep its state from one `write`
    // to the next.
    for (const char of output) split.write(char);
    assert.deepEqual(textOf(split.lines), lines, `${what}, in single characters`);
  }
});

test('Lines that scroll out are kept, and questions answered', () => {
  const replies: string[] = [];
  const screen = new Screen(10, 2, (text) => replies.push(text));
  // Three lines on two rows push `1` into the history. The cursor then stands behind the `3`,
  // which the reply counts from one: row 2, column 2.
  screen.write('1\r\n2\r\n3\x1b[6n\x1b]0;title\x07');
  assert.deepEqual([textOf(screen.history), replies, screen.title], [['1'], ['\x1b[2;2R'], 'title']);
  // Losing a row moves the upper line into the history, so the cursor's line stays and `y` falls
  // from 1 to 0.
  screen.resize(10, 1);
  assert.deepEqual([textOf(screen.history), textOf(screen.lines), screen.y], [['1', '2'], ['3'], 0]);
});

test('Colours come in every spelling', () => {
  const screen = new Screen(10, 1);
  // Attributes last until they are changed: `c` keeps colour 208 from `b`, and `d` the ground from
  // `c`. 97 is the bright form of colour 7, hence 15. The comparison is strict, so `bold` must be
  // absent once it is off, not false.
  screen.write('\x1b[1;31ma\x1b[22;38;5;208mb\x1b[48;2;1;2;3mc\x1b[38:2::4:5:6md\x1b[0me\x1b[97;7mf');
  assert.deepEqual(
    screen.lines[0]?.slice(0, 6).map(({ style }) => style),
    [
      { fg: 1, bg: null, bold: true },
      { fg: 208, bg: null },
      { fg: 208, bg: 'rgb(1,2,3)' },
      { fg: 'rgb(4,5,6)', bg: 'rgb(1,2,3)' },
      { fg: null, bg: null },
      { fg: 15, bg: null, inverse: true },
    ],
  );
});
