/**
 * Page functions for lists of options, the browser's own and those that pages build. They find each other by name, so they
 * are sent together.
 */

export interface DropdownOption {
  index: number;
  text: string;
  value: string;
  disabled: boolean;
}

export type DropdownInspection =
  { ok: true; type: string; source: string; options: DropdownOption[] } | { ok: false; error: string };

export type DropdownChoice =
  | { ok: true; value: string; text: string; type?: string; retried?: boolean }
  | { ok: false; error: string; text?: string; options?: string[] };

interface FoundDropdown {
  type: 'select' | 'semantic-ui' | 'aria-combobox' | 'aria-listbox' | 'aria-menu';
  source: 'options' | 'menu-items' | 'aria-controlled' | 'own-items' | 'open-list';
  items: Element[];
}

export function quorShownLists(element: Element): Element[] {
  const lists = [...element.ownerDocument.querySelectorAll('[role="listbox"], [role="menu"]')];
  return lists.filter((list) => list.getClientRects().length);
}

/** What the element offers or opens; null while the page has no such list. `others` were there before it opened. */
export function quorFindDropdown(element: Element, others: Element[] = []): FoundDropdown | null {
  const withItems = ({ items, ...found }: FoundDropdown) => (items.length ? { ...found, items } : null);
  if (element.tagName.toLowerCase() === 'select') {
    return { type: 'select', source: 'options', items: [...(element as HTMLSelectElement).options] };
  }
  const semantic = element.closest('.ui.dropdown');
  if (semantic?.querySelector('.menu .item')) {
    return { type: 'semantic-ui', source: 'menu-items', items: [...semantic.querySelectorAll('.menu .item')] };
  }

  const partsOf = (list: Element, selector: string) => {
    // The items of a component are given to it from outside.
    const given = [...list.querySelectorAll('slot')].flatMap((slot) => slot.assignedElements({ flatten: true }));
    const inGiven = given.flatMap((each) => (each.matches(selector) ? [each] : [...each.querySelectorAll(selector)]));
    return [...list.querySelectorAll(selector), ...inGiven];
  };
  const itemsOf = (list: Element) => {
    // Some have no size and only tell screen readers of a few options. Those that take a press lie beside them.
    const { width, height, overflowY } = getComputedStyle(list);
    if (width === '0px' && height === '0px' && overflowY === 'hidden') {
      return [...(list.parentElement?.querySelectorAll('[aria-selected]:not([role])') ?? [])];
    }
    const options = partsOf(list, '[role="option"]');
    return options.length ? options : partsOf(list, '[role^="menuitem"]');
  };
  const root = element.getRootNode() as Document | ShadowRoot;
  const isMenu = (items: Element[]) => items[0]?.matches('[role^="menuitem"]');
  const role = element.getAttribute('role');
  // Many put the reference on a field or button within what they show.
  const around = element.closest('[role="combobox"]') ?? element;
  const ids = [element, around, ...around.querySelectorAll('[aria-controls], [aria-owns]')].flatMap((each) =>
    ['aria-controls', 'aria-owns'].flatMap((name) => (each.getAttribute(name) ?? '').split(/\s+/)),
  );
  const controlled = ids
    .filter(Boolean)
    .map((id) => root.getElementById?.(id) ?? element.ownerDocument.getElementById(id))
    .flatMap((list) => (list ? itemsOf(list) : []));
  const type = (items: Element[], other: FoundDropdown['type']) => (isMenu(items) ? 'aria-menu' : other);
  if (controlled.length) {
    return { type: type(controlled, 'aria-combobox'), source: 'aria-controlled', items: [...new Set(controlled)] };
  }
  const own = itemsOf(element);
  if (own.length || role === 'listbox' || role === 'menu') {
    return withItems({ type: type(own, 'aria-listbox'), source: 'own-items', items: own });
  }
  // An open list that nothing ties to its trigger is the trigger's when it is the only one.
  if (element.getAttribute('aria-expanded') !== 'true') return null;
  const opened = quorShownLists(element).filter((list) => !others.includes(list));
  const items = opened.length === 1 ? itemsOf(opened[0]!) : [];
  return withItems({ type: type(items, 'aria-combobox'), source: 'open-list', items });
}

export function quorDropdownOptions(items: Element[]): DropdownOption[] {
  const compact = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();
  return items.map((item, index) => {
    const { label, value, innerText } = item as HTMLOptionElement;
    const isNative = item.tagName.toLowerCase() === 'option';
    return {
      index,
      text: compact((isNative && label) || innerText || item.textContent),
      value: isNative ? value : (item.getAttribute('data-value') ?? item.getAttribute('value') ?? ''),
      disabled: isNative
        ? item.matches(':disabled')
        : item.getAttribute('aria-disabled') === 'true' ||
          item.hasAttribute('data-disabled') ||
          /(^|[\s-])disabled(\s|$)/.test(item.className),
    };
  });
}

