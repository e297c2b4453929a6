/*
 * Lists from inside a page what can be used there, together with facts on its viewport and a line
 * of text for each element. The collector gets the fact reader and the optional publisher as
 * arguments and keeps its other helpers in its own body. It walks a root, sorts out candidates,
 * records those that pass, and then calls itself for shadow trees and frames. All these walks
 * share one list and one map of records, so the limit on elements holds for the whole page and not
 * for each root. The records are published once, after the last walk.
 */
import type { AttributeMap, ElementPathStep, ElementRect, LiveScroll, ObservedElement } from '../dom/types.js';

export interface PageViewport {
  width: number;
  height: number;
  scrollX: number;
  scrollY: number;
  scrollHeight: number;
  scrollWidth: number;
  hasMoreAbove: boolean;
  hasMoreBelow: boolean;
}

export interface PageFacts {
  url: string;
  title: string;
  readyState: string;
  devicePixelRatio: number;
  viewport: PageViewport;
  /** What the page says, in one line. */
  pageText: string;
}

/** One element as the page itself knows it. */
export interface InPageElement extends ObservedElement {
  selectorIndex: number;
  /**
   * Measured from the top left of the whole document, not of the window. With the page scrolled
   * down by 600, an element 40 below the window's edge has a top of 640.
   */
  rect: ElementRect;
}

export interface InPageObservation extends PageFacts {
  elements: InPageElement[];
  /** A line for each element. */
  text: string;
}

/** Runs in a page and looks at no element. */
export function readPageFacts(): PageFacts {
  const scrolled = document.scrollingElement ?? document.documentElement;
  const { innerWidth: width, innerHeight: height } = window;
  // A document without a root element has nothing to scroll, and its sizes become 0.
  const { scrollHeight = 0, scrollWidth = 0 } = scrolled ?? {};
  // Many pages have variables of their own called like the window's offsets.
  const { scrollLeft: scrollX = window.scrollX, scrollTop: scrollY = window.scrollY } = scrolled ?? {};
  // The two pixels of slack below absorb rounding. With a height of 800 and a scroll height of
  // 2000, an offset of 1198 already counts as the end, since 1998 is not less than 1998.
  return {
    url: location.href,
    // An element called "title" stands in its place.
    title: typeof document.title === 'string' ? document.title : '',
    readyState: document.readyState,
    devicePixelRatio: window.devicePixelRatio || 1,
    viewport: {
      width,
      height,
      scrollX,
      scrollY,
      scrollHeight,
      scrollWidth,
      hasMoreAbove: scrollY > 0,
      hasMoreBelow: Boolean(document.documentElement) && scrollY + height < scrollHeight - 2,
    },
    pageText: (document.body?.innerText ?? '').replace(/\s+/g, ' ').trim().slice(0, 4000),
  };
}

/** Runs in a page and leaves the records there, for the scripts that act on an element later. */
export function publishElements(records: Record<string, InPageElement & { element: WeakRef<Element> }>): void {
  // Replaces the map of an earlier run as a whole, so indexes from before no longer lead to their
  // old elements.
  Object.assign(window, { __quorBrowserRuntimeSelectorMap: records });
}

/**
 * Runs in a page and lists what can be used there: in it, in its open shadow trees and in its frames of the same origin.
 * Each root is walked once, since every further walk would cost the page another layout.
 */
