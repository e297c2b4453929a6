import type { ContentSize } from '../dom/index.js';

/** What assistive technology is told of the elements of a page, and what they hold, in the order of the page. */
export interface PageAccessibility {
  /** Their tags, to know them again in a capture. */
  tags: string;
  /** What many elements have in common. */
  kinds: { role: string; attributes: Record<string, string> }[];
  /** For each element the place of its kind, or one of the two numbers below. */
  kindOf: number[];
  names: string[];
  /** Distinct sizes of boxes with their content. */
  sizes: ContentSize[];
  /** For each element the place of its size. */
  sizeOf: number[];
}

/** Nobody is told of the element. */
export const UNTOLD = -1;
/** Only the engine knows. */
export const TO_ASK = -2;

/** How much of its content the element shows, in whole pixels as in a capture. */
export function readContentSize(element: Element): ContentSize {
  const { clientWidth, clientHeight, scrollWidth, scrollHeight } = element;
  const overflows = scrollWidth > clientWidth || scrollHeight > clientHeight;
  const [left, top] = overflows ? [Math.trunc(element.scrollLeft), Math.trunc(element.scrollTop)] : [0, 0];
  return { client: [0, 0, clientWidth, clientHeight], scroll: [left, top, scrollWidth, scrollHeight] };
}

/**
 * Runs apart from a page's scripts with the console's own functions, which give roles and names as the engine's
 * accessibility tree has them. To ask for the tree takes ten times as long: most of it is texts and lines. The states of
 * plain elements follow from their markup; fields and what has a value of its own are left to the engine. Gives a function
 * that tells the facts as long as the page still has the same elements, and ends the reading; null when that would take
 * too long.
 */
