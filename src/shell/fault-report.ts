/*
 * Posts a small JSON report to a server when the backend can't start or stops unexpectedly.
 * `reportBootFault` takes one of a few slots, builds the address and the body, and lets `#send`
 * start the request without waiting for it. Errors in building are caught and errors in sending
 * arrive as events; both end in the log, not with the caller, and nothing is retried.
 */
import { randomBytes } from 'node:crypto';
import http from 'node:http';
import https from 'node:https';
import { arch, release } from 'node:os';
import { errorText } from '../base/text.js';
import { redactDiagnosticText } from '../support/index.js';
import type { AnalyticsIdentity } from './quor-home.js';
import { DEFAULT_SERVER_BASE } from './vendor.js';

export const FAULT_REPORT_CAP = 5;

const REPORT_PATH = '/analytics/desktop/track';
const REPORT_TIMEOUT_MS = 5000;
/**
 * Applied after redaction, because a cut made earlier could leave half a secret that the redaction
 * no longer recognises.
 */
const MESSAGE_MAX_CHARS = 800;

export type FaultReason = 'spawn-error' | 'startup-exit' | 'unexpected-exit' | 'startup-error';

export interface FaultReporterOptions {
  appVersion: string;
  /** The revision that the build was made from; empty when unknown. */
  buildCommit: string;
  readIdentity(): AnalyticsIdentity;
  log(text: string): void;
  env?: NodeJS.ProcessEnv;
}

/** Tells the vendor, anonymously, about faults that leave no backend to report through. Nobody waits for it. */
export class FaultReporter {
  readonly #options: FaultReporterOptions;
  /**
   * Counts attempts, not deliveries, and belongs to this instance: a second reporter would start
   * again at zero.
   */
  #faultReportsSent = 0;

  constructor(options: FaultReporterOptions) {
    this.#options = options;
  }

  reportBootFault(reason: FaultReason, message: unknown): void {
    // A slot is used up before anything is sent, so that a crash loop without a network stays silent too.
    if (this.#faultReportsSent >= FAULT_REPORT_CAP) return;
    this.#faultReportsSent += 1;
    const { env = process.env, log } = this.#options;
    try {
      // The path is appended as text, so a path within the base is kept. An empty variable counts
      // as unset, and an address that can't be parsed throws into the catch below.
      const url = new URL((env.QUOR_SERVER_BASE || DEFAULT_SERVER_BASE) + REPORT_PATH);
      // A Buffer has its length in bytes, which `content-length` needs: "é" is one character but
      // two bytes.
      this.#send(url, reason, Buffer.from(JSON.stringify(this.#body(reason, message, env))));
    } catch (error) {
      log(`[fault-report] ${reason} build failed: ${errorText(error)}`);
    }
  }

  #body(reason: FaultReason, message: unknown, env: NodeJS.ProcessEnv) {
    const { appVersion, buildCommit, readIdentity } = this.#options;
    // Read anew for each report. Identifiers that are empty are left out of the body below.
    const { anonymousId, deviceId, installId } = readIdentity();
    const now = new Date();
    return {
      eventId: `desktop_bootfault_${now.getTime()}_${randomBytes(4).toString('hex')}`,
      eventName: 'desktop_boot_failure',
      eventType: 'error',
      source: 'desktop',
      ...(anonymousId && { anonymousId }),
      ...(deviceId && { deviceId }),
      ...(installId && { installId }),
      channel: 'desktop',
      appVersion,
      platform: 'desktop',
      osName: process.platform,
      osVersion: release(),
      environment: env.QUOR_ENV || 'production',
      target: 'desktop-boot',
      result: 'failed',
      errorCode: reason,
      clientTime: now.toISOString(),
      schemaVersion: 2,
      // Start failures quote paths with user names and raw answers of the backend.
      properties: { message: redactDiagnosticText(message).slice(0, MESSAGE_MAX_CHARS), buildCommit, arch: arch() },
    };
  }

  #send(url: URL, reason: FaultReason, body: Buffer): void {
    const { log } = this.#options;
    const request = (url.protocol === 'http:' ? http : https).request(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'content-length': body.length },
      timeout: REPORT_TIMEOUT_MS,
    });
    // Node only announces the timeout; the request goes on until it is destroyed. The error given
    // here then reaches the `error` listener, which logs it.
    request.on('timeout', () => request.destroy(new Error('timeout')));
    // Without a listener, a failed connection would be thrown as an uncaught exception.
    request.on('error', (error) => log(`[fault-report] ${reason} send failed: ${error.message}`));
    request.on('response', (response) => {
      // The answer's body isn't needed, but unread data would hold on to the socket.
      response.resume();
      log(`[fault-report] ${reason} → ${response.statusCode}`);
    });
    request.end(body);
  }
}
