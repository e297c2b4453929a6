import { element, siteIcon } from '../dom.js';
import { backdrop } from './backdrop.js';
import { titleOf, urlOf } from './sessions.js';
import { windowRect } from './window-rect.js';

const { browser } = window.quorDesktop;
/** Lets the desktop tell this page from the one before a reload. */
const OWNER = crypto.randomUUID();

/** The place over which the desktop lays the session's page, and what shows while there is none. */
export function pane(sessions, { onOpen, onReload, onEmpty }) {
  // Empty while a page loads: pages without a background let it shine through.
  const cover = element('div', { className: 'cover' });
  const place = element('div', { className: 'place' }, cover);
  const covers = {
    blank: (_error, closed) => (closed.length ? [startPage(closed, onOpen)] : []),
    failed: (error) => [
      element('h2', { textContent: 'This page could not be opened' }),
      element('p', { textContent: reasonOf(error) }),
      element('p', { className: 'note', textContent: error.url }),
      element('button', { type: 'button', className: 'primary', textContent: 'Try again', onclick: onReload }),
    ],
    suspended: () => [
      element('h2', { textContent: 'This page was closed' }),
      element('p', { textContent: 'It ended again and again. Type an address to go on in this tab.' }),
    ],
  };
  const back = backdrop(place);
  let presented = null;
  let isRefused = false;
  /** The user has turned to the page last, and its next document gets the keyboard too. */
  let wantsKeys = false;
  let keysGivenTo = '';
  let drawn = '';
  let shownTab = null;

  // Only a window's press or key on something here says that the user has turned away from the page: while a document
  // gives way to the next one, its keys come here by themselves.
  addEventListener('blur', () => {
    wantsKeys = true;
  });
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(
      type,
      ({ target }) => {
        if (target !== document.body) wantsKeys = false;
      },
      true,
    );
  }
  const show = ({ nativeVisible, phase, committedUrl, error, activeTabId, viewEpoch, documentRevision }) => {
    // Also for the window that a page has opened, but not for the agent's.
    if (activeTabId !== shownTab && !sessions.current.isOperating) wantsKeys = true;
    shownTab = activeTabId;
    const shownDocument = `${activeTabId} ${viewEpoch} ${documentRevision}`;
    if (wantsKeys && nativeVisible && phase === 'ready' && keysGivenTo !== shownDocument) {
      keysGivenTo = shownDocument;
      const isTyping = document.activeElement?.matches('input, textarea');
      // The tab is active already, but whoever picks one also gets its keys.
      if (!isTyping) browser.switchTab(presented, activeTabId);
    }
    const isUnderWay = ['blank', 'preparing', 'loading'].includes(phase);
    // An empty tab stays as it is until the next page answers: somebody may be about to click there. A page that has
    // loaded, but not painted yet, is no empty tab.
    const isEmpty = !urlOf({ url: committedUrl });
    const state = nativeVisible || (isUnderWay && !isEmpty) ? 'page' : isUnderWay ? 'blank' : phase;
    if (nativeVisible && phase === 'ready') back.follow(presented, shownDocument);
    else if (state !== 'page') back.follow();
    const { closed } = sessions.current;
    if (wantsKeys && isEmpty && phase === 'blank') onEmpty();
    const next = JSON.stringify([state, error, state === 'blank' && closed]);
    if (next === drawn) return;
    drawn = next;
    cover.replaceChildren(...(covers[state]?.(error, closed) ?? []));
  };
  const present = async () => {
    const rect = windowRect(place);
    if (!presented || !rect.width) return;
    const id = presented;
    const { ok, ...snapshot } = await browser.present(id, rect, OWNER);
    if (id !== presented) return;
    isRefused = !ok;
    if (snapshot.phase) show(snapshot);
  };
  browser.onEvent(({ type, payload }) => {
    if (payload?.id !== presented) return;
    if (type === 'presentation.state') show(payload);
    // The session had no tab yet, as the agent opens its first one by itself.
    else if (type === 'tabs.state' && isRefused) present();
  });
  new ResizeObserver(present).observe(place);

  return {
    element: place,
    present,
    /** Lays the current session's page over the place. */
    show() {
      presented = sessions.current.id;
      this.takeKeys();
      return present();
    },
    /** The page gets the keyboard once it is there, unless somebody is typing elsewhere by then. */
    takeKeys() {
      wantsKeys = true;
      keysGivenTo = '';
    },
    /** Takes it away for another view. */
    async hide() {
      const id = presented;
      presented = null;
      if (id) await browser.detachSurface(id, 'overlay', OWNER);
    },
    /** Lets go of it for what takes away every page. */
    leave() {
      presented = null;
    },
  };
}

function startPage(closed, onOpen) {
  const entries = closed.map((tab) => {
    const button = element('button', { type: 'button', title: tab.url, onclick: () => onOpen(tab.url) });
    button.append(siteIcon(tab.favicon), titleOf(tab));
    return element('li', {}, button);
  });
  return element(
    'div',
    { className: 'start' },
    element('h2', { textContent: 'Closed lately' }),
    element('ul', {}, ...entries),
  );
}

/** What the user can make of the engine's error. */
function reasonOf({ code, description }) {
  const reasons = [
    [/NAME_NOT_RESOLVED|ADDRESS_INVALID/, 'There is no site with this name. Is it spelled right?'],
    [/INTERNET_DISCONNECTED|NETWORK_CHANGED/, 'This computer is not connected to the internet.'],
    [/CONNECTION_REFUSED|ADDRESS_UNREACHABLE/, 'The site is there, but does not accept connections.'],
    [/TIMED_OUT/, 'The site takes too long to answer.'],
    [/CERT_|SSL_/, 'The connection would not be private: the site cannot prove who it is.'],
    [/HTTP ERROR 5/, 'The site has a problem of its own. It may help to wait a little.'],
    [/BLOCKED/, 'Quor does not open this address.'],
  ];
  const [, text] = reasons.find(([pattern]) => pattern.test(description)) ?? [];
  return `${text ?? 'Something went wrong.'} (${description || code})`;
}