/** By the text as it reads, else by the value, else by the text in other letters. One that can be chosen comes first. */
export function quorMatchOption(options: DropdownOption[], wanted: string): DropdownOption | undefined {
  const text = wanted.replace(/\s+/g, ' ').trim();
  const matches = [
    options.filter((option) => option.text === text),
    options.filter((option) => option.value === wanted && wanted),
    options.filter((option) => option.text.toLowerCase() === text.toLowerCase()),
  ].find(({ length }) => length);
  return matches?.find(({ disabled }) => !disabled) ?? matches?.[0];
}

/** Tells a page of a press with the mouse, and gives what tells it of the release. */
export function quorPress(element: Element): () => void {
  const view = element.ownerDocument.defaultView as (Window & typeof globalThis) | null;
  if (!view) return () => {};
  const { left, top, width, height } = element.getBoundingClientRect();
  const place = { clientX: left + width / 2, clientY: top + height / 2 };
  const init = { bubbles: true, cancelable: true, composed: true, view, detail: 1, ...place };
  const pointer = { ...init, pointerId: 1, pointerType: 'mouse', isPrimary: true };
  element.dispatchEvent(new view.PointerEvent('pointerdown', { ...pointer, buttons: 1 }));
  const isFree = element.dispatchEvent(new view.MouseEvent('mousedown', { ...init, buttons: 1 }));
  if (isFree) (element as HTMLElement).focus?.({ preventScroll: true });
  return () => {
    element.dispatchEvent(new view.PointerEvent('pointerup', pointer));
    element.dispatchEvent(new view.MouseEvent('mouseup', init));
    // Icons have no method for it.
    if ('click' in element) (element as HTMLElement).click();
    else element.dispatchEvent(new view.MouseEvent('click', init));
  };
}

export function quorPressKey(element: Element, key: string, keyCode: number): void {
  const view = element.ownerDocument.defaultView as (Window & typeof globalThis) | null;
  if (!view) return;
  const init = { key, code: key, keyCode, bubbles: true, cancelable: true, composed: true, view };
  for (const type of ['keydown', 'keyup']) element.dispatchEvent(new view.KeyboardEvent(type, init));
}

export async function quorOpenDropdown(element: Element): Promise<void> {
  const aMoment = () => new Promise((resolve) => setTimeout(resolve, 50));
  const release = quorPress(element);
  // Some open at the press, and pass over the next release, which has to be this one and not that of a choice.
  await aMoment();
  release();
  // Some open once more when they have got the focus, and a choice that came before that would leave them open.
  await aMoment();
  // Many fields that suggest something open only by a key.
  if (element.matches('input[aria-expanded=false]')) quorPressKey(element, 'ArrowDown', 40);
}

/** Looks again at each change of the page, until there is something or the time is over. */
export async function quorWaitFor<Found>(
  element: Element,
  limitMs: number,
  look: () => Found | null,
): Promise<Found | null> {
  const end = performance.now() + limitMs;
  for (let found = look(); ; found = look()) {
    const left = end - performance.now();
    if (found !== null || left <= 0) return found;
    await new Promise<void>((resolve) => {
      const observer = new MutationObserver(() => resolve());
      const changes = { subtree: true, childList: true, attributes: true, characterData: true };
      for (const root of [element.ownerDocument, element.getRootNode()]) observer.observe(root, changes);
      setTimeout(resolve, left);
    });
  }
}

export function quorInspectDropdown(element: Element, others: Element[] = []): DropdownInspection {
  const found = quorFindDropdown(element, others);
  if (!found) return { ok: false, error: 'no options found' };
  return { ok: true, type: found.type, source: found.source, options: quorDropdownOptions(found.items) };
}

/** Many lists exist only while they are open, and some ask a server first. */
export async function quorInspectDropdownAfterOpen(element: Element, limitMs: number): Promise<DropdownInspection> {
  const inspection = quorInspectDropdown(element);
  if (inspection.ok) return inspection;
  const isOpen = element.getAttribute('aria-expanded') === 'true';
  const others = isOpen ? [] : quorShownLists(element);
  if (!isOpen) await quorOpenDropdown(element);
  const found = await quorWaitFor(element, limitMs, () => {
    const opened = quorInspectDropdown(element, others);
    return opened.ok ? opened : null;
  });
  quorDropdownClose(element, others);
  return found ?? inspection;
}

