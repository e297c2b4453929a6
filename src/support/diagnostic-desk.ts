/*
 * Takes the page's requests about diagnostics and runs them against two partners: the store, which
 * holds the records on disk, and the delivery, which talks to the backend's queue. Capturing
 * writes a pending record straight to the store, while submit, dismiss, retry and discard check
 * the id, take that id's lock and require a certain consent state before they act. Submit queues
 * first, then saves account binding and consent, and then activates the entry. Queue answers are
 * fed back through the delivery, and a scheduled reconcile picks up what could not be finished at
 * once.
 */
import { errorText, textOf } from '../base/text.js';
import type { PublicDiagnostic, QueueItem } from '../bridge/index.js';
import type { BrowserWindow, Dialogs } from '../engine/contract.js';
import { type DiagnosticDelivery, isOver, SUPPORT_DIAGNOSTIC_ID_PATTERN } from './diagnostic-delivery.js';
import type { DiagnosticConsent, DiagnosticRecord } from './diagnostic-record.js';
import {
  confirmSupportDiagnosticSubmission,
  diagnosticQueuePayload,
  normalizeSupportDiagnosticSelection,
} from './diagnostic-submission.js';
import type { SupportDiagnosticsStore } from './diagnostics-store.js';

const MAX_STATUS_IDS = 100;
/**
 * Both delays are handed to the reconcile: this one follows an activation or a retry, the next one
 * a cleanup that failed.
 */
const ACTIVATION_CHECK_MS = 500;
const CLEANUP_CHECK_MS = 1000;
const SYSTEM = { platform: process.platform, arch: process.arch };

/** What a page sent; nothing in it is sure. */
type Payload = Readonly<Record<string, unknown>>;

export interface DiagnosticDeskOptions {
  store: SupportDiagnosticsStore;
  delivery: DiagnosticDelivery;
  /**
   * Without a dialog, submit fails before anything is queued, and the diagnostic stays pending.
   */
  dialog: Pick<Dialogs, 'showMessageBox'> | undefined;
  getMainWindow(): BrowserWindow | null;
  log(text: string): void;
  /**
   * Version and commit go into the details at capture, runtimeVersion and isPackaged into the
   * queue payload at submission, so the two pairs can come from different runs.
   */
  build: { appVersion: string; buildCommit: string; runtimeVersion: string; readonly isPackaged: boolean };
}

/**
 * Where the user decides about each diagnostic. Nothing reaches the backend before the user has agreed in a dialog of the
 * desktop's own, and nothing is delivered before that consent is on the disk. A refusal is on the disk before the backend
 * hears of it.
 */
export class DiagnosticDesk {
  readonly #options: DiagnosticDeskOptions;

  constructor(options: DiagnosticDeskOptions) {
    this.#options = options;
  }

  list(): { pending: PublicDiagnostic[]; accepted: PublicDiagnostic[] } {
    const { store, delivery } = this.#options;
    delivery.scheduleSupportDiagnosticReconcile();
    return { pending: store.listPending(), accepted: store.listAccepted() };
  }

  captureRendererError({ errorName, message, stack, componentStack }: Payload): PublicDiagnostic {
    // Picks four fields by name, so whatever else the page sent is dropped; the store redacts and
    // caps these.
    const details = { errorName, message, stack, componentStack };
    return this.#options.store.record('RENDERER_ERROR', { ...details, ...this.#origin() });
  }

