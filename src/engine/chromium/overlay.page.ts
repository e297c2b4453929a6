/** What the host page draws above all views. No view can cover, read or answer it. */
export interface DrawnItem {
  label: string;
  accelerator: string;
  enabled: boolean;
  separator: boolean;
  submenu: DrawnItem[] | null;
}

/** Resolves with the way to the chosen item, or null. */
export function drawMenu(items: DrawnItem[], x: number, y: number): Promise<number[] | null> {
  return new Promise((resolve) => {
    // Remembered before the menu takes the focus, so that finish can give it back.
    const before = document.activeElement as HTMLElement | null;
    const cover = document.createElement('div');
    cover.style.cssText = 'position:fixed;inset:0;z-index:2147483647;font:13px system-ui,sans-serif;color:#1d1d1f';
    const finish = (path: number[] | null) => {
      cover.remove();
      before?.focus();
      resolve(path);
    };
    // Draws one level of the menu. Each submenu is another child of the cover, appended after its
    // parent, so the order of the children is the depth; closing deeper levels and the arrow keys
    // rely on that.
    const panel = (list: DrawnItem[], path: number[], left: number, top: number) => {
      const menu = document.createElement('div');
      menu.setAttribute('role', 'menu');
      menu.style.cssText =
        'position:absolute;min-width:180px;padding:5px;background:#fff;border:1px solid #0002;border-radius:8px;box-shadow:0 8px 24px #0003;outline:none';
      // The index counts separators and disabled items too, so a path fits the caller's list: the
      // third item, after a separator, is [2], and the first entry of its submenu [2, 0].
      for (const [index, item] of list.entries()) {
        const line = document.createElement('div');
        if (item.separator) {
          line.style.cssText = 'height:1px;margin:5px 8px;background:#0001';
          menu.append(line);
          continue;
        }
        line.setAttribute('role', 'menuitem');
        // The arrow keys and the first focus find enabled lines by the value -1.
        line.tabIndex = item.enabled ? -1 : 0;
        line.style.cssText = `display:flex;gap:24px;justify-content:space-between;padding:5px 10px;border-radius:5px;outline:none;white-space:nowrap;${item.enabled ? '' : 'opacity:.4'}`;
        const label = document.createElement('span');
        label.textContent = item.label;
        const hint = document.createElement('span');
        hint.textContent = item.submenu ? '›' : item.accelerator;
        hint.style.opacity = '.5';
        line.append(label, hint);
        menu.append(line);
        // Without listeners a disabled line can't be chosen, lit up or opened.
        if (!item.enabled) continue;
        const open = () => {
          if (!item.submenu) return;
          const box = line.getBoundingClientRect();
          // Overlaps the parent by 4 pixels and moves up by the panel's padding, so the first
          // entry lies about level with the line that opened it.
          panel(item.submenu, [...path, index], box.right - 4, box.top - 5);
        };
        line.addEventListener('pointerenter', () => {
          // Entering a line closes all panels deeper than its own before its submenu opens, or
          // those of a neighbour would stay. From the first of three panels, slice(1) removes two.
          for (const later of [...cover.children].slice([...cover.children].indexOf(menu) + 1)) later.remove();
          line.focus();
          open();
        });
        line.addEventListener('focus', () => {
          line.style.background = '#0a66e8';
          line.style.color = '#fff';
        });
        line.addEventListener('blur', () => {
          line.style.background = '';
          line.style.color = '';
        });
        const choose = () => (item.submenu ? open() : finish([...path, index]));
        line.addEventListener('click', choose);
        line.addEventListener('keydown', (event) => {
          if (event.key === 'Enter' || event.key === ' ') choose();
        });
      }
      cover.append(menu);
      // The size can be measured only once the panel is in the document. In a window 800 wide, a
      // panel of 180 asked for at 700 moves to 616; one too large for the window starts at 4.
      menu.style.left = `${Math.max(4, Math.min(left, innerWidth - menu.offsetWidth - 4))}px`;
      menu.style.top = `${Math.max(4, Math.min(top, innerHeight - menu.offsetHeight - 4))}px`;
      (menu.querySelector('[tabindex="-1"]') as HTMLElement | null)?.focus();
    };
    // closeMenu shares no variable with this function and reaches the open menu through this id
    // and the close event.
    cover.id = 'quor-menu';
    cover.addEventListener('close', () => finish(null));
    cover.addEventListener('pointerdown', (event) => {
      // Presses inside a panel bubble up to here as well, but with another target.
      if (event.target === cover) finish(null);
    });
    cover.addEventListener('keydown', (event) => {
      if (event.key === 'Escape') finish(null);
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
      if (!step) return;
      // Only the deepest open panel takes the arrow keys.
      const lines = [...cover.lastElementChild!.querySelectorAll<HTMLElement>('[tabindex="-1"]')];
      const at = lines.indexOf(document.activeElement as HTMLElement);
      // Wraps at both ends: of three lines, down from the last is (2 + 1 + 3) % 3 = 0, and up from
      // the first is 2. With no enabled line the index is NaN and nothing happens.
      lines[(at + step + lines.length) % lines.length]?.focus();
    });
    // The cover must be in the document before panel runs, which measures and focuses.
    document.documentElement.append(cover);
    panel(items, [], x, y);
  });
}

