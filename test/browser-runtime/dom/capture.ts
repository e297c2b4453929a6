/*
 * Turns page trees written by hand into the column format of a DOM snapshot. element builds the
 * tree and captureOf flattens it, document by document, into parallel arrays whose rows are nodes
 * in document order. Texts are stored once in a string table shared by the documents, and the
 * columns hold positions in it.
 */
import { OBSERVE_COMPUTED_STYLES } from '../../../src/browser-runtime/dom/capture.js';
import type { AttributeMap, CapturedDocument, SnapshotCapture } from '../../../src/browser-runtime/dom/types.js';

type Box = [x: number, y: number, width: number, height: number];

/** A node of a page made by hand. Backend node ids are given in document order, from 1, over all documents. */
export interface PageNode {
  /** A node name; those of texts and shadow roots begin with "#". */
  tag: string;
  attributes?: AttributeMap;
  /** The layout text. */
  text?: string;
  /** Null for a node without layout. */
  box?: Box | null;
  client?: Box;
  scroll?: Box;
  paint?: number;
  styles?: Record<string, string>;
  shadow?: string;
  /** The position of a frame's document. */
  content?: number;
  backendNodeId?: number;
  children?: PageNode[];
}

export function element(
  tag: string,
  facts: Omit<PageNode, 'tag' | 'children'> = {},
  ...children: PageNode[]
): PageNode {
  return { tag, ...facts, children };
}

/**
 * DOM nodeType numbers; a tag that is not listed here counts as an element, type 1.
 */
const NODE_TYPES: Record<string, number> = { '#text': 3, '#document': 9, '#document-fragment': 11 };

/** The capture of documents, each given by its top nodes. */
export function captureOf(...documents: PageNode[][]): SnapshotCapture {
  // A new text gets the current size as its position, so the insertion order of the keys is the
  // string table: the first text is 0, the next new one 1, and a repeated one adds nothing.
  const positions = new Map<string, number>();
  const position = (text: string) => {
    if (!positions.has(text)) positions.set(text, positions.size);
    return positions.get(text)!;
  };
  let lastId = 0;
  const capture = documents.map((roots): CapturedDocument => {
    const nodes = {
      parentIndex: [] as number[],
      nodeType: [] as number[],
      nodeName: [] as number[],
      nodeValue: [] as number[],
      backendNodeId: [] as number[],
      attributes: [] as number[][],
      shadowRootType: { index: [] as number[], value: [] as number[] },
      contentDocumentIndex: { index: [] as number[], value: [] as number[] },
    };
    const layout = {
      nodeIndex: [] as number[],
      bounds: [] as number[][],
      clientRects: [] as number[][],
      scrollRects: [] as number[][],
      paintOrders: [] as number[],
      text: [] as number[],
      styles: [] as number[][],
    };
    // The stack is popped from its end, so roots and children go on reversed to come off in
    // document order. Using a stack also lets very deep trees through without recursion.
    const open = roots.map((node) => ({ node, parent: -1 })).reverse();
    for (let step = open.pop(); step; step = open.pop()) {
      const { node, parent } = step;
      const at = nodes.parentIndex.push(parent) - 1;
      nodes.nodeType.push(NODE_TYPES[node.tag] ?? 1);
      nodes.nodeName.push(position(node.tag.toUpperCase()));
      nodes.nodeValue.push(node.tag === '#text' ? position(node.text ?? '') : -1);
      // An id given by hand does not advance the counter, so a test that mixes both kinds must
      // avoid clashes itself.
      nodes.backendNodeId.push(node.backendNodeId ?? ++lastId);
      nodes.attributes.push(
        Object.entries(node.attributes ?? {})
          .flat()
          .map(position),
      );
      if (node.shadow) {
        nodes.shadowRootType.index.push(at);
        nodes.shadowRootType.value.push(position(node.shadow));
      }
      // Compared with undefined because 0 is a valid document position.
      if (node.content !== undefined) {
        nodes.contentDocumentIndex.index.push(at);
        nodes.contentDocumentIndex.value.push(node.content);
      }
      // Nodes without layout get no row, so layout rows must be matched to nodes through
      // nodeIndex. A box left out, unlike null, means the default of 100 by 20.
      if (node.box !== null) {
        layout.nodeIndex.push(at);
        layout.bounds.push(node.box ?? [0, 0, 100, 20]);
        layout.clientRects.push(node.client ?? []);
        layout.scrollRects.push(node.scroll ?? []);
        layout.paintOrders.push(node.paint ?? 1);
        layout.text.push(position(node.text ?? ''));
        layout.styles.push(OBSERVE_COMPUTED_STYLES.map((name) => position(node.styles?.[name] ?? '')));
      }
      for (const child of (node.children ?? []).toReversed()) open.push({ node: child, parent: at });
    }
    return { nodes, layout };
  });
  // The table is read after the documents are built, since building them fills it.
  return { strings: [...positions.keys()], documents: capture };
}