export function readAccessibility(
  untold: number,
  toAsk: number,
  notOfThePage: string,
  sizeOfContent: typeof readContentSize,
): (() => PageAccessibility | null) | null {
  const { getAccessibleRole, getAccessibleName } = globalThis as unknown as {
    getAccessibleRole(element: Element): string | null;
    getAccessibleName(element: Element): string | null;
  };
  // A page's elements of these names stand in the console's place.
  const isOwn = (tell: unknown) => typeof tell !== 'function';
  if (isOwn(getAccessibleRole) || isOwn(getAccessibleName)) return null;
  const words = (text: string) => new Set(text.split(' '));
  const askedTags = words('textarea select progress meter canvas video audio object embed');
  const askedRoles = words('textbox searchbox combobox slider spinbutton progressbar meter scrollbar');
  const plainInputs = words('checkbox radio button submit reset image');
  /** The tree has names of its own where ARIA has none. */
  const ownRoles: Record<string, string> = {
    legend: 'legend',
    label: 'labeltext',
    summary: 'disclosuretriangle',
    dl: 'descriptionlist',
    figcaption: 'figcaption',
    iframe: 'iframe',
    abbr: 'abbr',
    ruby: 'ruby',
    br: 'linebreak',
    svg: 'svgroot',
  };
  const tableRoles: Record<string, string> = {
    table: 'layouttable',
    'inline-table': 'layouttable',
    'table-row': 'layouttablerow',
    'table-cell': 'layouttablecell',
  };
  const controls = words('button fieldset input output');
  const checkable = words('checkbox radio switch menuitemcheckbox menuitemradio');
  const mayBeRequired = words('listbox gridcell columnheader rowheader tree treegrid');
  const opens = words(
    'application button checkbox columnheader combobox gridcell link listbox menuitem menuitemcheckbox menuitemradio row ' +
      'rowheader switch tab treeitem',
  );
  const selectsMany = words('listbox grid tablist tree treegrid');
  const live: Record<string, string> = { alert: 'assertive', status: 'polite', log: 'polite' };

  /** What an element has from those around it. */
  interface Around {
    isHidden: boolean;
    isDisabled: boolean;
    lists: number;
    groups: number;
  }
  const statesOf = (element: HTMLElement, role: string, around: Around): Record<string, string> => {
    const states: Record<string, string> = {};
    const aria = (name: string) => element.getAttribute(`aria-${name}`)?.trim().toLowerCase() || null;
    const tag = element.localName;
    const input = element as HTMLInputElement;
    const isOff = tag !== 'fieldset' && element.matches(':disabled');
    if (isOff || around.isDisabled) states.disabled = 'true';
    const liveness = aria('live') ?? (tag === 'output' ? 'polite' : live[role]);
    if (liveness && liveness !== 'off') states.live = liveness;
    const invalid = aria('invalid');
    if (invalid) states.invalid = String(invalid !== 'false');
    else if (controls.has(tag)) states.invalid = String(tag === 'input' && input.willValidate && !input.validity.valid);
    const isReached =
      tag === 'a'
        ? element.hasAttribute('href') || element.hasAttribute('xlink:href')
        : tag === 'dialog' || tag === 'option' || (tag !== 'iframe' && element.tabIndex >= 0);
    if (element.isContentEditable) states.editable = 'richtext';
    else if (!isOff && (isReached || element.hasAttribute('tabindex'))) states.focusable = 'true';
    if (role === 'separator') states.settable = 'true';
    const isRequired = aria('required') === 'true' || (tag === 'select' && input.required);
    if (mayBeRequired.has(role)) states.required = String(isRequired);
    else if (role === 'radiogroup' && isRequired) states.required = 'true';
    const key = element.getAttribute('accesskey');
    const keys = element.getAttribute('aria-keyshortcuts') || (key && `Alt+${key}`);
    if (keys) states.keyshortcuts = keys;
    if (aria('busy') === 'true') states.busy = '1';
    if (role === 'heading') states.level = aria('level') ?? (/^h[1-6]$/.test(tag) ? tag[1]! : '2');
    if (role === 'listitem') states.level = aria('level') ?? String(around.lists);
    if (role === 'treeitem') states.level = aria('level') ?? String(around.groups + 1);
    if (selectsMany.has(role)) states.multiselectable = String(aria('multiselectable') === 'true');
    if (checkable.has(role)) {
      const native = tag === 'input' && (input.indeterminate ? 'mixed' : String(input.checked));
      const checked = native || aria('checked');
      states.checked = checked === 'true' || checked === 'mixed' ? checked : 'false';
    }
    const pressed = aria('pressed');
    if (role === 'button' && pressed) states.pressed = pressed;
    const expanded = aria('expanded');
    if (tag === 'summary') states.expanded = String((element.parentElement as HTMLDetailsElement).open === true);
    else if ((expanded === 'true' || expanded === 'false') && opens.has(role)) states.expanded = expanded;
    else if (tag === 'button' && input.popoverTargetElement) {
      states.expanded = String(input.popoverTargetElement.matches(':popover-open'));
    }
    const selected = aria('selected');
    if (tag === 'option') states.selected = String((element as unknown as HTMLOptionElement).selected);
    else if (selected === 'true' || selected === 'false') states.selected = selected;
    return states;
  };

  /** Boxes that only lay out others are left out of the tree, and so are words inside a line. */
  const isTold = (element: Element, states: object) => {
    if (Object.keys(states).length) return true;
    if (element === document.body || element === document.documentElement) return false;
    if (element.getAttributeNames().some((name) => /^(aria-|title$|onclick$)/.test(name))) return true;
    const { display, overflow } = getComputedStyle(element);
    if (element.localName === 'section' || /auto|scroll/.test(overflow)) return true;
    if (/^(inline|contents)/.test(display)) return false;
    let child = element.firstChild;
    for (let look = 0; child && look < 50; look++) {
      const isWord = child.nodeType === 3 && /\S/.test(child.nodeValue!);
      if (isWord || (child.nodeType === 1 && getComputedStyle(child as Element).display.startsWith('inline')))
        return true;
      child = child.nextSibling;
    }
    return false;
  };

  /** Such a label is part of the box to tick. */
  const namesBox = ({ control }: HTMLLabelElement) =>
    control !== null &&
    /^(checkbox|radio)$/.test((control as HTMLInputElement).type) &&
    !control.hasAttribute('aria-label') &&
    !control.hasAttribute('aria-labelledby') &&
    getAccessibleRole(control) !== null;

  const kinds: PageAccessibility['kinds'] = [];
  const places: Record<string, number> = Object.create(null);
  const names: string[] = [];
  const kindFor = (element: HTMLElement, around: Around): number => {
    const tag = element.localName;
    const given = around.isHidden ? null : getAccessibleRole(element)?.toLowerCase();
    if (given === null || given === undefined || given === 'none') return untold;
    const isField = tag === 'input' && !plainInputs.has((element as HTMLInputElement).type);
    const isEditor = element.isContentEditable && !element.parentElement?.isContentEditable;
    if (isField || isEditor || askedTags.has(tag) || askedRoles.has(given)) return toAsk;
    const role = given || ownRoles[tag] || tableRoles[getComputedStyle(element).display];
    if (!role) return untold;
    const name = getAccessibleName(element) ?? '';
    const isDrawing = (element as Element as SVGElement).ownerSVGElement && /^g/.test(role);
    if (!name && (tag === 'tbody' || isDrawing || (tag === 'img' && element.getAttribute('alt') === ''))) return untold;
    if (tag === 'label' && namesBox(element as HTMLLabelElement)) return untold;
    const attributes = statesOf(element, role, around);
    if (role === 'generic' && !name && !isTold(element, attributes)) return untold;
    names[names.length - 1] = name;
    const key = JSON.stringify([role, attributes]);
    const known = places[key];
    if (known !== undefined) return known;
    places[key] = kinds.length;
    return kinds.push({ role, attributes }) - 1;
  };

  const sizes: PageAccessibility['sizes'] = [];
  const placesOfSizes = new Map<string, number>();
  const sizeFor = (element: Element): number => {
    const size = sizeOfContent(element);
    const [, , width, height] = size.client;
    const [left, top, allWidth, allHeight] = size.scroll;
    const key = `${width} ${height} ${left} ${top} ${allWidth} ${allHeight}`;
    const known = placesOfSizes.get(key);
    if (known !== undefined) return known;
    placesOfSizes.set(key, sizes.length);
    return sizes.push(size) - 1;
  };

  const tags: string[] = [];
  const kindOf: number[] = [];
  const sizeOf: number[] = [];
  const roots: Node[] = [document];
  const nothing: Around = { isHidden: false, isDisabled: false, lists: 0, groups: 0 };
  const open = [{ element: document.documentElement, outer: nothing }];
  let since = 0;
  // Scripts can nest elements deeper than calls can go.
  for (let next = open.pop(); next; next = open.pop()) {
    // The first question has the tree brought up to date. When the engine keeps none, each of them does.
    if (tags.length === 1) since = performance.now();
    if (tags.length === 21 && performance.now() - since > 200) return null;
    const { element, outer } = next;
    const tag = element.localName;
    const role = element.getAttribute('role');
    const disabled = element.getAttribute('aria-disabled');
    const around: Around = {
      isHidden: outer.isHidden || element.inert === true || element.getAttribute('aria-hidden') === 'true',
      isDisabled: disabled ? disabled === 'true' : outer.isDisabled,
      lists: outer.lists + Number(tag === 'ul' || tag === 'ol' || tag === 'menu' || role === 'list'),
      groups: outer.groups + Number(role === 'group'),
    };
    tags.push(element.nodeName.toLowerCase());
    names.push('');
    kindOf.push(kindFor(element, around));
    sizeOf.push(sizeFor(element));
    if (element.shadowRoot) roots.push(element.shadowRoot);
    const add = (child: Element) => {
      if (child.id !== notOfThePage) open.push({ element: child as HTMLElement, outer: around });
    };
    const slotted = tag === 'slot' ? (element as unknown as HTMLSlotElement).assignedElements() : [];
    if (slotted.length) slotted.reverse().forEach(add);
    else {
      const last = (element.shadowRoot ?? element).lastElementChild;
      for (let child = last; child; child = child.previousElementSibling) add(child);
    }
  }

  let facts: PageAccessibility | null = { tags: tags.join(' '), kinds, kindOf, names, sizes, sizeOf };
  const hasElements = (nodes: NodeList) => Array.from(nodes).some(({ nodeType }) => nodeType === 1);
  const look = (changes: MutationRecord[]) => {
    if (!changes.some(({ addedNodes, removedNodes }) => hasElements(addedNodes) || hasElements(removedNodes))) return;
    facts = null;
    watcher.disconnect();
  };
  const watcher = new MutationObserver(look);
  for (const root of roots) watcher.observe(root, { childList: true, subtree: true });
  return () => {
    look(watcher.takeRecords());
    watcher.disconnect();
    return facts;
  };
}

type Readings = Record<string, ReturnType<typeof readAccessibility> | undefined>;

/**
 * Keeps what `read` gives under a name until it is asked for, and `read` itself as long as the document lives: code that has
 * run before takes two thirds of the time.
 */
export function beginReading(
  name: string,
  read: typeof readAccessibility,
  ...args: Parameters<typeof readAccessibility>
): void {
  // An element of the page can stand under any text, and under no symbol.
  const kept = Symbol.for('reader');
  const world = globalThis as unknown as Readings & Record<symbol, (() => Readings[string]) | undefined>;
  world[kept] ??= () => read(...args);
  world[name] = world[kept]();
}

export function endReading(name: string): PageAccessibility | null {
  const readings = globalThis as unknown as Readings;
  const end = readings[name];
  delete readings[name];
  return end?.() ?? null;
}
