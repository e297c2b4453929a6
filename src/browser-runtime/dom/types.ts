/**
 * The shapes that the page snapshot, its texts and their users share. Field names that reach the agent (`ObservedElement`
 * and all it holds, `EnhancedSnapshotStats`, `PaginationInfo`) are wire names.
 */

export type AttributeMap = Record<string, string>;

/** CSS pixels of the element's document: scroll offset included, so it stays the same while the page scrolls. */
export interface ElementRect {
  x: number;
  y: number;
  width: number;
  height: number;
  top: number;
  right: number;
  bottom: number;
  left: number;
}

/** What kind of action an element takes. */
export interface ElementCapabilities {
  clickable: boolean;
  typeable: boolean;
  selectable: boolean;
  upload: boolean;
  scrollable: boolean;
}

/** How far an element's content reaches beyond its visible box, in CSS pixels unless the name says otherwise. */
export interface ScrollInfo {
  scrollTop: number;
  scrollLeft: number;
  scrollableHeight: number;
  scrollableWidth: number;
  visibleHeight: number;
  visibleWidth: number;
  contentAbove: number;
  contentBelow: number;
  contentLeft: number;
  contentRight: number;
  verticalScrollPercentage: number;
  horizontalScrollPercentage: number;
  pagesAbove: number;
  pagesBelow: number;
  totalPages: number;
  canScrollUp: boolean;
  canScrollDown: boolean;
  canScrollLeft: boolean;
  canScrollRight: boolean;
}

/** Live measurement by the in-page collector. */
export interface LiveScroll {
  vertical: boolean;
  horizontal: boolean;
  scrollTop: number;
  scrollLeft: number;
  scrollHeight: number;
  scrollWidth: number;
  clientHeight: number;
  clientWidth: number;
}

export interface ElementPathStep {
  type: 'css' | 'shadow' | 'frame';
  selector: string;
}

export interface ElementAccessibility {
  role: string;
  name: string;
  attributes: AttributeMap;
  /** Only when not empty. */
  value?: string;
}

export type PaginationKind = 'next' | 'previous' | 'loadMore';

export interface PaginationMark {
  kind: PaginationKind;
  disabled: boolean;
}

/** The frame target that an element or a target's texts come from. */
export interface TargetFrameFacts {
  sessionId: string;
  targetId: string;
  targetType: string;
  targetUrl: string;
  frameId: string;
  parentFrameId: string;
  parentTargetId: string;
  parentSessionId: string;
  /** The iframe element that owns the frame, by its ids in the parent document; null when no owner was found. */
  frameOwnerBackendNodeId: number | null;
  frameOwnerNodeId: number | null;
  /** The owner lookup failed. */
  frameOwnerUnavailable: boolean;
}

/** One element that the agent can address by `index`. */
export interface ObservedElement extends Partial<TargetFrameFacts> {
  /** Of the document that the frame showed. */
  frameLoaderId?: string;
  /** The selector map's key. Builders give provisional values; observe gives the final one. */
  index: number;
  /** The element's key in the page global that the in-page collector writes. Never changes once set. */
  selectorIndex?: number | null;
  tag: string;
  role: string;
  type: string;
  text: string;
  selector: string;
  framePath: string[];
  path: ElementPathStep[];
  /** Absent on elements of the in-page collector. */
  source?: string;
  backendNodeId?: number | null;
  nodeId?: number | null;
  documentUrl?: string;
  /** Where a link leads. */
  href?: string;
  paintOrder?: number | null;
  attributes: AttributeMap;
  capabilities: ElementCapabilities;
  disabled: boolean;
  readonly: boolean;
  scroll: LiveScroll | null;
  scrollInfo?: ScrollInfo | null;
  rect: ElementRect | null;
  /** The previous observation of this document did not have it. */
  isNew?: boolean;
  hasJsClickListener?: boolean;
  accessibility?: ElementAccessibility;
  pagination?: PaginationMark;
}

export type TextIndexKind = 'backendNodeId' | 'selectorIndex' | 'none';

