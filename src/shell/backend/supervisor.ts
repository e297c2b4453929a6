import type { ChildProcess } from 'node:child_process';
import { generateKeyPairSync, type KeyObject, randomBytes } from 'node:crypto';
import { arch, platform } from 'node:process';
import type { ApiRequest, BackendConnection, BackendExit, BootstrapState, WindowState } from '../../bridge/index.js';
import type { FaultReason } from '../fault-report.js';
import { type BootProgress, initialBootstrapState } from './boot-progress.js';
import { afterOutput, endChild, hasExited, spawnBackend } from './child.js';
import type { Installation } from './installation.js';
import { type FetchJsonOptions, fetchJson } from './json-client.js';
import { resolveQuorCwd, resolveWebDist } from './locations.js';
import { PORT_CEILING, PORT_FLOOR, type PortRange, pickPort } from './ports.js';
import { READY_TIMEOUT_MS, waitForQuor } from './readiness.js';
import { ensureRuntime, resolveQuorBackend } from './resolve.js';
import { BackendStart, StartInterrupted } from './start.js';

const KILL_AFTER_MS = 5000;
const RECONCILE_AFTER_MS = 1000;
const CONNECTION_LOG_LINES = 80;
const DIAGNOSTIC_MESSAGE_MAX_CHARS = 2000;

export interface SupervisorOptions {
  installation: Installation;
  home: string;
  appVersion: string;
  /** The revision that the build was made from; empty when unknown. */
  buildCommit: string;
  log: {
    readonly path: string;
    rememberLog(chunk: unknown): void;
    recentLines(count: number): string[];
    recentQuorLog(): string;
  };
  progress: BootProgress;
  /** From the first quit request on, failures are not worth a report. */
  isAppQuitting(): boolean;
  getWindowState(): WindowState;
  ensureBrowserRuntimeServer(): Promise<{ url: string; token: string }>;
  reportBootFault(reason: FaultReason, message: string): void;
  recordSupportDiagnostic(kind: 'BACKEND_EXIT', payload: Record<string, unknown>): unknown;
  scheduleSupportDiagnosticReconcile(delayMs: number): void;
  /** Reaches the UI page, or nobody. */
  sendBackendExit(notice: BackendExit): void;
  /** At the end of every backend, one that the shell stopped too, and before the next one starts. */
  onBackendGone(): void;
  ports?: PortRange;
  readyTimeoutMs?: number;
  /** How long a stopped backend may take to end by itself. */
  killAfterMs?: number;
}

/**
 * Runs at most one agent backend. Whoever needs it asks for the connection, which starts it; a failed start is latched,
 * so that a page's retries don't respawn a broken backend, until the page asks for a reset.
 */
export class BackendSupervisor {
  readonly #options: SupervisorOptions;
  #quorProcess: ChildProcess | null = null;
  #start: BackendStart | null = null;
  #bootstrapFailure: Error | null = null;
  #backendStartFailure: Error | null = null;
  /** Children that the shell itself stopped: their end is no news. */
  readonly #expectedQuorProcessExits = new WeakSet<ChildProcess>();
  readonly #diagnosticSigningKeysByProcess = new WeakMap<ChildProcess, KeyObject>();
  /** Settles when the last stopped child is gone. */
  #lastChildGone: Promise<unknown> = Promise.resolve();
  #closed = false;
  #bootstrapState = initialBootstrapState();

  constructor(options: SupervisorOptions) {
    this.#options = options;
  }

  get bootstrapState(): BootstrapState {
    return this.#bootstrapState;
  }

