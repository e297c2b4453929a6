// What a program's output does to a screen of text: enough of the usual control sequences for shells, editors and
// programs that fill the screen. Nothing here touches the page.

const SCROLLBACK = 2000;
/** DEC's line drawing set, from "`" on. */
const LINES = '◆▒␉␌␍␊°±␤␋┘┐┌└┼⎺⎻─⎼⎽├┤┴┬│≤≥π≠£·';
const FLAGS = { 1: 'bold', 2: 'dim', 3: 'italic', 4: 'underline', 7: 'inverse', 8: 'hidden', 9: 'strike' };
const FLAGS_OFF = {
  22: ['bold', 'dim'],
  23: ['italic'],
  24: ['underline'],
  27: ['inverse'],
  28: ['hidden'],
  29: ['strike'],
};

/**
 * The style when nothing is set. Blank cells share it unless a background colour is active, and
 * being frozen it can't be changed through one of them.
 */
const PLAIN = Object.freeze({ fg: null, bg: null });

/** Columns that a character takes: 0 for what sits on the one before it, 2 for wide ones. */
export function widthOf(char) {
  // Everything below U+0300 counts as one column before the patterns are tried, so the soft hyphen
  // (U+00AD) takes a column although it is a format character.
  const code = char.codePointAt(0);
  if (code < 0x300) return 1;
  if (/[\p{Mn}\p{Me}\p{Cf}]/u.test(char)) return 0;
  return /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]|\p{Emoji_Presentation}/u.test(
    char,
  ) || code >= 0x20000
    ? 2
    : 1;
}

/**
 * A grid that `write` changes: it splits the output into plain runs, control characters and escape
 * sequences, and hands them to `#put`, `#control` and `#escape`. Rows and columns count from 0
 * inside and from 1 in the sequences. Viewers read `lines`, `history`, the cursor and `modes`;
 * answers to the program go out through `reply`.
 */
export class Screen {
  /** Lines of cells `{ text, style }`, which never change; the second one of a wide character has an empty text. */
  lines = [];
  /** Lines that have left at the top, oldest first. */
  history = [];
  /** How many lines ever left, so that a viewer knows what is new. */
  historyCount = 0;
  x = 0;
  y = 0;
  title = '';
  isAlternate = false;
  modes = { cursorKeys: false, wrap: true, cursor: true, bracketedPaste: false, insert: false, origin: false };
  #reply;
  #style = PLAIN;
  #styles = new Map();
  /**
   * First and last row of the scrolling region, both inclusive. A resize, a switch of screens and
   * a reset set it back to the full height.
   */
  #top = 0;
  #bottom;
  #saved = { x: 0, y: 0, style: PLAIN };
  /**
   * The main screen's lines, cursor and style while the alternate screen is shown, otherwise null.
   */
  #main = null;
  #charsets = [false, false];
  #charset = 0;
  /**
   * The start of a sequence whose end has not been written yet; the next `write` parses it again
   * from its beginning.
   */
  #rest = '';
  #last = ' ';
  /** The cursor stands behind the last column: the next character goes to the next line. */
  #isPastEnd = false;

