/*
 * Draws a file chooser in a modal dialog of the host page and reports what the user does, without
 * reading any folder itself. Each call of `chooseFile` puts its own resolver into the shared
 * `answer`, fills the dialog from the view and waits for one action. After that the dialog stays
 * open but inert, until the next call fills it again or `closeChooser` takes it away. The list,
 * the name field and the main button meet in `open` and `done`, which turn a selection or typed
 * text into an action.
 */
import type { Overlay } from './overlay.page.js';

export interface ChooserEntry {
  name: string;
  isFolder: boolean;
  /** In bytes. */
  size: number;
  /** In milliseconds since the epoch. */
  modified: number;
}

/** One folder, as the chooser shows it. */
export interface ChooserView {
  title: string;
  button: string;
  /**
   * With 'folder' a selected folder can be the answer, and an empty field means the folder shown.
   * With 'save' selecting a folder leaves the typed name alone.
   */
  wants: 'file' | 'folder' | 'save';
  many: boolean;
  canCreate: boolean;
  path: string;
  /** The way here from the root. */
  crumbs: { name: string; path: string }[];
  places: { name: string; path: string }[];
  entries: ChooserEntry[];
  filters: string[];
  /**
   * An index into `filters`; the choice is only drawn when there are at least two.
   */
  filter: number;
  /** What the name field starts with. */
  name: string;
  /** What was wrong with the last choice, or with this folder. */
  trouble: string;
}

/** What the user does. Names are those of entries, or what was typed: a name, or a path of any kind. */
export type ChooserAction =
  | { do: 'cancel' }
  | { do: 'go'; path: string }
  | { do: 'choose'; names: string[] }
  | { do: 'filter'; filter: number; name: string }
  | { do: 'create'; name: string };

