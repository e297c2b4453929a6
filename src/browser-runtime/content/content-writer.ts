import type { CleanMarkdown } from './markdown-cleanup.js';

/** A tree whose content is written down, be it a live page or a capture of one. */
export interface ContentReader<Node> {
  /** "other" are comments and the like. */
  kind(node: Node): 'element' | 'text' | 'document' | 'fragment' | 'other';
  /** In lower case. */
  tag(element: Node): string;
  attributes(element: Node): readonly (readonly [name: string, value: string])[];
  /** Whether the user doesn't see the element, and so nothing in it. */
  isHidden(element: Node): boolean;
  /** What a text node says, its white space folded. */
  text(node: Node): string;
  /** The same as it stands. */
  rawText(node: Node): string;
  /** What Markdown is made of. */
  children(node: Node): readonly Node[];
  /** What HTML is made of, which may reach into frames and shadow trees that Markdown leaves out. */
  content(node: Node): readonly Node[];
  /** Of a node that begins a shadow tree. */
  shadowMode(node: Node): 'open' | 'closed' | null;
  /** How the page shows the element; empty when nothing tells. */
  display(element: Node): string;
  /** What stands before a list's item, as in "4."; null when nothing tells. */
  mark(item: Node): string | null;
  /** Words that are safe between the bars of a table. */
  cell(words: string): string;
  /** Where a link or a picture comes from, in full. */
  address(element: Node, attribute: 'href' | 'src'): string;
  /** For a link without any words. */
  plainAddress(link: Node): string;
}

/** A text that is written in pieces. */
type Written = Generator<void, string, void>;

/**
 * Writes what a page says as HTML or as Markdown. It also runs inside pages, so it uses nothing from outside its body.
 */
