import type { Pieces } from '../../base/turns.js';
import type { LayoutInfo } from './layout.js';
import { logicalChildrenFor } from './node-tree.js';
import { isQuorOverlayNode } from './quor-overlay.js';
import { isFrame } from './text-tree.js';
import type { AttributeMap, SnapshotDocument, SnapshotNode } from './types.js';

const INTERACTIVE_TAGS = new Set([
  ...['a', 'button', 'details', 'input', 'option', 'optgroup', 'select', 'summary', 'textarea'],
]);
const INTERACTIVE_ROLES = new Set([
  ...['button', 'cell', 'checkbox', 'combobox', 'gridcell', 'link', 'listbox', 'menuitem', 'option'],
  ...['radio', 'row', 'search', 'searchbox', 'slider', 'spinbutton', 'tab', 'textbox'],
]);
/** Of what is pressed as a whole. */
const WHOLE_ROLES = new Set(['button', 'checkbox', 'link', 'menuitem', 'option', 'radio', 'tab', 'treeitem']);
const FORM_CONTROL_TAGS = new Set(['input', 'select', 'textarea']);
const DROPDOWN_ROLES = new Set(['listbox', 'menu', 'combobox', 'menubar', 'tree', 'grid']);
const DROPDOWN_CLASSES = ['dropdown', 'dropdown-menu', 'select-menu'];

const MOUSE_AND_KEY_HANDLERS = ['onclick', 'onmousedown', 'onmouseup', 'onkeydown', 'onkeyup'];
/** Their value does not matter: a state of "false" is a control's too. */
const CONTROL_STATES = [
  ...['aria-expanded', 'aria-pressed', 'aria-checked', 'aria-selected'],
  ...['checked', 'expanded', 'pressed', 'selected', 'keyshortcuts'],
];
const ICON_ATTRIBUTES = ['class', 'role', 'onclick', 'data-action', 'aria-label'];
const OWN_NAMES = ['aria-label', 'title'];
const ICON_SIZE = { least: 10, most: 50 };
/** A smaller frame shows a picture or nothing. */
const SMALLEST_FRAME = 100;

const SEARCH_WORD = /search|magnify|glass|lookup|find|query/i;

type SignalNode = Pick<SnapshotNode, 'hasJsClickListener'> & Partial<Pick<SnapshotNode, 'children'>>;

export interface InteractionFacts {
  attributes: AttributeMap;
  layoutInfo?: Partial<Pick<LayoutInfo, 'bounds' | 'computedStyles'>> | null | undefined;
  tag: string;
  node?: SignalNode | null | undefined;
}

/**
 * Whether an element looks like something to act on; the first rule that decides wins. Geometry is for the caller to
 * judge. A disabled control counts too: the agent has to see what a form still waits for.
 */
export function isInteractiveNode({ attributes, layoutInfo, tag, node }: InteractionFacts): boolean {
  if (!tag || tag === 'html') return false;
  // Rich-text editors are frames whose whole page is the field.
  if (tag === 'body') return isEditable(attributes);
  // Before the vetoes: pages hide controls from assistive technology that people do click.
  if (node?.hasJsClickListener) return true;
  if (attributes.hidden !== undefined || attributes['aria-hidden'] === 'true') return false;
  const bounds = layoutInfo?.bounds;
  if (isFrame({ tag }) && bounds && bounds.width > SMALLEST_FRAME && bounds.height > SMALLEST_FRAME) return true;
  // A label's click goes to the control that it names.
  if (tag === 'label' && attributes.for !== undefined) return false;
  if ((tag === 'label' || tag === 'span') && hasFormControlDescendant(node)) return true;
  if (INTERACTIVE_TAGS.has(tag)) return true;
  if (isEditable(attributes)) return true;
  if (hasSearchIndicator(attributes)) return true;
  if (attributes.role && INTERACTIVE_ROLES.has(attributes.role.toLowerCase())) return true;
  // The engine calls every rule across a page settable.
  if (attributes.focusable === 'true' || (attributes.settable === 'true' && tag !== 'hr')) return true;
  // The accessibility tree says it of all that an editor holds: a paragraph can be gone to, a bold word is part of it.
  const isWord = layoutInfo?.computedStyles?.display === 'inline';
  if (isSetAndNot(attributes.editable, 'false') && !isWord) return true;
  if (isSetAndNot(attributes.tabindex, '-1') || attributes.draggable === 'true') return true;
  if (hasAny(attributes, MOUSE_AND_KEY_HANDLERS) || hasAny(attributes, CONTROL_STATES)) return true;
  if (attributes.required === 'true') return true;
  if (layoutInfo?.computedStyles?.cursor === 'pointer') return true;
  const isSmall = bounds && isIconLength(bounds.width) && isIconLength(bounds.height);
  // Where text can be marked it is one, such as a tab in code.
  if (!isSmall || layoutInfo?.computedStyles?.cursor === 'text') return false;
  return hasAny(attributes, ICON_ATTRIBUTES) && !holdsWordsOrControl(node);
}