/** Runs in the host page. Each call shows one folder and resolves with what the user does there. */
export function fileChooser({ element, modal }: Overlay) {
  // Kept from one folder to the next, so that the same dialog is refilled. Null means that the
  // next call opens a new one.
  let dialog: HTMLDialogElement | null = null;
  let answer: (action: ChooserAction) => void = () => {};

  const picture = (isFolder: boolean) => {
    const namespace = 'http://www.w3.org/2000/svg';
    // Needs the SVG namespace; plain createElement would make an unknown HTML element that draws
    // nothing.
    const svg = document.createElementNS(namespace, 'svg');
    const path = document.createElementNS(namespace, 'path');
    svg.setAttribute('viewBox', '0 0 16 16');
    const folder =
      'M1.5 4A1.5 1.5 0 0 1 3 2.5h3l1.5 2H13A1.5 1.5 0 0 1 14.5 6v6A1.5 1.5 0 0 1 13 13.5H3A1.5 1.5 0 0 1 1.5 12z';
    const file = 'M4 1.5h5L13 5.5v8a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1zm4.5 1V6H12z';
    path.setAttribute('d', isFolder ? folder : file);
    svg.append(path);
    return svg;
  };
  const sizeText = (size: number) => {
    // Steps of 1000: 1500 gives unit 1 and "1.5 kB", 25000000 gives unit 2 and "25 MB". Sizes
    // below 1000 skip the logarithm, which is -Infinity for 0, and the limit of 4 keeps the index
    // within the table.
    const unit = size < 1000 ? 0 : Math.min(4, Math.floor(Math.log10(size) / 3));
    return `${(size / 1000 ** unit).toFixed(unit && size / 1000 ** unit < 10 ? 1 : 0)} ${['B', 'kB', 'MB', 'GB', 'TB'][unit]}`;
  };

  /** The entries, of which the keyboard and the pointer select one or, where it is wanted, several. */
  const listOf = (
    view: ChooserView,
    changed: (selected: ChooserEntry[]) => void,
    open: (entry: ChooserEntry) => void,
    done: () => void,
  ) => {
    const list = element('div', { className: 'quor-list', role: 'listbox', tabIndex: 0, ariaLabel: 'Files' });
    const { entries } = view;
    const selected = new Set<number>();
    let at = -1;
    // The fixed end of a range. A click on row 2 and shift-clicks on 5 and then 3 select 2 to 5,
    // then 2 to 3, as a range leaves this unchanged.
    let from = -1;
    const select = (index: number, how: { shiftKey: boolean; ctrlKey: boolean; metaKey: boolean }) => {
      // Also catches the -1 of a search without a match and of an empty list; the selection then
      // stays as it is.
      if (!entries[index]) return;
      const isAdded = view.many && (how.ctrlKey || how.metaKey);
      const isRange = view.many && how.shiftKey && from >= 0;
      const before = [...selected];
      if (!isAdded) selected.clear();
      if (isRange) for (let i = Math.min(from, index); i <= Math.max(from, index); i++) selected.add(i);
      else {
        if (isAdded && selected.has(index)) selected.delete(index);
        else selected.add(index);
        from = index;
      }
      at = index;
      // Touches only rows that were selected before or are now, not the whole list.
      for (const i of new Set([...before, ...selected])) rows[i]!.ariaSelected = String(selected.has(i));
      rows[index]!.scrollIntoView({ block: 'nearest' });
      // Filtering gives the entries in the order of the list, not in that of the clicks.
      changed(entries.filter((_entry, i) => selected.has(i)));
    };
    const dates = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' });
    const [folderPicture, filePicture] = [picture(true), picture(false)];
    const rows = entries.map((entry, index) => {
      const row = element('div', {
        role: 'option',
        className: entry.isFolder ? 'quor-folder' : '',
        ariaSelected: 'false',
      });
      const date = entry.modified ? dates.format(entry.modified) : '';
      row.append(
        (entry.isFolder ? folderPicture : filePicture).cloneNode(true),
        element('span', { title: entry.name }, entry.name),
      );
      row.append(element('span', {}, entry.isFolder ? '' : sizeText(entry.size)), element('span', {}, date));
      row.addEventListener('pointerdown', (event) => select(index, event));
      row.addEventListener('dblclick', () => open(entry));
      return row;
    });
    if (!rows.length) list.append(element('p', {}, view.trouble || 'Nothing here'));
    list.append(...rows);
    let typed = '';
    let typedAt = 0;
    list.addEventListener('keydown', (event) => {
      const { key } = event;
      // A height of 280 gives 280 / 28 - 1 = 9 rows; a very low list still moves by 1.
      const page = Math.max(1, Math.floor(list.clientHeight / 28) - 1);
      const step = {
        ArrowDown: 1,
        ArrowUp: -1,
        PageDown: page,
        PageUp: -page,
        Home: -entries.length,
        End: entries.length,
      }[key];
      // Has to come before the steps, since ArrowUp with Alt would otherwise just move up by one.
      if (key === 'Backspace' || (key === 'ArrowUp' && event.altKey)) {
        // The last crumb is this folder, so the one before it is the parent; at the root there is
        // none and nothing happens.
        const parent = view.crumbs.at(-2);
        if (parent) answer({ do: 'go', path: parent.path });
      } else if (step) {
        // The limits turn Home and End into the first and last row. In an empty list an arrow
        // gives -1, which `select` ignores.
        const next = Math.min(Math.max(at + step, 0), entries.length - 1);
        select(next, { shiftKey: event.shiftKey, ctrlKey: false, metaKey: false });
      } else if (key === 'Enter') {
        // Enter on a single folder goes into it even where a folder is wanted; the main button is
        // what chooses it.
        const [only] = [...selected].map((index) => entries[index]);
        if (only && selected.size === 1) open(only);
        else done();
      } else if (key.length === 1 && !event.ctrlKey && !event.metaKey) {
        // Keys less than 800 ms apart make up one prefix: "r" and then "e" look for "re", but
        // after a longer pause "e" starts afresh.
        typed = event.timeStamp - typedAt < 800 ? typed + key : key;
        typedAt = event.timeStamp;
        const found = entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed.toLowerCase()));
        select(found, { shiftKey: false, ctrlKey: false, metaKey: false });
      } else return;
      event.preventDefault();
    });
    return { list, first: () => select(0, { shiftKey: false, ctrlKey: false, metaKey: false }) };
  };

  const chooseFile = (view: ChooserView) =>
    new Promise<ChooserAction>((resolve) => {
      answer = (action) => {
        // What is pressed until the answer has been looked at would be lost.
        if (dialog) dialog.inert = true;
        resolve(action);
      };
      if (!dialog) {
        const opened = modal('quor-files', () => {
          // `closeChooser` clears `dialog` before it closes, so only a closing from elsewhere,
          // such as the Cancel button, counts as a cancel.
          if (dialog !== opened) return;
          dialog = null;
          answer({ do: 'cancel' });
        });
        dialog = opened;
      }
      const { wants } = view;
      let selected: ChooserEntry[] = [];
      const field = element('input', { value: view.name, ariaLabel: 'Name or path', placeholder: 'Name or path' });
      field.spellcheck = false;
      const open = (entry: ChooserEntry) =>
        answer(
          entry.isFolder ? { do: 'go', path: `${view.path}/${entry.name}` } : { do: 'choose', names: [entry.name] },
        );
      const done = () => {
        const names = selected.map(({ name }) => name);
        // The selection counts only while the field still shows it. With a.txt and b.txt selected
        // the field reads "a.txt, b.txt"; once that is edited, the text is taken as a single name
        // or path.
        const isSelection = names.length > 0 && field.value === names.join(', ');
        const [entry] = selected;
        if (isSelection && wants !== 'folder' && entry?.isFolder) open(entry);
        else if (isSelection) answer({ do: 'choose', names });
        else if (field.value.trim()) answer({ do: 'choose', names: [field.value.trim()] });
        else if (wants === 'folder') answer({ do: 'choose', names: ['.'] });
      };
      const { list, first } = listOf(
        view,
        (now) => {
          selected = now;
          if (wants !== 'save' || (now[0] && !now[0].isFolder)) field.value = now.map(({ name }) => name).join(', ');
        },
        open,
        done,
      );
      const go = (path: string) => () => answer({ do: 'go', path });
      const path = element('nav', { className: 'quor-path' });
      for (const [index, crumb] of view.crumbs.entries()) {
        // The first crumb gets no slash after it: A, B and C read "A B / C".
        if (index > 1) path.append(element('span', {}, '/'));
        path.append(element('button', { textContent: crumb.name, onclick: go(crumb.path) }));
      }
      const places = view.places.map((place) => {
        const button = element('button', { textContent: place.name, onclick: go(place.path) });
        button.ariaCurrent = String(place.path === view.path);
        return button;
      });
      const foot = element('div', { className: 'quor-foot' }, field);
      if (view.filters.length > 1) {
        const filters = view.filters.map((name, index) =>
          element('option', { textContent: name, value: String(index) }),
        );
        const choice = element('select', { ariaLabel: 'Kind of files' }, ...filters);
        choice.value = String(view.filter);
        // The field is made anew for each view, so what was typed goes along and can come back as
        // `view.name`.
        choice.onchange = () => answer({ do: 'filter', filter: Number(choice.value), name: field.value });
        foot.append(choice);
      }
      if (view.canCreate) {
        foot.append(
          element('button', { textContent: 'New folder', onclick: () => answer({ do: 'create', name: field.value }) }),
        );
      }
      foot.append(
        element('button', { textContent: 'Cancel', onclick: () => dialog?.close() }),
        element('button', { textContent: view.button, className: 'quor-main', onclick: done }),
      );
      field.addEventListener('keydown', ({ key }) => {
        if (key === 'Enter') done();
        if (key === 'ArrowDown') {
          list.focus();
          first();
        }
      });
      // The last answer left the dialog inert, and nothing in it could take the focus below until
      // this is undone.
      dialog.inert = false;
      dialog.ariaLabel = view.title;
      dialog.replaceChildren(
        element('h2', {}, view.title),
        path,
        element('div', { className: 'quor-body' }, element('div', { className: 'quor-places' }, ...places), list),
        element('div', { role: 'status' }, view.entries.length ? view.trouble : ''),
        foot,
      );
      if (wants === 'save') {
        field.focus();
        // Selects the name without its ending: "report.pdf" has its dot at 6, so "report" is
        // selected. In ".env" the dot is at 0, and the whole name is.
        const dot = field.value.lastIndexOf('.');
        field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
      } else list.focus();
    });

  const closeChooser = async () => {
    const opened = dialog;
    // The next one may open before this one has closed.
    dialog = null;
    opened?.close();
  };
  return { chooseFile, closeChooser };
}
