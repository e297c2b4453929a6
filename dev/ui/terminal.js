import { element } from './dom.js';
import { Screen, widthOf } from './screen.js';

const desktop = window.quorDesktop;
/** Lets a terminal survive a reload of the page, which the shell allows too. */
const RUNNING = 'quor:dev:terminal';
const PALETTE = [
  '#3b4252 #d9626d #8fbf6b #e0b660 #6f9fe0 #b98bd6 #66b7c4 #d4d9e4'.split(' '),
  '#66718a #ec7f89 #a6d483 #f2cd7f #8cb7f2 #cda5e8 #84cfdb #f6f8fc'.split(' '),
].flat();

/** The user's shell, on a screen drawn as lines of text. */
export function terminalView() {
  const past = element('div', { className: 'past' });
  const now = element('div', { className: 'now' });
  const field = element('textarea', { className: 'keys', rows: 1, spellcheck: false, 'aria-label': 'Terminal' });
  const probe = element('span', { className: 'probe', textContent: 'M'.repeat(50) });
  const view = element('section', { className: 'terminal' }, past, now, field, probe);

  let screen = new Screen(80, 24, (text) => send(text));
  let id = null;
  let starting = null;
  let endings = [];
  let drawn = { lines: [], history: 0 };
  let isDue = false;
  let isAtEnd = true;

  const send = (text) => {
    if (id) desktop.terminal.write(id, text);
  };
  const draw = () => {
    isDue = false;
    const fresh = Math.min(screen.historyCount - drawn.history, screen.history.length);
    if (fresh > 0) past.append(...screen.history.slice(-fresh).map((line) => lineElement(line)));
    while (past.childElementCount > screen.history.length) past.firstChild.remove();
    past.hidden = screen.isAlternate;
    const keys = screen.lines.map((line, y) => lineKey(line, y === screen.y && screen.modes.cursor ? screen.x : -1));
    while (now.childElementCount > keys.length) now.lastChild.remove();
    keys.forEach((key, y) => {
      if (key.same(drawn.lines[y]) && now.children[y]) return;
      const made = lineElement(screen.lines[y], key.cursor);
      if (now.children[y]) now.children[y].replaceWith(made);
      else now.append(made);
    });
    drawn = { lines: keys, history: screen.historyCount };
    const line = now.children[screen.y];
    if (line) field.style.top = `${line.offsetTop}px`;
    if (isAtEnd) view.scrollTop = view.scrollHeight;
  };
  const refresh = () => {
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(draw);
  };

  const measure = () => {
    const { width, height } = probe.getBoundingClientRect();
    const style = getComputedStyle(view);
    const room = (side, first, second) => side - Number.parseFloat(style[first]) - Number.parseFloat(style[second]);
    return {
      cols: Math.max(20, Math.floor(room(view.clientWidth, 'paddingLeft', 'paddingRight') / (width / 50))),
      rows: Math.max(5, Math.floor(room(view.clientHeight, 'paddingTop', 'paddingBottom') / height)),
    };
  };
  const fit = () => {
    if (!view.clientWidth) return;
    refresh();
    const { cols, rows } = measure();
    if (cols === screen.cols && rows === screen.rows) return;
    screen.resize(cols, rows);
    if (id) desktop.terminal.resize(id, { cols, rows });
  };
  new ResizeObserver(fit).observe(view);
  // Kept from the last scroll: a change of size moves the end away without one.
  view.addEventListener('scroll', () => {
    if (view.clientHeight) isAtEnd = view.scrollHeight - view.scrollTop - view.clientHeight < 40;
  });

  const listen = (terminal) => {
    id = terminal;
    sessionStorage.setItem(RUNNING, id);
    endings = [
      desktop.terminal.onData(id, (text) => {
        screen.write(text);
        refresh();
      }),
      desktop.terminal.onExit(id, ({ code, signal }) => {
        stop();
        screen.write(
          `\r\n\x1b[2m[ended with ${signal ? `signal ${signal}` : code}; press Enter for a new shell]\x1b[0m\r\n`,
        );
        refresh();
      }),
    ];
  };
  const stop = () => {
    for (const end of endings) end();
    endings = [];
    id = null;
    sessionStorage.removeItem(RUNNING);
  };
  const start = async () => {
    const size = measure();
    screen = new Screen(size.cols, size.rows, send);
    past.replaceChildren();
    drawn = { lines: [], history: 0 };
    const running = sessionStorage.getItem(RUNNING);
    // A change of size makes the program draw itself again.
    if (running && (await desktop.terminal.resize(running, { ...size, cols: size.cols - 1 }))) {
      listen(running);
      await desktop.terminal.resize(running, size);
      return;
    }
    const { cwd } = await desktop.sanitizeWorkspaceCwd('');
    listen((await desktop.terminal.start({ cwd, ...size })).id);
  };
  const ensure = async () => {
    if (id) return;
    // Keys can ask again before the shell has answered; two shells would write on one screen.
    starting ??= start().finally(() => {
      starting = null;
    });
    await starting;
  };

  field.addEventListener('keydown', (event) => {
    if (event.isComposing) return;
    if (!id && event.key === 'Enter') {
      event.preventDefault();
      ensure();
      return;
    }
    const isCopy = event.key.toLowerCase() === 'c' && (event.metaKey || (event.ctrlKey && event.shiftKey));
    const selected = String(getSelection());
    if (isCopy && selected) {
      event.preventDefault();
      desktop.writeClipboard(selected);
      return;
    }
    const text = textOfKey(event, screen.modes);
    if (text === null) return;
    event.preventDefault();
    view.scrollTop = view.scrollHeight;
    send(text);
  });
  field.addEventListener('input', (event) => {
    if (event.isComposing) return;
    send(field.value);
    field.value = '';
  });
  field.addEventListener('compositionend', () => {
    send(field.value);
    field.value = '';
  });
  field.addEventListener('paste', (event) => {
    event.preventDefault();
    const text = event.clipboardData.getData('text').replace(/\r?\n/g, '\r');
    // Without its own escapes a pasted text can't end the brackets that keep it from being run.
    send(screen.modes.bracketedPaste ? `\x1b[200~${text.replaceAll('\x1b', '')}\x1b[201~` : text);
  });
  view.addEventListener('mouseup', () => {
    if (getSelection().isCollapsed) field.focus({ preventScroll: true });
  });
  return {
    element: view,
    onShow: () => {
      fit();
      field.focus({ preventScroll: true });
      return ensure();
    },
  };
}

