import { Sessions } from './browser/sessions.js';
import { browserView } from './browser.js';
import { Connection } from './connection.js';
import { consoleView } from './console.js';
import { conversationView } from './conversation.js';
import { announce, element } from './dom.js';
import { filesView } from './files.js';
import { settingsView } from './settings.js';
import { supportView } from './support.js';
import { terminalView } from './terminal.js';

const desktop = window.quorDesktop;
const find = (selector) => document.querySelector(selector);

/** A resize that the system ignored is asked for again; the desktop itself never does. */
const PROFILE_TRIES = 3;

const connection = new Connection();
const sessions = new Sessions();
const views = {
  Conversation: conversationView(connection, sessions),
  Browser: browserView(sessions),
  Files: filesView(),
  Terminal: terminalView(),
  Settings: settingsView({ signOut: () => showProfile('login') }),
  Support: supportView(),
  Desktop: consoleView(),
};
/** The view that was asked for, and what lies beside it. */
let shown = [];
/** From its first work on, the agent's browser lies beside the conversation. */
let hasAgentWorked = false;
let windowState = { isFullscreen: false, nativeOverlayWidth: 0 };

function show(name) {
  const names = name === 'Conversation' && hasAgentWorked ? [name, 'Browser'] : [name];
  for (const old of shown.filter((old) => !names.includes(old))) views[old].onHide?.();
  shown = names;
  for (const [other, { element: view }] of Object.entries(views)) view.hidden = !names.includes(other);
  for (const button of find('nav').children) button.setAttribute('aria-current', button.dataset.view === name);
  for (const shownNow of names) views[shownNow].onShow?.();
}

async function showProfile(profile) {
  for (let tried = 0; tried < PROFILE_TRIES; tried++) {
    const { ok } = await desktop.windowControls.setProfile(profile);
    if (ok) break;
  }
  showPage(profile);
}

function showPage(profile) {
  const isCard = profile === 'login';
  document.body.dataset.profile = profile;
  find('#card').hidden = !isCard;
  find('#workspace').hidden = isCard;
  if (isCard) find('#enter').focus();
  else show(shown[0] ?? 'Conversation');
}

function showStatus() {
  const words = { starting: 'Starting', connected: 'Connected', stopped: 'Not connected' };
  const status = find('#status');
  status.dataset.state = connection.state;
  status.title = connection.detail;
  status.querySelector('.text').textContent = words[connection.state];
}

async function fitTitleBar() {
  const { level } = await desktop.zoom.get();
  const { isFullscreen, nativeOverlayWidth } = windowState;
  // Without a width for buttons of ours the system draws its own, at the left.
  document.body.classList.toggle('system-buttons', !nativeOverlayWidth && !isFullscreen);
  // Some windows keep a title bar of their own. The page's pixels grow with the zoom, the window's don't.
  document.body.classList.toggle('system-title', outerHeight - innerHeight * 1.2 ** level > 8);
  find('#window-buttons').hidden = !nativeOverlayWidth;
  find('#window-buttons').style.width = `${nativeOverlayWidth}px`;
}

function start() {
  const names = Object.keys(views);
  find('nav').append(
    ...names.map((name, index) => {
      const button = element('button', { type: 'button', textContent: name, title: `Alt+${index + 1}` });
      button.dataset.view = name;
      button.addEventListener('click', () => show(name));
      return button;
    }),
  );
  find('#views').append(...names.map((name) => views[name].element));
  addEventListener('keydown', (event) => {
    const name = event.altKey && !event.ctrlKey && names[Number(event.key) - 1];
    if (!name || document.body.dataset.profile === 'login') return;
    event.preventDefault();
    show(name);
  });
  for (const button of find('#window-buttons').children) {
    button.addEventListener('click', () => desktop.windowControls[button.dataset.act]());
  }
  desktop.windowControls.onMaximizedChange((isMaximized) => {
    find('[data-act=toggleMaximize]').setAttribute('aria-label', isMaximized ? 'Restore' : 'Maximize');
  });
  find('#enter').addEventListener('click', () => showProfile('workspace'));
  desktop.browser.onEvent(({ type, payload }) => {
    if (type !== 'operating.state' || !payload.active || hasAgentWorked) return;
    hasAgentWorked = true;
    if (shown[0] === 'Conversation') show('Conversation');
  });
  desktop.onOpenSettingsRequested(() => show('Settings'));
  desktop.onOpenUpdatesRequested(() => show('Settings'));
  const setWindowState = (state) => {
    windowState = state;
    fitTitleBar();
  };
  desktop.onWindowStateChanged(setWindowState);
  // Only a window's first page is told. One that was loaded again finds it in the connection.
  desktop.getConnection().then(setWindowState, () => {
    // The connection's own view of the backend tells.
  });
  addEventListener('resize', fitTitleBar);
  fitTitleBar();
  desktop.setTitleBarTheme({ background: '#e8edf8', foreground: '#232a3b' });
  connection.addEventListener('change', showStatus);
  // What the desktop refuses is for the user to know, wherever it was asked.
  addEventListener('unhandledrejection', ({ reason }) => announce(reason?.message ?? String(reason)));
  addEventListener('error', ({ error, message }) => {
    const { name = 'Error', stack = '' } = error ?? {};
    desktop.supportDiagnostics
      .captureRendererError({ errorName: name, message, stack, componentStack: '' })
      .catch(() => console.warn('The error could not be recorded.'));
  });
}

start();
connection.connect();
// Any other name changes nothing and tells which profile the window was opened with.
const { enabled } = await desktop.windowControls.setProfile('current');
showPage(enabled ? 'login' : 'workspace');