  /** Joins the running backend or the start in flight, or begins one. */
  startQuor(): Promise<BackendConnection> {
    const latched = this.#bootstrapFailure ?? this.#backendStartFailure;
    if (latched) return Promise.reject(latched);
    if (this.#closed) return Promise.reject(new StartInterrupted('Quor is quitting'));
    if (!this.#start) {
      const start = new BackendStart(
        (own) => this.#run(own),
        (error) => this.#fail(start, error),
      );
      this.#start = start;
    }
    return this.#start.connection;
  }

  ensureBackend(): Promise<BackendConnection> {
    return this.startQuor();
  }

  async freshGatewayWsUrl(): Promise<string> {
    return (await this.ensureBackend()).wsUrl;
  }

  /** One call of the UI page to the backend's REST interface; the fields are whatever the page sent. */
  async api({ path, method, body, timeoutMs }: { [Field in keyof ApiRequest]?: unknown }): Promise<unknown> {
    const { baseUrl, token } = await this.ensureBackend();
    return fetchJson(backendUrl(baseUrl, path), token, { method: String(method ?? 'GET'), body, timeoutMs });
  }

  /** One call that proves to come from the shell itself. Only the backend's private support paths take it. */
  async callPrivateDiagnosticBackend(
    path: string,
    { method = 'POST', body, timeoutMs }: Pick<FetchJsonOptions, 'method' | 'body' | 'timeoutMs'> = {},
  ): Promise<unknown> {
    const { baseUrl, token } = await this.ensureBackend();
    // Only now: the wait may have brought a new backend, which knows only its own key.
    const child = this.#quorProcess;
    const diagnosticSigningKey = child ? this.#diagnosticSigningKeysByProcess.get(child) : undefined;
    if (!diagnosticSigningKey) throw new Error('Private diagnostic signing key is unavailable');
    return fetchJson(baseUrl + path, token, { method, body, timeoutMs, diagnosticSigningKey });
  }

  /** The page asks for another try: forgets latched failures and stops whatever backend there is. */
  resetBootstrap(): { ok: true } {
    this.#options.log.rememberLog('[bootstrap] reset requested by renderer; clearing latched failure');
    this.#bootstrapFailure = null;
    this.#backendStartFailure = null;
    this.#bootstrapState = initialBootstrapState();
    const start = this.#start;
    this.#start = null;
    if (this.#quorProcess) this.#stopChild(this.#quorProcess);
    if (start?.state === 'starting') this.#fail(start, new StartInterrupted('The backend start was reset'));
    return { ok: true };
  }

  /** No installer runs that could be cancelled. */
  cancelBootstrap(): { ok: false; cancelled: false } {
    return { ok: false, cancelled: false };
  }

  /** The quit's last step. Nothing starts after it. */
  stopForQuit(): void {
    this.#closed = true;
    const child = this.#quorProcess;
    if (child && !child.killed) {
      this.#expectedQuorProcessExits.add(child);
      child.kill('SIGTERM');
    }
    if (this.#start?.state === 'starting') this.#fail(this.#start, new StartInterrupted('Quor is quitting'));
  }

  async #run(start: BackendStart): Promise<BackendConnection> {
    const { installation, ports = { floor: PORT_FLOOR, ceiling: PORT_CEILING } } = this.#options;
    await this.#advance(start, 'backend.resolve', 'Resolving Quor backend', 8);
    // Two backends never run at once, and the old one may still hold its port and its files.
    await start.during(this.#lastChildGone);
    await this.#advance(start, 'backend.port', 'Finding an open local port', 16);
    const { port, release } = await pickPort(ports);
    try {
      await this.#advance(start, 'backend.runtime', 'Resolving Quor runtime', 28);
      const dashboardArgs = ['dashboard', '--no-open', '--host', '127.0.0.1', '--port', String(port)];
      const backend = await ensureRuntime(resolveQuorBackend(dashboardArgs, installation), {
        latch: (error) => {
          this.#bootstrapFailure = error;
        },
        advance: (...step) => this.#advance(start, ...step),
      });
      const cwd = resolveQuorCwd(installation);
      const webDist = resolveWebDist(installation);
      start.signal.throwIfAborted();
      const runtime = await start.during(this.#options.ensureBrowserRuntimeServer());
      const via = `Starting Quor backend via ${backend.label}`;
      await this.#advance(start, 'backend.spawn', via, 84);
      this.#options.log.rememberLog(via);

      const token = randomBytes(32).toString('base64url');
      const keys = generateKeyPairSync('ed25519');
      const verifyKey = keys.publicKey.export({ type: 'spki', format: 'der' }).toString('base64url');
      const settings = { home: this.#options.home, cwd, webDist, token, verifyKey, runtime };
      start.signal.throwIfAborted();
      const child = spawnBackend(backend, installation.machine.env, settings, this.#options.log.rememberLog);
      this.#quorProcess = child;
      this.#diagnosticSigningKeysByProcess.set(child, keys.privateKey);
      this.#watch(start, child);
      return await this.#untilReady(start, child, port, token);
    } finally {
      release();
    }
  }

  async #advance(start: BackendStart, phase: string, message: string, progress: number): Promise<void> {
    start.signal.throwIfAborted();
    await start.during(this.#options.progress.advanceBootProgress(phase, message, progress, start.signal));
  }

  async #untilReady(start: BackendStart, child: ChildProcess, port: number, token: string): Promise<BackendConnection> {
    const { progress, log, getWindowState, readyTimeoutMs = READY_TIMEOUT_MS } = this.#options;
    const baseUrl = `http://127.0.0.1:${port}`;
    await this.#advance(start, 'backend.wait', 'Waiting for Quor backend to become ready', 90);
    try {
      await start.during(waitForQuor(baseUrl, token, start.signal, readyTimeoutMs));
    } catch (error) {
      if (this.#quorProcess === child && !hasExited(child) && !child.killed) this.#stopChild(child);
      throw error;
    }
    // Somebody else answered on that port. The child's exit is about to fail this start.
    if (hasExited(child)) await start.during(new Promise(() => {}));

    start.signal.throwIfAborted();
    const windowState = getWindowState();

    start.state = 'ready';
    this.#backendStartFailure = null;
    progress.updateBootProgress({
      phase: 'backend.ready',
      message: 'Quor backend is ready. Finalizing desktop startup',
      progress: 94,
      running: true,
      error: null,
    });
    this.#options.scheduleSupportDiagnosticReconcile(RECONCILE_AFTER_MS);
    return {
      baseUrl,
      mode: 'local',
      source: 'local',
      authMode: 'token',
      token,
      wsUrl: `ws://127.0.0.1:${port}/api/ws?token=${encodeURIComponent(token)}`,
      logs: log.recentLines(CONNECTION_LOG_LINES),
      ...windowState,
    };
  }

  #watch(start: BackendStart, child: ChildProcess): void {
    child.once('error', (error) => {
      // A later failure to signal the child is reported the same way and would end the shell unheard.
      child.on('error', () => {});
      this.#onChildError(start, child, error);
    });
    child.once('exit', (code, signal) => {
      this.#options.onBackendGone();
      const handle = () => this.#onChildExit(start, child, code, signal);
      // The error of a failed start quotes the child's last words.
      if (start.state === 'starting') afterOutput(child, handle);
      else handle();
    });
  }

  #onChildError(start: BackendStart, child: ChildProcess, error: Error): void {
    const message = `Quor backend failed to start: ${error.message}`;
    this.#options.log.rememberLog(message);
    if (this.#quorProcess === child) {
      this.#recordFault(start, child, 'spawn-error', error.message, { errorName: error.name || 'BackendSpawnError' });
      this.#showError(message, error.message);
      this.#forget(start, { code: null, signal: null, error: error.message });
    }
    this.#fail(start, error);
  }

  #onChildExit(start: BackendStart, child: ChildProcess, code: number | null, signal: string | null): void {
    const cause = signal ?? code;
    const expected = this.#expectedQuorProcessExits.has(child);
    this.#options.log.rememberLog(`Quor backend exited (${cause})`);
    if (this.#quorProcess === child) {
      const reason = start.state === 'ready' ? 'unexpected-exit' : 'startup-exit';
      const details = { ...(Number.isInteger(code) && { exitCode: code }), signal };
      this.#recordFault(start, child, reason, `Quor backend exited (${cause})`, details);
      this.#forget(start, { code, signal });
    }
    if (start.state !== 'starting' || expected) return;
    const message = `Quor backend exited before it became ready (${cause}).`;
    this.#showError(message, message);
    const { log } = this.#options;
    this.#fail(start, new Error(`${message} Log: ${log.path}\n${log.recentQuorLog()}`));
  }

  /** The current child is gone; the next request may start another. */
  #forget(start: BackendStart, notice: BackendExit): void {
    const expected = this.#quorProcess && this.#expectedQuorProcessExits.has(this.#quorProcess);
    this.#quorProcess = null;
    if (this.#start === start) this.#start = null;
    if (!expected) this.#options.sendBackendExit(notice);
  }

  /** Everything that a failed start leaves behind, in one go: nothing may begin a second start in between. */
  #fail(start: BackendStart, cause: unknown): void {
    if (start.state !== 'starting') return;
    start.state = 'failed';
    if (this.#start === start) this.#start = null;
    const error = cause instanceof Error ? cause : new Error(String(cause));
    if (!(error instanceof StartInterrupted)) {
      this.#backendStartFailure = error;
      this.#recordFault(start, null, 'startup-error', error.message);
      this.#showError(`Desktop boot failed: ${error.message}`, error.message);
    }
    start.abort(error);
  }

  #showError(message: string, error: string): void {
    this.#options.progress.updateBootProgress(
      { phase: 'backend.error', message, error, running: false },
      { allowDecrease: true },
    );
  }

  #recordFault(
    start: BackendStart,
    child: ChildProcess | null,
    reason: FaultReason,
    message: string,
    details: Record<string, unknown> = {},
  ): void {
    const { isAppQuitting, reportBootFault, recordSupportDiagnostic, appVersion, buildCommit } = this.#options;
    if (start.faultRecorded || isAppQuitting() || (child && this.#expectedQuorProcessExits.has(child))) return;
    start.faultRecorded = true;
    reportBootFault(reason, message);
    recordSupportDiagnostic('BACKEND_EXIT', {
      reason,
      message: message.slice(0, DIAGNOSTIC_MESSAGE_MAX_CHARS),
      ...details,
      appVersion,
      buildCommit,
      platform,
      arch,
    });
  }

  /** Ends a child that the shell has no more use for. It stops being the current one at once, so its exit is no news. */
  #stopChild(child: ChildProcess): void {
    this.#expectedQuorProcessExits.add(child);
    this.#quorProcess = null;
    // Without an id it never ran, and its error event is on its way.
    if (hasExited(child) || child.pid === undefined) return;
    this.#lastChildGone = endChild(child, this.#options.killAfterMs ?? KILL_AFTER_MS);
  }
}

/** The page names only the path; an address that leads elsewhere would carry the session token there. */
export function backendUrl(baseUrl: string, path: unknown): string {
  const url = baseUrl + String(path ?? '');
  if (!URL.canParse(url) || new URL(url).origin !== baseUrl) throw new Error('Not a path on the Quor backend');
  return url;
}