/** What one attached frame target showed, in texts whose index marks are the target's own. */
export interface TargetObservation extends TargetFrameFacts {
  text: string;
  compactText: string;
  textIndexKind: TextIndexKind;
  compactTextIndexKind: TextIndexKind;
  pageText: string;
}

export interface AccessibilityEntry {
  nodeId: string;
  backendNodeId: number | null;
  role: string;
  name: string;
  value: string;
  attributes: AttributeMap;
  ignored: false;
}

export interface AccessibilitySummary {
  stats: { nodeCount: number; mappedNodeCount: number; interactiveCount: number };
  /** In the order in which each id first appeared; observe takes the first dialog from it. */
  byBackendNodeId: Map<number, AccessibilityEntry>;
  interactive: AccessibilityEntry[];
}

/** One part of a complex native control, such as the list of a select. */
export interface CompoundComponent {
  role?: string;
  name?: string;
  valuemin?: string | number | null;
  valuemax?: string | number | null;
  valuenow?: string | number | null;
  optionsCount?: number;
  firstOptions?: string[];
}

/** An interactive element outside an iframe's viewport. */
export interface HiddenElementInfo {
  tag: string;
  text: string;
  /** Viewport heights from the top of the frame's document, to one decimal. */
  pages: number;
}

/**
 * One captured node of any type. The stages of the builder write their marks into it and never remove a node; the text
 * writers decide from the marks.
 */
export interface SnapshotNode {
  nodeIndex: number;
  /** 1 element, 3 text, 9 document, 11 document fragment (a shadow root when `shadowRootType` is not empty too). */
  nodeType: number | undefined;
  nodeTypeName: string;
  tag: string;
  role: string;
  type: string;
  text: string;
  /** A text node's value with its white space; empty for every other node. */
  rawText: string;
  attributes: AttributeMap;
  rect: ElementRect | null;
  visible: boolean;
  /** Nobody can get to see it, although its own styles show it. */
  outOfSight: boolean;
  /** Once the builder is done: exactly when `index` is set. */
  interactive: boolean;
  disabled: boolean;
  readonly: boolean;
  /** Empty for nodes that are not elements. */
  capabilities: Partial<ElementCapabilities>;
  scrollInfo: ScrollInfo | null;
  /** By the names of `OBSERVE_COMPUTED_STYLES`. Shared between nodes of the same styles: never change it. */
  computedStyles: Readonly<Record<string, string>>;
  backendNodeId: number | null;
  frameId: string;
  documentUrl: string;
  paintOrder: number | null;
  children: SnapshotNode[];
  parent: SnapshotNode | null;
  index: number | null;
  source: string;
  /** The node has a line of its own in the enhanced text. */
  shouldDisplay: boolean;
  hasDisplayDescendant: boolean;
  isNew: boolean;
  /** A decoration inside a control. */
  excludedByParent: boolean;
  /** Wholly covered by what is painted above it. */
  ignoredByPaintOrder: boolean;
  compoundComponents: CompoundComponent[];
  isCompoundComponent: boolean;
  contentDocumentIndex: number | null;
  contentDocument: SnapshotDocumentRoot | null;
  hiddenElementsInfo: HiddenElementInfo[];
  hasHiddenContent: boolean;
  /** Real captures set it on ordinary nodes inside a shadow tree too: only a node of type 11 is a shadow root. */
  shadowRootType: string;
  isShadowHost: boolean;
  hasClosedShadowRoot: boolean;
  hasJsClickListener: boolean;
}

export interface SnapshotDocumentRoot {
  tag: '#document';
  nodeType: 9;
  documentUrl: string;
  frameId: string;
  children: SnapshotNode[];
  shouldDisplay: false;
  hasDisplayDescendant: boolean;
}

/** The root of a capture that does not hold exactly one document; documents of iframes are among the children. */
export interface SnapshotDocumentsRoot {
  tag: '#documents';
  children: SnapshotDocumentRoot[];
}

export type SnapshotRoot = SnapshotDocumentRoot | SnapshotDocumentsRoot;

