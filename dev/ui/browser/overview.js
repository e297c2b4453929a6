/*
 * Keeps a card for each session and has the desktop lay live pages over the pictures of some. A
 * change of the sessions runs draw, which matches the cards to the list even while the board is
 * hidden, and then place, which works out the tiles afresh and relies on those cards. A session
 * that stops being live goes through settle, which swaps its tile for a picture.
 */
import { element, iconButton, siteIcon } from '../dom.js';
import { activeTab, titleOf } from './sessions.js';
import { keepStill, readStill } from './stills.js';
import { windowRect } from './window-rect.js';

const { browser } = window.quorDesktop;
/** So long, in milliseconds, a page that does not answer may hold up the user. */
const PATIENCE = 600;

/** All sessions side by side: live where the agent works, else as each was left. */
export function overview(sessions, { onOpen, onDelete }) {
  const add = element('button', { type: 'button', className: 'new', textContent: 'New session' });
  const board = element('div', { className: 'board', hidden: true }, add);
  const cards = new Map();
  /** Those whose live page still has to turn into a picture. */
  const settling = new Set();
  let tiles = [];

  const draw = () => {
    for (const [id, { element: card }] of cards) {
      if (sessions.all.some((session) => session.id === id)) continue;
      card.remove();
      cards.delete(id);
    }
    for (const session of sessions.all) {
      if (!cards.has(session.id)) cards.set(session.id, drawCard(session));
      const card = cards.get(session.id);
      card.show(session);
      // Until the view is in the document no card counts as connected, and each draw puts them all
      // in again, in the same order. The button for a new session stays last.
      if (!card.element.isConnected) add.before(card.element);
    }
  };
  const drawCard = (session) => {
    const still = element('img', { alt: '', hidden: true });
    const picture = element('div', { className: 'picture' }, still);
    const title = element('span');
    const icon = siteIcon();
    const note = element('small');
    const name = element('p', { dir: 'auto' }, icon, title);
    const open = element('button', { type: 'button', onclick: () => onOpen(session) }, picture, name, note);
    const remove = iconButton('Delete session', 'm4.5 4.5 7 7m0-7-7 7', () => onDelete(session));
    const card = {
      element: element('article', {}, open, remove),
      picture,
      show({ tabs, active, isOperating }) {
        const tab = tabs[active];
        title.textContent = titleOf(tab);
        icon.show(tab?.favicon);
        const count = tabs.length > 1 ? `${tabs.length} tabs` : '';
        note.textContent = isOperating ? 'The agent is at work' : count;
        remove.hidden = isOperating;
        card.element.classList.toggle('current', session === sessions.current);
        card.element.classList.toggle('working', isOperating);
      },
      showStill(url) {
        still.hidden = !url;
        if (url) still.src = url;
      },
    };
    readStill(session.id).then(card.showStill);
    return card;
  };

  /** The pages of the desktop know no scroll bars: one that does not fit on the board would lie over what is beside it. */
  const fits = ({ picture }) => {
    // Only a picture that is wholly in sight counts. On a board from 100 to 700, one from 500 to
    // 700 fits, and one from 650 to 750 shows its still instead.
    const { top, bottom } = board.getBoundingClientRect();
    const place = picture.getBoundingClientRect();
    return place.top >= top && place.bottom <= bottom;
  };
  const place = async () => {
    if (board.hidden) return;
    const before = tiles.length;
    tiles = sessions.all
      .filter((session) => isLive(session) || settling.has(session.id))
      .filter(({ id }) => fits(cards.get(id)))
      .map(({ id }) => ({ id, storageId: id, rect: windowRect(cards.get(id).picture) }));
    const live = new Set(tiles.map(({ id }) => id));
    for (const [id, card] of cards) card.element.classList.toggle('live', live.has(id));
    // An empty list still has to be sent once after a full one, or the last tiles would stay. With
    // none before and none now there is nothing to tell.
    if (tiles.length || before) await browser.overviewTiles(tiles);
  };
  /** The live page stays until its picture is there. */
  const settle = async (id) => {
    // Marked before the first wait: the place() that follows in the same change then keeps the
    // tile, and a further change does not start a second capture.
    settling.add(id);
    const { dataUrl } = await browser.captureOverviewThumbnail(id);
    if (dataUrl) await keep(id, dataUrl);
    settling.delete(id);
    await place();
  };
  const keep = (id, dataUrl) => {
    cards.get(id)?.showStill(dataUrl);
    return keepStill(id, dataUrl);
  };

  sessions.addEventListener('change', () => {
    draw();
    if (board.hidden) return;
    // Only pages that were laid as tiles are captured here. A session that was out of sight keeps
    // the picture it had.
    for (const { id } of tiles) {
      const session = sessions.all.find((one) => one.id === id);
      if (session && !isLive(session) && !settling.has(id)) settle(id);
    }
    place();
  });
  board.addEventListener('scroll', place);
  new ResizeObserver(place).observe(board);
  browser.onOverviewWheel(({ deltaX, deltaY }) => board.scrollBy(deltaX, deltaY));
  browser.onOverviewOpen(({ id }) => onOpen(sessions.all.find((session) => session.id === id)));
  add.addEventListener('click', () => onOpen(sessions.add()));
  draw();

  return {
    element: board,
    place,
    /** Has to come before the session leaves the foreground. */
    async keepStill(session) {
      const tab = activeTab(session);
      // An empty tab has nothing to show, and the picture of an earlier page would be wrong for
      // it, so that is deleted.
      if (!tab || tab.url === 'about:blank') return keep(session.id, null);
      const captured = browser.captureThumbnail(session.id).then(({ dataUrl }) => dataUrl && keep(session.id, dataUrl));
      // This limits the waiting, not the capture: a picture that comes after 600 ms is still
      // stored and shown on the card.
      await Promise.race([captured, new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    },
    async show() {
      // Has to come first, as place does nothing while the board is hidden.
      board.hidden = false;
      await browser.hideAll('overlay');
      await place();
    },
    async hide() {
      board.hidden = true;
      if (tiles.length) await browser.overviewTiles([]);
      tiles = [];
    },
  };
}

/**
 * Both have to be over before the picture is taken: the agent's marks go a moment after its turn,
 * and could otherwise be in it.
 */
const isLive = ({ isOperating, hasControl }) => isOperating || hasControl;
