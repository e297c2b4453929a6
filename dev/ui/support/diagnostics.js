/*
 * Shows captured problems as cards, newest first, and lets the user send or dismiss each one.
 * `update` is the centre: it reads the desktop's list, merges it with what was handed over and
 * redraws, and every action ends by calling it. Pending problems get a decision card that is
 * reused between redraws, while those handed over get a state card built anew. While the panel is
 * shown, a timer asks for the states of those still under way and redraws only after a change.
 */
import { actionButton, element } from '../dom.js';

const { supportDiagnostics: diagnostics } = window.quorDesktop;

/** How the desktop refuses a submission that the user called off. */
const CALLED_OFF = '诊断发送已取消';
const CHECK_MS = 3000;
const KINDS = {
  MAIN_ERROR: 'Quor ended with an error',
  RENDERER_ERROR: 'This page had an error',
  RENDERER_CRASH: 'This page crashed',
  BACKEND_EXIT: 'The agent’s backend ended',
  NATIVE_CRASH: 'A part of Quor crashed',
  MANUAL_REPORT: 'Your report',
};

/** What went wrong, and what the user lets go to the support team. */
export function diagnosticsPanel() {
  const list = element('ul', { className: 'cards' });
  /** The backend's last word on what was handed over while this page is open, by id. */
  const handedOver = new Map();
  /** The cards that still want a decision, by what they say: a choice that was begun stays. */
  const undecided = new Map();
  let timer = null;

  // The key is the whole diagnostic, so a redraw finds the same card with its ticked boxes. If
  // anything in it changes, such as the count, a fresh card takes its place.
  const toDecide = (diagnostic) => {
    const key = JSON.stringify(diagnostic);
    if (!undecided.has(key)) undecided.set(key, decisionCard(diagnostic, { handOver, update }));
    return undecided.get(key);
  };

  const update = async () => {
    const { pending, accepted } = await diagnostics.list();
    // Adds only those not known yet, since an entry made by `handOver` also holds its extras and a
    // later state.
    for (const diagnostic of accepted) {
      if (!handedOver.has(diagnostic.id)) handedOver.set(diagnostic.id, { diagnostic, state: 'QUEUED' });
    }
    // The backend may have lost one, so that the user decides anew.
    for (const { id } of pending) handedOver.delete(id);
    const entries = [
      ...pending.map((diagnostic) => ({ diagnostic, card: toDecide(diagnostic) })),
      ...Array.from(handedOver.values(), (entry) => ({ ...entry, card: stateCard(entry, { takeBack, retry }) })),
    ];
    // Compares the times as text, the latest first.
    entries.sort((one, other) => other.diagnostic.lastCapturedAt.localeCompare(one.diagnostic.lastCapturedAt));
    list.replaceChildren(...entries.map(({ card }) => card));
    if (!list.children.length)
      list.append(element('li', { className: 'note', textContent: 'Nothing has gone wrong.' }));
  };
  // For an id that has left the map meanwhile, the values go into a throwaway object and nothing
  // happens.
  const note = ({ diagnosticId, state, serverMessageId }) => {
    Object.assign(handedOver.get(diagnosticId) ?? {}, { state, serverMessageId });
  };
  const handOver = async (submission) => {
    const { diagnostic, queue } = await diagnostics.submit(submission);
    const extras = [submission.includeLogs && 'the logs', submission.includeDump && 'the memory'].filter(Boolean);
    // Stored before `update`, which would otherwise enter it as merely queued, without its extras.
    handedOver.set(diagnostic.id, { diagnostic, extras, ...queue });
    await update();
  };
  const takeBack = async (id) => {
    note(await diagnostics.discard(id));
    await update();
  };
  const retry = async (id) => {
    note(await diagnostics.retry(id));
    await update();
  };
  const check = async () => {
    const waiting = [...handedOver.values()].filter(({ state }) => !isOver(state));
    if (!waiting.length) return;
    const { items } = await diagnostics.status(waiting.map(({ diagnostic }) => diagnostic.id));
    // No redraw without news, so cards and focus are left alone between changes.
    if (items.every(({ diagnosticId, state }) => handedOver.get(diagnosticId)?.state === state)) return;
    items.forEach(note);
    await update();
  };

  const report = actionButton('Report a problem', async () => {
    await diagnostics.createManual();
    await update();
  });
  return {
    element: element(
      'div',
      {},
      element('div', { className: 'row' }, element('h2', { textContent: 'What happened' }), report),
      list,
    ),
    async onShow() {
      // Ends an earlier timer, so that showing the panel twice doesn't leave two running.
      clearInterval(timer);
      timer = setInterval(() => {
        check().catch(() => {
          // The backend is away; the next round asks again.
        });
      }, CHECK_MS);
      await update();
    },
    onHide: () => clearInterval(timer),
  };
}

