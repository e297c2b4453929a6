/**
 * Two functions that run inside the page, one searching its text and one listing the elements of a
 * selector. Each uses nothing but its options and the page's globals, and returns plain data that
 * can be sent back by value. Both count everything they find but describe only the first
 * maxResults, so the total can exceed the list. Failures come back in the error field with an
 * empty list and a total of 0, with separate wording for a bad expression or selector.
 */
export interface PageSearchResult {
  matches: { match_text: string; context: string; element_path: string; char_position: number }[];
  total: number;
  has_more?: boolean;
  error?: string;
}

export interface FoundElement {
  index: number;
  tag: string;
  text?: string;
  /**
   * Holds only the asked attributes that the element has; it is absent when none were asked for.
   */
  attrs?: Record<string, string>;
  children_count: number;
}

export interface PageFindResult {
  elements: FoundElement[];
  total: number;
  showing?: number;
  error?: string;
}

export interface SearchOptions {
  pattern: string;
  regex: boolean;
  caseSensitive: boolean;
  contextChars: number;
  cssScope: string | null;
  maxResults: number;
}

/** Runs in a page and looks for words, or for what an expression matches. */
export function searchPageText(options: SearchOptions): PageSearchResult {
  const { pattern, regex, caseSensitive, contextChars, cssScope, maxResults } = options;
  const failed = (error: string) => ({ error, matches: [], total: 0 });
  const message = (error: unknown) => String((error as Error)?.message || error);
  // The test looks at the start of the display value, so inline-block and inline-flex count as
  // inline too. A br is named by itself because its display doesn't tell that it breaks the line.
  const standsApart = (element: Element) =>
    element.localName === 'br' || !/^(?:inline|contents|ruby)/.test(getComputedStyle(element).display);
  // A form's own can be its field of that name, and lead back into the form for ever.
  const parentOf = (inner: Element): Element | null => Reflect.get(Node.prototype, 'parentElement', inner);
  // Builds the path from the inside out and stops below body. A p with the classes x, y and z
  // inside a main with the id a gives "main#a > p.x.y": an id beats classes, and two classes at
  // most are shown. Without a start the path is empty.
  const pathOf = (start: Element | null | undefined) => {
    const steps: string[] = [];
    for (let element = start; element?.tagName && element !== document.body; element = parentOf(element)) {
      const { id, className } = element;
      const names = typeof className === 'string' ? className.trim() : '';
      // A form's id is its field of that name, when it has one.
      const mark = id && typeof id === 'string' ? `#${id}` : names && `.${names.split(/\s+/).slice(0, 2).join('.')}`;
      steps.unshift(element.tagName.toLowerCase() + mark);
    }
    return steps.join(' > ');
  };
  try {
    const scope = cssScope === null ? document.body : document.querySelector(cssScope);
    if (!scope) return failed(`CSS scope selector not found: ${cssScope}`);
    // Each part is a half-open range in the joined text, which leads from a match back to its
    // element. The blanks put in between belong to no part.
    const parts: { start: number; end: number; parent: Element | null }[] = [];
    const texts: string[] = [];
    let length = 0;
    let hasGap = false;
    const walker = document.createTreeWalker(scope, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const text = node.nodeValue ?? '';
      if (!text.trim()) {
        // An element has no nodeValue, so it gets here with an empty text and counts by its
        // display; a text node of mere whitespace counts as a gap as well.
        hasGap ||= text !== '' || (node instanceof Element && standsApart(node));
        continue;
      }
      // However many gaps came before, one blank is added, and none ahead of the first text. Two
      // paragraphs "one" and "two" become "one two", with the ranges 0 to 3 and 4 to 7.
      if (hasGap && length) {
        texts.push(' ');
        length += 1;
      }
      hasGap = false;
      parts.push({ start: length, end: length + text.length, parent: node.parentElement });
      texts.push(text);
      length += text.length;
    }
    const whole = texts.join('');
    // Plain words are escaped first, then their blanks are loosened: "1.5 kg" is searched as
    // 1\.5\s+kg.
    let expression: RegExp;
    try {
      // The page's source has line ends where its reader sees blanks.
      const source = regex ? pattern : pattern.replace(/[|\\{}()[\]^$+*?.]/g, '\\$&').replace(/\s+/g, '\\s+');
      // The loop below needs the g flag: without it exec would start from 0 each time and find the
      // same match without end.
      expression = new RegExp(source, caseSensitive ? 'g' : 'gi');
    } catch (error) {
      return failed(`Invalid regex pattern: ${message(error)}`);
    }
    const matches: PageSearchResult['matches'] = [];
    let total = 0;
    for (let match = expression.exec(whole); match; match = expression.exec(whole)) {
      total += 1;
      const [found] = match;
      // It would be found for ever.
      if (!found) expression.lastIndex += 1;
      // Later matches are still counted for the total, but no context or path is made for them.
      if (matches.length >= maxResults) continue;
      // With 150 characters of context, a match at position 10 starts its excerpt at 0 and gets no
      // leading dots.
      const from = Math.max(match.index - contextChars, 0);
      const to = Math.min(match.index + found.length + contextChars, whole.length);
      const position = match.index;
      // The path is that of the element in which the match begins, even if it runs on into others.
      // A match that begins on an added blank has an empty path.
      matches.push({
        match_text: found,
        context: (from > 0 ? '...' : '') + whole.slice(from, to) + (to < whole.length ? '...' : ''),
        element_path: pathOf(parts.find(({ start, end }) => position >= start && position < end)?.parent),
        char_position: position,
      });
    }
    return { matches, total, has_more: total > maxResults };
  } catch (error) {
    return failed(`search_page error: ${message(error)}`);
  }
}

export interface FindOptions {
  selector: string;
  attributes: readonly string[];
  maxResults: number;
  includeText: boolean;
}

/** Runs in a page and lists what a selector matches. */
export function findPageElements({ selector, attributes, maxResults, includeText }: FindOptions): PageFindResult {
  const failed = (error: string) => ({ error, elements: [], total: 0 });
  const message = (error: unknown) => String((error as Error)?.message || error);
  const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most)}...` : text);
  const shownValue = (element: Element, name: string) => {
    // The value of a password field is masked before it leaves the page. A field without that
    // attribute goes on and gives null.
    if (name.toLowerCase() === 'value' && element.matches('input[type=password i][value]')) return '***';
    // These two are read as properties to get the resolved address; if that is no string or empty,
    // the attribute is used as written.
    const resolved = name === 'src' || name === 'href' ? (element as unknown as Record<string, unknown>)[name] : '';
    return typeof resolved === 'string' && resolved ? resolved : element.getAttribute(name);
  };
  try {
    let found: Element[];
    try {
      found = [...document.querySelectorAll(selector)];
    } catch (error) {
      return failed(`Invalid CSS selector: ${message(error)}`);
    }
    const elements = found.slice(0, maxResults).map((element, index) => {
      const values = attributes.map((name) => [name, shownValue(element, name)] as const);
      // Null means that the element lacks the attribute. An empty one, such as disabled, stays in
      // the list.
      const attrs = values.filter((pair): pair is readonly [string, string] => pair[1] !== null);
      return {
        index,
        tag: element.tagName.toLowerCase(),
        ...(includeText && { text: cut((element.textContent ?? '').trim(), 300) }),
        ...(attributes.length && { attrs: Object.fromEntries(attrs.map(([name, value]) => [name, cut(value, 500)])) }),
        children_count: element.childElementCount,
      };
    });
    return { elements, total: found.length, showing: elements.length };
  } catch (error) {
    return failed(`find_elements error: ${message(error)}`);
  }
}
