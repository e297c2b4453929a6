/*
 * Turns snapshot nodes into lines of text, one for each element worth showing. shouldDisplayNode
 * judges a node by its own flags and hasDisplayDescendant collects the marks of its children; both
 * results must be stored on the nodes before ENHANCED_FORMAT is used. Its formOf then reads
 * nothing but those marks, and elementLine joins the shadow host mark, frame or index mark, tag,
 * attributes, words and scroll note.
 */
import { formatCompoundComponents, normalizedAttributeSourceFor, optionTextsFrom } from './compound-components.js';
import { compact } from './decoding.js';
import { wordsInside } from './element-words.js';
import { isEditable } from './interactive.js';
import { logicalChildrenFor } from './node-tree.js';
import { indexMark, quotedFact } from './text-lines.js';
import { isFrame, isShadowRoot, scrollSuffix, shadowHostMark, type TreeTextFormat } from './text-tree.js';
import type { SnapshotNode } from './types.js';

const LONGEST_NODE_TEXT = 180;
const LONGEST_VALUE = 80;
const LONGEST_HREF = 160;

const NEVER_SHOWN_TAGS = new Set(['#document', 'head', 'script', 'style']);

/** They give the page its shape, so they are shown where they have words of their own. */
const STRUCTURAL_TAGS = new Set([
  ...['main', 'nav', 'form', 'section', 'article', 'aside', 'header', 'footer', 'label'],
  ...['ul', 'ol', 'li', 'table', 'thead', 'tbody', 'tr', 'td', 'th'],
]);

/**
 * The order here is the order on the line, whatever the page's own order is.
 */
const SHOWN_ATTRIBUTES = [
  ...['role', 'type', 'name', 'placeholder', 'aria-label', 'title', 'href', 'value', 'id'],
  ...['checked', 'selected', 'multiple', 'aria-expanded', 'data-state', 'aria-checked'],
  ...['aria-valuemin', 'aria-valuemax', 'aria-valuenow', 'aria-placeholder'],
  ...['pattern', 'min', 'max', 'minlength', 'maxlength', 'step', 'accept', 'inputmode'],
  ...['autocomplete', 'aria-autocomplete', 'list'],
  ...['data-date-format', 'data-mask', 'data-inputmask', 'data-datepicker', 'format', 'expected_format'],
  ...['contenteditable', 'pseudo', 'expanded', 'pressed', 'invalid', 'valuemin', 'valuemax', 'valuenow'],
  ...['keyshortcuts', 'haspopup', 'multiselectable', 'required', 'valuetext', 'level', 'busy', 'live'],
  ...['ax_name', 'alt'],
];

/** Whether a node has a line of its own. */
export function shouldDisplayNode(node: SnapshotNode | null | undefined): boolean {
  if (!node || node.nodeType === 9 || NEVER_SHOWN_TAGS.has(node.tag)) return false;
  if (isShadowRoot(node)) return true;
  // Being interactive is not enough for these two: they must also scroll or be editable.
  if (node.tag === 'html' || node.tag === 'body')
    return node.interactive && (Boolean(node.capabilities.scrollable) || isEditable(node.attributes));
  // Stands before the exclusions below, so a host keeps its line even when it is covered or
  // excluded by its parent.
  if (node.isShadowHost) return true;
  if (node.excludedByParent || node.ignoredByPaintOrder) return false;
  // Visibility is not asked for here: an interactive node counts even when it is not visible, a
  // frame unless it is out of sight.
  if (node.interactive || (isFrame(node) && !node.outOfSight)) return true;
  return STRUCTURAL_TAGS.has(node.tag) && node.visible && Boolean(node.text);
}

/** Reads the marks of the logical children only: mark those first. */
export function hasDisplayDescendant(node: Pick<SnapshotNode, 'children'> | null | undefined): boolean {
  return logicalChildrenFor(node).some((child) => child.shouldDisplay || child.hasDisplayDescendant);
}

/** The attributes of an element line, each with a blank before it. */
export function displayAttributesFor(node: SnapshotNode): string {
  const attributes = normalizedAttributeSourceFor(node);
  const pieces: string[] = [];
  for (const name of SHOWN_ATTRIBUTES) {
    const value = attributes[name];
    // Empty values are dropped, but the text "false" is not empty, so an unchecked state still
    // shows.
    if (value) pieces.push(quotedFact(name, compact(value, name === 'href' ? LONGEST_HREF : LONGEST_VALUE)));
  }
  if (node.capabilities?.scrollable) pieces.push('scrollable');
  if (node.disabled) pieces.push('disabled');
  if (node.readonly) pieces.push('readonly');
  const options = node.tag === 'select' ? optionTextsFrom(node) : [];
  if (options.length) pieces.push(quotedFact('options', options.join('|')));
  const components = formatCompoundComponents(node.compoundComponents);
  if (components) pieces.push(components);
  // The blank goes before each piece, so scrollable and disabled on a div give "<div scrollable
  // disabled>", and no pieces give "<div>".
  return pieces.map((piece) => ` ${piece}`).join('');
}

/** What an element's line says. */
export function textOfNode(node: SnapshotNode): string {
  // A node's own text wins. Words are gathered from inside only for interactive nodes, so a
  // container does not repeat what its descendants say.
  return compact(node.text || (node.interactive && wordsInside(node, LONGEST_NODE_TEXT)), LONGEST_NODE_TEXT);
}

function markOf(node: SnapshotNode): string {
  // Tested first, so a frame bears this mark in place of an index even when it is interactive.
  if (isFrame(node)) return '|IFRAME|';
  return node.interactive ? indexMark(node) : '';
}

/** The text in which the agent reads a page unless it asks for the compact one. Needs the display marks. */
export const ENHANCED_FORMAT: TreeTextFormat = {
  hasDocumentLines: true,
  formOf(node) {
    if (node.shouldDisplay) return 'element';
    // A node without a line must still be passed through when something below it has one.
    return node.hasDisplayDescendant ? 'transparent' : 'omitted';
  },
  wordsOf: () => '',
  elementLine(node) {
    const tag = `${shadowHostMark(node)}${markOf(node)}<${node.tag}${displayAttributesFor(node)}>`;
    return tag + textOfNode(node) + (node.capabilities?.scrollable ? scrollSuffix(node) : '');
  },
};
