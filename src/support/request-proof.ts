import { type KeyObject, randomBytes, sign } from 'node:crypto';

/** Separates these signatures from any other use of the key. The backend's verifier holds the same text. */
export const DIAGNOSTIC_REQUEST_PROOF_DOMAIN = 'quor-diagnostic-control-plane-v2\n';
export const DIAGNOSTIC_REQUEST_PROOF_HEADER = 'X-Quor-Diagnostic-Request-Proof';

const SIGNED_TARGETS = ['/api/support/diagnostics/internal/', '/api/support/attachments/internal/'];
const NONCE_BYTES = 18;

export interface RequestProofOptions {
  now?: () => number;
  randomBytes?: (size: number) => Uint8Array;
}

/**
 * Proves to the backend that a private call comes from the shell: the session token does not, since the page has it too.
 * `requestTarget` is the URL's path with its query; `rawBody` is exactly what is sent, empty without a body.
 */
export function createDiagnosticRequestProof(
  privateKey: KeyObject | null | undefined,
  method: unknown,
  requestTarget: unknown,
  rawBody: Uint8Array,
  options: RequestProofOptions = {},
): string {
  if (!privateKey) throw new TypeError('Diagnostic signing key is required');
  const verb = String(method ?? '')
    .trim()
    .toUpperCase();
  if (!/^[A-Z]+$/.test(verb)) throw new TypeError('Diagnostic request method is invalid');
  const target = String(requestTarget ?? '');
  if (!SIGNED_TARGETS.some((prefix) => target.startsWith(prefix)) || /[\r\n]/.test(target)) {
    throw new TypeError('Diagnostic request target is invalid');
  }
  if (!(rawBody instanceof Uint8Array)) throw new TypeError('Diagnostic request body must be a Buffer');

  const issued = Math.trunc((options.now ?? Date.now)());
  const nonce = Buffer.from((options.randomBytes ?? randomBytes)(NONCE_BYTES)).toString('base64url');
  const head = `${DIAGNOSTIC_REQUEST_PROOF_DOMAIN}${verb}\n${target}\n${issued}\n${nonce}\n`;
  const signature = sign(null, Buffer.concat([Buffer.from(head), rawBody]), privateKey);
  return `v2.${issued}.${nonce}.${signature.toString('base64url')}`;
}
