export { openSupportAttachments, type SupportAttachmentStore } from './attachments/attachment-store.js';
export {
  type CrashReporterSetup,
  installProcessDiagnosticCapture,
  openSupportDiagnostics,
  recordSupportDiagnostic,
  type SupportDiagnostics,
  startLocalCrashReporter,
  type WarningLog,
} from './diagnostic-capture.js';
export type { CallPrivateBackend } from './diagnostic-delivery.js';
export type {
  DiagnosticConsent,
  DiagnosticKind,
  DiagnosticPayload,
  DiagnosticRecord,
  PublicDiagnosticRecord,
} from './diagnostic-record.js';
export { createSupportDiagnosticsStore, type SupportDiagnosticsStore } from './diagnostics-store.js';
export { MAX_MESSAGE_LENGTH, redactDiagnosticText, redactionSteps } from './redact.js';
export {
  createDiagnosticRequestProof,
  DIAGNOSTIC_REQUEST_PROOF_DOMAIN,
  DIAGNOSTIC_REQUEST_PROOF_HEADER,
  type RequestProofOptions,
} from './request-proof.js';
export { type SupportChannels, setUpSupportChannels } from './support-channels.js';
