/*
 * Builds menus from templates, draws them in the host and carries out what is chosen. The host
 * answers with a path of indexes, which is followed through the submenus to an item; its own
 * handler or its role then acts. Tests can take the last menu shown and click an item by its label
 * instead.
 */
import type { BrowserWindow, Menu, MenuConstructor, MenuItem } from '../../contract.js';
import type { Browser } from '../browser.js';
import type { DrawnItem } from '../host/overlay.page.js';
import type { RecordCall } from '../start/records.js';

/** What the standard roles are called, and the editing command that carries each out. */
const ROLES: Record<string, { label: string; command?: string }> = {
  undo: { label: 'Undo', command: 'undo' },
  redo: { label: 'Redo', command: 'redo' },
  cut: { label: 'Cut', command: 'cut' },
  copy: { label: 'Copy', command: 'copy' },
  paste: { label: 'Paste', command: 'paste' },
  pasteandmatchstyle: { label: 'Paste and Match Style', command: 'pasteAndMatchStyle' },
  delete: { label: 'Delete', command: 'delete' },
  selectall: { label: 'Select All', command: 'selectAll' },
  reload: { label: 'Reload' },
  minimize: { label: 'Minimize' },
  close: { label: 'Close Window' },
  togglefullscreen: { label: 'Toggle Full Screen' },
};

export interface MenuParts {
  browser(): Browser;
  record: RecordCall;
}

type TestMenu = Menu & { click(label: string): void };

export function createMenus(parts: MenuParts): { Menu: MenuConstructor; last(): TestMenu | null } {
  let shown: TestMenu | null = null;

  const activate = (item: MenuItem, window?: BrowserWindow) => {
    // An item's own handler wins over its role.
    if (item.click) item.click();
    else if (item.role) actOn(parts.browser(), item.role.toLowerCase(), window);
  };
  const build = (items: MenuItem[]): Menu => {
    // Set by `popup` and read by `click` too, so a test's click acts on the window of the latest
    // popup.
    let window: BrowserWindow | undefined;
    const menu: TestMenu = {
      items,
      popup: (options) => {
        shown = menu;
        window = options?.window;
        const browser = parts.browser();
        // A position in the options wins over that of the pointer.
        const { x, y } = { ...browser.pointer, ...options };
        browser.host.draw('menu', items.map(drawn), x, y).then(
          (path) => {
            // No path, or one that leads nowhere, means that nothing is activated.
            const chosen = path && find(items, path);
            if (chosen) activate(chosen, window);
          },
          () => {
            // The application has quit with the menu open.
          },
        );
      },
      click: (label) => {
        // Submenus are searched as well, and the first item with the label wins, a parent before
        // its children.
        const chosen = all(items).find((item) => labelOf(item) === label);
        if (!chosen) throw new Error(`The menu has no item '${label}'`);
        if (chosen.enabled === false) throw new Error(`The item '${label}' is disabled`);
        shown = null;
        const closed = parts.browser().host.draw('closeMenu');
        // A handler runs before `click` returns, so a test sees its effect at once. Roles wait for
        // the menu to close.
        if (chosen.click) chosen.click();
        // The keyboard is the menu's until then.
        closed.then(
          () => {
            if (!chosen.click) activate(chosen, window);
          },
          () => {
            // As above.
          },
        );
      },
    };
    return menu;
  };
  return {
    Menu: {
      buildFromTemplate: build,
      setApplicationMenu: (menu) => parts.record('Menu.setApplicationMenu', menu),
    },
    last: () => shown,
  };
}

function labelOf(item: MenuItem): string {
  // An own label comes first, then the role's: `{ role: 'selectAll' }` is called "Select All".
  // Roles are looked up in lower case, like the keys of `ROLES`.
  return item.label ?? ROLES[item.role?.toLowerCase() ?? '']?.label ?? '';
}

function all(items: readonly MenuItem[]): MenuItem[] {
  return items.flatMap((item) => [item, ...all(item.submenu ?? [])]);
}

/**
 * The path `[2, 0]` means the first item in the submenu of the third. An empty path looks up index
 * -1 and finds nothing.
 */
function find(items: readonly MenuItem[], [index, ...rest]: number[]): MenuItem | undefined {
  const item = items[index ?? -1];
  return rest.length ? find(item?.submenu ?? [], rest) : item;
}

function drawn(item: MenuItem): DrawnItem {
  return {
    label: labelOf(item),
    accelerator: (item.accelerator ?? '').replace(
      /CmdOrCtrl|CommandOrControl/i,
      process.platform === 'darwin' ? '⌘' : 'Ctrl',
    ),
    enabled: item.enabled !== false,
    separator: item.type === 'separator',
    submenu: item.submenu?.map(drawn) ?? null,
  };
}

/**
 * `role` must be in lower case already. A role that is not known does nothing, as do window roles
 * without a window.
 */
function actOn(browser: Browser, role: string, window?: BrowserWindow): void {
  const { command } = ROLES[role] ?? {};
  if (command) edit(browser, command);
  else if (role === 'reload') browser.keyboard.owner?.reload();
  else if (role === 'minimize') window?.minimize();
  else if (role === 'close') window?.close();
  else if (role === 'togglefullscreen') window?.setFullScreen(!window.isFullScreen());
}

/** In the page that the user was in when the menu opened. Editing commands go where the keyboard is. */
async function edit({ keyboard: { owner: page } }: Browser, command: string): Promise<void> {
  // Awaited first, because the command works on whatever has the keyboard when the event arrives.
  await page?.inputFocus.takeKeyboard();
  // The key event names no key; it only carries the editing command to the page.
  page?.run((session) => session.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }));
}
