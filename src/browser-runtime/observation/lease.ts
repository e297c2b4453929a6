/*
 * Ties an observation to the state its document had at the start, and hands text work on to the
 * dom module. A lease copies three numbers from the entry; comparing it later takes a second lease
 * and checks the numbers one by one. When they differ, a caller can build an error that holds the
 * expected and the current lease. That error is returned, not thrown.
 */
import {
  detectPagination,
  formatElementsText,
  haystackForElement,
  isDisabledElement,
  type ObservedElement,
  type PaginationInfo,
  remapTargetFrameText,
  serializedBackendNodeLineIndexes,
  targetFrameHeaderAttrs,
} from '../dom/index.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

/** The document that an observation was begun on. What it finds counts only as long as that is still there. */
export interface ObservationLease {
  readonly documentRevision: number;
  readonly pageGeneration: number;
  readonly viewEpoch: number;
}

export const leaseOperations = {
  _observationLease(entry: WorkbenchEntry): ObservationLease {
    // A page generation or view epoch that is missing or not a number counts as 0, and so does a
    // negative epoch: -1 and undefined give equal leases.
    return Object.freeze({
      documentRevision: this._documentStateSnapshot(entry).revision,
      pageGeneration: Number(entry.selectorMap.pageGeneration) || 0,
      viewEpoch: Math.max(Number(entry.viewEpoch) || 0, 0),
    });
  },

  _observationLeaseMatches(entry: WorkbenchEntry | null, lease: ObservationLease | null): boolean {
    // An entry that is no longer registered under its id, or was replaced there by another object,
    // fails even if its numbers still agree.
    if (!entry || !lease || this.workbenches.get(String(entry.id)) !== entry) return false;
    const now = this._observationLease(entry);
    return (
      now.documentRevision === lease.documentRevision &&
      now.pageGeneration === lease.pageGeneration &&
      now.viewEpoch === lease.viewEpoch
    );
  },

  _staleDocumentError(entry: WorkbenchEntry | null, lease: ObservationLease | null, attempts: number) {
    // The entry registered under the id now goes before the one passed in, so the details tell of
    // its replacement, if there is one.
    const current = (entry && this.workbenches.get(String(entry.id))) ?? entry;
    const message = 'The document changed while it was being observed; no selector indices were published.';
    return new BrowserRuntimeError('STALE_DOCUMENT', message, {
      details: {
        retryable: true,
        replanRequired: true,
        attempts,
        expected: lease ?? null,
        current: current ? this._observationLease(current) : null,
      },
    });
  },

  // The texts and what is read from them, each to be replaced on the host.

  _formatElementsText(elements?: ObservedElement[]): string {
    return formatElementsText(elements);
  },

  _targetFrameHeaderAttrs(...args: Parameters<typeof targetFrameHeaderAttrs>): string[] {
    return targetFrameHeaderAttrs(...args);
  },

  _remapTargetFrameText(...args: Parameters<typeof remapTargetFrameText>): string {
    return remapTargetFrameText(...args);
  },

  _serializedBackendNodeLineIndexes(...args: Parameters<typeof serializedBackendNodeLineIndexes>) {
    return serializedBackendNodeLineIndexes(...args);
  },

  _haystackForElement(element?: Partial<ObservedElement> | null): string {
    return haystackForElement(element);
  },

  _isDisabledElement(element?: Partial<ObservedElement> | null): boolean {
    return isDisabledElement(element);
  },

  _detectPagination(elements?: ObservedElement[]): PaginationInfo {
    return detectPagination(elements, {
      // Both go through the host, so replacing either method there also changes how pagination is
      // found.
      haystackForElement: (element) => this._haystackForElement(element),
      isDisabledElement: (element) => this._isDisabledElement(element),
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type LeaseOperations = typeof leaseOperations;