  constructor(cols, rows, reply = () => {}) {
    this.cols = cols;
    this.rows = rows;
    this.#reply = reply;
    this.#bottom = rows - 1;
    this.lines = Array.from({ length: rows }, () => this.#blank());
  }

  write(text) {
    let input = this.#rest + text;
    this.#rest = '';
    while (input) {
      // biome-ignore lint/suspicious/noControlCharactersInRegex: Control characters are what this is about.
      const plain = /^[^\x00-\x1f\x7f]+/.exec(input)?.[0];
      if (plain) {
        // `for…of` walks by code point, so a surrogate pair arrives in `#put` as one character.
        for (const char of plain) this.#put(char);
        input = input.slice(plain.length);
        continue;
      }
      const length = input[0] === '\x1b' ? this.#escape(input) : this.#control(input[0]);
      if (!length) {
        // The sequence goes on in the next piece; one without an end is dropped.
        if (input.length < 65_536) this.#rest = input;
        return;
      }
      input = input.slice(length);
    }
  }

  resize(cols, rows) {
    // Changes the rows in place. Lines already in the history are not touched and keep the width
    // they had.
    const fit = (lines) => {
      for (const line of lines) {
        line.length = Math.min(line.length, cols);
        while (line.length < cols) line.push({ text: ' ', style: PLAIN });
      }
    };
    const fitRows = (lines, y, isMain) => {
      while (lines.length > rows) {
        // Rows below the cursor go first; once it stands on the last row, rows leave at the top.
        // From 24 rows to 10 with y = 20, three are popped and eleven shifted out, which leaves y
        // = 9.
        if (y < lines.length - 1) lines.pop();
        else {
          const gone = lines.shift();
          if (isMain) this.#remember(gone);
          y--;
        }
      }
      while (lines.length < rows) lines.push(this.#blank());
      return Math.max(0, y);
    };
    // Must come before `fitRows`, because `#blank` makes its rows as wide as `this.cols`.
    this.cols = cols;
    fit(this.lines);
    this.y = fitRows(this.lines, this.y, !this.isAlternate);
    if (this.#main) {
      fit(this.#main.lines);
      this.#main.y = fitRows(this.#main.lines, this.#main.y, true);
    }
    this.rows = rows;
    this.x = Math.min(this.x, cols - 1);
    this.#isPastEnd = false;
    this.#top = 0;
    this.#bottom = rows - 1;
  }

  #blank() {
    // New and erased cells take over the current background colour, but no other attribute.
    const style = this.#style.bg === null ? PLAIN : this.#styled({ bg: this.#style.bg });
    return new Array(this.cols).fill({ text: ' ', style });
  }

  /** Equal styles are one object, so that a viewer finds runs by comparing. */
  #styled(change) {
    const style = { fg: null, bg: null, ...change };
    for (const name of Object.keys(style)) if (style[name] === false) delete style[name];
    // The names are sorted, so the order in which attributes were set makes no difference to the
    // key.
    const key = JSON.stringify(style, Object.keys(style).sort());
    if (!this.#styles.has(key)) this.#styles.set(key, Object.freeze(style));
    return this.#styles.get(key);
  }

  #put(char) {
    // The index counts from the backquote: "q" is 113 − 96 = 17, which gives "─". Characters
    // outside the table stay as they are.
    const text = this.#charsets[this.#charset] ? (LINES[char.charCodeAt(0) - 96] ?? char) : char;
    const width = widthOf(text);
    if (!width) {
      // With the cursor held behind the end, `x` is already the column of the last character;
      // otherwise that one is a step back.
      const at = Math.max(0, this.x - (this.#isPastEnd ? 0 : 1));
      const before = this.lines[this.y][at];
      // A new cell replaces the old one, since blank cells of a row are one shared object and a
      // change to it would show in all of them.
      this.lines[this.y][at] = { ...before, text: before.text + text };
      return;
    }
    // A wide character also wraps when only one column is left: at x = 79 of 80, 79 + 2 is more
    // than 80. Without wrapping it overwrites the last columns instead.
    if (this.#isPastEnd || this.x + width > this.cols) {
      if (this.modes.wrap) {
        this.x = 0;
        this.#lineFeed();
      } else this.x = this.cols - width;
    }
    // Looked up only now, because the line feed may have changed `y` or scrolled the rows.
    const line = this.lines[this.y];
    if (this.modes.insert) this.#insert(width);
    line[this.x] = { text, style: this.#style };
    if (width === 2 && this.x + 1 < this.cols) line[this.x + 1] = { text: '', style: this.#style };
    this.x += width;
    // Filling column 79 of 80 only sets the flag and leaves x at 79. The wrap waits for the next
    // character, so a line that is exactly full and ends in a line break makes no empty row.
    this.#isPastEnd = this.x >= this.cols;
    if (this.#isPastEnd) this.x = this.cols - 1;
    // Keeps the character as it came, before the line drawing set, because repeating it runs
    // through `#put` again.
    this.#last = char;
  }

  #control(char) {
    // A line feed keeps the column. Tab stops are fixed at multiples of 8: from 3 to 8, from 8 to
    // 16, but not beyond the last column.
    if (char === '\n' || char === '\v' || char === '\f') this.#lineFeed();
    else if (char === '\r') this.#goTo(0, this.y);
    else if (char === '\b') this.#goTo(this.x - 1, this.y);
    else if (char === '\t') this.#goTo(this.x + 8 - (this.x % 8), this.y);
    else if (char === '\x0e') this.#charset = 1;
    else if (char === '\x0f') this.#charset = 0;
    return 1;
  }

  /** Answers how many characters belong to the sequence, or 0 when its end has not come yet. */
  #escape(input) {
    const kind = input[1];
    if (kind === undefined) return 0;
    // A complete sequence is carried out, and one that is merely unfinished answers 0. If a
    // character can't belong to it, just the two opening ones are dropped and the rest is read as
    // ordinary input.
    if (kind === '[') {
      // biome-ignore lint/suspicious/noControlCharactersInRegex: As above.
      const match = /^\x1b\[([<=>?]?)([\d;:]*)([ -/]*)([@-~])/.exec(input);
      if (match) {
        this.#sequence(match[1], match[2], match[3] + match[4]);
        return match[0].length;
      }
      // biome-ignore lint/suspicious/noControlCharactersInRegex: As above.
      return /^\x1b\[[ -?]*$/.test(input) ? 0 : 2;
    }
    // Strings run up to BEL or ESC \ and are swallowed whole. Only kinds 0 and 2 have an effect:
    // `]0;top` sets the title to "top".
    if (']P_^X'.includes(kind)) {
      // biome-ignore lint/suspicious/noControlCharactersInRegex: As above.
      const end = /\x07|\x1b\\/.exec(input);
      if (!end) return 0;
      const title = /^\][02];(.*)$/s.exec(input.slice(1, end.index));
      if (title) this.title = title[1];
      return end.index + end[0].length;
    }
    if ('()'.includes(kind)) {
      if (input[2] === undefined) return 0;
      this.#charsets['()'.indexOf(kind)] = input[2] === '0';
      return 3;
    }
    // Skipped with their third character, which would otherwise be printed.
    if (' #%*+'.includes(kind)) return input[2] === undefined ? 0 : 3;
    if (kind === 'D') this.#lineFeed();
    else if (kind === 'E') {
      this.x = 0;
      this.#lineFeed();
    } else if (kind === 'M') this.#reverseLineFeed();
    else if (kind === '7') this.#saveCursor();
    else if (kind === '8') this.#restoreCursor();
    else if (kind === 'c') this.#reset();
    return 2;
  }

  #sequence(prefix, parameters, final) {
    // Missing or unreadable parameters become 0, and `count` turns 0 into 1, so `ESC[A` moves up
    // one row just like `ESC[1A`.
    const numbers = parameters.split(';').map((text) => Number.parseInt(text, 10) || 0);
    const count = Math.max(1, numbers[0]);
    if (prefix === '?' && (final === 'h' || final === 'l')) {
      for (const mode of numbers) this.#privateMode(mode, final === 'h');
      return;
    }
    if (prefix === '>' && final === 'c') this.#reply('\x1b[>0;0;0c');
    // Sequences with a prefix mean something else: without this, `ESC[>4;2m` would switch on
    // underline and dim.
    if (prefix) return;
    const { x, y } = this;
    const act = {
      // Stops at the region's top only when starting inside or below it. With the top at 5, ten
      // rows up from 7 ends at 5, and from 3 at 0.
      A: () => this.#goTo(x, Math.max(y - count, y >= this.#top ? this.#top : 0)),
      B: () => this.#goTo(x, Math.min(y + count, y <= this.#bottom ? this.#bottom : this.rows - 1)),
      C: () => this.#goTo(x + count, y),
      D: () => this.#goTo(x - count, y),
      E: () => this.#goTo(0, y + count),
      F: () => this.#goTo(0, y - count),
      G: () => this.#goTo(count - 1, y),
      '`': () => this.#goTo(count - 1, y),
      H: () => this.#place(numbers),
      f: () => this.#place(numbers),
      d: () => this.#goTo(x, count - 1 + (this.modes.origin ? this.#top : 0)),
      J: () => this.#eraseScreen(numbers[0]),
      // 0 erases from the cursor to the end, 1 from the start through the cursor, 2 the whole row.
      K: () => this.#erase(y, numbers[0] ? 0 : x, numbers[0] === 1 ? x : this.cols - 1),
      L: () => this.#scrollFrom(y, -count),
      M: () => this.#scrollFrom(y, count),
      P: () => this.#delete(count),
      '@': () => this.#insert(count),
      X: () => this.#erase(y, x, x + count - 1),
      S: () => this.#scroll(this.#top, count),
      T: () => this.#scroll(this.#top, -count),
      b: () => {
        // One screenful is the limit, so a huge count can't keep the page busy.
        for (let done = 0; done < Math.min(count, this.cols * this.rows); done++) this.#put(this.#last);
      },
      r: () => this.#setRegion(numbers),
      s: () => this.#saveCursor(),
      u: () => this.#restoreCursor(),
      m: () => this.#setStyle(parameters),
      h: () => numbers.includes(4) && Object.assign(this.modes, { insert: true }),
      l: () => numbers.includes(4) && Object.assign(this.modes, { insert: false }),
      n: () => {
        if (numbers[0] === 5) this.#reply('\x1b[0n');
        if (numbers[0] === 6) this.#reply(`\x1b[${y + 1};${x + 1}R`);
      },
      c: () => this.#reply('\x1b[?1;2c'),
      '!p': () => this.#resetModes(),
    }[final];
    act?.();
  }

  #privateMode(mode, on) {
    const simple = { 1: 'cursorKeys', 6: 'origin', 7: 'wrap', 25: 'cursor', 2004: 'bracketedPaste' }[mode];
    if (simple) this.modes[simple] = on;
    // Turning origin mode on or off moves the cursor home. The mode has to be set by then, since
    // `#place` reads it.
    if (mode === 6) this.#place([1, 1]);
    if (mode === 1048) on ? this.#saveCursor() : this.#restoreCursor();
    if ([47, 1047, 1049].includes(mode)) this.#setAlternate(on);
  }

  #setAlternate(on) {
    // Without this, switching on twice would overwrite the stored main screen with the alternate
    // one.
    if (on === this.isAlternate) return;
    this.isAlternate = on;
    if (on) {
      this.#main = { lines: this.lines, x: this.x, y: this.y, style: this.#style };
      this.lines = Array.from({ length: this.rows }, () => this.#blank());
    } else {
      const { lines, x, y, style } = this.#main;
      this.#main = null;
      this.lines = lines;
      this.#style = style;
      this.#goTo(x, y);
    }
    this.#top = 0;
    this.#bottom = this.rows - 1;
  }

  /**
   * Callers may pass positions outside the screen, such as −1; they are clamped here. A pending
   * wrap is forgotten.
   */
  #goTo(x, y) {
    this.x = Math.max(0, Math.min(x, this.cols - 1));
    this.y = Math.max(0, Math.min(y, this.rows - 1));
    this.#isPastEnd = false;
  }

  /**
   * Takes positions counted from 1, with 0 or a missing column read as 1. In origin mode rows
   * count from the region's top: `[3, 5]` with the top at 4 gives y = 6, x = 4.
   */
  #place([row, column]) {
    const top = this.modes.origin ? this.#top : 0;
    this.#goTo(Math.max(1, column ?? 1) - 1, Math.max(1, row) - 1 + top);
  }

  /**
   * "5;20" becomes rows 4 to 19, and no parameters mean the full height. A region of fewer than
   * two rows is ignored.
   */
  #setRegion([first, last]) {
    const top = Math.max(1, first) - 1;
    const bottom = Math.min(last || this.rows, this.rows) - 1;
    if (top >= bottom) return;
    this.#top = top;
    this.#bottom = bottom;
    this.#place([1, 1]);
  }

