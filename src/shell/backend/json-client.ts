import type { KeyObject } from 'node:crypto';
import http from 'node:http';
import https from 'node:https';
import { createDiagnosticRequestProof, DIAGNOSTIC_REQUEST_PROOF_HEADER } from '../../support/index.js';
import { resolveTimeoutMs } from './timeout.js';

export const SESSION_TOKEN_HEADER = 'X-Quor-Session-Token';

const SAMPLE_MAX_CHARS = 200;
/** Half of what a text can hold; no service answers with nearly as much. */
const ANSWER_MAX_BYTES = 256 * 1_048_576;

export interface FetchJsonOptions {
  method?: string | undefined;
  /** Any JSON value, null included; only undefined means no body. */
  body?: unknown;
  /** How long the connection may be silent; an answer that keeps arriving is not cut off. */
  timeoutMs?: unknown;
  /** A longer answer is broken off. */
  maxBytes?: number;
  /** Signs the call as the shell's own; only the backend's private support paths accept that. */
  diagnosticSigningKey?: KeyObject | undefined;
  signal?: AbortSignal | undefined;
}

export interface HttpStatusError extends Error {
  statusCode: number;
}

interface Answer {
  status: number;
  statusMessage: string;
  contentType: string;
  text: string;
}

/** One JSON request to the agent backend; null for an empty answer. Redirects are not followed, nothing is retried. */
export async function fetchJson(url: string, token: string, options: FetchJsonOptions = {}): Promise<unknown> {
  const body = options.body === undefined ? null : Buffer.from(JSON.stringify(options.body));
  const target = new URL(url);
  const method = (options.method ?? 'GET').toUpperCase();
  const headers: Record<string, string | number> = {};
  if (options.diagnosticSigningKey) {
    headers[DIAGNOSTIC_REQUEST_PROOF_HEADER] = createDiagnosticRequestProof(
      options.diagnosticSigningKey,
      method,
      target.pathname + target.search,
      body ?? Buffer.alloc(0),
    );
  }
  headers['Content-Type'] = 'application/json';
  headers[SESSION_TOKEN_HEADER] = token;
  if (body) headers['Content-Length'] = body.length;

  const answer = await send(target, { method, headers, signal: options.signal }, body, {
    timeoutMs: resolveTimeoutMs(options.timeoutMs),
    maxBytes: options.maxBytes ?? ANSWER_MAX_BYTES,
  });
  // A backend may echo the request; the token must not travel on in an error's text.
  return readAnswer(answer, url, (text) => (token ? text.replaceAll(token, '[REDACTED_TOKEN]') : text));
}

function send(
  target: URL,
  options: http.RequestOptions,
  body: Uint8Array | null,
  { timeoutMs, maxBytes }: { timeoutMs: number; maxBytes: number },
): Promise<Answer> {
  if (target.protocol !== 'http:' && target.protocol !== 'https:') {
    return Promise.reject(new Error(`Unsupported Quor backend URL protocol: ${target.protocol}`));
  }
  const client = target.protocol === 'https:' ? https : http;
  return new Promise((resolve, reject) => {
    // A connection kept from a backend that has ended would reset the next backend's first request.
    const request = client.request(target, { ...options, agent: false, timeout: timeoutMs });
    if (!body) {
      request.removeHeader('Content-Length');
      request.removeHeader('Transfer-Encoding');
    }
    request.on('timeout', () =>
      request.destroy(new Error(`Timed out connecting to Quor backend after ${timeoutMs}ms`)),
    );
    request.on('error', reject);
    // Neither an answer nor an error comes when the server switches to another protocol.
    request.on('close', () => reject(new Error('Quor backend closed the connection without an answer')));
    request.on('response', (response) => {
      const chunks: Buffer[] = [];
      let length = 0;
      const checkLength = (bytes: number) => {
        if (bytes > maxBytes) request.destroy(new Error(`Quor backend answered with more than ${maxBytes} bytes`));
      };
      checkLength(Number(response.headers['content-length']));
      response.on('data', (chunk: Buffer) => {
        length += chunk.length;
        chunks.push(chunk);
        checkLength(length);
      });
      response.on('error', reject);
      response.on('end', () =>
        resolve({
          status: response.statusCode ?? 500,
          statusMessage: response.statusMessage ?? '',
          contentType: response.headers['content-type'] ?? '',
          text: Buffer.concat(chunks).toString('utf8'),
        }),
      );
    });
    request.end(body ?? undefined);
  });
}

function readAnswer(answer: Answer, url: string, hideToken: (text: string) => string): unknown {
  const { status, statusMessage, contentType, text } = answer;
  if (status >= 400) {
    throw Object.assign(new Error(hideToken(`${status}: ${text || statusMessage}`)), { statusCode: status });
  }
  if (!text) return null;
  if (/^\s*<(?:!doctype|html)/i.test(text) || contentType.toLowerCase().includes('text/html')) {
    throw new Error(
      hideToken(
        `Expected JSON from ${url} but got HTML (status ${status}). The endpoint is likely missing on the Quor backend.`,
      ),
    );
  }
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own message would name a place in the text but not the call.
    throw new Error(hideToken(`Invalid JSON from ${url} (status ${status}): ${text.slice(0, SAMPLE_MAX_CHARS)}`));
  }
}
