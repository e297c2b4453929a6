/*
 * Joins tab strip, toolbar, page and board into one view and decides whether the page or the board
 * is up. The parts report through callbacks, and showSession and showBoard carry out the change
 * between the two. Both wait for the desktop on the way, so they check the flags isShown and
 * isBoard again before they go on. Desktop events come in beside this, and end as spoken notices
 * or in another showSession.
 */
import { ask } from './browser/dialog.js';
import { overview } from './browser/overview.js';
import { pane } from './browser/pane.js';
import { activeTab, titleOf, urlOf } from './browser/sessions.js';
import { tabStrip } from './browser/tab-strip.js';
import { toolbar } from './browser/toolbar.js';
import { followZoom } from './browser/window-rect.js';
import { announce, element, iconButton } from './dom.js';

const desktop = window.quorDesktop;
const { browser } = desktop;

/** The browser that the user and the agent share: tabs, a toolbar and the page, or all sessions side by side. */
export function browserView(sessions) {
  const strip = tabStrip(sessions, {
    onClose() {
      bar.address.leave();
      page.takeKeys();
    },
    onRefusedClose: (session) => offerTakeover(session),
  });
  const bar = toolbar(sessions, {
    onShowSession: (session) => showSession(session),
    onMove(session) {
      sessions.userActed(session);
      page.takeKeys();
    },
  });
  const page = pane(sessions, {
    onOpen: (url) => browser.navigate(sessions.current.id, url),
    onReload: () => bar.press('reload'),
    onEmpty: () => bar.address.invite(),
  });
  const board = overview(sessions, {
    onOpen: (session) => showSession(session),
    onDelete: (session) => offerDeletion(session),
  });
  const toggle = iconButton('All sessions', 'M2.5 3H7v4H2.5zM9 3h4.5v4H9zM2.5 9H7v4H2.5zM9 9h4.5v4H9z', () =>
    isBoard ? showSession(sessions.current) : showBoard(),
  );
  const add = iconButton('New tab', 'M8 3.5v9M3.5 8h9', () => openTab());
  const heading = element('h2', { className: 'heading', textContent: 'All sessions' });
  const note = element('p', { className: 'note heading', textContent: 'Each has tabs and logins of its own.' });
  const view = element(
    'section',
    { className: 'web' },
    element('div', { className: 'row' }, toggle, strip.element, add, heading),
    bar.element,
    note,
    page.element,
    board.element,
  );
  let isShown = false;
  let isBoard = false;
  const setBoard = (on) => {
    isBoard = on;
    board.element.hidden = !on;
    view.classList.toggle('all', on);
    toggle.ariaPressed = String(on);
  };

  const showSession = async (session) => {
    if (session !== sessions.current) {
      // The picture has to be taken while the old session is still in the foreground. Coming from
      // the board there is no need, as showBoard has taken it.
      if (!isBoard) await board.keepStill(sessions.current);
      sessions.current = session;
      bar.clear();
    }
    setBoard(false);
    // Whoever opens an empty tab types at once, however long it takes to be there.
    if (!urlOf(activeTab(session))) bar.address.invite();
    // A page that was live on the board moves straight to its place.
    await page.show();
    await board.hide();
    await sessions.wake(session);
    // Somebody may have gone on meanwhile.
    if (!isShown || isBoard || session !== sessions.current) return;
    await bar.refresh();
  };
  const showBoard = async () => {
    await board.keepStill(sessions.current);
    // The picture may take a while, and tiles laid after the view was left would lie over another
    // one.
    if (!isShown) return;
    setBoard(true);
    // Only forgets the page, so that a late answer for it draws nothing. It is board.show that has
    // the desktop take it away.
    page.leave();
    await board.show();
  };
  const openTab = async () => {
    // The new tab is not awaited first: the field gets the promise and the focus at once, and an
    // address entered early waits there for the tab's id.
    await bar.address.awaitTab(strip.open());
    await bar.refresh();
  };
  const offerTakeover = async (session) => {
    const isTaken = await ask(page.element, {
      title: 'The agent is at work in this session',
      text: 'Its tabs stay open until it is done. If you take over, it stops at its next step.',
      action: 'Take over',
    });
    // The tab that was to be closed stays. After the takeover the user has to close it again.
    if (isTaken) await sessions.takeOver(session);
  };
  const offerDeletion = async (session) => {
    const isSure = await ask(board.element, {
      title: `Delete the session “${titleOf(activeTab(session))}”?`,
      text: 'Its tabs go, and with them its logins and all that its sites have stored.',
      action: 'Delete',
    });
    if (isSure) await sessions.remove(session);
  };

  const keys = {
    'Ctrl+t': openTab,
    'Ctrl+Shift+t': () => {
      // The tab closed last comes first, and leaves the list once its address is open again. After
      // closing a and then b, the first press opens b, the next one a.
      const [last] = sessions.current.closed;
      if (last) strip.open(last.url);
    },
    'Ctrl+l': bar.address.focus,
    'Ctrl+r': () => bar.press('reload'),
    F5: () => bar.press('reload'),
    'Alt+ArrowLeft': () => bar.press('back'),
    'Alt+ArrowRight': () => bar.press('forward'),
    'Ctrl+Tab': () => strip.step(1),
    'Ctrl+Shift+Tab': () => strip.step(-1),
    'Ctrl+PageDown': () => strip.step(1),
    'Ctrl+PageUp': () => strip.step(-1),
  };
  addEventListener('keydown', (event) => {
    if (!isShown || isBoard) return;
    const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
    const modifiers = `${ctrlKey || metaKey ? 'Ctrl+' : ''}${altKey ? 'Alt+' : ''}${shiftKey ? 'Shift+' : ''}`;
    // With Shift held the letter arrives as T, so single characters are put in lower case: the
    // result is Ctrl+Shift+t. Names in the table need their modifiers in the order Ctrl, Alt,
    // Shift.
    const act = keys[modifiers + (key.length === 1 ? key.toLowerCase() : key)];
    if (!act) return;
    event.preventDefault();
    act();
  });
  desktop.onClosePreviewRequested(() => {
    if (isShown && !isBoard) strip.close();
  });
  followZoom(() => (isBoard ? board.place() : page.present()));

  browser.onEvent(({ type, payload }) => {
    const { current } = sessions;
    // An agent that was to open the first tab, and did not, leaves an empty one to the user.
    const isIdle = type === 'operating.state' && payload.id === current.id && !payload.active;
    // This ends in sessions.wake, which opens the empty tab.
    if (isIdle && isShown && !isBoard && !current.tabs.length) showSession(current);
    const isSeen = payload?.id === activeTab(current)?.tabId;
    if (isSeen || type.startsWith('download.')) notices[type]?.(payload);
  });

  return {
    element: view,
    // Comes back to the page even if the board was up when the view was left, as showSession turns
    // it off.
    onShow() {
      isShown = true;
      desktop.setPreviewShortcutActive(true);
      return showSession(sessions.current);
    },
    async onHide() {
      // Set before the waiting below, so that a showSession or showBoard still under way stops at
      // its check.
      isShown = false;
      desktop.setPreviewShortcutActive(false);
      await (isBoard ? board.hide() : page.hide());
    },
  };
}

/** What happens in a page and can't be seen there. */
const notices = {
  'dialog.opened': ({ dialog }) => {
    if (dialog.type !== 'beforeunload') announce(`The page says: ${dialog.message}`);
  },
  'download.started': ({ download }) => announce(`Downloading ${download.filename}`),
  'download.updated': ({ done, state, download }) => {
    // A completed state without done says nothing yet. A failed one is announced at once, and done
    // with a state other than completed also means that there is no file.
    if (state === 'completed' && done) announce(`${download.filename} is in the downloads folder.`);
    else if (done || state === 'failed') announce(`${download.filename ?? download.url} was not downloaded.`);
  },
  'render-process.gone': () => announce('The page had ended, and is loaded again.'),
  'render-process.unresponsive': () => announce('The page does not answer. You can close its tab, or wait.'),
};
