import { actionButton, announce, element } from './dom.js';

const desktop = window.quorDesktop;
const { browser } = desktop;
export const OWN_SESSION = 'quor-dev';
const SAVED = 'quor:dev:tabs';
/** Lets the desktop tell this page from the one before a reload. */
const OWNER = crypto.randomUUID();

/** The agent's browser: its real pages lie over an empty place that this view keeps for them. */
export function browserView() {
  const sessions = element('select', { 'aria-label': 'Session', hidden: true });
  const tabs = element('div', { className: 'tabs', role: 'tablist' });
  const address = element('input', { 'aria-label': 'Address', placeholder: 'Address', spellcheck: false });
  const form = element('form', {}, address);
  const place = element('div', { className: 'place' });
  const operating = element('p', { className: 'note', hidden: true, textContent: 'The agent is at work here' });
  const move = (name, label, sign) =>
    actionButton(sign, async () => showNavigation(await browser[name](session)), { 'aria-label': label });
  const back = move('back', 'Back', '←');
  const forward = move('forward', 'Forward', '→');
  const reload = move('reload', 'Reload', '↻');
  const stop = move('stop', 'Stop', '×');
  const add = actionButton('+', () => open('about:blank'), { 'aria-label': 'New tab' });

  let session = OWN_SESSION;
  let isShown = false;
  let activeTab = null;

  const present = async () => {
    if (!isShown) return;
    const { level } = await desktop.zoom.get();
    const box = place.getBoundingClientRect();
    // The page counts in its own zoomed pixels, the window in its own.
    const scale = 1.2 ** level;
    const rect = { x: box.x * scale, y: box.y * scale, width: box.width * scale, height: box.height * scale };
    if (isShown) await browser.present(session, rect, OWNER);
  };
  const open = async (url) => {
    const { ok } = await browser.newTab(session, url);
    if (!ok) {
      announce('No more tabs can be opened.');
      return;
    }
    address.value = '';
    address.focus();
  };
  const showNavigation = ({ ok, url, canGoBack, canGoForward, loading }) => {
    back.disabled = !ok || !canGoBack;
    forward.disabled = !ok || !canGoForward;
    reload.hidden = Boolean(loading);
    stop.hidden = !loading;
    if (document.activeElement !== address) address.value = url === 'about:blank' ? '' : (url ?? '');
  };
  const showTabs = (state) => {
    activeTab = state.tabs[state.active]?.tabId ?? null;
    tabs.replaceChildren(...state.tabs.map((tab, index) => tabElement(tab, index === state.active)));
    if (session !== OWN_SESSION) return;
    const kept = state.tabs.map(({ url, title, favicon }) => ({ url, title, favicon }));
    localStorage.setItem(SAVED, JSON.stringify({ tabs: kept, active: state.active }));
  };
  const tabElement = ({ tabId, title, url, favicon }, isActive) =>
    element(
      'span',
      { className: 'tab' },
      ...(favicon ? [element('img', { src: favicon, alt: '' })] : []),
      element('button', {
        type: 'button',
        role: 'tab',
        ariaSelected: String(isActive),
        textContent: title || (url === 'about:blank' ? 'New tab' : url),
        onclick: () => browser.switchTab(session, tabId),
      }),
      actionButton(
        '×',
        async () => {
          const { ok, blocked } = await browser.closeTab(session, tabId);
          if (!ok) announce(blocked ? 'The agent is using this tab.' : 'The last tab stays open.');
        },
        { 'aria-label': 'Close tab' },
      ),
    );
  const showSession = async (id) => {
    session = id;
    if (![...sessions.options].some((option) => option.value === id)) sessions.append(new Option(id, id));
    sessions.value = id;
    sessions.hidden = sessions.options.length < 2;
    const state = await browser.listTabs(id);
    if (state.tabs.length) showTabs(state);
    else if (id === OWN_SESSION && operating.hidden) {
      const saved = JSON.parse(localStorage.getItem(SAVED) ?? 'null');
      if (!saved || !(await browser.restoreTabs(id, saved)).ok) await browser.create(id, 'about:blank');
    }
    await present();
    showNavigation(await browser.navState(id));
  };

  const events = {
    'tabs.state': showTabs,
    'nav.state': showNavigation,
    'operating.state': ({ active }) => {
      operating.hidden = !active;
      // The agent opens its own tabs; one that left none leaves the user an empty one.
      if (!active && !activeTab && isShown) showSession(session);
    },
  };
  browser.onEvent(({ type, payload }) => {
    if (type === 'operating.state' && payload.active && payload.id !== session) {
      // Where the agent works is what people want to see.
      showSession(payload.id);
    }
    if (payload?.id === session) events[type]?.(payload);
  });
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const url = addressOf(address.value.trim());
    address.blur();
    const { ok, reason } = await browser.navigate(session, url, { source: 'omnibox', expectedTabId: activeTab });
    if (!ok) announce(`${url} was not opened: ${reason}`);
  });
  sessions.addEventListener('change', () => showSession(sessions.value));
  new ResizeObserver(() => present()).observe(place);
  desktop.zoom.onChanged(() => present());

  return {
    element: element(
      'section',
      { className: 'web' },
      element('div', { className: 'row' }, tabs, add, operating, sessions),
      element('div', { className: 'row' }, back, forward, reload, stop, form),
      place,
    ),
    onShow: () => {
      isShown = true;
      return showSession(session);
    },
    onHide: () => {
      isShown = false;
      return browser.detachSurface(session, 'overlay', OWNER);
    },
  };
}

function addressOf(text) {
  if (/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text)) return text;
  return `${/^(localhost|127\.|\[)/.test(text) ? 'http' : 'https'}://${text}`;
}
