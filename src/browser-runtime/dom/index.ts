export {
  OBSERVE_COMPUTED_STYLES,
  snapshotBelongsToTarget,
  snapshotCaptureParams,
  snapshotDocumentUrls,
} from './capture.js';
export { compact } from './decoding.js';
export { isCssHiddenNode } from './layout.js';
export { logicalChildrenFor } from './node-tree.js';
export { PAGE_CHANGED_CLEAR_REASONS, SelectorMap, type SelectorMapSnapshot } from './selector-map.js';
export type * from './types.js';