  createManual(): PublicDiagnostic {
    // The texts are fixed, so a second request while the first is still pending has the same
    // fingerprint: the store raises occurrenceCount from 1 to 2 and answers with the same id.
    return this.#options.store.record('MANUAL_REPORT', {
      errorName: 'UserRequestedDiagnostics',
      message: '用户主动创建的诊断报告',
      reason: 'manual-support-report',
      processType: 'user-report',
      ...this.#origin(),
    });
  }

  preview(): Promise<unknown> {
    return this.#options.delivery.preview();
  }

  submit(payload: Payload): Promise<{ diagnostic: PublicDiagnostic; queue: QueueItem }> {
    const { store, delivery, dialog, getMainWindow, build, log } = this.#options;
    return this.#change(payload, async (id) => {
      const record = this.#require(id, 'PENDING', 'Diagnostic is not pending explicit consent');
      const selection = normalizeSupportDiagnosticSelection(payload, record);
      if (!(await confirmSupportDiagnosticSubmission(dialog, getMainWindow()!, selection))) {
        throw new Error('诊断发送已取消');
      }
      // The binding is split off here so that the queue entry returned to the page doesn't carry
      // it.
      const { accountBinding, ...entry } = await delivery.enqueue(diagnosticQueuePayload(record, selection, build));
      // Newer diagnostics may have pushed it out of the store meanwhile.
      if (store.getPrivate(id)?.consent !== 'PENDING') {
        await delivery.discard(id).catch(() => {
          // The backend never delivers a paused entry, and drops it in time.
        });
        throw new Error('Diagnostic consent changed before activation');
      }
      const binding = textOf(accountBinding).trim().toLowerCase();
      if (!/^[0-9a-f]{64}$/.test(binding)) throw new Error('Diagnostic account binding is invalid');
      // Must come before setConsent: a diagnostic that is being reconfirmed may change to another
      // account while it is pending, but once it is accepted the store refuses a different
      // binding.
      store.setAccountBinding(id, binding);
      const diagnostic = store.setConsent(id, true)!;
      let queue: QueueItem = entry;
      try {
        // Consent is already saved, so a failure here doesn't fail the submission: the page gets
        // the entry as it was queued, and the reconcile below follows.
        queue = await delivery.retry(id);
      } catch (error) {
        log(`[support-diagnostics] accepted diagnostic activation deferred: ${errorText(error)}`);
      }
      delivery.applySentDiagnosticStatuses({ items: [queue] });
      delivery.scheduleSupportDiagnosticReconcile(ACTIVATION_CHECK_MS);
      return { diagnostic, queue };
    });
  }

  /** Done as soon as it is on the disk: an earlier shell may have left a paused entry, but that can wait. */
  dismiss(payload: Payload): Promise<PublicDiagnostic> {
    const { store, delivery, log } = this.#options;
    return this.#change(payload, async (id) => {
      this.#require(id, 'PENDING', 'Diagnostic is not pending explicit consent');
      // Deletes the dump and the stacks, and saves the cleanup mark in the same write, so the
      // pending cleanup can still be found after a restart. If the dump can't be deleted, this
      // throws and the record stays pending.
      const declined = store.setConsent(id, false, { cleanupPending: true })!;
      try {
        return (await delivery.finishDecline(id)) ?? declined;
      } catch (error) {
        log(`[support-diagnostics] declined PAUSED cleanup deferred: ${errorText(error)}`);
        delivery.scheduleSupportDiagnosticReconcile(CLEANUP_CHECK_MS);
        return declined;
      }
    });
  }

  async status({ diagnosticIds }: Payload): Promise<{ items: QueueItem[] }> {
    const { delivery } = this.#options;
    const result = await delivery.status(normalizeSupportDiagnosticIds(diagnosticIds));
    delivery.applySentDiagnosticStatuses(result);
    return result;
  }

  retry(payload: Payload): Promise<QueueItem> {
    const { delivery } = this.#options;
    return this.#change(payload, async (id) => {
      this.#require(id, 'ACCEPTED', 'Diagnostic retry requires persisted consent');
      // Unlike in submit, a failure here reaches the caller; the record stays accepted.
      const item = await delivery.retry(id);
      delivery.applySentDiagnosticStatuses({ items: [item] });
      delivery.scheduleSupportDiagnosticReconcile(ACTIVATION_CHECK_MS);
      return item;
    });
  }

  /** Takes back what has not been delivered yet. */
  discard(payload: Payload): Promise<QueueItem> {
    const { delivery } = this.#options;
    return this.#change(payload, async (id) => {
      this.#require(id, 'ACCEPTED', 'Diagnostic is not accepted');
      const item = await delivery.discard(id);
      // Checked before the status is applied, so an unconfirmed cancellation leaves the record
      // accepted.
      if (!isOver(item)) throw new Error('Diagnostic cancellation was not acknowledged');
      delivery.applySentDiagnosticStatuses({ items: [item] });
      return item;
    });
  }

  #change<T>(payload: Payload, action: (id: string) => Promise<T>): Promise<T> {
    // Runs outside the promise: a bad id throws at once instead of rejecting, and no lock is
    // taken.
    const id = checkedId(payload.id);
    return this.#options.delivery.withSupportDiagnosticActionLock(id, () => action(id));
  }

  #require(id: string, consent: DiagnosticConsent, refusal: string): DiagnosticRecord {
    const record = this.#options.store.getPrivate(id);
    // An unknown id is refused with the same message as a wrong state.
    if (record?.consent !== consent) throw new Error(refusal);
    return record;
  }

  #origin() {
    const { appVersion, buildCommit } = this.#options.build;
    return { appVersion, buildCommit, ...SYSTEM };
  }
}

export function normalizeSupportDiagnosticIds(values: unknown): string[] {
  if (!Array.isArray(values)) throw new TypeError('diagnosticIds must be an array');
  const ids = new Set<string>();
  for (const value of values) {
    ids.add(checkedId(value));
    // Counts distinct ids: 150 copies of one id pass as a single entry, while the 101st different
    // id throws.
    if (ids.size > MAX_STATUS_IDS) throw new TypeError('Too many diagnostic ids');
  }
  return [...ids];
}

function checkedId(value: unknown): string {
  const id = textOf(value);
  if (!SUPPORT_DIAGNOSTIC_ID_PATTERN.test(id)) throw new TypeError('Invalid diagnostic id');
  return id;
}
