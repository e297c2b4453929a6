import type { Pieces } from '../../base/turns.js';
import { isCssHiddenNode, logicalChildrenFor, type SnapshotDocumentRoot, type SnapshotNode } from '../dom/index.js';
import { isQuorOverlayNode } from '../dom/quor-overlay.js';
import { type ContentReader, contentWriter } from './content-writer.js';
import { preprocessMarkdownContent } from './markdown-cleanup.js';
import type { PageContentResult } from './page-content.js';

type ContentNode = SnapshotNode | SnapshotDocumentRoot;

const BOXLESS = new Set(
  'annotation area base br col colgroup head html input link meta optgroup option param source title track wbr'.split(
    ' ',
  ),
);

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
    forms.markdown.push((yield* writer.markdown(body)).trim());
    forms.text.push(yield* writer.words(body));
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
  children: wordsOfFormula,
  content: logicalChildrenFor,
  shadowMode: (node) => {
    if (!('shadowRootType' in node) || !node.shadowRootType) return null;
    // Captures put the type on every node of the tree, not only on those that begin it.
    if (node.parent?.shadowRootType === node.shadowRootType) return null;
    return node.shadowRootType.toLowerCase() === 'closed' ? 'closed' : 'open';
  },
  display: (node) => ('computedStyles' in node && node.computedStyles.display) || '',
  mark: (item) => {
    if (!hasBox(item as SnapshotNode)) return null;
    return (item as SnapshotNode).children.find(({ tag }) => tag === '::marker')?.text ?? '';
  },
  cell: (words) => words.replace(/\\/g, '\\\\').replace(/\|/g, '\\|'),
  address: (element, attribute) => resolved(element as SnapshotNode, attribute),
  plainAddress: (link) => resolved(link as SnapshotNode, 'href'),
};

function isHidden(node: ContentNode): boolean {
  if (node.nodeType !== 1 || !('attributes' in node)) return false;
  const { attributes } = node;
  if (attributes.hidden !== undefined || attributes['aria-hidden'] === 'true') return true;
  return isCssHiddenNode(node) || isQuorOverlayNode(node) || isUnrendered(node);
}

const hasBox = ({ computedStyles }: SnapshotNode) => computedStyles.display !== undefined;

/** The styles of what is not displayed are missing, as its box is. Some elements never have one of their own. */
function isUnrendered(node: SnapshotNode): boolean {
  if (hasBox(node) || BOXLESS.has(node.tag) || holdsBox(node)) return false;
  const around = boxAround(node);
  return around !== null && around.computedStyles['content-visibility'] !== 'auto';
}

/** As far as it has been looked up: a script can nest elements so deep that to look again in each would take for ever. */
const boxHolders = new WeakMap<SnapshotNode, boolean>();

function holdsBox(top: SnapshotNode): boolean {
  const known = boxHolders.get(top);
  if (known !== undefined) return known;
  const seen = [...top.children];
  for (const node of seen) {
    if (hasBox(node)) {
      for (let outer = node.parent; outer && !boxHolders.get(outer); outer = outer.parent) boxHolders.set(outer, true);
      return true;
    }
    for (const child of node.children) seen.push(child);
  }
  for (const node of [top, ...seen]) boxHolders.set(node, false);
  return false;
}

function boxAround(node: SnapshotNode): SnapshotNode | null {
  let box = node.parent;
  while (box && !hasBox(box)) box = box.parent;
  return box;
}

/** Keeps a blank at either end, or words would grow together with those of the elements beside them. */
function textOf(node: ContentNode): string {
  if (!('rawText' in node)) return '';
  return isShown(node) ? node.rawText.replace(/\s+/g, ' ') || node.text : '';
}

function isShown(node: SnapshotNode): boolean {
  return node.text !== '' || !node.rawText.trim() || isNotLaidOut(node) || node.parent?.tag === 'annotation';
}

/** A formula's signs alone don't tell a fraction from a product, but many pages have its source beside them. */
function wordsOfFormula(node: ContentNode): readonly SnapshotNode[] {
  const children = logicalChildrenFor(node);
  if (node.tag !== 'semantics') return children;
  const source = children.filter(
    ({ tag, attributes }) => tag === 'annotation' && /tex/i.test(attributes.encoding ?? ''),
  );
  return source.length ? source : children.filter(({ tag }) => tag !== 'annotation');
}

/** Chromium leaves out what lies far below in long pages that allow it. Only then has a text no words but a value. */
function isNotLaidOut(node: SnapshotNode): boolean {
  return boxAround(node)?.computedStyles['content-visibility'] === 'auto';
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