export function contentWriter<Node>(
  reader: ContentReader<Node>,
  { extractLinks, extractImages }: { extractLinks: boolean; extractImages: boolean },
) {
  const skipped = new Set(['script', 'style', 'head', 'meta', 'link', 'title', 'noscript']);
  const empty = new Set('area base br col embed hr img input link meta param source track wbr'.split(' '));
  const blocks = new Set(
    (
      'p div section article main header footer aside nav ' +
      'address blockquote dd details dl dt fieldset figcaption figure form legend summary'
    ).split(' '),
  );

  /** Those that stand among words, where no style tells. */
  const phrasing = new Set(
    'a abbr b bdi bdo cite code del dfn em font i ins kbd label mark q ruby s samp small span strong sub sup time u var wbr'.split(
      ' ',
    ),
  );

  const fold = (text: string) => text.replace(/\s+/g, ' ').trim();
  const isElement = (node: Node) => reader.kind(node) === 'element';
  const isTag = (node: Node, ...tags: string[]) => isElement(node) && tags.includes(reader.tag(node));
  const attribute = (element: Node, wanted: string) =>
    reader.attributes(element).find(([name]) => name === wanted)?.[1] ?? '';
  const isLeftOut = (element: Node) => skipped.has(reader.tag(element)) || reader.isHidden(element);
  /** Whether a reader sees a gap or a new line between the element and the words beside it. */
  const standsApart = (node: Node) => {
    if (!isElement(node)) return false;
    if (reader.tag(node) === 'button') return true;
    const display = reader.display(node);
    return display ? !/^(?:inline|contents|ruby|none)/.test(display) : !phrasing.has(reader.tag(node));
  };

  /**
   * The HTML parser nests no deeper. Scripts do, and then the outer elements give their place to what they hold, or the
   * stack would not reach.
   */
  const deepest = 512;
  type ChildrenOf = (node: Node) => readonly Node[];
  function* withinReach(childrenOf: ChildrenOf, top: Node): Generator<void, ChildrenOf, void> {
    const ordered = [top];
    const parents = [-1];
    for (let at = 0; at < ordered.length; at++) {
      if (at % 1024 === 1023) yield;
      for (const child of childrenOf(ordered[at]!)) {
        ordered.push(child);
        parents.push(at);
      }
    }
    const heights = new Uint32Array(ordered.length);
    const replaced = new Set<Node>();
    for (let at = ordered.length - 1; at > 0; at--) {
      const parent = parents[at]!;
      heights[parent] = Math.max(heights[parent]!, heights[at]! + 1);
      if (heights[at]! >= deepest) replaced.add(ordered[at]!);
    }
    if (!replaced.size) return childrenOf;
    return (node: Node) => {
      const found: Node[] = [];
      const open: Node[] = [];
      const look = (children: readonly Node[]) => {
        for (let at = children.length - 1; at >= 0; at--) open.push(children[at]!);
      };
      look(childrenOf(node));
      for (let child = open.pop(); child; child = open.pop()) {
        if (!replaced.has(child)) found.push(child);
        else if (!isElement(child) || !isLeftOut(child)) look(childrenOf(child));
      }
      return found;
    };
  }
  let childrenOf = reader.children;
  let contentOf = reader.content;

  /** Applications keep their state in such elements. */
  const isNoisyCode = (element: Node) =>
    reader.tag(element) === 'code' &&
    (/display:none/i.test(attribute(element, 'style').replace(/\s+/g, '')) ||
      /bpr-guid|data|state/i.test(attribute(element, 'id')));
  const isInlinePicture = (address: string) => address.startsWith('data:image/');

  const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;');
  const escapeValue = (text: string) => escapeText(text).replace(/"/g, '&quot;').replace(/'/g, '&#x27;');

  let steps = 0;
  /** Whether others should have their turn. */
  const isLong = () => {
    steps += 1;
    return steps % 64 === 0;
  };

  /** Without a sign it would be read as further digits. */
  const isPower = (node: Node) => {
    const [text, more] = isTag(node, 'sup') ? reader.children(node) : [];
    return text && !more && reader.kind(text) === 'text' && /^\s*[-−+]?(?:\d+|[a-z])\s*$/i.test(reader.text(text));
  };

  /** What the text nodes say, with a gap wherever the page has one. */
  function* textIn(top: Node, read: (node: Node) => string, gap: string): Written {
    const parts: string[] = [];
    let last = gap;
    const add = (text: string) => {
      if (text) last = text.at(-1)!;
      parts.push(text);
    };
    /** Null ends what stands apart. */
    const open: (Node | null)[] = [top];
    while (open.length) {
      if (isLong()) yield;
      const node = open.pop()!;
      if (node !== null && reader.kind(node) === 'text') add(read(node));
      else if (node !== null && isTag(node, 'br')) add(gap);
      else if (node === null || !isElement(node) || !isLeftOut(node)) {
        const isApart = node === null || standsApart(node);
        if (isApart && last !== gap) add(gap);
        if (node !== null && isPower(node)) add('^');
        if (node === null) continue;
        if (isApart) open.push(null);
        const children = reader.children(node);
        for (let at = children.length - 1; at >= 0; at--) open.push(children[at]!);
      }
    }
    return parts.join('');
  }
  function* wordsIn(node: Node): Written {
    return fold(yield* textIn(node, reader.text, ' '));
  }
  function* linesIn(node: Node): Written {
    const text = yield* textIn(node, reader.rawText, '\n');
    return text
      .replace(/\r\n?/g, '\n')
      .replace(/[ \t]+\n/g, '\n')
      .replace(/^\n+/, '')
      .trimEnd();
  }

  function* html(node: Node, isVerbatim = false): Written {
    if (isLong()) yield;
    const kind = reader.kind(node);
    if (kind === 'other') return '';
    const mode = reader.shadowMode(node);
    if (kind === 'fragment' && !mode) return '';
    const written = yield* kind === 'element' ? elementHtml(node, isVerbatim) : allHtml(contentOf(node), isVerbatim);
    return mode && (written || kind !== 'element') ? `<template shadowroot="${mode}">${written}</template>` : written;
  }
  function* allHtml(nodes: readonly Node[], isVerbatim = false): Written {
    let text = '';
    for (const node of nodes) {
      if (reader.kind(node) === 'text') text += escapeText(isVerbatim ? reader.rawText(node) : reader.text(node));
      else text += yield* html(node, isVerbatim);
    }
    return text;
  }

  function* elementHtml(element: Node, isVerbatim: boolean): Written {
    const tag = reader.tag(element);
    if (isLeftOut(element) || isNoisyCode(element)) return '';
    if (tag === 'img' && isInlinePicture(attribute(element, 'src'))) return '';
    let start = `<${tag}`;
    for (const [name, value] of reader.attributes(element)) {
      if (name.startsWith('data-') || (name === 'href' && !extractLinks)) continue;
      if (name === 'src' && tag === 'img' && !extractImages) continue;
      start += value === '' ? ` ${name}` : ` ${name}="${escapeValue(value)}"`;
    }
    if (empty.has(tag)) return `${start} />`;
    const isPre = isVerbatim || tag === 'pre';
    const content = yield* tag === 'table' ? tableHtml(element) : allHtml(contentOf(element), isPre);
    return `${start}>${content}</${tag}>`;
  }

  /** A table whose first row is a head gets one, also where the page has none. */
  function* tableHtml(table: Node): Written {
    const nodes = contentOf(table);
    const children = nodes.filter(isElement);
    const isHead = (row: Node | undefined): row is Node =>
      row !== undefined && contentOf(row).some((cell) => isTag(cell, 'th'));
    if (!children.length || children.some((child) => isTag(child, 'thead'))) return yield* allHtml(nodes);
    if (children.length === 1 && isTag(children[0]!, 'tbody')) {
      const [first, ...rest] = contentOf(children[0]!).filter(isElement);
      if (isHead(first)) return `<thead>${yield* html(first)}</thead><tbody>${yield* allHtml(rest)}</tbody>`;
    }
    const at = children.findIndex((child) => isTag(child, 'tr'));
    const head = children[at];
    if (!isHead(head)) return yield* allHtml(nodes);
    const rest = children.slice(at + 1);
    const needsBody = rest.length > 0 && !children.some((child) => isTag(child, 'tbody'));
    const start = `${yield* allHtml(children.slice(0, at))}<thead>${yield* html(head)}</thead>`;
    const body = yield* allHtml(rest);
    return start + (needsBody ? `<tbody>${body}</tbody>` : body);
  }

  const normalise = (text: string) =>
    text
      .replace(/\r/g, '')
      .replace(/\n{3,}/g, '\n\n')
      .trim();
  function* allMarkdown(nodes: readonly Node[], depth: number): Written {
    // Kept apart until the end: in one growing text, each look at its last letter would copy the whole of it.
    const parts: string[] = [];
    for (const node of nodes) {
      let text = reader.kind(node) === 'text' ? reader.text(node) : yield* markdown(node, depth);
      if (!text) continue;
      const last = parts.at(-1)?.slice(-1) ?? '';
      const isBlock = isTag(node, ...blocks);
      if (!isBlock && standsApart(node)) text = text.replace(/^(?=\S)/, ' ').replace(/\S$/, '$& ');
      if (last && last !== '\n' && (isBlock || text.startsWith('\n'))) {
        while (parts.length && !parts.at(-1)!.trim()) parts.pop();
        parts.push(`${parts.pop()?.trimEnd() ?? ''}\n`);
      }
      // Blanks between two blocks, or beside one another, are only how the page's source is laid out.
      if (/\s/.test(last)) text = text.replace(/^ +/, '');
      if (text) parts.push(text);
    }
    return parts.join('');
  }
  /** An item is one line, but for code, tables and further lists in it: they would be worth nothing there. */
  const itemOf = (text: string, depth: number) => {
    let item = '';
    let isCode = false;
    let isAlone = false;
    for (const line of text.split('\n')) {
      if (!isCode && !line.trim()) continue;
      const wasAlone = isAlone;
      const isFence = line === '```';
      isAlone = isCode || isFence || /^ *(?:[-|]|#+|\d+\.) /.test(line);
      // The first of a list may have lost its place with the blanks around it.
      const isFirst = !isCode && /^(?:-|\d+\.) /.test(line);
      item += isAlone ? `\n${isFirst ? '  '.repeat(depth) : ''}${line}` : (wasAlone ? '\n' : item && ' ') + line.trim();
      if (isFence) isCode = !isCode;
    }
    return item;
  };
  const inline = (text: string) =>
    normalise(text)
      .replace(/```\n(.*)\n```/g, '`$1`')
      .replace(/\n+/g, ' ')
      .trim();
  /** Blanks at the ends belong to the sentence, not to what is marked in it. */
  const within = (text: string, written: string) => {
    if (!written) return text && ' ';
    return (/^\s/.test(text) ? ' ' : '') + written + (/\s$/.test(text) ? ' ' : '');
  };

  function* markdown(node: Node, depth = 0): Written {
    if (isLong()) yield;
    const kind = reader.kind(node);
    if (kind === 'other') return '';
    const children = childrenOf(node);
    if (kind !== 'element') return yield* allMarkdown(children, depth);
    if (isLeftOut(node)) return '';
    const tag = reader.tag(node);
    if (tag === 'br') return '\n';
    if (tag === 'pre') {
      const lines = yield* linesIn(node);
      return lines && `\n\`\`\`\n${lines}\n\`\`\`\n\n`;
    }
    if (tag === 'code') {
      const code = isNoisyCode(node) ? '' : yield* textIn(node, reader.text, ' ');
      return within(code, code.trim() && `\`${fold(code)}\``);
    }
    if (tag === 'ul' || tag === 'ol') return yield* listMarkdown(node, depth);
    if (tag === 'table') return yield* holdsTable(node) ? layoutMarkdown(node, depth) : tableMarkdown(node);
    if (tag === 'img') return pictureMarkdown(node);
    const text = yield* allMarkdown(children, depth);
    if (/^h[1-6]$/.test(tag)) {
      const title = inline(text) || (yield* wordsIn(node));
      return title && `\n${'#'.repeat(Number(tag[1]))} ${title}\n\n`;
    }
    // An anchor may hold whole chapters: pages that were XML once leave it open.
    const address = tag === 'a' && reader.address(node, 'href');
    if (address) {
      const label = inline(text) || (yield* wordsIn(node)) || reader.plainAddress(node);
      return within(text, extractLinks ? `[${label}](${address})` : label);
    }
    const mark = { strong: '**', b: '**', em: '*', i: '*' }[tag];
    if (mark) {
      const words = inline(text);
      return within(text, words && mark + words + mark);
    }
    if (!blocks.has(tag)) return isPower(node) ? `^${text}` : text;
    const block = normalise(text);
    return block && `${block}\n\n`;
  }

  const pictureMarkdown = (picture: Node): string => {
    const name = fold(attribute(picture, 'alt'));
    if (!extractImages) return name;
    const address = reader.address(picture, 'src');
    return address && !isInlinePicture(address) ? `![${name || 'image'}](${address})` : name || 'image';
  };

  function* listMarkdown(list: Node, depth: number): Written {
    const isList = (node: Node) => isTag(node, 'ul', 'ol');
    let text = '\n';
    let number = 0;
    for (const item of childrenOf(list).filter(isElement)) {
      if (!isTag(item, 'li')) {
        text += yield* markdown(item, depth);
        continue;
      }
      if (isLeftOut(item)) continue;
      const parts = childrenOf(item);
      const own = parts.filter((part) => !isList(part));
      const words = itemOf(yield* allMarkdown(own, depth + 1), depth + 1);
      let nested = '';
      for (const part of parts.filter(isList)) nested += (yield* markdown(part, depth + 1)).replace(/^\n+/, '');
      // A capture doesn't always tell what is hidden, but then there are no words.
      if (!words && !nested) continue;
      const shown = reader.mark(item);
      number = Number.parseInt(shown ?? '', 10) || number + 1;
      const mark = isTag(list, 'ol') && shown !== '' ? `${number}. ` : '- ';
      text += `${'  '.repeat(depth)}${mark}${words}\n${nested}`;
    }
    return `${text}\n`;
  }

  const rowsIn = (node: Node): Node[] =>
    childrenOf(node).flatMap((child) => (isTag(child, 'tr') ? [child] : isTag(child, 'table') ? [] : rowsIn(child)));
  const holdsTable = (node: Node): boolean =>
    childrenOf(node).some((child) => isElement(child) && (isTag(child, 'table') || holdsTable(child)));

  /** Old pages are laid out by tables, which have whole articles in one cell. */
  function* layoutMarkdown(table: Node, depth: number): Written {
    let text = '\n';
    for (const cell of rowsIn(table).flatMap(childrenOf).filter(isElement)) {
      const part = isLeftOut(cell) ? '' : normalise(yield* allMarkdown(childrenOf(cell), depth));
      text += part && `${part}\n\n`;
    }
    return text;
  }

  const holdsLink = (node: Node): boolean =>
    childrenOf(node).some((child) => isElement(child) && (isTag(child, 'a') || holdsLink(child)));
  const spanOf = (cell: Node, name: 'colspan' | 'rowspan') =>
    Math.max(Number.parseInt(attribute(cell, name), 10) || 1, 1);
  function* tableMarkdown(table: Node): Written {
    const found = rowsIn(table)
      .map((row) => childrenOf(row).filter(isElement))
      .filter((cells) => cells.length);
    if (!found.length) return '';
    const columns = found.reduce((most, { length }) => Math.max(most, length), 0);
    const rows: string[][] = [];
    /** How many more rows the last cell of each column stands in. */
    const below: number[] = [];
    for (const cells of found) {
      const row: string[] = [];
      const skipTaken = () => {
        for (; row.length < columns && below[row.length]; row.push('')) below[row.length]! -= 1;
      };
      for (const cell of cells) {
        skipTaken();
        // Some titles are said to be a hundred columns wide.
        const end = Math.min(row.length + spanOf(cell, 'colspan'), Math.max(columns, row.length + 1));
        const withLinks = extractLinks && holdsLink(cell);
        const words = reader.cell(withLinks ? inline(yield* markdown(cell)) : yield* wordsIn(cell));
        for (let text = words; row.length < end; text = '') {
          below[row.length] = spanOf(cell, 'rowspan') - 1;
          row.push(text);
        }
      }
      skipTaken();
      rows.push(row);
    }
    const width = rows.reduce((most, { length }) => Math.max(most, length), 0);
    const line = (cells: string[]) => `| ${[...cells, ...Array(width - cells.length).fill('')].join(' | ')} |`;
    const lines = rows.map(line);
    if (lines.length > 1) lines.splice(1, 0, line(Array(width).fill('---')));
    const caption = childrenOf(table).find((child) => isTag(child, 'caption'));
    const title = caption ? yield* wordsIn(caption) : '';
    return `\n${title && `${title}\n`}${lines.join('\n')}\n\n`;
  }

  /** The content in the format that is wanted, and the sizes of all. */
  const result = <Format extends string>(
    format: Format,
    { html, text, markdown }: { html: string; text: string; markdown: CleanMarkdown },
    facts: object,
  ) => {
    const content = format === 'html' ? html : format === 'text' ? text : markdown.content;
    const stats = {
      ...facts,
      htmlChars: html.length,
      markdownChars: markdown.content.length,
      filteredCharsRemoved: markdown.filteredCharsRemoved,
      textChars: text.length,
      contentChars: content.length,
      extractLinks,
      extractImages,
    };
    return { ok: true, format, content, stats };
  };

  return {
    *html(node: Node): Written {
      contentOf = yield* withinReach(reader.content, node);
      return yield* html(node);
    },
    *markdown(node: Node): Written {
      childrenOf = yield* withinReach(reader.children, node);
      return yield* markdown(node);
    },
    words: wordsIn,
    normalise,
    fold,
    result,
  };
}
