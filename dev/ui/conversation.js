import { actionButton, element } from './dom.js';

const desktop = window.quorDesktop;
const DRAFT = 'quor:dev:draft';

/** The line to the agent: what was said, and a field to say more. */
export function conversationView(connection, sessions) {
  const log = element('div', { role: 'log' });
  const messages = element('div', { className: 'messages' }, log);
  const boot = bootPanel(connection);
  const field = element('textarea', {
    rows: 1,
    placeholder: 'Message, such as: open example.com',
    'aria-label': 'Message',
    value: localStorage.getItem(DRAFT) ?? '',
  });
  const send = element('button', { className: 'primary', textContent: 'Send' });
  const form = element('form', { className: 'composer' }, field, send);

  const update = () => {
    send.disabled = connection.state !== 'connected' || !field.value.trim();
    // At once: a page or desktop that crashes has no time for it.
    localStorage.setItem(DRAFT, field.value);
  };
  field.addEventListener('input', update);
  field.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    if (!send.disabled) form.requestSubmit();
  });
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const text = field.value.trim();
    field.value = '';
    update();
    say(log, 'You', text);
    const answer = say(log, 'Agent', '…');
    // Its end.
    messages.scrollTop = 0;
    try {
      const { current } = sessions;
      // The agent finds the tabs of the last time, and adds to them.
      await sessions.restore(current);
      const { params } = await connection.call('prompt', { text, session: current.id });
      fill(answer, params.text);
    } catch (error) {
      answer.classList.add('failed');
      answer.textContent = error.message;
    }
  });
  connection.addEventListener('change', update);
  desktop.lifecycle.onBeforeQuit(() => desktop.lifecycle.completeQuitFlush());
  update();
  return {
    element: element('section', { className: 'conversation' }, boot, messages, form),
    onShow: () => field.focus(),
  };
}

function say(log, who, text) {
  const body = element('p');
  fill(body, text);
  log.append(element('article', { className: who === 'You' ? 'own' : '' }, element('h3', { textContent: who }), body));
  return body;
}

/** Web addresses become links, which then get the titles of their pages unless the text has them already. */
function fill(body, text) {
  const parts = text.split(/(https?:\/\/[^\s<>"]+)/);
  body.replaceChildren(...parts.map((part, index) => (index % 2 ? link(part, text) : part)));
}

function link(url, text) {
  const anchor = element('a', { href: url, target: '_blank', textContent: url, title: url });
  desktop.fetchLinkTitle(url).then(
    (title) => {
      if (title && !text.includes(title)) anchor.textContent = title;
    },
    () => {
      // The address says enough.
    },
  );
  return anchor;
}

/** What the backend's start has come to; gone once it is connected. */
function bootPanel(connection) {
  const text = element('p');
  const bar = element('progress', { max: 100, value: 0, 'aria-label': 'Start' });
  const retry = actionButton('Try again', () => connection.restart());
  const showLog = actionButton('Show the log', () => desktop.revealLogs());
  const panel = element('div', { className: 'boot' }, text, bar, element('div', { className: 'row' }, retry, showLog));
  let progress = null;
  const update = () => {
    const stopped = connection.state === 'stopped';
    panel.hidden = connection.state === 'connected';
    text.textContent = stopped ? connection.detail : (progress?.message ?? 'Starting');
    bar.hidden = stopped;
    if (progress) bar.value = progress.progress;
    retry.hidden = showLog.hidden = !stopped;
  };
  const take = (state) => {
    progress = state;
    update();
  };
  desktop.onBootProgress(take);
  desktop.getBootProgress().then(take);
  connection.addEventListener('change', update);
  update();
  return panel;
}
