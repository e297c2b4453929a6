/*
 * Draws message boxes and menus into the host page's own document and hands back what the user
 * chose through promises. Boxes are native modal dialogs, while a menu is a full-window cover
 * holding one panel per open level. Both hold the keyboard while they are shown, and on closing
 * remove themselves first and then pass the focus on. The one state that outlives a call is the
 * function that closes the current menu, so opening a second menu ends the first with null.
 */
import type { hostPage } from './host.page.js';

/** What the host page draws above all views. No view can cover, read or answer it. */
export interface DrawnItem {
  label: string;
  accelerator: string;
  enabled: boolean;
  separator: boolean;
  /**
   * Null makes the item a choice of its own; a list, even an empty one, makes it open a further
   * panel instead.
   */
  submenu: DrawnItem[] | null;
}

export interface DrawnBox {
  type: 'none' | 'info' | 'error' | 'question' | 'warning';
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  /**
   * The response when the box closes without a button, as by Escape. It is returned as it is and
   * never used as an index.
   */
  cancelId: number;
  /** The text of an entry field; null for none. */
  entry: string | null;
}

/** Runs once in the host page, beside its own members, which `host` names. What it answers stays there too. */
export function overlay(css: string, host: string) {
  const style = document.createElement('style');
  style.textContent = css;
  document.head.append(style);

  const element = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    facts: Partial<HTMLElementTagNameMap[Tag]> = {},
    ...children: (Node | string)[]
  ): HTMLElementTagNameMap[Tag] => {
    // These are properties, not attributes, hence `className` and `onclick`. Strings among the
    // children become text nodes, so labels are never parsed as HTML.
    const made = Object.assign(document.createElement(tag), facts);
    made.append(...children);
    return made;
  };

  /** A press by protocol in some view takes the keyboard from the host page; it comes back until the result is called. */
  const keepKeyboard = (root: HTMLElement) => {
    let last = root;
    root.addEventListener('focusin', ({ target }) => {
      last = target as HTMLElement;
    });
    const back = () =>
      setTimeout(() => {
        // The drawing may have been closed between the blur and this turn.
        if (!root.isConnected) return;
        // The element can still count as the document's active one, and focusing that again would
        // do nothing.
        last.blur();
        last.focus();
      });
    // Blur doesn't bubble, so this hears the window lose the focus, not an element inside it.
    addEventListener('blur', back);
    return () => removeEventListener('blur', back);
  };

  /** To the drawing that had it before, or else to a view; this page doesn't learn which of those has the focus. */
  const giveKeyboardBack = (before: HTMLElement | null) => {
    if (before?.isConnected && before.closest('.quor')) before.focus();
    else if (!document.querySelector('.quor')) {
      (globalThis as unknown as Record<string, ReturnType<typeof hostPage>>)[host]!.leave();
    }
  };

  /** Opens a box that nothing under it can reach past. `left` is called once, however the user leaves it. */
  const modal = (className: string, left: () => void) => {
    // Has to be read before `showModal`, which moves the focus.
    const before = document.activeElement as HTMLElement | null;
    const dialog = element('dialog', { className: `quor ${className}` });
    const letGo = keepKeyboard(dialog);
    dialog.addEventListener('close', () => {
      letGo();
      // Goes before the keyboard is given back, since that looks for any drawing still in the
      // document.
      dialog.remove();
      giveKeyboardBack(before);
      left();
    });
    document.documentElement.append(dialog);
    dialog.showModal();
    return dialog;
  };

  const box = ({ type, message, detail, buttons, defaultId, cancelId, entry }: DrawnBox) =>
    new Promise<{ response: number; entry: string }>((resolve) => {
      let response = cancelId;
      // Made even when no entry is wanted, in which case the box resolves with an empty text.
      const field = element('input', { value: entry ?? '' });
      const dialog = modal('quor-box', () => resolve({ response, entry: field.value }));
      const choose = (index: number) => {
        // Set before closing, because the close event is what resolves the promise with it.
        response = index;
        dialog.close();
      };
      const drawn = buttons.map((label, index) =>
        element('button', {
          textContent: label,
          className: index === defaultId ? 'quor-main' : '',
          onclick: () => choose(index),
        }),
      );
      dialog.setAttribute('role', type === 'error' || type === 'warning' ? 'alertdialog' : 'dialog');
      dialog.ariaLabel = message;
      dialog.append(element('h2', { textContent: message }));
      if (detail) dialog.append(element('p', { textContent: detail }));
      if (entry !== null) dialog.append(field);
      dialog.append(element('div', { className: 'quor-buttons' }, ...drawn));
      field.addEventListener('keydown', ({ key }) => {
        if (key === 'Enter') choose(defaultId);
      });
      dialog.addEventListener('keydown', ({ key }) => {
        const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
        const at = drawn.indexOf(document.activeElement as HTMLButtonElement);
        // Wraps around: with three buttons, left from the first gives (0 - 1 + 3) % 3 = 2. In the
        // entry field `at` is -1, so the arrows still move the caret.
        if (step && at >= 0) drawn[(at + step + drawn.length) % drawn.length]!.focus();
      });
      if (entry === null) drawn[defaultId]?.focus();
      else field.select();
    });

  let close = () => {};

  /** Resolves with the way to the chosen item, or null. */
  const menu = (items: DrawnItem[], x: number, y: number) =>
    new Promise<number[] | null>((resolve) => {
      close();
      // Read after the earlier menu has closed, or it could be a line of that menu, which is gone
      // by the end.
      const before = document.activeElement as HTMLElement | null;
      const cover = element('div', { className: 'quor quor-cover' });
      // The open panels from the outermost in; a panel's index is its depth.
      const panels: HTMLElement[] = [];
      const letGo = keepKeyboard(cover);
      const finish = (path: number[] | null) => {
        close = () => {};
        letGo();
        removeEventListener('resize', giveUp);
        cover.remove();
        giveKeyboardBack(before);
        resolve(path);
      };
      const giveUp = () => finish(null);
      const closeFrom = (depth: number) => {
        // Depth 1 leaves just the first panel. The innermost one that remains then has no open
        // submenu, so its line is marked as collapsed.
        for (const panel of panels.splice(depth)) panel.remove();
        panels.at(-1)?.querySelector('[aria-expanded=true]')?.setAttribute('aria-expanded', 'false');
      };
      const enabled = (panel: HTMLElement) => [
        ...panel.querySelectorAll<HTMLElement>('[role=menuitem]:not([aria-disabled])'),
      ];
      const open = (list: DrawnItem[], path: number[], left: number, top: number) => {
        const panel = element('div', { className: 'quor-menu', role: 'menu', tabIndex: -1 });
        const depth = panels.length;
        // The index counts separators too: in a list of an item, a separator and a submenu, the
        // submenu's second item has the path [2, 1].
        for (const [index, item] of list.entries()) {
          if (item.separator) {
            panel.append(element('hr'));
            continue;
          }
          const hint = item.submenu ? '›' : item.accelerator;
          const line = element('div', { role: 'menuitem', tabIndex: -1 }, element('span', {}, item.label));
          line.append(element('span', {}, hint));
          panel.append(line);
          if (!item.enabled) {
            line.ariaDisabled = 'true';
            // Without listeners a disabled line can't be chosen, and passing over it leaves open
            // submenus alone.
            continue;
          }
          const openNext = () => {
            closeFrom(depth + 1);
            const { right, top } = line.getBoundingClientRect();
            line.ariaExpanded = 'true';
            // The 5 pixels are the panel's padding of 4 and border of 1, which puts its first line
            // level with this one.
            open(item.submenu!, [...path, index], right - 4, top - 5);
          };
          line.addEventListener('pointerenter', () => {
            closeFrom(depth + 1);
            line.focus();
            if (item.submenu) openNext();
          });
          line.addEventListener('click', () => {
            if (!item.submenu) finish([...path, index]);
          });
          line.addEventListener('keydown', (event) => {
            const { key } = event;
            if (item.submenu && ['Enter', ' ', 'ArrowRight'].includes(key)) {
              openNext();
              enabled(panels.at(-1)!)[0]?.focus();
            } else if (key === 'Enter' || key === ' ') finish([...path, index]);
            else return;
            // The focus may already be in the new panel, where the cover's handler would take the
            // same key again.
            event.stopPropagation();
          });
        }
        cover.append(panel);
        panels.push(panel);
        // Measured only once it is in the document, as its size is 0 before. At left 900 in a
        // window of 1000, a panel 200 wide moves to 796; one too big for the window starts at 4.
        panel.style.left = `${Math.max(4, Math.min(left, innerWidth - panel.offsetWidth - 4))}px`;
        panel.style.top = `${Math.max(4, Math.min(top, innerHeight - panel.offsetHeight - 4))}px`;
      };
      cover.addEventListener('pointerdown', ({ target }) => {
        if (target === cover) finish(null);
      });
      cover.addEventListener('contextmenu', (event) => event.preventDefault());
      cover.addEventListener('keydown', (event) => {
        event.preventDefault();
        const { key } = event;
        const panel = panels.findLast((open) => open.contains(document.activeElement)) ?? panels[0]!;
        const lines = enabled(panel);
        const at = lines.indexOf(document.activeElement as HTMLElement);
        // An index of -1 means the last line. With no enabled lines the remainder is NaN, and
        // nothing gets the focus.
        const focus = (index: number) => lines[(index + lines.length) % lines.length]?.focus();
        if (key === 'Escape' || key === 'Tab' || (key === 'ArrowLeft' && panels.length > 1)) {
          if (panels.length === 1 || key === 'Tab') return finish(null);
          // Looked up before closing, which clears the mark it is found by.
          const parent = panels.at(-2)!.querySelector<HTMLElement>('[aria-expanded=true]');
          closeFrom(panels.length - 1);
          parent?.focus();
        } else if (key === 'ArrowDown') focus(at + 1);
        else if (key === 'ArrowUp') focus(at < 0 ? -1 : at - 1);
        else if (key === 'Home') focus(0);
        else if (key === 'End') focus(-1);
        else if (key.length === 1) {
          // Begins after the current line and ends with it, so pressing a letter again moves on to
          // the next match: from index 2 of five, the order is 3, 4, 0, 1, 2.
          const inOrder = [...lines.slice(at + 1), ...lines.slice(0, at + 1)];
          inOrder.find((line) => line.textContent.toLowerCase().startsWith(key.toLowerCase()))?.focus();
        }
      });
      addEventListener('resize', giveUp);
      close = giveUp;
      // The cover must be in the document before `open` measures the first panel.
      document.documentElement.append(cover);
      open(items, [], x, y);
      // The panel itself, not a line, so nothing is highlighted until the user moves.
      panels[0]!.focus();
    });

  return { element, modal, box, menu, closeMenu: async () => close() };
}

export type Overlay = ReturnType<typeof overlay>;