/** One captured document while the state is built. */
export interface SnapshotDocument {
  /** Its position in the capture. */
  index: number;
  /** How far it is scrolled down, in CSS pixels; the boxes of its nodes count from its top. */
  scrollTop: number;
  root: SnapshotDocumentRoot;
  documentRoots: SnapshotNode[];
  /** By their position in the document's node table. */
  nodes: SnapshotNode[];
  /** In document order: parents come before their children. */
  ordered: SnapshotNode[];
}

export interface EnhancedSnapshotStats {
  documentCount: number;
  nodeCount: number;
  elementCount: number;
  interactiveCount: number;
  serializedNodeCount: number;
  compactSerializedNodeCount: number;
  compoundComponentCount: number;
  excludedByParentCount: number;
  ignoredByPaintOrderCount: number;
  hiddenIframeElementCount: number;
  truncatedInteractiveCount: number;
  totalElements: number;
  textChars: number;
  linkCount: number;
  iframeCount: number;
  imageCount: number;
  shadowOpenCount: number;
  shadowClosedCount: number;
  noLayoutFileInputCount: number;
  jsClickListenerCount: number;
}

/** What one observation hands to the next one of the same document. Observe adds the revision before it keeps it. */
export interface DomState {
  backendNodeIds: number[];
  elementCount: number;
  serializedNodeCount: number;
  compactSerializedNodeCount: number;
  documentRevision?: number;
}

export interface EnhancedSnapshotState {
  root: SnapshotRoot;
  /** The top nodes of every document that no iframe owns. */
  traversalRoots: SnapshotNode[];
  elements: ObservedElement[];
  text: string;
  compactText: string;
  stats: EnhancedSnapshotStats;
  /** Every element that had a box, hidden ones too. */
  seenBackendNodeIds: Set<number>;
  state: DomState;
}

export interface PaginationCandidate {
  index: number;
  kind: PaginationKind;
  text: string;
  tag: string;
  selector: string;
  disabled: boolean;
}

export interface PaginationInfo {
  next: PaginationCandidate | null;
  previous: PaginationCandidate | null;
  loadMore: PaginationCandidate | null;
  candidates: PaginationCandidate[];
  hasNext: boolean;
  hasPrevious: boolean;
}

/** The protocol's sparse columns: `index` lists the nodes that have a value, `value` the values beside it. */
export interface RareStrings {
  index?: number[];
  value?: (number | string)[];
}
export interface RareNumbers {
  index?: number[];
  value?: number[];
}
export interface RareFlags {
  index?: number[];
}

/** What is read of a document's node table; texts are positions in the capture's string table. */
export interface CapturedNodes {
  parentIndex?: number[];
  parentNodeIndex?: number[];
  nodeType?: number[];
  nodeName?: number[];
  nodeValue?: number[] | RareStrings;
  backendNodeId?: number[];
  attributes?: number[][];
  textValue?: RareStrings;
  inputValue?: RareStrings;
  inputChecked?: RareFlags;
  optionSelected?: RareFlags;
  isClickable?: RareFlags;
  contentDocumentIndex?: RareNumbers | (number | null)[];
  shadowRootType?: RareStrings | (number | string)[];
}

/** How much of its content a box shows, as `clientRects` and `scrollRects` have it. */
export interface ContentSize {
  client: number[];
  scroll: number[];
}

/** Parallel columns, one entry for each layout object. */
export interface CapturedLayout {
  nodeIndex?: number[];
  /** Device pixels, unlike the two below. */
  bounds?: number[][];
  clientRects?: number[][];
  scrollRects?: number[][];
  paintOrders?: number[];
  text?: number[];
  styles?: number[][];
}

export interface CapturedDocument {
  documentURL?: number;
  frameId?: number;
  /** In device pixels, as the boxes are. */
  scrollOffsetX?: number;
  scrollOffsetY?: number;
  nodes?: CapturedNodes;
  layout?: CapturedLayout;
}

/** The answer of `DOMSnapshot.captureSnapshot`, as far as it is read. */
export interface SnapshotCapture {
  strings?: string[];
  documents?: CapturedDocument[];
}
