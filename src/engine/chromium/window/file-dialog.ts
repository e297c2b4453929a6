/*
 * Runs the file chooser as a loop around one drawn view: list a folder, draw it, wait for one
 * action, then finish or draw again. Folder, filter, proposed name and a line of trouble are the
 * state carried from round to round. A choice ends the loop only after it has been judged against
 * the disk and, for saving, any replacement has been confirmed. Disk errors while listing or
 * checking become messages or missing entries, so the user can go on.
 */
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, parse, resolve, sep } from 'node:path';
import type { FileDialogOptions } from '../../contract.js';
import type { ChooserAction, ChooserEntry, ChooserView } from '../host/file-chooser.page.js';
import type { Host } from '../host/host.js';

const PLACES = ['Desktop', 'Documents', 'Downloads', 'Pictures'];

interface Answer {
  paths: string[];
  trouble: string;
  /** A folder to go on in. */
  folder?: string;
}

/** Lets the user look through the folders of this computer, until files are chosen; null when they are not. */
export async function chooseFiles(
  host: Host,
  kind: 'open' | 'save',
  options: FileDialogOptions,
  startIn: string,
): Promise<string[] | null> {
  const { properties = [], filters = [], defaultPath = '' } = options;
  // Asked for both files and folders, the chooser works as one for files, and a folder is then
  // opened instead of chosen.
  const isFolderOnly = properties.includes('openDirectory') && !properties.includes('openFile');
  const wants = kind === 'save' ? 'save' : isFolderOnly ? 'folder' : 'file';
  const many = wants !== 'save' && properties.includes('multiSelections');
  // An absolute `defaultPath` wins over `startIn`, and an empty one leaves `startIn` as it is.
  let folder = resolve(startIn, defaultPath);
  let name = '';
  // The default may name a file or something not there yet. Saving to `/home/a/new/c.txt` without
  // a folder `new` proposes `c.txt` and starts in `/home/a`.
  if (!(await isFolder(folder))) {
    if (wants === 'save') name = basename(folder);
    folder = await nearestFolder(dirname(folder));
  }
  let filter = 0;
  let trouble = '';
  try {
    for (;;) {
      // Without a filter at this index everything matches. Lower case is needed because `matches`
      // lowers only the file's name.
      const extensions = filters[filter]?.extensions.map((extension) => extension.toLowerCase()) ?? ['*'];
      const view: ChooserView = {
        title: options.title ?? { save: 'Save as', folder: 'Choose a folder', file: 'Open' }[wants],
        button: options.buttonLabel ?? { save: 'Save', folder: 'Choose', file: 'Open' }[wants],
        wants,
        many,
        canCreate: wants !== 'file',
        path: folder,
        crumbs: crumbsOf(folder),
        places: await placesHere(),
        filters: filters.map((each) => each.name),
        filter,
        name,
        ...(await choose(folder, trouble, (entry) => {
          if (entry.name.startsWith('.') && !properties.includes('showHiddenFiles')) return false;
          // Folders pass whatever the filter says, or the user could not walk through them.
          return entry.isFolder || (wants !== 'folder' && matches(entry.name, extensions));
        })),
      };
      const action = await host.draw('chooseFile', view);
      // Trouble is shown in one view only; the branches below set it anew.
      trouble = '';
      if (action.do === 'cancel') return null;
      if (action.do === 'go') folder = resolve(action.path);
      else if (action.do === 'filter') ({ filter, name } = action);
      else if (action.do === 'create') {
        // This is the name for the next view. The new folder's own name is asked for in
        // `createFolder`.
        name = action.name;
        const made = await createFolder(host, folder);
        folder = made.folder;
        trouble = made.trouble;
      } else {
        const answer = await judge(action, folder, wants, extensions);
        // If the user declines to replace a file, the loop goes on in the same folder with the
        // name still filled in and no trouble shown.
        if (answer.paths.length && (await mayReplace(host, wants, answer.paths[0]!))) return answer.paths;
        folder = answer.folder ?? folder;
        trouble = answer.trouble;
        // A single rejected name stays so that it can be corrected; it is cleared when the choice
        // led into a folder.
        name = answer.folder ? '' : action.names.length === 1 ? action.names[0]! : '';
      }
    }
  } finally {
    // Runs on cancel, on success and on an error alike. It is not awaited, so the answer does not
    // wait for the chooser to close.
    host.draw('closeChooser').catch(() => {
      // The window has gone with everything in it.
    });
  }
}

