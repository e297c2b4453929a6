/*
 * Reads a live document from inside the page and returns it as html, markdown and plain text
 * bundled into one result for the asked format. The writer touches the tree only through the
 * reader object built here, so everything that depends on the DOM, on computed style or on frames
 * sits in that adapter. The helpers come in as arguments and the imports are types only, because
 * the function has to work from its own source inside the page. Whatever is thrown on the way
 * becomes a result with ok false instead of a rejected call.
 */
import type { atOnce } from '../../base/turns.js';
import type { ContentReader, contentWriter } from './content-writer.js';
import type { preprocessMarkdownContent } from './markdown-cleanup.js';
import type { ContentFormat, PageContentResult } from './page-content.js';

/** Runs in a page and writes down what it says. */
export function extractPageContent(
  format: ContentFormat,
  extractLinks: boolean,
  extractImages: boolean,
  makeWriter: typeof contentWriter,
  clean: typeof preprocessMarkdownContent,
  whole: typeof atOnce,
): PageContentResult {
  const fold = (text: string | null) => (text ?? '').replace(/\s+/g, ' ').trim();
  // The keys are the DOM's nodeType numbers. A type that isn't listed, such as a comment with 8,
  // is read as 'other'.
  const kinds: Record<number, ReturnType<ContentReader<Node>['kind']>> = {
    1: 'element',
    3: 'text',
    9: 'document',
    11: 'fragment',
  };
  // Null means that there is no inner document to read: the node is no frame, or the page may not
  // reach into it. The caller then falls back on the node's own children.
  const contentDocument = (node: Node): Document | null => {
    if (!/^i?frame$/i.test(node.nodeName)) return null;
    try {
      return (node as HTMLIFrameElement).contentDocument;
    } catch {
      return null;
    }
  };
  const reader: ContentReader<Node> = {
    kind: (node) => kinds[node.nodeType] ?? 'other',
    tag: (element) => (element as Element).tagName.toLowerCase(),
    attributes: (element) => [...(element as Element).attributes].map(({ name, value }) => [name, value]),
    // An element whose style can't be computed counts as visible, so a failure here never loses
    // text.
    isHidden: (element) => {
      const { hidden } = element as HTMLElement;
      if (hidden || (element as Element).getAttribute('aria-hidden') === 'true') return true;
      try {
        const { display, visibility, opacity } = getComputedStyle(element as Element);
        // The string "0" is truthy and so reaches Number and hides the element, while an empty
        // opacity is taken as 1.
        return display === 'none' || visibility === 'hidden' || Number(opacity || 1) === 0;
      } catch {
        return false;
      }
    },
    text: (node) => (node.nodeValue ?? '').replace(/\s+/g, ' '),
    rawText: (node) => node.nodeValue ?? '',
    children: (node) => [...node.childNodes],
    // Unlike children, this crosses borders: a reachable frame gives the nodes of its document,
    // and an open shadow root comes before the element's own children.
    content: (node) => {
      const { shadowRoot } = node as Element;
      const children = [...(contentDocument(node) ?? node).childNodes];
      return shadowRoot ? [shadowRoot, ...children] : children;
    },
    shadowMode: (node) => (node instanceof ShadowRoot ? 'open' : null),
    display: (element) => getComputedStyle(element as Element).display,
    mark: (item) => {
      const { display, listStyleType } = getComputedStyle(item as Element);
      return display === 'list-item' && listStyleType !== 'none' ? null : '';
    },
    // A bare pipe would end the cell of a markdown table, so a|b is written as a\|b.
    cell: (words) => words.replace(/\|/g, '\\|'),
    // The property gives the address resolved against the page. Where it is empty or no string, as
    // the href object of an SVG link, the attribute is taken as written.
    address: (element, attribute) => {
      const resolved: unknown = (element as HTMLAnchorElement & HTMLImageElement)[attribute];
      return typeof resolved === 'string' && resolved ? resolved : ((element as Element).getAttribute(attribute) ?? '');
    },
    plainAddress: (link) => (link as Element).getAttribute('href') ?? '',
  };
  try {
    const root = document.body ?? document.documentElement ?? document;
    const writer = makeWriter(reader, { extractLinks, extractImages });
    const html = whole(writer.html(document));
    const markdown = clean(writer.normalise(whole(writer.markdown(root))));
    // innerText leaves out what isn't rendered; textContent steps in when that gives nothing.
    const text = fold((root as HTMLElement).innerText || root.textContent);
    return writer.result(format, { html, text, markdown }, { url: location.href, title: document.title || '' });
  } catch (error) {
    const reason = String((error as Error)?.message || error);
    return { ok: false, content: '', stats: {}, error: `page content extraction error: ${reason}` };
  }
}