/** Closes the open menu without a choice. */
export async function closeMenu(): Promise<void> {
  // Does nothing if no menu is open; otherwise drawMenu's promise resolves with null.
  document.getElementById('quor-menu')?.dispatchEvent(new Event('close'));
}

export interface DrawnBox {
  message: string;
  detail: string;
  buttons: string[];
  /**
   * An index into buttons: the coloured one, which Enter in the entry field also answers with.
   */
  defaultId: number;
  /**
   * The response when the dialog is cancelled, as by Escape.
   */
  cancelId: number;
  /** The text of an entry field; null for none. */
  entry: string | null;
}

/** A modal box. Resolves with the button's number and the entered text. */
export function drawBox(box: DrawnBox): Promise<{ response: number; entry: string }> {
  return new Promise((resolve) => {
    const before = document.activeElement as HTMLElement | null;
    const dialog = document.createElement('dialog');
    dialog.style.cssText =
      'min-width:340px;max-width:480px;padding:22px;border:0;border-radius:12px;box-shadow:0 16px 48px #0005;font:14px/1.45 system-ui,sans-serif;color:#1d1d1f';
    const message = document.createElement('div');
    message.textContent = box.message;
    message.style.fontWeight = '600';
    const detail = document.createElement('div');
    detail.textContent = box.detail;
    detail.style.cssText = 'margin-top:8px;white-space:pre-wrap;opacity:.75';
    const entry = document.createElement('input');
    entry.value = box.entry ?? '';
    entry.style.cssText =
      'box-sizing:border-box;width:100%;margin-top:14px;padding:7px 9px;font:inherit;border:1px solid #0003;border-radius:7px';
    const row = document.createElement('div');
    row.style.cssText = 'display:flex;justify-content:flex-end;gap:8px;margin-top:20px';
    // The field keeps its value after removal. It exists even when it isn't shown, so a box
    // without one gives an empty text.
    const finish = (response: number) => {
      dialog.remove();
      before?.focus();
      resolve({ response, entry: entry.value });
    };
    const buttons = box.buttons.map((label, index) => {
      const button = document.createElement('button');
      button.textContent = label;
      const isDefault = index === box.defaultId;
      button.style.cssText = `padding:6px 14px;font:inherit;border:0;border-radius:7px;${isDefault ? 'background:#0a66e8;color:#fff' : 'background:#0001;color:inherit'}`;
      button.addEventListener('click', () => finish(index));
      return button;
    });
    row.append(...buttons);
    // An empty entry still shows a field; only null leaves it out.
    dialog.append(message, ...(box.detail ? [detail] : []), ...(box.entry === null ? [] : [entry]), row);
    dialog.addEventListener('cancel', (event) => {
      // finish removes the dialog itself, so the browser's own closing is held back.
      event.preventDefault();
      finish(box.cancelId);
    });
    entry.addEventListener('keydown', (event) => {
      if (event.key === 'Enter') finish(box.defaultId);
    });
    document.documentElement.append(dialog);
    // showModal throws on a dialog that is not in the document, so it is appended first.
    dialog.showModal();
    // Comes after showModal, which moves the focus on its own.
    if (box.entry === null) buttons[box.defaultId]?.focus();
    else entry.select();
  });
}
