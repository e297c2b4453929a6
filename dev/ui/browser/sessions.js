const { browser } = window.quorDesktop;
const KEPT = 'quor:dev:sessions';
const BLANK = 'about:blank';
const CLOSED_LIMIT = 8;
/** Some pages carry their icon in its address; longer ones, in characters, are not worth keeping. */
const ICON_LIMIT = 10_000;

/**
 * The browser sessions: each has tabs and logins of its own, and the agent works in some. What the desktop says of a
 * session holds. Before it does, what was kept from the last time stands. Listeners hear "change".
 */
export class Sessions extends EventTarget {
  #all = new Map();
  #currentId = '';

  constructor() {
    super();
    const kept = JSON.parse(localStorage.getItem(KEPT) ?? 'null');
    for (const session of kept?.sessions ?? [{ id: 'quor-dev' }]) this.#find(session.id, session);
    this.#currentId = this.#all.has(kept?.current) ? kept.current : this.all[0].id;
    browser.onEvent(({ type, payload }) => this.#hear(type, payload));
    // A page that was loaded again finds the agent at work.
    for (const { id } of this.all) browser.controlState(id).then((state) => this.#showAgent(id, state ?? {}));
  }

  get all() {
    return [...this.#all.values()];
  }

  get current() {
    return this.#all.get(this.#currentId);
  }

  set current({ id }) {
    this.#currentId = id;
    this.#changed();
  }

  /** Brings back the tabs of the last time. False when there are none. */
  async restore({ id, tabs, active }) {
    const live = await browser.listTabs(id);
    if (live.tabs.length) this.#hear('tabs.state', { id, ...live });
    return live.tabs.length > 0 || (tabs.length > 0 && (await browser.restoreTabs(id, { tabs, active })).ok);
  }

  /** Sees to it that the session has a tab. The agent opens its own, and gets no empty one beside them. */
  async wake(session) {
    if ((await this.restore(session)) || session.isOperating) return;
    const { ok } = await browser.create(session.id, BLANK);
    if (!ok) throw new Error('Too many pages are open. Close some tabs first.');
  }

  add() {
    return this.#find(crypto.randomUUID());
  }

  /** Deletes the session with its logins. One is always left. */
  async remove({ id }) {
    await browser.destroy(id, { reapPartition: true });
    this.#all.delete(id);
    if (!this.#all.size) this.#find(crypto.randomUUID());
    if (!this.current) this.#currentId = this.all.at(-1).id;
    this.#changed();
  }

  /** Whatever the user does to the page also tells the agent to stop; this does nothing else to it. */
  async takeOver(session) {
    await browser.stop(session.id);
    this.userActed(session);
  }

  /** For the steps that the desktop takes as a takeover without saying so. */
  userActed(session) {
    if (!session.isOperating || session.isTakenOver) return;
    session.isTakenOver = true;
    this.#changed();
  }

  #find(id, { tabs = [], active = 0, closed = [] } = {}) {
    if (!this.#all.has(id)) {
      const agent = { isOperating: false, hasControl: false, isTakenOver: false };
      this.#all.set(id, { id, tabs, active, closed, ...agent });
    }
    return this.#all.get(id);
  }

  #hear(type, payload) {
    const id = String(payload.id ?? '').split('#', 1)[0];
    if (type === 'tabs.state' && !payload.destroyed) this.#showTabs(this.#find(id), payload);
    else if (type === 'operating.state') this.#showAgent(id, { operating: payload.active });
    else if (type === 'control.state') this.#showAgent(id, { active: payload.active });
    else if (type === 'user.intervened' && this.#all.has(id)) this.userActed(this.#all.get(id));
  }

  #showTabs(session, { tabs, active, interventionPending }) {
    // Of many tabs of the last time the desktop brings back only the first ones.
    const gone = session.tabs.filter(({ tabId }) => !tabs.some((tab) => tab.tabId === tabId));
    const isOpen = ({ url }) => !url || url === BLANK || tabs.some((tab) => tab.url === url);
    const closed = [...gone, ...session.closed].filter((tab) => !isOpen(tab));
    // A load that is stopped has already cost the page its icon.
    const iconOf = (tab) =>
      session.tabs.find(({ tabId, url }) => tabId === tab.tabId && url === tab.url)?.favicon ?? '';
    const withIcons = tabs.map((tab) => ({ ...tab, favicon: tab.favicon || iconOf(tab) }));
    Object.assign(session, { tabs: withIcons, active, closed: closed.slice(0, CLOSED_LIMIT) });
    if (interventionPending) session.isTakenOver = true;
    this.#changed();
  }

  #showAgent(id, { operating, active }) {
    if (!operating && !active && !this.#all.has(id)) return;
    const session = this.#find(id);
    if (operating !== undefined) session.isOperating = operating;
    // The marks of the agent leave the page a moment after its turn.
    if (active !== undefined) session.hasControl = active;
    if (operating === false || active) session.isTakenOver = false;
    this.#changed();
  }

  #changed() {
    const slim = ({ url, title, favicon }) => ({ url, title, favicon: favicon.length > ICON_LIMIT ? '' : favicon });
    const sessions = this.all.map(({ id, tabs, active, closed }) => ({
      id,
      tabs: tabs.map(slim),
      active,
      closed: closed.map(slim),
    }));
    try {
      localStorage.setItem(KEPT, JSON.stringify({ current: this.#currentId, sessions }));
    } catch {
      // An address without end does not fit. What was kept before it stays.
    }
    this.dispatchEvent(new Event('change'));
  }
}

/** Where a tab is; empty for an empty one. */
export const urlOf = (tab) => (!tab || tab.url === BLANK ? '' : tab.url);

/** What a tab is called. A page that did not open has only its address. */
export function titleOf(tab) {
  if (!urlOf(tab)) return tab?.title || 'New tab';
  return (!tab.loadFailed && tab.title) || tab.url.replace(/^https?:\/\/|\/$/g, '');
}

/** The session's active tab; none before its first. */
export const activeTab = ({ tabs, active }) => tabs[active];
