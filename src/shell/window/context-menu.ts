/*
 * Shows a context menu made for the spot that was clicked. The page's event brings facts about
 * that spot; contextMenuItems turns them into sections for image, link, spelling and editing, and
 * their clicks call the actions that installContextMenu has put together. Building the entries
 * touches neither window nor clipboard, so it can be tried with plain facts and actions.
 */
import { errorText } from '../../base/text.js';
import type { BrowserWindow, ContextMenuFacts, Engine, MenuItem } from '../../engine/contract.js';

const MAX_SUGGESTIONS = 5;

/**
 * The caller supplies four of these; installContextMenu adds copyText and the two spelling
 * actions, which need the clipboard and the page.
 */
export interface ContextMenuActions {
  openExternalUrl(url: string): void;
  copyImageFromUrl(url: string): Promise<unknown>;
  saveImageFromUrl(url: string): Promise<unknown>;
  copyText(text: string): void;
  replaceMisspelling(word: string): void;
  addToDictionary(word: string): void;
  log(text: string): void;
}

/**
 * Call it once for each window: every call adds a listener, and a second one would open a second
 * menu.
 */
export function installContextMenu(
  window: BrowserWindow,
  { Menu, clipboard }: Pick<Engine, 'Menu' | 'clipboard'>,
  options: Pick<ContextMenuActions, 'openExternalUrl' | 'copyImageFromUrl' | 'saveImageFromUrl' | 'log'>,
): void {
  const page = window.webContents;
  const actions: ContextMenuActions = {
    ...options,
    // Returns nothing to its callers, so a failed write has to be caught here or it would be an
    // unhandled rejection.
    copyText: (text) => {
      clipboard.writeText(text).catch((error) => options.log(`Copy failed: ${errorText(error)}`));
    },
    replaceMisspelling: (word) => page.replaceMisspelling(word),
    // Does nothing where the session has no such method.
    addToDictionary: (word) => page.session.addWordToSpellCheckerDictionary?.(word),
  };
  page.on('context-menu', (_event, facts) => {
    // At the pointer by itself; the page's own coordinates are off once it is zoomed.
    Menu.buildFromTemplate(contextMenuItems(facts, actions)).popup({ window });
  });
}

/** What fits what lies under the pointer. */
export function contextMenuItems(facts: ContextMenuFacts, actions: ContextMenuActions): MenuItem[] {
  // Empty sections are dropped before the lines are put between them, so no line stands first,
  // last or doubled. A link with selected text gives two link entries, a line and 'copy': four
  // items.
  const sections = [
    imageSection(facts, actions),
    linkSection(facts, actions),
    ...spellingSections(facts, actions),
    editingSection(facts),
  ].filter((section) => section.length);
  if (!sections.length) return [{ role: 'selectAll' }];
  return sections.flatMap((section, index) => (index ? [{ type: 'separator' }, ...section] : section));
}

function imageSection({ mediaType, srcURL }: ContextMenuFacts, actions: ContextMenuActions): MenuItem[] {
  if (mediaType !== 'image' || !srcURL) return [];
  // An image held in the address itself is not handed to the external opener: the entry is greyed
  // out, and the click checks once more.
  const isData = srcURL.startsWith('data:');
  const failed = (what: string) => (error: unknown) => actions.log(`${what} image failed: ${errorText(error)}`);
  return [
    {
      label: 'Open Image',
      enabled: !isData,
      click: () => {
        if (!isData) actions.openExternalUrl(srcURL);
      },
    },
    { label: 'Copy Image', click: () => void actions.copyImageFromUrl(srcURL).catch(failed('Copy')) },
    { label: 'Copy Image Address', click: () => actions.copyText(srcURL) },
    { label: 'Save Image As...', click: () => void actions.saveImageFromUrl(srcURL).catch(failed('Save')) },
  ];
}

function linkSection({ linkURL }: ContextMenuFacts, actions: ContextMenuActions): MenuItem[] {
  if (!linkURL) return [];
  return [
    { label: 'Open Link', click: () => actions.openExternalUrl(linkURL) },
    { label: 'Copy Link', click: () => actions.copyText(linkURL) },
  ];
}

/**
 * Two sections, so that a line divides the suggestions from the dictionary entry. Of eight
 * suggestions five are shown; with none, the dictionary entry is left out as well.
 */
function spellingSections(facts: ContextMenuFacts, actions: ContextMenuActions): MenuItem[][] {
  const { isEditable, misspelledWord, dictionarySuggestions } = facts;
  if (!isEditable || !misspelledWord || !dictionarySuggestions?.length) return [];
  return [
    dictionarySuggestions
      .slice(0, MAX_SUGGESTIONS)
      .map((word) => ({ label: word, click: () => actions.replaceMisspelling(word) })),
    [{ label: 'Add to dictionary', click: () => actions.addToDictionary(misspelledWord) }],
  ];
}

/**
 * In an editable field the entries are always there and the flags only grey them out. Elsewhere
 * 'copy' appears only for a selection that is more than white space.
 */
function editingSection({ selectionText, isEditable, editFlags }: ContextMenuFacts): MenuItem[] {
  if (isEditable) {
    return [
      { role: 'cut', enabled: editFlags.canCut },
      { role: 'copy', enabled: editFlags.canCopy },
      { role: 'paste', enabled: editFlags.canPaste },
      { type: 'separator' },
      { role: 'selectAll', enabled: editFlags.canSelectAll },
    ];
  }
  return selectionText.trim() ? [{ role: 'copy', enabled: editFlags.canCopy }] : [];
}
