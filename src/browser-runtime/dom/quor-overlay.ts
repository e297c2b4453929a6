import type { AttributeMap } from './types.js';

const OVERLAY_NAME = '__quor_';

/** Whether an element belongs to what the runtime itself draws over a page (cursor, frame, highlights). */
export function isQuorOverlayNode(node: { attributes?: AttributeMap } | null | undefined): boolean {
  const attributes = node?.attributes ?? {};
  const classes = attributes.class || attributes.className;
  return Boolean(attributes.id?.startsWith(OVERLAY_NAME) || classes?.includes(OVERLAY_NAME));
}
