import { atOnce, type Pieces } from '../../base/turns.js';
import { isCssHiddenNode, logicalChildrenFor, type SnapshotDocumentRoot, type SnapshotNode } from '../dom/index.js';
import { isQuorOverlayNode } from '../dom/quor-overlay.js';
import { type ContentReader, contentWriter } from './content-writer.js';
import { preprocessMarkdownContent } from './markdown-cleanup.js';
import type { PageContentResult } from './page-content.js';

type ContentNode = SnapshotNode | SnapshotDocumentRoot;

export interface SnapshotContentOptions {
  format?: string;
  extractLinks?: boolean;
  extractImages?: boolean;
}

const KINDS = new Map<number | undefined, ReturnType<ContentReader<ContentNode>['kind']>>([
  [1, 'element'],
  [3, 'text'],
  [9, 'document'],
  [11, 'fragment'],
]);

/** Writes down what a captured page says, closed shadow trees and the documents of its frames included. */
export function* serializeSnapshotContent(
  roots: readonly (ContentNode | null | undefined)[] | ContentNode | null | undefined,
  { format = 'markdown', extractLinks = false, extractImages = false }: SnapshotContentOptions = {},
): Pieces<PageContentResult> {
  const documents = [roots].flat().filter((root): root is ContentNode => Boolean(root));
  if (!documents.length) return { ok: false, error: 'no snapshot roots', content: '', stats: {} };
  const writer = contentWriter(snapshotReader, { extractLinks, extractImages });
  const forms: Record<'html' | 'markdown' | 'text', string[]> = { html: [], markdown: [], text: [] };
  for (const document of documents) {
    const body = firstBody(document);
    forms.html.push(yield* writer.html(document));
    forms.markdown.push(yield* writer.markdown(body));
    forms.text.push(yield* wordsIn(body, writer.isLeftOut));
  }
  const written = writer.normalise(forms.markdown.join('\n'));
  yield;
  const markdown = preprocessMarkdownContent(written);
  yield;
  const text = writer.fold(forms.text.join(' '));
  yield;
  const facts = { documentCount: documents.length, url: documents[0]!.documentUrl ?? '' };
  return writer.result(format, { html: forms.html.join(''), text, markdown }, facts);
}

const snapshotReader: ContentReader<ContentNode> = {
  // The capture gives what styles add to an element, a list's marks for example, as elements of such names.
  kind: ({ nodeType, tag }) => (tag.startsWith('::') ? 'other' : (KINDS.get(nodeType) ?? 'other')),
  tag: ({ tag }) => tag,
  attributes: (node) => Object.entries('attributes' in node ? node.attributes : {}),
  isHidden,
  text: textOf,
  rawText: rawTextOf,
  children: logicalChildrenFor,
  content: logicalChildrenFor,
  shadowMode: (node) => {
    if (!('shadowRootType' in node) || !node.shadowRootType) return null;
    // Captures put the type on every node of the tree, not only on those that begin it.
    if (node.parent?.shadowRootType === node.shadowRootType) return null;
    return node.shadowRootType.toLowerCase() === 'closed' ? 'closed' : 'open';
  },
  allText: wordsOf,
  lines: (element, isLeftOut) =>
    atOnce(textIn(element, isLeftOut, rawTextOf))
      .replace(/\r\n?/g, '\n')
      .replace(/[ \t]+\n/g, '\n')
      .trim(),
  cell: (element, isLeftOut) =>
    wordsOf(element, isLeftOut).replace(/\s+/g, ' ').trim().replace(/\\/g, '\\\\').replace(/\|/g, '\\|'),
  address: (element, attribute) => resolved(element as SnapshotNode, attribute),
  plainAddress: (link) => resolved(link as SnapshotNode, 'href'),
};

function isHidden(node: ContentNode): boolean {
  if (node.nodeType !== 1 || !('attributes' in node)) return false;
  const { attributes } = node;
  if (attributes.hidden !== undefined || attributes['aria-hidden'] === 'true') return true;
  return isCssHiddenNode(node) || isQuorOverlayNode(node);
}

/** Keeps a blank at either end, or words would grow together with those of the elements beside them. */
function textOf(node: ContentNode): string {
  if (!('rawText' in node)) return '';
  return isShown(node) ? node.rawText.replace(/\s+/g, ' ') || node.text : '';
}

function isShown(node: SnapshotNode): boolean {
  return node.text !== '' || !node.rawText.trim() || isNotLaidOut(node);
}

/** Chromium leaves out what lies far below in long pages that allow it. Only then has a text no words but a value. */
function isNotLaidOut(node: SnapshotNode): boolean {
  let box = node.parent;
  while (box && !box.rect) box = box.parent;
  return box?.computedStyles['content-visibility'] === 'auto';
}

type Test = (element: ContentNode) => boolean;

/** What the text nodes say, but for those in elements that are left out. */
function* textIn(top: ContentNode, isLeftOut: Test, read: (node: ContentNode) => string): Pieces<string> {
  const texts: string[] = [];
  const open = [top];
  for (let node = open.pop(); node; node = open.pop()) {
    if (texts.length % 256 === 255) yield;
    if (node.nodeType === 3) texts.push(read(node));
    else if (node.nodeType !== 1 || !isLeftOut(node)) {
      const children = logicalChildrenFor(node);
      for (let at = children.length - 1; at >= 0; at--) open.push(children[at]!);
    }
  }
  return texts.join('');
}

function wordsIn(node: ContentNode, isLeftOut: Test): Pieces<string> {
  return textIn(node, isLeftOut, (text) => `${textOf(text)} `);
}

function wordsOf(node: ContentNode, isLeftOut: Test): string {
  return atOnce(wordsIn(node, isLeftOut));
}

function rawTextOf(node: ContentNode): string {
  return 'rawText' in node && isShown(node) ? node.rawText || node.text : '';
}

function resolved({ attributes, documentUrl }: SnapshotNode, attribute: string): string {
  const address = attributes[attribute] ?? '';
  return address && documentUrl && URL.canParse(address, documentUrl) ? new URL(address, documentUrl).href : address;
}

/** The nearest to the root. Old pages are a set of frames instead. */
function firstBody(root: ContentNode): ContentNode {
  for (let level: readonly ContentNode[] = [root]; level.length; level = level.flatMap(logicalChildrenFor)) {
    const body = level.find(({ tag }) => tag === 'body' || tag === 'frameset');
    if (body) return body;
  }
  return root;
}
