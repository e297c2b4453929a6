/*
 * Keeps the navigation buttons, the address field and the agent chip in step with the session in
 * front. A button's answer, `nav.state` events, `refresh` and `clear` all end in `show`, which
 * redraws buttons, progress bar and address from one state object. The session is read from
 * `sessions.current` at each use, so one toolbar serves whichever session is in front. The chip
 * follows the `change` event of `sessions` by itself.
 */
import { announce, element, iconButton } from '../dom.js';
import { addressField } from './address-field.js';
import { activeTab, titleOf } from './sessions.js';

const { browser } = window.quorDesktop;

/** History, address and the agent's state in the current session. */
export function toolbar(sessions, { onShowSession, onMove }) {
  // `operation` is the name of a member of `browser`; what it resolves with has the shape that
  // `show` reads.
  const move = (operation, label, path) =>
    iconButton(label, path, async () => {
      const session = sessions.current;
      onMove(session);
      show(await browser[operation](session.id));
    });
  const back = move('back', 'Back', 'M13 8H3m4.5-4.5L3 8l4.5 4.5');
  const forward = move('forward', 'Forward', 'M3 8h10M8.5 3.5 13 8l-4.5 4.5');
  const reload = move('reload', 'Reload', 'M13 8a5 5 0 1 1-1.5-3.5L13 6m0-3.5V6H9.5');
  const stop = move('stop', 'Stop', 'm4 4 8 8m0-8-8 8');
  const address = addressField({
    async onEnter(url, tabId) {
      // Taken once, before the wait below, so that `onMove` and `navigate` concern the same
      // session even if another comes to the front meanwhile.
      const session = sessions.current;
      // Somebody who types fast is there before the first tab.
      if (!tabId) await sessions.wake(session);
      onMove(session);
      // Without a tab id the key is left out altogether, which gives just `{ source: 'omnibox' }`.
      const options = { source: 'omnibox', ...(tabId ? { expectedTabId: tabId } : {}) };
      const { ok, reason } = await browser.navigate(session.id, url, options);
      if (!ok) announce(`${url} was not opened: ${reason}`);
    },
  });
  const progress = element('div', { className: 'progress', role: 'progressbar', ariaLabel: 'Loading', hidden: true });
  const agent = agentChip(sessions, onShowSession);

  const show = (state) => {
    // `{ ok: false }` from `clear` disables all three buttons, and its missing `loading` hides the
    // stop button and the progress bar.
    back.disabled = !state.ok || !state.canGoBack;
    forward.disabled = !state.ok || !state.canGoForward;
    reload.disabled = !state.ok || state.url === 'about:blank';
    reload.hidden = Boolean(state.loading);
    stop.hidden = progress.hidden = !state.loading;
    // A page has no address before its first document is there.
    const url = state.url || (activeTab(sessions.current)?.url ?? '');
    address.show({ tabId: state.activeTabId ?? null, url, loading: state.loading });
  };
  browser.onEvent(({ type, payload }) => {
    if (type === 'nav.state' && payload.id === sessions.current.id) show(payload);
  });

  return {
    element: element(
      'div',
      { className: 'row toolbar' },
      back,
      forward,
      reload,
      stop,
      address.element,
      agent,
      progress,
    ),
    /** For a session that comes to the front. */
    clear: () => show({ ok: false }),
    refresh: async () => show(await browser.navState(sessions.current.id)),
    address,
    // A click on a disabled button does nothing, so callers are held to the same limits as the
    // mouse.
    press: (name) => ({ back, forward, reload, stop })[name].click(),
  };
}

/** Says where the agent works, and lets the user stop it there. */
function agentChip(sessions, onShowSession) {
  const text = element('span');
  const act = element('button', { type: 'button' });
  const chip = element('div', { className: 'agent', role: 'status' }, text, act);
  const draw = () => {
    const { current } = sessions;
    // May be the current session itself, which is why that case is tested first below.
    const other = sessions.all.find(({ isOperating }) => isOperating);
    chip.hidden = !other;
    if (current.isOperating) {
      text.textContent = current.isTakenOver ? 'The agent stops for you' : 'The agent is at work';
      act.textContent = 'Take over';
      act.hidden = current.isTakenOver;
      // Assigned as a property, so each redraw replaces the action before it; added listeners
      // would pile up.
      act.onclick = () => sessions.takeOver(current);
    } else if (other) {
      text.textContent = `The agent is at work in “${titleOf(activeTab(other))}”`;
      act.textContent = 'Show';
      act.hidden = false;
      act.onclick = () => onShowSession(other);
    }
  };
  sessions.addEventListener('change', draw);
  draw();
  return chip;
}