/**
 * Final states: they are not asked about again and offer no buttons.
 */
const isOver = (state) => state === 'SENT' || state === 'CANCELLED';

function decisionCard(diagnostic, { handOver, update }) {
  const { id, hasDump, details } = diagnostic;
  const withLogs = element('input', { type: 'checkbox' });
  const withDump = element('input', { type: 'checkbox' });
  const logs = element('div', { className: 'logs' });
  const showLogs = actionButton(
    'Show them',
    async () => {
      // Empties the box if it is filled and loads the logs if not; the button's text then follows
      // from what the box holds.
      logs.replaceChildren(...(logs.hasChildNodes() ? [] : await logTexts()));
      showLogs.textContent = logs.hasChildNodes() ? 'Hide them' : 'Show them';
    },
    { className: 'link' },
  );
  // 2,500,000 bytes read "2.5"; without a size it is "0.0".
  const megabytes = ((details.dumpBytes ?? 0) / 1e6).toFixed(1);
  const dumpText = `With the memory of what crashed (${megabytes} MB, may hold private data)`;
  return element(
    'li',
    { className: 'card' },
    ...headOf(diagnostic),
    element('div', { className: 'row' }, element('label', {}, withLogs, 'With the logs'), showLogs),
    ...(hasDump ? [element('label', { className: 'row' }, withDump, dumpText)] : []),
    logs,
    element(
      'div',
      { className: 'row end' },
      actionButton('Don’t send', async () => {
        await diagnostics.dismiss(id);
        await update();
      }),
      actionButton(
        'Send…',
        async () => {
          const submission = { id, includeLogs: withLogs.checked, includeDump: withDump.checked };
          // A submission that the user called off ends quietly and the card stays. Other failures
          // are thrown on with "Not sent" in front.
          await handOver(submission).catch((error) => {
            if (!error.message.includes(CALLED_OFF)) throw new Error(`Not sent: ${error.message}`);
          });
        },
        { className: 'primary' },
      ),
    ),
  );
}

/**
 * `extras` is known only for what was handed over from this page, so other cards don't mention
 * any.
 */
function stateCard({ diagnostic, state, serverMessageId, extras = [] }, { takeBack, retry }) {
  const { id } = diagnostic;
  const along = extras.length ? ` with ${extras.join(' and ')}` : '';
  // With both extras it reads "Sent with the logs and the memory." and then the number. States not
  // listed here show as "On its way".
  const words = { SENT: `Sent${along}. Its number is ${serverMessageId}.`, CANCELLED: 'Taken back' };
  return element(
    'li',
    { className: 'card' },
    ...headOf(diagnostic),
    element(
      'div',
      { className: 'row end' },
      element('output', { textContent: words[state] ?? 'On its way' }),
      ...(isOver(state)
        ? []
        : [actionButton('Take back', () => takeBack(id)), actionButton('Try again', () => retry(id))]),
    ),
  );
}

function headOf({ kind, lastCapturedAt, occurrenceCount, details }) {
  const when = new Date(lastCapturedAt).toLocaleString([], { dateStyle: 'medium', timeStyle: 'short' });
  const often = occurrenceCount > 1 ? `, ${occurrenceCount} times` : '';
  return [
    element(
      'div',
      { className: 'row' },
      element('h3', { textContent: KINDS[kind] ?? kind }),
      element('time', { dateTime: lastCapturedAt, textContent: when + often }),
    ),
    element('p', {
      textContent: kind === 'MANUAL_REPORT' ? 'The versions of Quor and of your system' : (details.message ?? ''),
    }),
  ];
}

async function logTexts() {
  const { logs } = await diagnostics.preview();
  if (!logs.length) return [element('p', { textContent: 'There are no logs.' })];
  return logs.flatMap(({ name, text }) => [
    element('h4', { textContent: name }),
    element('pre', { className: 'log', tabIndex: 0, 'aria-label': name, textContent: text }),
  ]);
}
