import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { element } from './dom.js';

const desktop = window.quorDesktop;
/** Lets a terminal survive a reload of the page, which the shell allows too. */
const RUNNING = 'quor:dev:terminal';
const COLORS = {
  black: '#3b4252',
  red: '#d9626d',
  green: '#8fbf6b',
  yellow: '#e0b660',
  blue: '#6f9fe0',
  magenta: '#b98bd6',
  cyan: '#66b7c4',
  white: '#d4d9e4',
  brightBlack: '#66718a',
  brightRed: '#ec7f89',
  brightGreen: '#a6d483',
  brightYellow: '#f2cd7f',
  brightBlue: '#8cb7f2',
  brightMagenta: '#cda5e8',
  brightCyan: '#84cfdb',
  brightWhite: '#f6f8fc',
  cursor: '#aab6d0',
  selectionBackground: '#4c5a78',
};

/** The user's shell. */
export function terminalView() {
  const view = element('section', { className: 'shell' });
  const screen = new Terminal({
    fontSize: 13,
    fontFamily: 'ui-monospace, "DejaVu Sans Mono", Menlo, Consolas, monospace',
  });
  const fit = new FitAddon();
  screen.loadAddon(fit);

  let id = null;
  let starting = null;
  let endings = [];

  const listen = (terminal) => {
    id = terminal;
    sessionStorage.setItem(RUNNING, id);
    endings = [
      desktop.terminal.onData(id, (text) => screen.write(text)),
      desktop.terminal.onExit(id, ({ code, signal }) => {
        stop();
        const how = signal ? `signal ${signal}` : code;
        screen.write(`\r\n\x1b[2m[ended with ${how}; press Enter for a new shell]\x1b[0m\r\n`);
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
    const { cols, rows } = screen;
    screen.reset();
    const running = sessionStorage.getItem(RUNNING);
    // A change of size makes the program draw itself again.
    if (running && (await desktop.terminal.resize(running, { cols: cols - 1, rows }))) {
      listen(running);
      await desktop.terminal.resize(running, { cols, rows });
      return;
    }
    const { cwd } = await desktop.sanitizeWorkspaceCwd('');
    listen((await desktop.terminal.start({ cwd, cols, rows })).id);
  };
  const ensure = async () => {
    if (id) return;
    // Keys can ask again before the shell has answered; two shells would write on one screen.
    starting ??= start().finally(() => {
      starting = null;
    });
    await starting;
  };

  screen.onData((text) => {
    if (id) desktop.terminal.write(id, text);
    else if (text === '\r') ensure();
  });
  screen.onResize((size) => {
    if (id) desktop.terminal.resize(id, size);
  });
  screen.attachCustomKeyEventHandler((event) => {
    // Alt and a digit choose a view of the page.
    if (event.altKey && /^\d$/.test(event.key)) return false;
    if (event.key.toLowerCase() !== 'c' || !(event.metaKey || (event.ctrlKey && event.shiftKey))) return true;
    event.preventDefault();
    if (event.type === 'keydown' && screen.hasSelection()) desktop.writeClipboard(screen.getSelection());
    return false;
  });
  new ResizeObserver(() => {
    if (view.clientWidth) fit.fit();
  }).observe(view);
  return {
    element: view,
    onShow: () => {
      if (!screen.element) open(screen, view);
      fit.fit();
      screen.focus();
      return ensure();
    },
  };
}

/** Only once the view is shown, since characters are measured on the page. */
function open(screen, view) {
  const { backgroundColor: background, color: foreground } = getComputedStyle(view);
  screen.options.theme = { ...COLORS, background, foreground };
  screen.open(view);
}
