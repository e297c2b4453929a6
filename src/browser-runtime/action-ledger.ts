import { randomUUID } from 'node:crypto';
import { errorText } from '../base/text.js';
import { ACTION_TIMEOUT_PENDING } from './rpc-actions.js';
import { type RpcFailure, serializeRpcError } from './rpc-error.js';
import { firstText, type RpcRequest, sessionKey } from './rpc-request.js';
import type { BrowserTaskLimiter } from './task-limiter.js';

export const ACTION_LEDGER_TTL_MS = 10 * 60 * 1000;
export const ACTION_LEDGER_MAX_RECORDS = 32;
export const ACTION_LEDGER_MAX_SESSIONS = 32;

export interface ActionLedgerRecord {
  readonly action: string;
  readonly actionId: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  /** Milliseconds since the epoch, as `finishedAt`. */
  startedAt: number | null;
  finishedAt: number | null;
  result: unknown;
  error: unknown;
  /** The outcome that every request with this action id receives. */
  promise: Promise<unknown> | null;
}

export interface ActionStatus {
  status: ActionLedgerRecord['status'] | 'unknown';
  actionId: string;
  action?: string;
  startedAt?: number | null;
  finishedAt?: number | null;
  result?: unknown;
  error?: RpcFailure;
}

/** What the RPC server and its ledger need of the browser runtime. */
export interface RpcRuntime {
  /** With the agent's turn in which the request came, when it had to wait for its start. */
  handleRpc(request: RpcRequest, turn?: string | null): Promise<unknown>;
  /** The agent's present turn in the session. */
  activeTurn?(sessionId: string): string | null;
  /** Settles once the work that outlived its time-out has stopped. */
  waitForSessionIdle?(sessionId: string): Promise<unknown>;
}

type SessionLedger = Map<string, ActionLedgerRecord>;

function isActive({ status }: ActionLedgerRecord): boolean {
  return status === 'queued' || status === 'running';
}

/**
 * Runs each action id of a session once, and keeps the outcome for requests that repeat it. Nothing here may yield
 * between looking an id up and recording it.
 */
export class ActionLedger {
  /** Sessions in order of use, the least recently used first; their records in order of creation. */
  readonly sessions = new Map<string, SessionLedger>();
  readonly #runtime: RpcRuntime;
  readonly #limiter: BrowserTaskLimiter;
  readonly #log: (line: string) => void;

  constructor(options: { runtime: RpcRuntime; limiter: BrowserTaskLimiter; log: (line: string) => void }) {
    this.#runtime = options.runtime;
    this.#limiter = options.limiter;
    this.#log = options.log;
  }

  /** The outcome of the request's action, whether it runs now, runs already or has ended. */
  run(request: RpcRequest, session: string): Promise<unknown> {
    const actionId = firstText(request.actionId, request.action_id) || randomUUID();
    const records = this.#fetchForUse(session);
    const known = records.get(actionId);
    if (known) return known.promise!;

    const record: ActionLedgerRecord = {
      action: firstText(request.action),
      actionId,
      status: 'queued',
      startedAt: null,
      finishedAt: null,
      result: null,
      error: null,
      promise: null,
    };
    request.actionId = actionId;
    const turn = this.#runtime.activeTurn?.(session);
    const work = () => this.#runtime.handleRpc(request, turn);
    record.promise = this.#limiter
      .run(session, () => this.#perform(record, records, session, work))
      .catch((error: unknown) => {
        // Still queued: the limiter refused the action before it ran.
        if (record.status === 'queued') this.#finish(record, records, 'failed', error);
        throw error;
      });
    records.set(actionId, record);
    return record.promise;
  }

  status(request: RpcRequest): ActionStatus {
    const session = sessionKey(request.id, request.workbenchId);
    const params = (request.params ?? {}) as RpcRequest;
    const actionId = firstText(request.actionId, request.action_id, params.actionId, params.action_id);
    if (!actionId) return { status: 'unknown', actionId };
    this.#prune();
    const records = this.sessions.get(session);
    if (records) this.#markUsed(session, records);
    const record = records?.get(actionId);
    if (!record) return { status: 'unknown', actionId };
    const { action, status, startedAt, finishedAt, result, error } = record;
    return {
      actionId,
      action,
      status,
      startedAt,
      finishedAt,
      ...(status === 'completed' && { result }),
      ...(status === 'failed' && { error: serializeRpcError(error) }),
    };
  }

  async #perform(record: ActionLedgerRecord, records: SessionLedger, session: string, work: () => Promise<unknown>) {
    record.status = 'running';
    record.startedAt = Date.now();
    try {
      record.result = await work();
    } catch (error) {
      if ((error as { code?: unknown } | null)?.code === ACTION_TIMEOUT_PENDING) await this.#waitUntilIdle(session);
      this.#finish(record, records, 'failed', error);
      throw error;
    }
    this.#finish(record, records, 'completed');
    return record.result;
  }

  /** Holds the session's place in the limiter, so that its next action doesn't meet the work of this one. */
  async #waitUntilIdle(session: string): Promise<void> {
    try {
      await this.#runtime.waitForSessionIdle?.(session);
    } catch (error) {
      this.#log(`browser runtime idle wait failed after timeout: ${errorText(error)}`);
    }
  }

  #finish(record: ActionLedgerRecord, records: SessionLedger, status: 'completed' | 'failed', error: unknown = null) {
    record.status = status;
    record.error = error;
    record.finishedAt = Date.now();
    this.#trim(records);
    this.#prune();
  }

  #fetchForUse(session: string): SessionLedger {
    this.#prune();
    const records = this.sessions.get(session) ?? new Map();
    this.#markUsed(session, records);
    return records;
  }

  #markUsed(session: string, records: SessionLedger): void {
    this.sessions.delete(session);
    this.sessions.set(session, records);
  }

  #trim(records: SessionLedger): void {
    const expired = Date.now() - ACTION_LEDGER_TTL_MS;
    for (const [id, { finishedAt }] of records) {
      if (finishedAt !== null && finishedAt <= expired) records.delete(id);
    }
    for (const [id, record] of records) {
      if (records.size <= ACTION_LEDGER_MAX_RECORDS) return;
      if (!isActive(record)) records.delete(id);
    }
  }

  #prune(): void {
    for (const [session, records] of this.sessions) {
      this.#trim(records);
      if (!records.size) this.sessions.delete(session);
    }
    for (const [session, records] of this.sessions) {
      if (this.sessions.size <= ACTION_LEDGER_MAX_SESSIONS) return;
      if (![...records.values()].some(isActive)) this.sessions.delete(session);
    }
  }
}
