export { directoryExists, fileExists, writeFileAtomic } from './files.js';
export { MAX_MESSAGE_LENGTH, redactDiagnosticText, redactionSteps, textOf } from './redact.js';
export {
  createDiagnosticRequestProof,
  DIAGNOSTIC_REQUEST_PROOF_DOMAIN,
  DIAGNOSTIC_REQUEST_PROOF_HEADER,
  type RequestProofOptions,
} from './request-proof.js';
export { appendRotatingFile, appendRotatingFileSync, type RotationOptions } from './rotating-file.js';
