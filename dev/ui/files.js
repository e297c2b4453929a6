/*
 * Shows a folder's entries beside a preview of one file. `open` replaces the listing, `choose`
 * moves the selection, and `enter` acts on it, opening a folder or handing a file to the preview.
 * The preview holds one target and at most one file watch, and compares the target again after
 * each wait to drop results that come too late. Its `onChange` hook lets the view tell the desktop
 * when the close shortcut applies.
 */
import { actionButton, announce, element } from './dom.js';

const desktop = window.quorDesktop;

/** The files of the working folder, with a look into the chosen one. */
export function filesView() {
  const place = element('bdi');
  const list = element('ul', { className: 'entries', role: 'listbox', tabIndex: 0, 'aria-label': 'Files' });
  const preview = filePreview();
  let folder = '';
  let entries = [];
  let chosen = 0;
  let isShown = false;

  const choose = (index) => {
    // Keeps the index in range: of five entries, 7 becomes 4 and -1 becomes 0. An empty list also
    // gives 0, where there is no item, hence the checks below.
    chosen = Math.max(0, Math.min(index, entries.length - 1));
    [...list.children].forEach((item, at) => {
      item.setAttribute('aria-selected', at === chosen);
    });
    const item = list.children[chosen];
    item?.scrollIntoView({ block: 'nearest' });
    if (item) list.setAttribute('aria-activedescendant', item.id);
  };
  const open = async (path) => {
    const listing = await desktop.readDir(path);
    // A failed listing leaves folder, entries and selection as they were.
    if (listing.error) {
      announce(`${path}: ${listing.error}`);
      return;
    }
    const before = folder;
    folder = path;
    place.textContent = path;
    const up = parentOf(path);
    // `..` has to stay first, since ArrowLeft looks for it there.
    entries = [...(up ? [{ name: '..', path: up, isDirectory: true }] : []), ...listing.entries];
    list.replaceChildren(
      ...entries.map((entry, index) =>
        element('li', {
          id: `entry-${index}`,
          role: 'option',
          className: entry.isDirectory ? 'folder' : 'file',
          textContent: entry.name,
          onclick: () => {
            choose(index);
            enter();
          },
        }),
      ),
    );
    // Going up from `/a/b` to `/a` selects `b` again. If the earlier folder isn't listed, the
    // index is -1, which `choose` turns into the first entry.
    choose(entries.findIndex((entry) => entry.path === before && entry.name !== '..'));
  };
  const enter = () => {
    const entry = entries[chosen];
    if (entry?.isDirectory) return open(entry.path);
    if (entry) return preview.show(entry.path, folder);
  };
  const keys = {
    ArrowDown: () => choose(chosen + 1),
    ArrowUp: () => choose(chosen - 1),
    Home: () => choose(0),
    End: () => choose(entries.length - 1),
    Enter: enter,
    ArrowRight: enter,
    ArrowLeft: () => entries[0]?.name === '..' && open(entries[0].path),
    Escape: () => preview.close(),
  };
  list.addEventListener('keydown', (event) => {
    // Other keys, and those held with Ctrl, Meta or Alt, keep their usual effect.
    const act = !event.ctrlKey && !event.metaKey && !event.altKey && keys[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  });
  const pick = actionButton('Open a folder…', async () => {
    const [path] = await desktop.selectPaths({ directories: true, multiple: false, defaultPath: folder });
    // An empty choice leaves `path` undefined, and the folder stays.
    if (path) await open(path);
  });

  const view = element(
    'section',
    { className: 'files' },
    element(
      'div',
      { className: 'browser' },
      element('div', { className: 'row' }, element('p', { className: 'place' }, place), pick),
      list,
    ),
    preview.element,
  );
  // An element gets a `drop` only if it has cancelled `dragover`.
  view.addEventListener('dragover', (event) => event.preventDefault());
  view.addEventListener('drop', (event) => {
    event.preventDefault();
    // Of several dropped files the first is taken.
    const path = desktop.getPathForFile(event.dataTransfer.files[0]);
    if (path) preview.show(path, folder);
  });
  // Both conditions can change separately, so `onShow` and `onHide` call this as well as the
  // preview.
  preview.onChange = () => desktop.setPreviewShortcutActive(isShown && preview.isOpen);
  // The browser's tabs close by the same key.
  desktop.onClosePreviewRequested(() => {
    if (isShown) preview.close();
  });
  return {
    element: view,
    onShow: async () => {
      isShown = true;
      preview.onChange();
      list.focus();
      // `folder` is empty until a first listing succeeds; after that the view comes back to where
      // it was.
      if (!folder) await open((await desktop.sanitizeWorkspaceCwd('')).cwd);
    },
    onHide: () => {
      isShown = false;
      preview.onChange();
    },
  };
}

function filePreview() {
  const title = element('h2');
  const body = element('div', { className: 'content' });
  const panel = element('aside', { hidden: true, 'aria-label': 'Preview' });
  let target = null;
  let watch = null;

  const render = async (shown) => {
    const content = await contentOf(shown);
    // A large file can come after the one that was chosen next.
    if (target === shown) body.replaceChildren(content);
  };
  const preview = {
    element: panel,
    // Does nothing until `filesView` puts its own function here.
    onChange: () => {},
    get isOpen() {
      return !panel.hidden;
    },
    async show(path, folder) {
      const next = await desktop.normalizePreviewTarget(path, folder);
      // Closes after the wait and before the check, so the old preview and its watch go even when
      // the new path has no preview.
      preview.close();
      if (!next) {
        announce(`${path} has no preview.`);
        return;
      }
      target = next;
      title.textContent = next.label;
      panel.hidden = false;
      preview.onChange();
      await render(next);
      // Without a watch the preview still stands; it just doesn't follow changes to the file.
      const started = await desktop.watchPreviewFile(next.url).catch(() => null);
      // Another file may have been chosen, or the panel closed, while the watch started. `close`
      // couldn't know of that watch, so it is stopped here.
      if (target === next) watch = started;
      else if (started) desktop.stopPreviewFileWatch(started.id);
    },
    close() {
      if (watch) desktop.stopPreviewFileWatch(watch.id);
      watch = null;
      // Makes a `render` still under way discard its content.
      target = null;
      panel.hidden = true;
      preview.onChange();
    },
  };
  panel.append(
    element(
      'div',
      { className: 'row' },
      title,
      actionButton('Open', () => desktop.openExternal(target.url)),
      actionButton('Close', () => preview.close()),
    ),
    body,
  );
  desktop.onPreviewFileChanged(({ id }) => {
    if (id === watch?.id) render(target);
  });
  return preview;
}

/**
 * Turns a failed read into a paragraph with the message, so `render` has something to show either
 * way.
 */
async function contentOf({ path, previewKind, mimeType, byteSize }) {
  try {
    if (previewKind === 'image') return element('img', { src: await desktop.readFileDataUrl(path), alt: '' });
    if (previewKind === 'binary') {
      return element('p', { textContent: `${mimeType}, ${byteSize.toLocaleString()} bytes` });
    }
    const { text, truncated } = await desktop.readFileText(path);
    return element('pre', { textContent: truncated ? `${text}\n…` : text, tabIndex: 0 });
  } catch (error) {
    return element('p', { className: 'failed', textContent: error.message });
  }
}

/** Null at the top, on either kind of system. */
function parentOf(path) {
  const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'));
  // `/` and `C:\` end in their only separator and have no parent.
  if (end < 0 || end === path.length - 1) return null;
  const parent = path.slice(0, end);
  // A root keeps its separator: `/a` gives `/` and `C:\x` gives `C:\`, while `/a/b` gives `/a`.
  return !parent || parent.endsWith(':') ? path.slice(0, end + 1) : parent;
}