export function isEditable(attributes: AttributeMap): boolean {
  return isSetAndNot(attributes.contenteditable, 'false');
}

function isSetAndNot(value: string | undefined, no: string): boolean {
  return value !== undefined && value !== no;
}

function hasAny(attributes: AttributeMap, names: readonly string[]): boolean {
  return names.some((name) => attributes[name] !== undefined);
}

function isIconLength(length: number): boolean {
  return length >= ICON_SIZE.least && length <= ICON_SIZE.most;
}

/** Looks at the elements of `maxDepth` levels below the node, in its own document. */
export function hasFormControlDescendant(
  node: Partial<Pick<SnapshotNode, 'children'>> | null | undefined,
  maxDepth = 2,
): boolean {
  if (maxDepth <= 0) return false;
  return (node?.children ?? []).some(
    (child) =>
      child.nodeType === 1 && (FORM_CONTROL_TAGS.has(child.tag) || hasFormControlDescendant(child, maxDepth - 1)),
  );
}

const WORDS = /[\p{L}\p{N}]/u;
/** Pages with code put each bracket into a box. What icon fonts draw is none of these signs. */
const WORDS_OR_CODE = /[\p{L}\p{N}!-~]/u;

/** Whether a small box is a piece of a sentence or of code, or the frame of a control, and no icon. */
function holdsWordsOrControl(node: Partial<Pick<SnapshotNode, 'children'>> | null | undefined, maxDepth = 3): boolean {
  if (maxDepth <= 0) return false;
  return (node?.children ?? []).some((child) =>
    child.nodeType === 3
      ? WORDS_OR_CODE.test(child.text)
      : child.interactive || INTERACTIVE_TAGS.has(child.tag) || holdsWordsOrControl(child, maxDepth - 1),
  );
}

export function hasSearchIndicator(attributes: AttributeMap = {}): boolean {
  for (const name in attributes) {
    if ((name === 'class' || name === 'id' || name.startsWith('data-')) && SEARCH_WORD.test(attributes[name]!))
      return true;
  }
  return false;
}

export function isDropdownLikeContainer(node: Pick<SnapshotNode, 'tag' | 'role' | 'attributes'>): boolean {
  if (node.tag === 'select' || DROPDOWN_ROLES.has((node.role || node.attributes.role || '').toLowerCase())) return true;
  const text = (node.attributes.class ?? '').toLowerCase();
  if (!text.includes('dropdown') && !text.includes('select-menu')) return false;
  const classes = text.split(/\s+/);
  return (
    DROPDOWN_CLASSES.some((name) => classes.includes(name)) || (classes.includes('ui') && text.includes('dropdown'))
  );
}

/** By the marks as they stand, also in the documents of frames. */
export function hasInteractiveDescendants(node: Parameters<typeof logicalChildrenFor>[0]): boolean {
  const open = [...logicalChildrenFor(node)];
  for (let item = open.pop(); item; item = open.pop()) {
    if (item.interactive) return true;
    for (const child of logicalChildrenFor(item)) open.push(child);
  }
  return false;
}

/**
 * Marks one document's interactive elements. Documents of frames get their own call, and count for the containers around
 * them only when that call came first.
 */
