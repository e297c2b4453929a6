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
  /** All words in an element, but for those in elements that are left out, where the reader can tell. */
  allText(element: Node, isLeftOut: (element: Node) => boolean): string;
  /** The same with its lines and blanks. */
  lines(element: Node, isLeftOut: (element: Node) => boolean): string;
  /** Of a table's cell, safe between the bars. */
  cell(element: Node, isLeftOut: (element: Node) => boolean): string;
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

  const fold = (text: string) => text.replace(/\s+/g, ' ').trim();
  const isElement = (node: Node) => reader.kind(node) === 'element';
  const isTag = (node: Node, ...tags: string[]) => isElement(node) && tags.includes(reader.tag(node));
  const attribute = (element: Node, wanted: string) =>
    reader.attributes(element).find(([name]) => name === wanted)?.[1] ?? '';
  const isLeftOut = (element: Node) => skipped.has(reader.tag(element)) || reader.isHidden(element);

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
      const isText = reader.kind(node) === 'text';
      const text = isText ? reader.text(node) : yield* markdown(node, depth);
      const last = parts.at(-1)?.slice(-1) ?? '';
      let next = text;
      // Blanks between two blocks, or beside one another, are only how the page's source is laid out.
      if (isText) next = /\s/.test(last) ? text.trimStart() : text;
      else if (text && last && last !== '\n' && isTag(node, ...blocks)) {
        while (parts.length && !parts.at(-1)!.trim()) parts.pop();
        parts.push(`${parts.pop()?.trimEnd() ?? ''}\n`);
      }
      if (next) parts.push(next);
    }
    return parts.join('');
  }
  /** Code would be worth nothing in one line. */
  const itemOf = (text: string) => {
    const parts = text.split(/(?:^|\n)(```\n[\s\S]*?\n```)(?=\n|$)/);
    const lines = parts.map((part, at) => (at % 2 ? part : part.replace(/\n+/g, ' ').trim()));
    return lines.filter((line, at) => line || (at === 0 && parts.length > 1)).join('\n');
  };
  function* inline(nodes: readonly Node[], depth: number): Written {
    return normalise(yield* allMarkdown(nodes, depth))
      .replace(/\n+/g, ' ')
      .trim();
  }

  function* markdown(node: Node, depth = 0): Written {
    if (isLong()) yield;
    const kind = reader.kind(node);
    if (kind === 'other') return '';
    const children = childrenOf(node);
    if (kind !== 'element') return yield* allMarkdown(children, depth);
    if (isLeftOut(node)) return '';
    const tag = reader.tag(node);
    const words = function* (): Written {
      return (yield* inline(children, depth)) || fold(reader.allText(node, isLeftOut));
    };
    if (/^h[1-6]$/.test(tag)) {
      const title = yield* words();
      return title && `\n${'#'.repeat(Number(tag[1]))} ${title}\n\n`;
    }
    if (tag === 'br') return '\n';
    if (tag === 'pre') return `\n\`\`\`\n${reader.lines(node, isLeftOut)}\n\`\`\`\n\n`;
    if (tag === 'code') return isNoisyCode(node) ? '' : `\`${fold(reader.allText(node, isLeftOut))}\``;
    if (tag === 'ul' || tag === 'ol') return yield* listMarkdown(node, depth);
    if (tag === 'table') return yield* holdsTable(node) ? layoutMarkdown(node, depth) : tableMarkdown(node);
    if (tag === 'img') return pictureMarkdown(node);
    if (tag === 'a') {
      const label = (yield* words()) || reader.plainAddress(node);
      const address = reader.address(node, 'href');
      return extractLinks && address ? `[${label}](${address})` : label;
    }
    const mark = { strong: '**', b: '**', em: '*', i: '*' }[tag];
    if (mark) {
      const marked = yield* inline(children, depth);
      return marked && mark + marked + mark;
    }
    const text = yield* allMarkdown(children, depth);
    if (!blocks.has(tag)) return text;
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
      const words = itemOf(normalise(yield* allMarkdown(own, depth + 1)));
      let nested = '';
      for (const part of parts.filter(isList)) nested += (yield* markdown(part, depth + 1)).replace(/^\n+/, '');
      // A capture doesn't always tell what is hidden, but then there are no words.
      if (!words && !nested) continue;
      number += 1;
      const mark = isTag(list, 'ol') ? `${number}. ` : '- ';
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

  function* tableMarkdown(table: Node): Written {
    const rows: string[][] = [];
    for (const row of rowsIn(table)) {
      if (isLong()) yield;
      const cells = childrenOf(row).filter(isElement);
      if (cells.length) rows.push(cells.map((cell) => reader.cell(cell, isLeftOut)));
    }
    if (!rows.length) return '';
    const width = Math.max(...rows.map((cells) => cells.length));
    const line = (cells: string[]) => `| ${[...cells, ...Array(width - cells.length).fill('')].join(' | ')} |`;
    const lines = rows.map(line);
    if (lines.length > 1) lines.splice(1, 0, line(Array(width).fill('---')));
    const caption = childrenOf(table).find((child) => isTag(child, 'caption'));
    const title = caption && !isLeftOut(caption) ? fold(reader.allText(caption, isLeftOut)) : '';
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
    isLeftOut,
    normalise,
    fold,
    result,
  };
}
