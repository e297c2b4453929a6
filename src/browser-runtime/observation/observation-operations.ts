/*
 * Puts seven groups of observation methods on the prototype of a host and declares them together
 * as one interface. Each group is an object of functions that reach one another through the host
 * they are called on, not through imports of each other.
 */
import { installOperations } from '../install-operations.js';
import { type AttachedTargetOperations, attachedTargetOperations } from './attached-targets.js';
import { type CaptchaOperations, captchaOperations } from './captcha.js';
import { type CaptureOperations, captureOperations } from './captures.js';
import { type FrameMetadataOperations, frameMetadataOperations } from './frame-metadata.js';
import { type LeaseOperations, leaseOperations } from './lease.js';
import { type ObserveOperations, observeOperations } from './observe.js';
import { type StableIndexOperations, stableIndexOperations } from './stable-indexes.js';

/**
 * A group belongs both here and in the installer below: named only here, its methods would pass
 * type checks without being installed by it.
 */
export interface ObservationOperations
  extends AttachedTargetOperations,
    CaptchaOperations,
    CaptureOperations,
    FrameMetadataOperations,
    LeaseOperations,
    ObserveOperations,
    StableIndexOperations {}

/** The agent's eyes. */
export function installObservationOperations(host: { readonly prototype: object }): void {
  installOperations(host, captureOperations);
  installOperations(host, frameMetadataOperations);
  installOperations(host, stableIndexOperations);
  installOperations(host, attachedTargetOperations);
  installOperations(host, leaseOperations);
  installOperations(host, observeOperations);
  installOperations(host, captchaOperations);
}