  #lineFeed() {
    this.#isPastEnd = false;
    // Only the region's last row scrolls. Below the region the cursor moves down and then stays on
    // the screen's last row.
    if (this.y === this.#bottom) this.#scroll(this.#top, 1);
    else if (this.y < this.rows - 1) this.y++;
  }

  #reverseLineFeed() {
    if (this.y === this.#top) this.#scroll(this.#top, -1);
    else this.#goTo(this.x, this.y - 1);
  }

  #scrollFrom(y, count) {
    if (y < this.#top || y > this.#bottom) return;
    this.#scroll(y, count);
    this.x = 0;
  }

  /** Moves the lines between `top` and the region's end up, or down for a negative count. */
  #scroll(top, count) {
    const height = this.#bottom - top + 1;
    // After as many steps as the region has rows everything in it is blank, so larger counts stop
    // there.
    for (let done = 0; done < Math.min(Math.abs(count), height); done++) {
      const [gone] = this.lines.splice(count > 0 ? top : this.#bottom, 1);
      this.lines.splice(count > 0 ? this.#bottom : top, 0, this.#blank());
      // Only lines pushed off the top of the main screen are kept, not those of a region that
      // starts lower or of the alternate screen.
      if (count > 0 && top === 0 && this.#top === 0 && !this.isAlternate) this.#remember(gone);
    }
  }

  #remember(line) {
    this.history.push(line);
    // Goes on counting when old lines are dropped or the history is cleared, unlike
    // `history.length`.
    this.historyCount++;
    if (this.history.length > SCROLLBACK) this.history.shift();
  }

  #erase(y, from, to) {
    const [cell] = this.#blank();
    for (let x = from; x <= Math.min(to, this.cols - 1); x++) this.lines[y][x] = cell;
    this.#isPastEnd = false;
  }