/** Chooses in a list that the page has built, and makes the choice visible in its markup. */
export function quorSelectDropdownOption(
  element: Element,
  text: string,
  others: Element[] = [],
): DropdownChoice & { ariaUpdated?: boolean; semanticUpdated?: boolean } {
  const found = quorFindDropdown(element, others);
  const options = quorDropdownOptions(found?.items ?? []);
  const option = quorMatchOption(options, text);
  const texts = options.map((each) => each.text);
  if (!found || !option) return { ok: false, error: 'option not found', options: texts };
  if (option.disabled) return { ok: false, error: 'option is disabled', text, options: texts };
  const { items, type } = found;
  const item = items[option.index]!;
  const isSemantic = type === 'semantic-ui';
  const isAria = type === 'aria-combobox' || type === 'aria-listbox';
  const takesMany = item.closest('[aria-multiselectable="true"]') !== null;
  // Another press would take it out again.
  if (!(takesMany && item.getAttribute('aria-selected') === 'true')) quorPress(item)();
  if (isAria) {
    const view = element.ownerDocument.defaultView as (Window & typeof globalThis) | null;
    if (view) element.dispatchEvent(new view.Event('change', { bubbles: true }));
    for (const each of items) {
      if (each === item || !takesMany) each.setAttribute('aria-selected', String(each === item));
    }
  }
  if (isSemantic) {
    for (const each of items) {
      each.classList.toggle('selected', each === item);
      each.classList.toggle('active', each === item);
    }
    const shown = element.closest('.ui.dropdown')?.querySelector('.text');
    if (shown && !shown.contains(item)) shown.textContent = option.text;
  }
  return { ok: true, value: option.value, text: option.text, ariaUpdated: isAria, semanticUpdated: isSemantic };
}

/** Opens the list when it has to, and waits for an option that comes late. */
export async function quorSelectDropdownOptionWithRetry(
  element: Element,
  text: string,
  limitMs: number,
): Promise<DropdownChoice> {
  const tries: DropdownChoice[] = [];
  const isOpen = element.getAttribute('aria-expanded') === 'true';
  const others = isOpen ? [] : quorShownLists(element);
  const isAlwaysShown =
    !element.hasAttribute('aria-expanded') &&
    quorFindDropdown(element)?.items.some((item) => item.getClientRects().length);
  const choose = () => {
    const choice = quorSelectDropdownOption(element, text, others);
    tries.push(choice);
    return choice.ok || choice.error !== 'option not found' ? choice : null;
  };
  const isClosed = element.getAttribute('aria-expanded') === 'false';
  if (isClosed || !choose()) {
    if (!isOpen) await quorOpenDropdown(element);
    await quorWaitFor(element, limitMs, choose);
  }
  // What the page makes of the choice comes before the look at whether its list is still open.
  await Promise.resolve();
  if (!isAlwaysShown) quorDropdownClose(element, others);
  const choice = tries.at(-1)!;
  return choice.ok ? { ...choice, type: 'custom-dropdown', retried: tries.length > 1 } : choice;
}

/** Only while the list is open: the key would close what lies around it. */
export function quorDropdownClose(element: Element, others: Element[] = []): void {
  const expanded = element.getAttribute('aria-expanded');
  const found = quorFindDropdown(element, others);
  const isShown = found?.source !== 'own-items' && found?.items.some((item) => item.getClientRects().length);
  if (expanded === 'false' || (expanded !== 'true' && !isShown)) return;
  // A list that lies elsewhere in the page and has taken the focus hears no key of its trigger.
  const focused = (found?.items[0]?.getRootNode() as Document | ShadowRoot | undefined)?.activeElement;
  let around: Element | undefined = element;
  while (around && !focused?.contains(around)) around = (around.getRootNode() as Partial<ShadowRoot>).host;
  const isInList = focused && !around && found?.items.some((item) => focused.contains(item));
  quorPressKey(isInList ? focused : element, 'Escape', 27);
}

/** Chooses in one of the browser's own lists, as if it had been opened. */
export async function quorSelectNativeOption(element: Element, text: string, limitMs: number): Promise<DropdownChoice> {
  const select = element as HTMLSelectElement;
  const view = element.ownerDocument.defaultView as Window & typeof globalThis;
  const look = () => quorMatchOption(quorDropdownOptions([...select.options]), text) ?? null;
  const open = () => {
    select.dispatchEvent(new view.MouseEvent('mousedown', { bubbles: true, cancelable: true, composed: true, view }));
    select.focus({ preventScroll: true });
  };
  if (select.matches(':disabled')) return { ok: false, error: 'the list is disabled' };
  let option = look();
  const isLate = !option;
  if (isLate) {
    // Some are filled when they are opened, or by what was chosen before.
    open();
    option = await quorWaitFor(select, limitMs, look);
  }
  const options = quorDropdownOptions([...select.options]).map((each) => each.text);
  if (!option) return { ok: false, error: 'option not found', options };
  if (option.disabled) return { ok: false, error: 'option is disabled', text, options };
  if (!isLate) open();
  const chosen = select.options[(look() ?? option).index]!;
  if (!chosen.selected) {
    chosen.selected = true;
    select.dispatchEvent(new view.Event('input', { bubbles: true, composed: true }));
    select.dispatchEvent(new view.Event('change', { bubbles: true }));
  }
  // Frameworks put back what they don't want, or draw the options anew, before anything else happens on the page.
  for (let turn = 0; turn < 3; turn++) await Promise.resolve();
  const { value } = option;
  const stands = quorDropdownOptions([...select.selectedOptions]).some(
    (each) => each.text === option.text && each.value === value,
  );
  return stands ? { ok: true, value, text: option.text } : { ok: false, error: 'selection reverted by page framework' };
}
