import { errorText, textOf } from '../base/text.js';
import { fieldsOf, type QueueItem } from '../bridge/index.js';
import { ActionLock } from './action-lock.js';
import type { DiagnosticRecord, PublicDiagnosticRecord } from './diagnostic-record.js';
import type { SupportDiagnosticsStore } from './diagnostics-store.js';

/** The form of an id; only the store's own, in lower case, are ever found. */
export const SUPPORT_DIAGNOSTIC_ID_PATTERN = /^diag_[0-9a-f]{32}$/i;
const INTERNAL = '/api/support/diagnostics/internal';
const MIN_DELAY_MS = 250;
const DELAY_MS = 1000;
const REPEAT_MS = 5000;
const SERVER_MESSAGE_ID = /^\d{1,24}$/;

/** One signed call to the backend. Fails with `statusCode` when the backend refuses. */
export type CallPrivateBackend = (
  path: string,
  options?: { method?: string; body?: unknown; timeoutMs?: number },
) => Promise<unknown>;

/**
 * The backend's word about one diagnostic in its queue. The states that count here are "PAUSED", "CANCELLING", "MISSING",
 * "CANCELLED" and "SENT"; all others are for the page. It comes from outside, so no field is sure to be as promised.
 */
export interface DiagnosticQueueItem extends QueueItem {
  /** Only in the answer to a new entry, and never for the page. */
  accountBinding?: string;
}

export interface DiagnosticDeliveryOptions {
  store: SupportDiagnosticsStore;
  callBackend: CallPrivateBackend;
  log(text: string): void;
}

/**
 * Brings the store and the backend's queue together. A diagnostic that the user has agreed to send stays here with its
 * stacks and its dump until the backend has delivered it, and both sides remember it over a restart.
 */
export class DiagnosticDelivery {
  readonly #store: SupportDiagnosticsStore;
  readonly #callBackend: CallPrivateBackend;
  readonly #log: (text: string) => void;
  readonly #lock = new ActionLock();
  #timer: NodeJS.Timeout | undefined;
  #pass: Promise<{ items: DiagnosticQueueItem[] }> | null = null;

  constructor({ store, callBackend, log }: DiagnosticDeliveryOptions) {
    this.#store = store;
    this.#callBackend = callBackend;
    this.#log = log;
  }

  /** Every step that changes one diagnostic runs in here. An action must not ask for its own id's lock. */
  withSupportDiagnosticActionLock<T>(id: string, action: () => Promise<T>): Promise<T> {
    return this.#lock.run(id, action);
  }

  preview(): Promise<unknown> {
    return this.#callBackend(`${INTERNAL}/preview`, { method: 'GET' });
  }

  /** The backend holds the new entry back until it is activated. */
  enqueue(payload: object): Promise<DiagnosticQueueItem> {
    return this.#ask('enqueue', payload);
  }

  /** Activates a paused entry, or one whose delivery failed. */
  retry(id: string): Promise<DiagnosticQueueItem> {
    return this.#ask(`${encodeURIComponent(id)}/retry`, {});
  }

  discard(id: string): Promise<DiagnosticQueueItem> {
    return this.#ask(`${encodeURIComponent(id)}/discard`, {});
  }

