/*
 * Draws the current session's tabs and turns clicks, keys and drags into calls to the desktop. It
 * does not change the list of tabs itself: the desktop reports the new state, Sessions fires
 * "change", and draw brings the elements in line. Dragging is the exception, as it moves the
 * element ahead of the desktop and holds draw back until the new order is settled.
 */
import { announce, element, iconButton, siteIcon } from '../dom.js';
import { titleOf } from './sessions.js';

const { browser } = window.quorDesktop;
/** In pixels; less is a click with an unsteady hand. */
const DRAG_START = 6;

/** The tabs of the current session. */
export function tabStrip(sessions, { onClose, onRefusedClose }) {
  const list = element('div', { className: 'tabs', role: 'tablist', ariaLabel: 'Tabs' });
  /** By tab id. They outlive every change, as a click needs the same element at its start and its end. */
  const drawn = new Map();
  let dragged = null;
  let shownActive = null;
  const showActive = () => shownActive?.scrollIntoView({ block: 'nearest', inline: 'nearest' });

  const draw = () => {
    // A change during a drag would put the tab back where it was. The end of the drag draws again
    // and catches up.
    if (dragged) return;
    const { tabs, active, isOperating } = sessions.current;
    // Tabs kept from the last time are stored without an id. They are left out until the desktop
    // has brought them back, as nothing could be done with them.
    const live = tabs.filter(({ tabId }) => tabId);
    list.classList.toggle('locked', isOperating);
    const elements = live.map((tab, index) => {
      if (!drawn.has(tab.tabId)) drawn.set(tab.tabId, drawTab(tab.tabId));
      const one = drawn.get(tab.tabId);
      one.show(tab, index === active, live.length === 1);
      return one.element;
    });
    for (const [tabId, { element: old }] of drawn) {
      if (elements.includes(old)) continue;
      old.remove();
      drawn.delete(tabId);
    }
    // Goes from left to right and moves only what is out of place. From A B C to B A C, B is put
    // before A, and the other two already fit.
    elements.forEach((tab, index) => {
      if (list.children[index] !== tab) list.insertBefore(tab, list.children[index] ?? null);
    });
    // Scrolls only when another tab becomes active, so that a new title or icon does not undo the
    // user's own scrolling.
    if (shownActive === elements[active]) return;
    shownActive = elements[active];
    showActive();
  };

  const drawTab = (tabId) => {
    const icon = siteIcon();
    const title = element('span', { className: 'title', dir: 'auto' });
    const button = element('button', { type: 'button', role: 'tab' }, icon, title);
    const close = iconButton('Close tab', 'm4.5 4.5 7 7m0-7-7 7', () => closeTab(tabId));
    const tab = element('div', { className: 'tab' }, button, close);
    button.addEventListener('click', () => browser.switchTab(sessions.current.id, tabId));
    button.addEventListener('keydown', (event) => moveByKey(event, tabId));
    button.addEventListener('pointerdown', (event) => {
      if (event.button === 0) drag(tab, tabId, event);
    });
    tab.addEventListener('auxclick', (event) => {
      if (event.button === 1) closeTab(tabId);
    });
    return {
      element: tab,
      show(state, isActive, isOnly) {
        const { url, favicon, faviconPending } = state;
        const text = titleOf(state);
        tab.classList.toggle('active', isActive);
        button.ariaSelected = String(isActive);
        // The Tab key reaches only the active tab of the strip; from there the arrow keys go on.
        button.tabIndex = isActive ? 0 : -1;
        button.title = url === 'about:blank' ? text : `${text}\n${url}`;
        title.textContent = text;
        // An empty tab that is closed for another one would only blink.
        close.hidden = isOnly && url === 'about:blank';
        icon.show(favicon);
        // An icon is awaited exactly while the page loads.
        icon.classList.toggle('loading', Boolean(faviconPending));
      },
    };
  };

  const closeTab = async (tabId) => {
    const session = sessions.current;
    onClose();
    // The desktop keeps the last tab of a session.
    if (session.tabs.length === 1 && !session.isOperating) await browser.newTab(session.id, 'about:blank');
    const { blocked } = await browser.closeTab(session.id, tabId);
    if (blocked) onRefusedClose(session);
  };

  const moveByKey = ({ key, ctrlKey, shiftKey }, tabId) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    const { id, tabs } = sessions.current;
    // Other keys have no step, which makes this NaN, and the first tab's left neighbour would be
    // -1. Neither is an index with a tab, so nothing happens: unlike step(), the arrows stop at
    // both ends.
    const next = tabs.findIndex((tab) => tab.tabId === tabId) + step;
    if (!tabs[next]) return;
    if (ctrlKey && shiftKey) browser.reorderTab(id, tabId, next);
    else browser.switchTab(id, tabs[next].tabId).then(() => drawn.get(tabs[next].tabId)?.element.firstChild.focus());
  };

  const drag = (tab, tabId, { clientX: start, pointerId }) => {
    const { id } = sessions.current;
    const move = ({ clientX }) => {
      // Pressed at 200, a pointer at 204 does nothing yet, and at 206 the drag begins. From then
      // on the tab follows it even back to 200.
      if (!dragged && Math.abs(clientX - start) < DRAG_START) return;
      if (!dragged) {
        dragged = tab;
        tab.classList.add('dragged');
        // The tab itself loses the pointer when it changes its place.
        list.setPointerCapture(pointerId);
      }
      const others = [...list.children].filter((other) => other !== tab);
      // The tab goes before the first one whose middle is right of the pointer. With middles at
      // 50, 150 and 250, a pointer at 120 puts it before the second; beyond 250 it goes to the
      // end.
      const next = others.find((other) => clientX < middleOf(other)) ?? null;
      if (tab.nextElementSibling !== next) list.insertBefore(tab, next);
    };
    const end = async ({ type }) => {
      removeEventListener('pointermove', move);
      removeEventListener('pointerup', end);
      removeEventListener('pointercancel', end);
      // The pointer never went far enough, so this was a click, which the button handles itself.
      if (!dragged) return;
      tab.classList.remove('dragged');
      const index = [...list.children].indexOf(tab);
      if (type === 'pointerup') await browser.reorderTab(id, tabId, index);
      // Released only after the desktop has answered, or a change in between would draw the old
      // order. After a cancelled drag nothing was sent, and draw puts the tab back.
      dragged = null;
      draw();
    };
    addEventListener('pointermove', move);
    addEventListener('pointerup', end);
    addEventListener('pointercancel', end);
  };

  // A narrower window would leave it out of sight.
  new ResizeObserver(showActive).observe(list);
  list.addEventListener('wheel', ({ deltaX, deltaY }) => list.scrollBy(deltaX + deltaY, 0), { passive: true });
  sessions.addEventListener('change', draw);
  draw();

  return {
    element: list,
    /** Resolves with the new tab's id, or null. */
    async open(url = 'about:blank') {
      const { ok, tabId } = await browser.newTab(sessions.current.id, url);
      if (!ok) announce('No more pages can be open. Close some tabs first.');
      return tabId;
    },
    close: () => closeTab(sessions.current.tabs[sessions.current.active]?.tabId),
    /** To the next tab or the one before; the last is followed by the first. */
    step(by) {
      const { id, tabs, active } = sessions.current;
      // The remainder handles the way forward, at() the way back. With three tabs, one step on
      // from index 2 gives 0, and one back from 0 gives -1, which is the last.
      browser.switchTab(id, tabs.at((active + by) % tabs.length).tabId);
    },
  };
}

function middleOf(tab) {
  const { left, width } = tab.getBoundingClientRect();
  return left + width / 2;
}
