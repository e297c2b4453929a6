/*
 * Offers a form that calls the desktop's functions by their dotted names, and a log for answers,
 * errors and events. The names are gathered once, when the view is built, and split by
 * `isSubscription`: plain calls go to the form's suggestions, while subscriptions are made at once
 * and write to the log.
 */
import { element } from './dom.js';

const desktop = window.quorDesktop;

/** Calls any member of the desktop by name and shows what the desktop says by itself. */
export function consoleView() {
  const names = memberNames(desktop);
  const calls = names.filter((name) => !isSubscription(name));
  const member = element('input', { placeholder: 'Member', 'aria-label': 'Member', required: true });
  // An input's `list` property is read-only, so `element` would fail when assigning it.
  member.setAttribute('list', 'members');
  const args = element('input', { placeholder: 'Arguments, such as "a", {"b": 1}', 'aria-label': 'Arguments' });
  const output = element('pre', { className: 'log', role: 'log', tabIndex: 0, 'aria-label': 'Answers and events' });
  const note = (mark, name, value) => {
    output.append(`${mark} ${name} ${value === undefined ? '' : JSON.stringify(value)}\n`);
    output.scrollTop = output.scrollHeight;
  };
  const form = element(
    'form',
    { className: 'row' },
    member,
    args,
    element('button', { className: 'primary', textContent: 'Call' }),
    element('datalist', { id: 'members' }, ...calls.map((value) => element('option', { value }))),
  );
  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const name = member.value;
    try {
      if (!calls.includes(name)) throw new Error('There is no such member.');
      // The brackets make the field's text a JSON array: `"a", {"b": 1}` gives two arguments, an
      // empty field none. Bad JSON throws and is logged like a failed call.
      note('←', name, await find(name)(...JSON.parse(`[${args.value}]`)));
    } catch (error) {
      note('✗', name, error.message);
    }
  });
  for (const name of names.filter(isSubscription)) {
    // A terminal's output has an id before the callback, and a view of its own.
    if (!name.startsWith('terminal.')) find(name)((payload) => note('→', name, payload));
  }
  return { element: element('section', { className: 'console' }, form, output), onShow: () => member.focus() };
}

/**
 * Matches `onBootProgress` and `zoom.onChanged`, but not `zoom.get`.
 */
const isSubscription = (name) => /(^|\.)on[A-Z]/.test(name);
const find = (name) => name.split('.').reduce((object, part) => object[part], desktop);

function memberNames(object, prefix = '') {
  return Object.entries(object).flatMap(([name, value]) =>
    typeof value === 'function' ? [prefix + name] : memberNames(value, `${prefix}${name}.`),
  );
}
