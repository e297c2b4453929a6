import { readString } from './decoding.js';
import type { CapturedDocument, ElementRect, SnapshotNode } from './types.js';

/** The decoded layout of one captured node. */
export interface LayoutInfo {
  /** Null for a missing, malformed or empty box. */
  bounds: ElementRect | null;
  clientRects: ElementRect | null;
  scrollRects: ElementRect | null;
  /** Shared between nodes of the same styles: never change it. */
  computedStyles: Readonly<Record<string, string>>;
  paintOrder: number | undefined;
  textIndex: number | undefined;
}

/** Layout by node index, decoded when it is asked for: most of it is needed only once. */
export interface LayoutLookup {
  get(nodeIndex: number): LayoutInfo | undefined;
}

/** `ratio` is the device pixel ratio; one that makes no sense counts as 1. */
export function toCssPixels(length: unknown, ratio: number): number {
  return Number(length) / (Number(ratio) > 0 ? Number(ratio) : 1);
}

/** Null for a box without width or height. */
export function rectFromBounds(raw: unknown, ratio = 1): ElementRect | null {
  const rect = rectFromOptionalBounds(raw, ratio);
  return rect && rect.width > 0 && rect.height > 0 ? rect : null;
}

/** As `rectFromBounds`, with sizes of zero or less kept. */
export function rectFromOptionalBounds(raw: unknown, ratio = 1): ElementRect | null {
  if (!Array.isArray(raw) || raw.length < 4) return null;
  const x = toCssPixels(raw[0], ratio);
  const y = toCssPixels(raw[1], ratio);
  const width = toCssPixels(raw[2], ratio);
  const height = toCssPixels(raw[3], ratio);
  if (!Number.isFinite(x + y + width + height)) return null;
  return { x, y, width, height, top: y, right: x + width, bottom: y + height, left: x };
}

export function buildLayoutLookup(
  document: CapturedDocument,
  strings: readonly string[] | undefined,
  styleNames: readonly string[],
  ratio = 1,
): LayoutLookup {
  const { nodeIndex = [], bounds, clientRects, scrollRects, paintOrders, text, styles } = document.layout ?? {};
  // From 1. A node with several boxes keeps the last.
  const entries = new Uint32Array(document.nodes?.nodeName?.length ?? 0);
  for (let entry = 0; entry < nodeIndex.length; entry++) entries[nodeIndex[entry]!] = entry + 1;
  const stylesFor = styleReader(strings, styleNames);
  // Most boxes are of a few sizes, which the capture may list once for all of them.
  const sizes = new Map<unknown, ElementRect | null>();
  const sizeFrom = (raw: unknown): ElementRect | null => {
    const known = sizes.get(raw);
    if (known !== undefined) return known;
    const size = rectFromOptionalBounds(raw, ratio);
    sizes.set(raw, size);
    return size;
  };
  return {
    get(node) {
      const entry = (entries[node] || 0) - 1;
      if (entry < 0) return undefined;
      return {
        bounds: rectFromBounds(bounds?.[entry], ratio),
        clientRects: sizeFrom(clientRects?.[entry]),
        scrollRects: sizeFrom(scrollRects?.[entry]),
        computedStyles: stylesFor(styles?.[entry] ?? []),
        paintOrder: paintOrders?.[entry],
        textIndex: text?.[entry],
      };
    },
  };
}

/** Pages have few distinct sets of these styles, so each set becomes one record. */
function styleReader(strings: readonly string[] | undefined, names: readonly string[]) {
  type Styles = Readonly<Record<string, string>>;
  const known = new Map<number, { raw: readonly number[]; styles: Styles }[]>();
  return (raw: readonly number[]): Styles => {
    let hash = 0;
    for (let at = 0; at < names.length; at++) hash = (Math.imul(hash, 31) + (raw[at] ?? -1)) | 0;
    const same = known.get(hash);
    const found = same?.find((item) => names.every((_, at) => item.raw[at] === raw[at]));
    if (found) return found.styles;
    const styles = Object.fromEntries(names.map((name, at) => [name, readString(strings, raw[at])]));
    if (same) same.push({ raw, styles });
    else known.set(hash, [{ raw, styles }]);
    return styles;
  };
}

/** An opacity that the capture left out reads as the empty text and never hides. */
export function _opacityHidden(styles: Readonly<Record<string, string>> | null | undefined): boolean {
  const opacity = styles?.opacity;
  return !!opacity && Number(opacity) === 0;
}

export function isHiddenByStyle(layoutInfo: Pick<LayoutInfo, 'computedStyles'> | null | undefined): boolean {
  const styles = layoutInfo?.computedStyles;
  return styles?.display === 'none' || styles?.visibility === 'hidden' || _opacityHidden(styles);
}

export function isCssHiddenNode(node: Pick<SnapshotNode, 'computedStyles'> | null | undefined): boolean {
  return isHiddenByStyle(node);
}

/**
 * Whether nobody sees a text. Its element's place decides, not its own: pages push the words of a logo away and show a
 * picture, and give screen readers labels of one pixel.
 */
export function isHiddenText(
  node: Pick<SnapshotNode, 'nodeType' | 'computedStyles' | 'parent' | 'outOfSight'>,
): boolean {
  return node.nodeType === 3 && (node.outOfSight || isCssHiddenNode(node) || Boolean(node.parent?.outOfSight));
}

/** Pages make a box to tick transparent and draw it by its label, which takes the click. */
export function isDrawnByLabel({
  tag,
  type,
  computedStyles: styles,
}: Pick<SnapshotNode, 'tag' | 'type' | 'computedStyles'>): boolean {
  if (tag !== 'input' || (type !== 'checkbox' && type !== 'radio')) return false;
  return _opacityHidden(styles) && !isHiddenByStyle({ computedStyles: { ...styles, opacity: '' } });
}
