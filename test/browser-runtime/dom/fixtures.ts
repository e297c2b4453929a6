import { readFileSync } from 'node:fs';
import type { Protocol } from 'devtools-protocol';
import type { SnapshotCapture } from '../../../src/browser-runtime/dom/types.js';

/** What the engine said of one page or frame target, reduced to what is read of it. */
export interface Recorded {
  url: string;
  devicePixelRatio: number;
  capture: SnapshotCapture;
  /** The accessibility trees of all its frames, joined. */
  accessibility: { nodes: Protocol.Accessibility.AXNode[] };
  /** `DOM.getDocument` with everything pierced. */
  document: { root: Protocol.DOM.Node };
  jsClickListenerBackendIds: number[];
}

export interface RecordedFrame extends Recorded {
  frameId: string;
  frameOwnerBackendNodeId: number;
}

export interface RecordedPage extends Recorded {
  /** Frames of other sites: they are in no capture but their own. */
  frames: RecordedFrame[];
}

export const RECORDED_PAGES = ['form', 'shop', 'frames', 'shadow', 'scroll', 'scroll-ratio-2', 'menus'] as const;
export type RecordedName = (typeof RECORDED_PAGES)[number];

/** In the repository, seen from the compiled file. */
export const FIXTURES = new URL('../../../../test/browser-runtime/dom/fixtures/', import.meta.url);

export function recorded(name: RecordedName): RecordedPage {
  return JSON.parse(readFileSync(new URL(`${name}.json`, FIXTURES), 'utf8')) as RecordedPage;
}