  #eraseScreen(part) {
    // 3 clears the history and leaves the screen alone. The other parts never move the cursor.
    if (part === 3) {
      this.history = [];
      return;
    }
    if (part !== 1) this.#erase(this.y, part === 2 ? 0 : this.x, this.cols - 1);
    else this.#erase(this.y, 0, this.x);
    for (let y = 0; y < this.rows; y++) {
      if (part === 2 || (part === 1 ? y < this.y : y > this.y)) this.lines[y] = this.#blank();
    }
  }

  #insert(count) {
    const line = this.lines[this.y];
    // The slice limits any count to one row's width; what is pushed past the right edge is cut off
    // below.
    line.splice(this.x, 0, ...this.#blank().slice(0, count));
    line.length = this.cols;
  }

  #delete(count) {
    const line = this.lines[this.y];
    line.splice(this.x, count);
    line.push(...this.#blank().slice(0, this.cols - line.length));
  }

  #saveCursor() {
    this.#saved = { x: this.x, y: this.y, style: this.#style };
  }

  #restoreCursor() {
    this.#style = this.#saved.style;
    this.#goTo(this.#saved.x, this.#saved.y);
  }

  #reset() {
    this.#setAlternate(false);
    // Before erasing, so that the cleared rows don't take over a background colour.
    this.#resetModes();
    this.#eraseScreen(2);
    this.#goTo(0, 0);
  }

  /** Leaves the text and the cursor where they are. */
  #resetModes() {
    this.#style = PLAIN;
    this.#charsets = [false, false];
    this.#charset = 0;
    this.#top = 0;
    this.#bottom = this.rows - 1;
    Object.assign(this.modes, {
      cursorKeys: false,
      wrap: true,
      cursor: true,
      bracketedPaste: false,
      insert: false,
      origin: false,
    });
  }

  #setStyle(parameters) {
    // Colours come as 38;5;n and 38;2;r;g;b, or with colons, where an empty field may stand before the parts.
    const codes = parameters.split(';').flatMap((part) => {
      // "38:2::255:0:0" has six fields; dropping the third leaves 38, 2, 255, 0, 0, the same as
      // the form with semicolons.
      const fields = part.split(':');
      return fields.length > 5 ? [...fields.slice(0, 2), ...fields.slice(3)] : fields;
    });
    // An empty field counts as 0, so a bare `ESC[m` resets the style.
    const numbers = codes.map((text) => Number(text) || 0);
    let style = { ...this.#style };
    for (let at = 0; at < numbers.length; at++) {
      const code = numbers[at];
      if (code === 0) style = { ...PLAIN };
      else if (FLAGS[code]) style[FLAGS[code]] = true;
      else if (FLAGS_OFF[code]) for (const flag of FLAGS_OFF[code]) delete style[flag];
      else if (code === 38 || code === 48) {
        // 38;5;196 stores the number 196 and 38;2;255;128;0 the text "rgb(255,128,0)". `at` then
        // skips the parts, which would otherwise be read as codes of their own.
        const isIndexed = numbers[at + 1] === 5;
        const color = isIndexed ? numbers[at + 2] : `rgb(${numbers.slice(at + 2, at + 5)})`;
        style[code === 38 ? 'fg' : 'bg'] = color;
        at += isIndexed ? 2 : 4;
      } else if (code === 39) style.fg = null;
      else if (code === 49) style.bg = null;
      else if (code >= 30 && code <= 37) style.fg = code - 30;
      else if (code >= 40 && code <= 47) style.bg = code - 40;
      else if (code >= 90 && code <= 97) style.fg = code - 82;
      else if (code >= 100 && code <= 107) style.bg = code - 92;
    }
    this.#style = this.#styled(style);
  }
}