export function* applyInteractiveDetection({
  nodes,
  ordered,
}: Pick<SnapshotDocument, 'nodes' | 'ordered'>): Pieces<void> {
  const outOfReach = new Uint8Array(nodes.length);
  const inWhole = new Uint8Array(nodes.length);
  for (const [at, node] of ordered.entries()) {
    if (at % 1024 === 1023) yield;
    const { nodeIndex, nodeType, parent } = node;
    if ((parent && outOfReach[parent.nodeIndex]) || (nodeType === 1 && isClosedOff(node))) outOfReach[nodeIndex] = 1;
    if (parent && (inWhole[parent.nodeIndex] || isWhole(parent))) inWhole[nodeIndex] = 1;
  }
  const holdsInteractive = new Uint8Array(nodes.length);
  for (let at = ordered.length - 1; at >= 0; at--) {
    if (at % 1024 === 1023) yield;
    const node = ordered[at]!;
    const holds =
      holdsInteractive[node.nodeIndex] === 1 ||
      (node.contentDocument !== null && hasInteractiveDescendants({ children: node.contentDocument.children }));
    if (node.nodeType === 1 && !outOfReach[node.nodeIndex]) {
      node.interactive = isInteractive(node, { holdsInteractive: holds, isInWhole: inWhole[node.nodeIndex] === 1 });
    }
    if (node.parent && (holds || node.interactive)) holdsInteractive[node.parent.nodeIndex] = 1;
  }
}

/** A click anywhere in an inert element goes to what lies behind it. */
function isClosedOff(node: SnapshotNode): boolean {
  return node.attributes.inert !== undefined || isQuorOverlayNode(node);
}

function isWhole({ tag, role }: SnapshotNode): boolean {
  return tag === 'label' || WHOLE_ROLES.has(role.toLowerCase());
}

interface Surroundings {
  holdsInteractive: boolean;
  /** Something around it is pressed as a whole. */
  isInWhole: boolean;
}

function isInteractive(node: SnapshotNode, surroundings: Surroundings): boolean {
  // Pages hide the real file input behind a styled picker.
  const canBeActedOn = node.visible || (node.tag === 'input' && node.type === 'file');
  if (canBeActedOn && hasInteractionSignal(node) && !isPartOfParent(node, surroundings)) return true;
  // What scrolls has to be addressable, unless the agent can address something inside.
  return (
    node.visible &&
    Boolean(node.capabilities.scrollable) &&
    (!surroundings.holdsInteractive || isDropdownLikeContainer(node))
  );
}

/**
 * Whether all that an element has is the cursor of the one around it, which is listed itself: a part of what is pressed as a
 * whole, the one word in a box, or a box that only lays out others. Any other may be what its page looks for in a click.
 */
function isPartOfParent(node: SnapshotNode, { holdsInteractive, isInWhole }: Surroundings): boolean {
  const { parent, computedStyles: styles, attributes, rect: bounds, tag } = node;
  if (styles.cursor !== 'pointer' || parent?.computedStyles.cursor !== 'pointer') return false;
  if (hasAny(attributes, OWN_NAMES)) return false;
  const isPart = holdsInteractive ? !hasWords(node) : isWord(node) && parent.children.filter(isWord).length === 1;
  if (!isInWhole && !isPart) return false;
  const layoutInfo = { bounds, computedStyles: { ...styles, cursor: 'auto' } };
  return !isInteractiveNode({ attributes, layoutInfo, tag, node }) && parent.visible && hasInteractionSignal(parent);
}

function hasWords({ children }: SnapshotNode): boolean {
  return children.some(({ nodeType, text }) => nodeType === 3 && WORDS.test(text));
}

function isWord(node: SnapshotNode): boolean {
  return node.nodeType === 1 && node.computedStyles.display === 'inline' && hasWords(node);
}

export function hasInteractionSignal(node: SnapshotNode): boolean {
  const { attributes, rect: bounds, computedStyles, tag } = node;
  return isInteractiveNode({ attributes, layoutInfo: { bounds, computedStyles }, tag, node });
}