const CURSOR_KEYS = { ArrowUp: 'A', ArrowDown: 'B', ArrowRight: 'C', ArrowLeft: 'D', Home: 'H', End: 'F' };
const NUMBERED_KEYS = {
  ...{ Insert: 2, Delete: 3, PageUp: 5, PageDown: 6, F5: 15, F6: 17, F7: 18, F8: 19, F9: 20, F10: 21, F11: 23 },
};
const FUNCTION_KEYS = { F1: 'P', F2: 'Q', F3: 'R', F4: 'S' };
const SIMPLE_KEYS = { Enter: '\r', Escape: '\x1b', Backspace: '\x7f', Tab: '\t' };

/** What a terminal sends for a key; null for keys that type text or belong to the page. */
export function textOfKey({ key, ctrlKey, altKey, shiftKey, metaKey }, { cursorKeys }) {
  // Alt and a digit choose a view of the page.
  if (metaKey || (altKey && /^\d$/.test(key))) return null;
  const modifiers = 1 + (shiftKey ? 1 : 0) + (altKey ? 2 : 0) + (ctrlKey ? 4 : 0);
  if (CURSOR_KEYS[key]) {
    if (modifiers > 1) return `\x1b[1;${modifiers}${CURSOR_KEYS[key]}`;
    return `\x1b${cursorKeys ? 'O' : '['}${CURSOR_KEYS[key]}`;
  }
  if (NUMBERED_KEYS[key]) return `\x1b[${NUMBERED_KEYS[key]}${modifiers > 1 ? `;${modifiers}` : ''}~`;
  if (FUNCTION_KEYS[key])
    return modifiers > 1 ? `\x1b[1;${modifiers}${FUNCTION_KEYS[key]}` : `\x1bO${FUNCTION_KEYS[key]}`;
  if (key === 'Tab' && shiftKey) return '\x1b[Z';
  if (SIMPLE_KEYS[key]) return `${altKey ? '\x1b' : ''}${SIMPLE_KEYS[key]}`;
  if (key.length !== 1) return null;
  if (ctrlKey && !altKey) {
    if (shiftKey) return null;
    if (key === ' ') return '\0';
    const code = key.toUpperCase().charCodeAt(0);
    return code >= 64 && code < 96 ? String.fromCharCode(code - 64) : null;
  }
  return altKey && !ctrlKey ? `\x1b${key}` : null;
}

/** Tells whether a drawn line still shows the same. */
function lineKey(line, cursor) {
  const cells = line.slice();
  return {
    cursor,
    same: (other) =>
      other?.cursor === cursor &&
      other.cells.length === cells.length &&
      cells.every((cell, x) => cell.text === other.cells[x].text && cell.style === other.cells[x].style),
    cells,
  };
}

function lineElement(line, cursor = -1) {
  const made = element('div');
  let run = null;
  line.forEach((cell, x) => {
    const isWide = widthOf(cell.text || ' ') === 2;
    if (!run || run.style !== cell.style || run.isAlone || x === cursor || isWide) {
      run = { style: cell.style, isAlone: x === cursor || isWide, element: element('span') };
      dress(run.element, cell.style, x === cursor);
      if (isWide) run.element.classList.add('wide');
      made.append(run.element);
    }
    run.element.textContent += cell.text;
  });
  return made;
}

function dress(span, style, isCursor) {
  for (const name of ['bold', 'dim', 'italic', 'underline', 'strike', 'hidden']) {
    if (style[name]) span.classList.add(name);
  }
  if (isCursor) {
    span.classList.add('cursor');
    return;
  }
  const { fg, bg, bold, inverse } = style;
  const color = colorOf(bold && fg !== null && fg < 8 ? fg + 8 : fg);
  const back = colorOf(bg);
  span.style.color = inverse ? (back ?? 'var(--screen)') : (color ?? '');
  span.style.background = inverse ? (color ?? 'var(--ink)') : (back ?? '');
}

function colorOf(color) {
  if (color === null || typeof color === 'string') return color;
  if (color < 16) return PALETTE[color];
  if (color >= 232) return `rgb(${Array(3).fill(8 + (color - 232) * 10)})`;
  const part = (value) => (value ? 55 + value * 40 : 0);
  const cube = color - 16;
  return `rgb(${[Math.floor(cube / 36), Math.floor(cube / 6) % 6, cube % 6].map(part)})`;
}
