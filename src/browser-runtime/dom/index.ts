export {
  type AccessibilityTree,
  accessibilityEntries,
  accessibilitySummary,
  mergeAccessibility,
  summarizeAccessibility,
} from './accessibility-summary.js';
export {
  addContentSizes,
  hasContentSizes,
  OBSERVE_COMPUTED_STYLES,
  snapshotBelongsToTarget,
  snapshotCaptureParams,
  snapshotDocumentUrls,
} from './capture.js';
export { capturedElements, compact, withoutIcons } from './decoding.js';
export {
  buildDomDocumentElements,
  type DomDocumentOptions,
  type DomDocumentStats,
  type DomNode,
} from './dom-document.js';
export { countLines, serializedBackendNodeLineIndexes } from './dom-text.js';
export { formatElementsText } from './element-lines.js';
export { buildSnapshotElements, type FlatElementOptions } from './flat-elements.js';
export { isTooSmallFrame } from './frames.js';
export { isCssHiddenNode } from './layout.js';
export { mergedElements } from './merge-elements.js';
export { logicalChildrenFor } from './node-tree.js';
export { detectPagination, haystackForElement, isDisabledElement, paginationOf } from './pagination.js';
export { elementsByIndex, PAGE_CHANGED_CLEAR_REASONS, SelectorMap, type SelectorMapSnapshot } from './selector-map.js';
export {
  backendNodeIdsOf,
  buildEnhancedSnapshotState,
  enhancedSnapshotState,
  type SnapshotOptions,
} from './snapshot-service.js';
export {
  formatSupplementalElementsText,
  formatTargetFrameBlock,
  remapTargetFrameText,
  type StitchedDomText,
  stitchTargetFramesIntoDomText,
  targetFrameHeaderAttrs,
  withoutIndexMarks,
} from './target-frames.js';
export { linesInPieces } from './text-lines.js';
export type * from './types.js';
