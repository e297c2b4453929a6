/*
 * Builds the request handlers through which the main window's page reaches the diagnostic and
 * attachment desks, along with a function that schedules a reconcile of diagnostics. The
 * diagnostics store goes into a delivery, and both go into the diagnostic desk; the attachment
 * store goes into a desk of its own. Each handler passes one gate, which checks the sender, reads
 * the payload as fields and only then calls the desk. With null stores there is no desk, so the
 * same gate throws for every request.
 */
import { fieldsOf, isMainPage, type RequestHandlers, type Requests } from '../bridge/index.js';
import type { BrowserWindow, Engine, IpcEvent } from '../engine/contract.js';
import { AttachmentDesk } from './attachments/attachment-desk.js';
import type { SupportAttachmentStore } from './attachments/attachment-store.js';
import { type CallPrivateBackend, DiagnosticDelivery } from './diagnostic-delivery.js';
import { DiagnosticDesk, type DiagnosticDeskOptions } from './diagnostic-desk.js';
import type { SupportDiagnosticsStore } from './diagnostics-store.js';

/**
 * Covers both families, support-diagnostics and support-attachments. A name added to `Requests`
 * under this prefix also widens the type that `handlers` is checked against.
 */
type SupportRequest = Extract<keyof Requests, `quor:support-${string}`>;
type Payload = Readonly<Record<string, unknown>>;

export interface SupportChannelOptions {
  /** Null in a process without the single-instance lock, where every request is refused. */
  stores: { supportDiagnosticsStore: SupportDiagnosticsStore; supportAttachmentStore: SupportAttachmentStore } | null;
  engine: Pick<Engine, 'dialog'>;
  /**
   * Asked again at every request, so the sender is compared with the window of that moment and not
   * with the one at setup.
   */
  getMainWindow(): BrowserWindow | null;
  callBackend: CallPrivateBackend;
  log(text: string): void;
  build: DiagnosticDeskOptions['build'];
}

export interface SupportChannels {
  handlers: Pick<RequestHandlers, SupportRequest>;
  scheduleSupportDiagnosticReconcile(delayMs?: number): void;
}

export function setUpSupportChannels(options: SupportChannelOptions): SupportChannels {
  const { stores, engine, getMainWindow, callBackend, log, build } = options;
  const { dialog } = engine;
  const store = stores?.supportDiagnosticsStore;
  // Null stores leave `store` undefined, and that carries through `delivery` to `diagnostics`. The
  // desk and the reconcile function below share this one delivery.
  const delivery = store && new DiagnosticDelivery({ store, callBackend, log });
  const diagnostics = store && delivery && new DiagnosticDesk({ store, delivery, dialog, getMainWindow, log, build });
  const attachments =
    stores && new AttachmentDesk({ store: stores.supportAttachmentStore, callBackend, dialog, getMainWindow });

  /** Lets in only the main window's own page, before anything that it sent is looked at. */
  const forPage =
    <Desk>(desk: Desk | null | undefined, refusal: string) =>
    <T>(act: (desk: Desk, payload: Payload) => T) =>
    (event: IpcEvent, payload?: unknown): T => {
      // The throw is synchronous, even for a desk method that would answer with a promise. Past
      // this line `desk` is known to exist, which lets `act` do without a null check.
      if (!desk || !isMainPage(event, getMainWindow())) throw new Error(refusal);
      return act(desk, fieldsOf(payload));
    };
  const diagnostic = forPage(diagnostics, 'Untrusted diagnostic sender');
  const attachment = forPage(attachments, 'Untrusted support attachment sender');

  return {
    // Stands beside the handlers, not among them, so it does not pass the page gate. Without
    // stores it does nothing.
    scheduleSupportDiagnosticReconcile: (delayMs) => delivery?.scheduleSupportDiagnosticReconcile(delayMs),
    handlers: {
      'quor:support-diagnostics:list': diagnostic((desk) => desk.list()),
      'quor:support-diagnostics:capture-renderer-error': diagnostic((desk, error) => desk.captureRendererError(error)),
      'quor:support-diagnostics:create-manual': diagnostic((desk) => desk.createManual()),
      'quor:support-diagnostics:preview': diagnostic((desk) => desk.preview()),
      'quor:support-diagnostics:submit': diagnostic((desk, submission) => desk.submit(submission)),
      'quor:support-diagnostics:dismiss': diagnostic((desk, which) => desk.dismiss(which)),
      'quor:support-diagnostics:status': diagnostic((desk, which) => desk.status(which)),
      'quor:support-diagnostics:retry': diagnostic((desk, which) => desk.retry(which)),
      'quor:support-diagnostics:discard': diagnostic((desk, which) => desk.discard(which)),
      'quor:support-attachments:pick': attachment((desk) => desk.pick()),
      'quor:support-attachments:preview': attachment((desk, which) => desk.preview(which)),
      'quor:support-attachments:remove': attachment((desk, which) => desk.remove(which)),
      'quor:support-attachments:enqueue': attachment((desk, message) => desk.enqueue(message)),
      'quor:support-attachments:discard-message': attachment((desk, which) => desk.discardMessage(which)),
    },
  };
}
