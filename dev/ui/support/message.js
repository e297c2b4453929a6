/*
 * Collects files and a text and hands them over as one message. The desktop keeps the files and
 * gives a capability id for each; the page holds those ids in `picked`, shows a row per file and
 * passes the ids on when sending. Picking, removing and sending all run through `undisturbed`, so
 * only one of them is under way at a time. Sent messages move to a list outside the form, where
 * they can still be taken back.
 */
import { actionButton, element, iconButton } from '../dom.js';

const { supportAttachments: attachments } = window.quorDesktop;
const MAX_FILES = 10;
const CROSS = 'm4.5 4.5 7 7m0-7-7 7';

/** A message to the support team with files of the user's choice. */
export function messagePanel() {
  const text = element('textarea', {
    rows: 3,
    maxLength: 5000,
    placeholder: 'What do the files show?',
    'aria-label': 'Message to the support team',
  });
  const files = element('ul', { className: 'attachments' });
  const problems = element('ul', { className: 'failed', role: 'alert' });
  const sent = element('ul', { className: 'cards' });
  /** By capability, in the order in which they were picked. */
  const picked = new Map();
  /** Stays the same until the message has come through, so that it can't arrive twice. */
  let clientMessageId = crypto.randomUUID();
  const form = element('fieldset');

  /** Holds the form still meanwhile: what is sent is what is shown. */
  const undisturbed = (action) => async () => {
    // Disabling the fieldset disables every control inside it; `finally` frees them after a
    // failure too.
    form.disabled = true;
    try {
      await action();
    } finally {
      form.disabled = false;
    }
  };

  // Uses `attach` and `send`, which are declared further down, so it must not run before they
  // exist.
  const update = () => {
    send.hidden = !picked.size;
    attach.hidden = picked.size >= MAX_FILES;
  };
  const add = async (file) => {
    const { capabilityId, originalName, size } = file;
    const preview = await attachments.preview(capabilityId);
    const item = element(
      'li',
      {},
      ...(preview ? [element('img', { src: preview, alt: '' })] : []),
      element('span', { className: 'name', textContent: originalName, title: originalName }),
      element('span', { className: 'size', textContent: sizeText(size) }),
      iconButton(
        `Remove ${originalName}`,
        CROSS,
        undisturbed(async () => {
          await attachments.remove(capabilityId);
          // Only after the desktop has let go of the file; if that fails, the row and the entry
          // stay.
          picked.delete(capabilityId);
          item.remove();
          update();
        }),
      ),
    );
    picked.set(capabilityId, originalName);
    files.append(item);
  };
  const pick = async () => {
    const { items, rejected } = await attachments.pick();
    // With 8 files picked and 4 more chosen there is room for 2. The other 2 are given back to the
    // desktop and listed as problems.
    const room = MAX_FILES - picked.size;
    for (const file of items.slice(0, room)) await add(file);
    for (const { capabilityId, originalName } of items.slice(room)) {
      await attachments.remove(capabilityId);
      rejected.push({ name: originalName, error: `A message takes ${MAX_FILES} files.` });
    }
    problems.replaceChildren(
      ...rejected.map(({ name, error }) => element('li', { textContent: name ? `${name}: ${error}` : error })),
    );
    update();
  };
  const attach = actionButton('Attach files…', undisturbed(pick));
  const send = actionButton(
    'Send',
    undisturbed(async () => {
      const message = { clientMessageId, text: text.value, capabilityIds: [...picked.keys()] };
      // Throwing skips everything below, so text, files and id are kept and a second try sends the
      // same message.
      await attachments.enqueue(message).catch((error) => {
        throw new Error(`It may not have arrived, so send it again: ${error.message}`);
      });
      // Copies the names before `picked` is cleared.
      sent.prepend(sentCard(message, [...picked.values()]));
      clientMessageId = crypto.randomUUID();
      text.value = '';
      picked.clear();
      files.replaceChildren();
      problems.replaceChildren();
      update();
    }),
    { className: 'primary' },
  );
  update();
  form.append(text, files, problems, element('div', { className: 'row end' }, attach, send));
  return element(
    'div',
    {},
    element('div', { className: 'row' }, element('h2', { textContent: 'Send files to the team' })),
    form,
    sent,
  );
}

function sentCard({ clientMessageId, text }, names) {
  const state = element('output', { textContent: 'Handed over' });
  const takeBack = actionButton('Take back', async () => {
    await attachments.discardMessage(clientMessageId);
    state.textContent = 'Taken back';
    takeBack.remove();
  });
  return element(
    'li',
    { className: 'card' },
    element('p', { textContent: text }),
    element('p', { className: 'note', textContent: names.join(', ') }),
    element('div', { className: 'row end' }, state, takeBack),
  );
}

/**
 * 999 gives "999 bytes", 1,500 "2 kB" and 1,500,000 "1.5 MB".
 */
function sizeText(bytes) {
  if (bytes < 1000) return `${bytes} bytes`;
  return bytes < 1e6 ? `${Math.round(bytes / 1000)} kB` : `${(bytes / 1e6).toFixed(1)} MB`;
}