  async status(diagnosticIds: string[]): Promise<{ items: DiagnosticQueueItem[] }> {
    return (await this.#callBackend(`${INTERNAL}/status`, { body: { diagnosticIds } })) as never;
  }

  /** Has the backend drop what it may hold of a declined diagnostic. Fails as long as it has not said that it did. */
  async finishDecline(id: string): Promise<PublicDiagnosticRecord | null> {
    try {
      if (!isOver(await this.discard(id))) throw new Error('Diagnostic cleanup was not acknowledged');
    } catch (error) {
      // It has never heard of the diagnostic, which is as good.
      if ((error as { statusCode?: unknown }).statusCode !== 404) throw error;
    }
    return this.#store.setCleanupPending(id, false);
  }

  /** The one place where the backend's word changes a diagnostic, and only one that the user has agreed to send. */
  applySentDiagnosticStatuses(result: unknown): void {
    for (const item of itemsOf(result)) {
      const id = textOf(item.diagnosticId);
      if (!SUPPORT_DIAGNOSTIC_ID_PATTERN.test(id) || !this.#getAccepted(id)) continue;
      if (item.state === 'MISSING') this.#store.requireReconfirmation(id);
      else if (item.state === 'CANCELLED') this.#store.cancelAccepted(id);
      else if (item.state === 'SENT') {
        const eventId = textOf(item.eventId) || id;
        // Scrubs the diagnostic for good, so a vague answer is not enough.
        if (eventId === id && SERVER_MESSAGE_ID.test(textOf(item.serverMessageId))) this.#store.markSent(id, eventId);
      }
    }
  }

  /** Callers during a pass share it. */
  reconcileSupportDiagnostics(): Promise<{ items: DiagnosticQueueItem[] }> {
    this.#pass ??= this.#reconcile().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** The latest request counts. Without work nothing changes. */
  scheduleSupportDiagnosticReconcile(delayMs = DELAY_MS): void {
    if (!this.#hasWork()) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(
      async () => {
        this.#timer = undefined;
        try {
          await this.reconcileSupportDiagnostics();
        } catch (error) {
          this.#log(`[support-diagnostics] status reconciliation deferred: ${errorText(error)}`);
        }
        this.scheduleSupportDiagnosticReconcile(REPEAT_MS);
      },
      Math.max(MIN_DELAY_MS, delayMs),
    ).unref();
  }

  async #ask(path: string, body: object): Promise<DiagnosticQueueItem> {
    return fieldsOf(await this.#callBackend(`${INTERNAL}/${path}`, { body })) as unknown as DiagnosticQueueItem;
  }

  #hasWork(): boolean {
    return this.#store.listAccepted().length > 0 || this.#store.listCleanupPending().length > 0;
  }

  #getAccepted(id: string): DiagnosticRecord | null {
    const record = this.#store.getPrivate(id);
    return record?.consent === 'ACCEPTED' ? record : null;
  }

  async #reconcile(): Promise<{ items: DiagnosticQueueItem[] }> {
    for (const { id } of this.#store.listCleanupPending()) {
      if (!SUPPORT_DIAGNOSTIC_ID_PATTERN.test(id)) continue;
      await this.withSupportDiagnosticActionLock(id, () => this.#retryDecline(id));
    }
    const accepted = this.#store.listAccepted().map(({ id }) => id);
    if (!accepted.length) return { items: [] };
    const items: DiagnosticQueueItem[] = [];
    for (const item of itemsOf(await this.status(accepted))) items.push(await this.#moveOn(item));
    this.applySentDiagnosticStatuses({ items });
    return { items };
  }

  async #retryDecline(id: string): Promise<void> {
    // The user's own dismissal may have finished it meanwhile.
    if (!this.#store.getPrivate(id)?.cleanupPending) return;
    try {
      await this.finishDecline(id);
    } catch (error) {
      this.#log(`[support-diagnostics] declined cleanup deferred: ${errorText(error)}`);
    }
  }

  /** Activates an entry that an interrupted submission left paused, and finishes a cancellation. */
  #moveOn(item: DiagnosticQueueItem): Promise<DiagnosticQueueItem> {
    const { state, requiresOriginalAccount } = item;
    if (state !== 'PAUSED' && state !== 'CANCELLING') return Promise.resolve(item);
    const id = textOf(item.diagnosticId);
    return this.withSupportDiagnosticActionLock(id, async () => {
      if (!this.#getAccepted(id) || (state === 'PAUSED' && requiresOriginalAccount === true)) return item;
      try {
        return await (state === 'PAUSED' ? this.retry(id) : this.discard(id));
      } catch {
        // Mostly the account that it belongs to is signed out. The next pass tries again.
        return item;
      }
    });
  }
}

/** Whether the backend is done with an entry. */
export function isOver({ state }: DiagnosticQueueItem): boolean {
  return state === 'CANCELLED' || state === 'SENT';
}

function itemsOf(result: unknown): DiagnosticQueueItem[] {
  const { items } = fieldsOf(result);
  return Array.isArray(items) ? items.map((item) => fieldsOf(item) as unknown as DiagnosticQueueItem) : [];
}
