import { isHiddenText } from './layout.js';
import type { SnapshotNode } from './types.js';

/** What says what an element is when it holds no words, the best first. */
const LABELS = ['aria-label', 'title', 'alt'];
/** Where pages keep what they show beside the pointer. Some take it out of the title. */
const TIPS = ['tooltip', 'original-title', 'bs-original-title', 'tippy-content', 'tip', 'tips'].map(
  (name) => `data-${name}`,
);

/** How sets of icons name the class of a picture, apart from those for its size, style and movement. */
const ICON =
  /(?:^|\s)(?:fa|bi|glyphicon|icon|la|lucide|mdi|octicon|pi|ri|ti|uil)-(?!(?:brands|fw|inverse|lg|light|li|regular|sharp|sm|solid|spin|stack|xl|xs)\b)([a-z][\w-]+)/;

/** What the picture in an element without words is called. */
function iconOf({ attributes, children, tag }: SnapshotNode): string {
  const isPicture = tag === 'svg' || children.every((child) => child.nodeType !== 1 || child.tag.startsWith('::'));
  return (isPicture && ICON.exec(attributes.class ?? '')?.[1]?.replaceAll('-', ' ')) || '';
}

function labelOf({ attributes }: SnapshotNode, names: readonly string[]): string {
  return names.map((name) => attributes[name]?.trim()).find(Boolean) ?? '';
}

/**
 * What an indexed element says where nothing names it: the words inside it, else the first label there, else words that a
 * narrow sidebar hides beside its icons, else what its icon is called. What other indexed elements inside say stands in
 * their own lines, so that each word is read once. Stops after `enough` units.
 */
export function wordsInside(top: SnapshotNode, enough: number): string {
  const words: string[] = [];
  let units = 0;
  let label = labelOf(top, TIPS);
  let hidden = '';
  let icon = iconOf(top);
  const open = top.children.toReversed();
  for (let node = open.pop(); node && units < enough; node = open.pop()) {
    if (isHiddenText(node)) hidden ||= node.text;
    else if (node.nodeType === 3 && node.text) {
      words.push(node.text);
      units += node.text.length + 1;
    }
    if (node.interactive) continue;
    if (node.visible) {
      label ||= labelOf(node, LABELS) || labelOf(node, TIPS);
      if (!words.length) icon ||= iconOf(node);
    }
    for (let at = node.children.length - 1; at >= 0; at--) open.push(node.children[at]!);
  }
  return words.join(' ') || label || hidden || icon;
}