/** What a choice means: paths to answer with, a folder to look into, or nothing that can be used. */
async function judge(
  { names }: Extract<ChooserAction, { do: 'choose' }>,
  folder: string,
  wants: ChooserView['wants'],
  extensions: string[],
): Promise<Answer> {
  // `~` counts as the home folder only alone or before a slash: `~/a` is expanded, `~a` stays a
  // plain name. An absolute name replaces `folder`.
  const paths = names.map((name) => resolve(folder, name.replace(/^~(?=$|[\\/])/, homedir())));
  const [first = folder] = paths;
  if (wants === 'save') {
    if (await isFolder(first)) return { paths: [], trouble: '', folder: first };
    if (!(await isFolder(dirname(first)))) return { paths: [], trouble: `There is no folder “${dirname(first)}”.` };
    const [extension] = extensions;
    // With the extensions `md` and `txt`, `notes` becomes `notes.md`, while `notes.bak` is kept as
    // typed.
    const isComplete = extname(first) || !extension || extension === '*';
    const path = isComplete ? first : `${first}.${extension}`;
    // Checked again because the added extension may have made another path than the one looked at
    // above.
    if (await isFolder(path)) return { paths: [], trouble: `“${basename(path)}” is a folder.` };
    return { paths: [path], trouble: '' };
  }
  // One bad path rejects the whole choice. No names at all give no paths, which keeps the chooser
  // open.
  for (const path of paths) {
    const found = await stat(path).catch(() => null);
    if (!found) return { paths: [], trouble: `“${basename(path)}” was not found.` };
    if (found.isDirectory() && wants === 'file') {
      if (paths.length === 1) return { paths: [], trouble: '', folder: path };
      return { paths: [], trouble: `“${basename(path)}” is a folder.` };
    }
    if (!found.isDirectory() && wants === 'folder') {
      return { paths: [], trouble: `“${basename(path)}” is not a folder.` };
    }
  }
  return { paths, trouble: '' };
}

async function mayReplace(host: Host, wants: ChooserView['wants'], path: string): Promise<boolean> {
  // Anything but saving needs no question, nor does a path at which `stat` finds nothing.
  if (wants !== 'save' || !(await stat(path).catch(() => null))) return true;
  const { response } = await host.draw('box', {
    type: 'warning',
    message: `Replace “${basename(path)}”?`,
    detail: 'A file of this name exists already. Its content will be lost.',
    buttons: ['Cancel', 'Replace'],
    defaultId: 0,
    cancelId: 0,
    entry: null,
  });
  return response === 1;
}

/**
 * Gives the folder to go on in: the new one on success, otherwise the old one, with a message
 * unless the user cancelled or left the name blank.
 */
async function createFolder(host: Host, folder: string): Promise<{ folder: string; trouble: string }> {
  const { response, entry } = await host.draw('box', {
    type: 'none',
    message: 'Name of the new folder',
    detail: '',
    buttons: ['Cancel', 'Create'],
    defaultId: 1,
    cancelId: 0,
    entry: 'New folder',
  });
  const name = entry.trim();
  if (response !== 1 || !name) return { folder, trouble: '' };
  // `join` resolves the name, so `a/b` ends up under `folder/a` and `..` leads upwards; the parent
  // then differs from `folder`.
  const path = join(folder, name);
  // Only a folder in this one: the name is not a path.
  if (dirname(path) !== folder) return { folder, trouble: `“${name}” can't be a folder's name.` };
  try {
    await mkdir(path);
    return { folder: path, trouble: '' };
  } catch (error) {
    const exists = (error as NodeJS.ErrnoException).code === 'EEXIST';
    return { folder, trouble: exists ? `“${name}” exists already.` : `“${name}” could not be created.` };
  }
}

async function choose(
  folder: string,
  trouble: string,
  isWanted: (entry: ChooserEntry) => boolean,
): Promise<{ entries: ChooserEntry[]; trouble: string }> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch {
    // Trouble from the last action is more telling than this one and is kept.
    return { entries: [], trouble: trouble || 'This folder can’t be read.' };
  }
  const found = await Promise.all(
    names.map(async (name): Promise<ChooserEntry | null> => {
      // A link that leads nowhere, or a file that has gone meanwhile.
      const facts = await stat(join(folder, name)).catch(() => null);
      return facts && { name, isFolder: facts.isDirectory(), size: facts.size, modified: facts.mtimeMs };
    }),
  );
  // Numeric order puts `file2` before `file10`; folders come before files in any case.
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  const entries = found
    .filter((entry) => entry !== null)
    .filter(isWanted)
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name));
  return { entries, trouble };
}

function matches(name: string, extensions: string[]): boolean {
  // The dot is part of the comparison: `md` fits `a.md` but not `readmd`, and `tar.gz` works as
  // well.
  return extensions.some((extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension}`));
}

function crumbsOf(folder: string): ChooserView['crumbs'] {
  const { root } = parse(folder);
  const crumbs = [{ name: root, path: root }];
  // `/home/a` gives the crumbs `/`, `/home` and `/home/a`. The filter drops the empty part that is
  // left when the folder is the root itself.
  for (const name of folder.slice(root.length).split(sep).filter(Boolean)) {
    crumbs.push({ name, path: join(crumbs.at(-1)!.path, name) });
  }
  return crumbs;
}

async function placesHere(): Promise<ChooserView['places']> {
  const home = homedir();
  const places = PLACES.map((name) => ({ name, path: join(home, name) }));
  const isThere = await Promise.all(places.map(({ path }) => isFolder(path)));
  const computer = { name: 'Computer', path: parse(home).root };
  return [{ name: 'Home', path: home }, ...places.filter((_place, index) => isThere[index]), computer];
}

/**
 * `stat` follows links, so a link to a folder counts as one; a path that can't be read does not.
 */
async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}

async function nearestFolder(path: string): Promise<string> {
  let folder = path;
  // The root is its own parent, which ends the climb even if no folder was found.
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder);
  return folder;
}