export function collectPageElements(
  maxElements: number,
  readFacts: typeof readPageFacts,
  publish: typeof publishElements | null,
): InPageObservation {
  // Shadow trees and frames count alike. The page is depth 0, so a root at depth 8 is still read
  // and one at depth 9 is not.
  const deepest = 8;
  // Holds for each root by itself: with 300 elements wanted, a root gives at most 2400 candidates.
  // The surplus makes up for those that later prove hidden or part of another control.
  const candidateLimit = 8 * maxElements;
  // Decided by markup alone, without asking for style or layout. A match is only a candidate and
  // must still pass the checks before it is added.
  const strongSelector = [
    'a[href],button,input,textarea,select,option,summary,details,label',
    ...'button link checkbox radio combobox textbox menuitem option tab slider spinbutton search searchbox'
      .split(' ')
      .map((role) => `[role="${role}"]`),
    '[contenteditable="true"],[contenteditable=""],[contenteditable="plaintext-only"]',
    '[tabindex]:not([tabindex="-1"]),[onclick],[onmousedown],[onmouseup],[onkeydown],[data-action]',
    '[aria-expanded],[aria-pressed],[aria-checked],[aria-selected]',
  ].join(',');
  const words = (text: string) => new Set(text.split(' '));
  const structure = words('html body head meta link style script title');
  // Input types that take no typed text. All others count as typeable, also a missing or unknown
  // type.
  const untyped = words('button checkbox color file hidden image radio range reset submit');
  const clickableTags = words('button a summary details option input');
  const strongTags = words('button a summary details option select textarea input');
  // These are listed even inside another control, as an option is inside its select.
  const keptTags = words('input select textarea option');
  const clickableRoles = words('button link menuitem option radio checkbox tab combobox slider spinbutton');
  const handlers = ['onclick', 'onmousedown', 'onmouseup'];
  const states = ['aria-expanded', 'aria-pressed', 'aria-checked', 'aria-selected'];
  const listed = (
    'id class name type placeholder aria-label role href title alt value checked selected disabled required readonly ' +
    'multiple pattern min max maxlength aria-expanded aria-pressed aria-checked aria-selected aria-invalid ' +
    'data-testid data-test data-qa'
  ).split(' ');

  const compact = (value: unknown, most = 240) =>
    String(value ?? '')
      .replace(/\s+/g, ' ')
      .trim()
      .slice(0, most);
  const tagOf = (element: Element) => element.tagName.toLowerCase();
  const lower = (element: Element, name: string) => (element.getAttribute(name) ?? '').toLowerCase();
  const hasAny = (element: Element, names: string[]) => names.some((name) => element.hasAttribute(name));
  const isFrame = (element: Element) => /^i?frame$/i.test(element.tagName);
  // Elements without `innerText`, such as those of SVG, fall back to their raw text.
  const shownText = (element: Element) => compact((element as HTMLElement).innerText || element.textContent);
  // A form's own can be its field of that name, and lead back into the form for ever.
  const parentOf = (element: Element): Element | null => Reflect.get(Node.prototype, 'parentElement', element);

  const isDisabled = (element: Element) =>
    (element as HTMLButtonElement).disabled === true ||
    element.getAttribute('aria-disabled') === 'true' ||
    element.closest('fieldset[disabled]') !== null;
  const isTypeable = (element: Element) =>
    tagOf(element) === 'textarea' ||
    (element as HTMLElement).isContentEditable === true ||
    ['textbox', 'searchbox'].includes(lower(element, 'role')) ||
    (tagOf(element) === 'input' && !untyped.has(lower(element, 'type')));
  // Looks at children and grandchildren only, so a wrapper far above a field doesn't count as its
  // control.
  const holdsField = (element: Element) =>
    element.querySelector(':scope > :is(input, select, textarea), :scope > * > :is(input, select, textarea)') !== null;
  // Asks the markup first and the computed style only when that has given no answer. The words at
  // the end are matched anywhere in a name, so a class like "menubar" makes an element clickable.
  const isClickable = (element: Element) => {
    const tag = tagOf(element);
    if (clickableTags.has(tag)) return true;
    // A label with `for` is not decided here and needs one of the later signs.
    if (tag === 'label' && !element.getAttribute('for') && holdsField(element)) return true;
    if (tag === 'span' && holdsField(element)) return true;
    if (clickableRoles.has(lower(element, 'role')) || hasAny(element, handlers) || hasAny(element, states)) return true;
    if (getComputedStyle(element).cursor === 'pointer') return true;
    const names = ['id', 'class', 'data-action', 'data-testid', 'aria-label'].map((name) => lower(element, name));
    return /search|magnify|lookup|find|query|submit|next|prev|close|open|menu/.test(names.join(' '));
  };
  const overflow = (element: Element) => ({
    vertical: element.scrollHeight > element.clientHeight + 2,
    horizontal: element.scrollWidth > element.clientWidth + 2,
  });
  const isScrollable = (element: Element) => Object.values(overflow(element)).includes(true);
  const isInteractive = (element: Element) => {
    const tag = tagOf(element);
    // Icons are drawn of many small shapes, each with the pointer of the button around them.
    if ((element as SVGElement).ownerSVGElement || structure.has(tag)) return false;
    // Disabled elements are listed too, and their record carries the mark.
    if (isDisabled(element) || tag === 'select' || isTypeable(element) || isClickable(element)) return true;
    if (!isFrame(element)) return isScrollable(element);
    // A frame without other signs must exceed 100 pixels both ways to be listed itself. Smaller
    // ones are still walked for their content.
    const { width, height } = element.getBoundingClientRect();
    return width > 100 && height > 100;
  };
  // Leaves out the pointer and the guessed names that `isClickable` accepts. With them, a
  // container of class "menu" would count as a control and swallow the links within it.
  const isStrong = (element: Element) =>
    strongTags.has(tagOf(element)) ||
    isTypeable(element) ||
    clickableRoles.has(lower(element, 'role')) ||
    hasAny(element, handlers);
  const isPartOfControl = (element: Element) => {
    if (keptTags.has(tagOf(element))) return false;
    // The walk ends at the top of a shadow tree, so a host never hides what is in its own tree. A
    // span with a pointer inside a button is dropped, because the button stands for it.
    for (let above = parentOf(element); above; above = parentOf(above)) if (isStrong(above)) return true;
    return false;
  };
  const isVisible = (element: Element) => {
    // Taken from the element's own document, so that something in a frame is measured against that
    // frame's window.
    const view = element.ownerDocument.defaultView;
    if (!view || element.getAttribute('aria-hidden') === 'true') return false;
    const { visibility, display, opacity } = view.getComputedStyle(element);
    if (visibility === 'hidden' || display === 'none' || Number(opacity) === 0) return false;
    const { width, height, top, right, bottom, left } = element.getBoundingClientRect();
    if (width <= 0 || height <= 0) return false;
    // Touching the edge of the window is enough. What lies wholly outside it is not listed until
    // the page is scrolled.
    return bottom >= 0 && right >= 0 && top <= view.innerHeight && left <= view.innerWidth;
  };

  // The first source that gives any text wins: referenced labels, own labels, chosen options, the
  // typed value, attributes, and the shown text last.
  const textFor = (element: Element, root: Document | ShadowRoot) => {
    const together = (elements: Iterable<Element | null | undefined>) =>
      compact(
        [...elements]
          .map((each) => (each ? shownText(each) : ''))
          .filter(Boolean)
          .join(' '),
      );
    const ids = (element.getAttribute('aria-labelledby') ?? '').split(/\s+/).filter(Boolean);
    // An id in a shadow tree belongs to that tree, so its root is asked before the document.
    const named = together(ids.map((id) => root.getElementById(id) ?? element.ownerDocument.getElementById(id)));
    if (named) return named;
    const labelled = together((element as HTMLInputElement).labels ?? []);
    if (labelled) return labelled;
    const tag = tagOf(element);
    if (tag === 'select') {
      const chosen = [...(element as HTMLSelectElement).selectedOptions].map((option) => compact(option.textContent));
      const text = chosen.filter(Boolean).join(', ');
      if (text) return text;
    }
    const typed = tag === 'input' || tag === 'textarea' ? compact((element as HTMLInputElement).value) : '';
    if (typed) return typed;
    for (const name of ['aria-label', 'placeholder', 'title', 'alt', 'value', 'name']) {
      const text = compact(element.getAttribute(name));
      if (text) return text;
    }
    return shownText(element);
  };

  // The selector holds within the given root only. To reach the element from the page, the steps
  // in `path` must be followed first.
  const selectorFor = (element: Element, root: Document | ShadowRoot) => {
    const finds = (selector: string) => {
      try {
        const found = root.querySelectorAll(selector);
        // A selector that also finds something else would lead a later action astray.
        return found.length === 1 && found[0] === element;
      } catch {
        return false;
      }
    };
    const tag = tagOf(element);
    const byId = element.id && `#${globalThis.CSS?.escape?.(element.id) ?? element.id.replace(/[^\w-]/g, '\\$&')}`;
    if (byId && finds(byId)) return byId;
    for (const name of ['data-testid', 'data-test', 'data-qa', 'name', 'aria-label', 'title', 'placeholder']) {
      const value = element.getAttribute(name);
      // Quoting as JSON keeps quotes within the value from ending the selector early. For a
      // missing attribute this builds a useless one, which the next check drops.
      const selector = `${tag}[${name}=${JSON.stringify(value)}]`;
      if (value && value.length <= 120 && finds(selector)) return selector;
    }
    const steps: string[] = [];
    for (let at: Element | null = element; at && at !== document.documentElement; at = parentOf(at)) {
      const current = at;
      // A form's `children` can be its field of that name.
      const twins = [...(parentOf(current)?.childNodes ?? [])].filter(({ nodeName }) => nodeName === current.nodeName);
      // The number is left out where no sibling has the same tag. The second of three divs becomes
      // "div:nth-of-type(2)", a lone one just "div".
      steps.unshift(tagOf(current) + (twins.length > 1 ? `:nth-of-type(${twins.indexOf(current) + 1})` : ''));
    }
    return steps.join(' > ') || tag;
  };

  const attributesFor = (element: Element) => {
    const attributes: AttributeMap = {};
    for (const name of listed) {
      const value = element.getAttribute(name);
      // Attributes with an empty value are left out, which includes a bare `required` or
      // `disabled`.
      if (value) attributes[name] = compact(value, 500);
    }
    const tag = tagOf(element);
    // Live properties replace the markup's values, which don't follow what the user types or
    // ticks.
    const { value, checked, selected, href } = element as HTMLInputElement & HTMLOptionElement & HTMLAnchorElement;
    if ((tag === 'input' || tag === 'textarea') && value) attributes.value = compact(value, 500);
    // Written as text, because `isTicked` compares with the string "true".
    if (tag === 'input' && ['checkbox', 'radio'].includes(lower(element, 'type'))) attributes.checked = String(checked);
    if (tag === 'option') attributes.selected = String(selected);
    // On an SVG link `href` is an object, so only a string is taken.
    if (typeof href === 'string' && href) attributes.href = compact(href, 500);
    return attributes;
  };

  const scrollInfoFor = (element: Element): LiveScroll | null => {
    if (!isScrollable(element)) return null;
    const { scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth } = element;
    return { ...overflow(element), scrollTop, scrollLeft, scrollHeight, scrollWidth, clientHeight, clientWidth };
  };

  // Where a walk stands. `path` names each shadow host and frame on the way, `framePath` the
  // frames alone, and `x` and `y` are what must be added to a position in this root's window to
  // get one in the whole document.
  interface Place {
    root: Document | ShadowRoot;
    framePath: string[];
    path: ElementPathStep[];
    x: number;
    y: number;
    depth: number;
  }
  const elements: InPageElement[] = [];
  const records: Parameters<typeof publishElements>[0] = {};

  const add = (element: Element, { root, framePath, path, x: dx, y: dy }: Place) => {
    const { x, y, width, height, top, right, bottom, left } = element.getBoundingClientRect();
    const selector = selectorFor(element, root);
    // Starts at 1 and is also the key in the records, so both stores must grow together.
    const index = elements.length + 1;
    const tag = tagOf(element);
    const scroll = scrollInfoFor(element);
    const type = lower(element, 'type');
    const record: InPageElement = {
      index,
      selectorIndex: index,
      tag,
      role: lower(element, 'role'),
      type,
      text: textFor(element, root),
      selector,
      framePath,
      path: [...path, { type: 'css', selector }],
      attributes: attributesFor(element),
      capabilities: {
        clickable: isClickable(element),
        typeable: isTypeable(element),
        selectable: tag === 'select',
        upload: tag === 'input' && type === 'file',
        scrollable: scroll !== null,
      },
      disabled: isDisabled(element),
      readonly: (element as HTMLInputElement).readOnly === true || element.getAttribute('aria-readonly') === 'true',
      scroll,
      rect: {
        x: x + dx,
        y: y + dy,
        width,
        height,
        top: top + dy,
        right: right + dx,
        bottom: bottom + dy,
        left: left + dx,
      },
    };
    elements.push(record);
    // The weak reference lets the page discard an element that it has removed, so whoever reads it
    // later may find nothing.
    records[index] = { ...record, element: new WeakRef(element) };
  };

  const collect = (place: Place) => {
    const { root, depth } = place;
    // Asked anew each time, since the walks of inner roots fill the same list.
    const isFull = () => elements.length >= maxElements;
    if (depth > deepest || isFull()) return;
    const strong: Element[] = [];
    const weak: Element[] = [];
    const hosts: Element[] = [];
    const frames: Element[] = [];
    for (const element of root.querySelectorAll('*')) {
      if (element.shadowRoot) hosts.push(element);
      if (isFrame(element)) frames.push(element);
      // Comes after hosts and frames are noted, so a crowded root still has all its inner roots
      // found.
      if (strong.length + weak.length >= candidateLimit) continue;
      if (element.matches(strongSelector)) strong.push(element);
      else if (isInteractive(element)) weak.push(element);
    }
    // Strong candidates come first and get the places when few are left. Indexes therefore don't
    // follow the order of the document.
    for (const element of [...strong, ...weak]) {
      if (isFull()) break;
      if (isInteractive(element) && isVisible(element) && !isPartOfControl(element)) add(element, place);
    }
    for (const host of hosts) {
      if (isFull()) break;
      if (!isVisible(host)) continue;
      const path: ElementPathStep[] = [...place.path, { type: 'shadow', selector: selectorFor(host, root) }];
      // The offsets stay the same, as a shadow tree shares the window of its host.
      collect({ ...place, root: host.shadowRoot!, path, depth: depth + 1 });
    }
    for (const frame of frames) {
      if (isFull()) break;
      if (!isVisible(frame)) continue;
      try {
        const inner = (frame as HTMLIFrameElement).contentDocument;
        // A frame of another origin gives no document here and is passed over.
        if (!inner) continue;
        const selector = selectorFor(frame, root);
        const { left, top } = frame.getBoundingClientRect();
        // Positions within a frame start inside its border. With the page scrolled by 500, a frame
        // 40 below the window's edge and a border of 2, the new `y` is 542, and an element 10 down
        // in the frame lies at 552.
        collect({
          root: inner,
          framePath: [...place.framePath, selector],
          path: [...place.path, { type: 'frame', selector }],
          x: place.x + left + frame.clientLeft,
          y: place.y + top + frame.clientTop,
          depth: depth + 1,
        });
      } catch {
        // What it has given so far stays.
      }
    }
  };
  const facts = readFacts();
  const { scrollX, scrollY } = facts.viewport;
  // The page's own scroll offset turns positions in the window into positions in the document.
  collect({ root: document, framePath: [], path: [], x: scrollX, y: scrollY, depth: 0 });
  // Runs even when nothing was found, so an empty map takes the place of the last one.
  publish?.(records);

  // A disabled button with index 3 and the text "Send" gives "[3]<button disabled>Send". The
  // selector stands in where there is no text.
  const lineOf = ({ index, tag, role, type, text, selector, attributes, ...marks }: InPageElement) => {
    const quoted = (name: string, value: string | undefined) => (value ? ` ${name}=${JSON.stringify(value)}` : '');
    const facts =
      quoted('role', role) +
      quoted('type', type) +
      quoted('name', attributes.name) +
      quoted('placeholder', attributes.placeholder) +
      (marks.capabilities.scrollable ? ' scrollable' : '') +
      (marks.disabled ? ' disabled' : '') +
      (marks.readonly ? ' readonly' : '');
    return `[${index}]<${tag}${facts}>${text || selector}`;
  };
  return { ...facts, elements, text: elements.map(lineOf).join('\n') };
}
