import { atOnce, inParts, type Pieces } from '../../base/turns.js';
import { withoutIcons } from './decoding.js';
import type { AccessibilityEntry, AccessibilitySummary, AttributeMap, ObservedElement } from './types.js';

/** The answer of `Accessibility.getFullAXTree`, as far as it is read. */
export interface AccessibilityTree {
  nodes?: (AccessibilityTreeNode | null | undefined)[];
}

export interface AccessibilityTreeNode {
  ignored?: boolean;
  nodeId?: string;
  backendDOMNodeId?: number;
  role?: unknown;
  name?: unknown;
  value?: unknown;
  properties?: { name?: string; value?: unknown }[];
}

const KEPT_PROPERTIES = new Set([
  'checked',
  'selected',
  'expanded',
  'pressed',
  'disabled',
  'invalid',
  'valuemin',
  'valuemax',
  'valuenow',
  'valuetext',
  'required',
  'keyshortcuts',
  'haspopup',
  'multiselectable',
  'level',
  'busy',
  'live',
  'focusable',
  'editable',
  'settable',
]);

const INTERACTIVE_ROLES = new Set([
  'button',
  'checkbox',
  'combobox',
  'link',
  'menuitem',
  'option',
  'radio',
  'searchbox',
  'slider',
  'spinbutton',
  'tab',
  'textbox',
]);

const MOST_INTERACTIVE = 200;

/** Protocol values wrap their datum in records, sometimes in several. */
function textOf(wrapped: unknown): string {
  let value = wrapped;
  while (typeof value === 'object' && value !== null) value = (value as { value?: unknown }).value;
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

function attributesOf(node: AccessibilityTreeNode): AttributeMap {
  const attributes: AttributeMap = {};
  for (const property of node.properties ?? []) {
    const name = property.name ?? '';
    const value = KEPT_PROPERTIES.has(name) ? textOf(property.value) : '';
    if (value) attributes[name] = value;
  }
  // So Chromium says that a number has no bounds.
  if (attributes.valuemin === '0' && attributes.valuemax === '0') {
    delete attributes.valuemin;
    delete attributes.valuemax;
  }
  return attributes;
}

export function buildAccessibilitySummary(tree?: AccessibilityTree | null): AccessibilitySummary {
  return atOnce(accessibilitySummary(tree));
}

/** The same in pieces: a large page has as large a tree. */
export function* accessibilitySummary(tree?: AccessibilityTree | null): Pieces<AccessibilitySummary> {
  const nodeCount = Array.isArray(tree?.nodes) ? tree.nodes.length : 0;
  return yield* summarizeAccessibility(yield* accessibilityEntries(tree), nodeCount);
}

/** One for each node that assistive technology is told of. */
export function accessibilityEntries(tree?: AccessibilityTree | null): Pieces<AccessibilityEntry[]> {
  const nodes = Array.isArray(tree?.nodes) ? tree.nodes : [];
  return inParts(nodes, (part) => part.flatMap((node) => (!node || node.ignored ? [] : entryOf(node))));
}

function entryOf(node: AccessibilityTreeNode): AccessibilityEntry {
  const role = textOf(node.role).toLowerCase();
  const attributes = attributesOf(node);
  const value = textOf(node.value);
  // So Chromium says that a field for a number is empty.
  const isEmpty = role === 'spinbutton' && value === '0' && !attributes.valuetext;
  return {
    nodeId: node.nodeId ?? '',
    backendNodeId: node.backendDOMNodeId || null,
    role,
    name: withoutIcons(textOf(node.name)),
    value: isEmpty ? '' : value,
    attributes,
    ignored: false,
  };
}

/** Takes entries in the order of the page. `nodeCount` includes the nodes that nobody is told of. */
export function* summarizeAccessibility(
  entries: readonly AccessibilityEntry[],
  nodeCount: number,
): Pieces<AccessibilitySummary> {
  const byBackendNodeId = new Map<number, AccessibilityEntry>();
  const interactive: AccessibilityEntry[] = [];
  let interactiveCount = 0;
  for (const [at, entry] of entries.entries()) {
    if (at % 1024 === 1023) yield;
    if (entry.backendNodeId) byBackendNodeId.set(Number(entry.backendNodeId), entry);
    if (!INTERACTIVE_ROLES.has(entry.role)) continue;
    interactiveCount += 1;
    if (interactive.length < MOST_INTERACTIVE) interactive.push(entry);
  }
  return {
    stats: { nodeCount, mappedNodeCount: byBackendNodeId.size, interactiveCount },
    byBackendNodeId,
    interactive,
  };
}

/** Adds what the accessibility tree says of each element. Its name becomes the text only where there is none. */
export function mergeAccessibility(
  elements: ObservedElement[] = [],
  summary?: Pick<AccessibilitySummary, 'byBackendNodeId'> | null,
): ObservedElement[] {
  const entries = summary?.byBackendNodeId;
  if (!entries) return elements;
  return elements.map((element) => {
    const entry = entries.get(Number(element.backendNodeId));
    if (!entry) return element;
    const { role, name, attributes, value } = entry;
    return {
      ...element,
      accessibility: { role, name, attributes, ...(value && { value }) },
      text: element.text || name,
    };
  });
}
