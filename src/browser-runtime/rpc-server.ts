import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse, STATUS_CODES } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { errorText } from '../base/text.js';
import { inTurns } from '../base/turns.js';
import { ActionLedger, type ActionLedgerRecord, type RpcRuntime } from './action-ledger.js';
import { MUTATING_ACTIONS, SERIAL_BYPASS_ACTIONS } from './rpc-actions.js';
import { serializeRpcError } from './rpc-error.js';
import { firstText, type RpcRequest, sessionKey } from './rpc-request.js';
import { BrowserRuntimeError } from './runtime-error.js';
import { BrowserTaskLimiter } from './task-limiter.js';
import { writeJsonInPieces } from './write-json.js';

const RPC_PATH = '/rpc';
const MAX_RUNNING_TASKS = 4;
const MAX_QUEUED_TASKS = 128;
/** Far above any real request: a stored browser session with all its sites takes a few megabytes. */
const MAX_BODY_BYTES = 64 * 1024 * 1024;
/** Longer than HTTP clients keep an idle connection, so that none sends a request into one that just closed. */
const KEEP_ALIVE_MS = 75_000;

/** Statuses for what the HTTP parser refuses, by its error code; anything else is a bad request. */
const PARSER_REFUSALS: Record<string, number> = {
  HPE_INVALID_METHOD: 404,
  HPE_HEADER_OVERFLOW: 431,
  ERR_HTTP_REQUEST_TIMEOUT: 408,
};

export interface RpcListener {
  url: string;
  /** Refuses what waits, lets what runs be answered, and resolves once the server has closed. Never rejects. */
  close(): Promise<void>;
}

export interface RpcServer {
  listen(port?: number, host?: string): Promise<RpcListener>;
  readonly server: Server;
  readonly limiter: BrowserTaskLimiter;
  readonly actionLedger: Map<string, Map<string, ActionLedgerRecord>>;
}

export interface RpcServerOptions {
  runtime: RpcRuntime;
  token: string;
  log?: ((line: string) => void) | undefined;
}

/** The agent backend's way into the browser runtime: `POST /rpc` with a bearer token. Opens no socket yet. */
export function createBrowserRuntimeRpcServer({ runtime, token, log = () => {} }: RpcServerOptions): RpcServer {
  if (!runtime) throw new Error('runtime is required');
  if (!token) throw new Error('token is required');
  const authorization = Buffer.from(`Bearer ${token}`);
  const limiter = new BrowserTaskLimiter({ maxConcurrent: MAX_RUNNING_TASKS, maxQueued: MAX_QUEUED_TASKS });
  const ledger = new ActionLedger({ runtime, limiter, log });
  /** Replies owed for complete requests. */
  const owed = new Set<ServerResponse>();
  /** The response to the newest request of each connection. */
  const latest = new WeakMap<Duplex, ServerResponse>();
  let closed: Promise<void> | undefined;

  /** Must not wait before the ledger has recorded an action, or two requests with one action id both run it. */
  function route(request: RpcRequest, response: ServerResponse): unknown {
    const action = firstText(request.action);
    if (action === 'actionStatus') return ledger.status(request);
    const session = sessionKey(request.id, request.workbenchId);
    if (SERIAL_BYPASS_ACTIONS.has(action)) return runtime.handleRpc(request);
    if (MUTATING_ACTIONS.has(action)) return ledger.run(request, session);
    // A caller that has hung up can't ask for the outcome later, nor end the turn that it wanted to begin.
    return limiter.run(session, () => (response.destroyed ? null : runtime.handleRpc(request)));
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method !== 'POST' || request.url !== RPC_PATH) return send(response, 404, refusal(404));
    if (!isAuthorized(request, authorization)) return send(response, 401, refusal(401));
    let body: Buffer[];
    try {
      const text = await readBody(request);
      owed.add(response);
      response.once('close', () => {
        owed.delete(response);
        if (closed) closeUnowed();
      });
      const result = await route(text ? JSON.parse(text) : {}, response);
      body = await inTurns(writeJsonInPieces({ ok: true, result }));
    } catch (error) {
      log(`browser runtime rpc error: ${errorText(error)}`);
      return send(response, failureStatus(error), JSON.stringify(serializeRpcError(error)));
    }
    const size = body.reduce((sum, { length }) => sum + length, 0);
    response.writeHead(200, { 'Content-Type': 'application/json', 'Content-Length': size });
    for (const piece of body) response.write(piece);
    response.end();
  }

  /** Once every reply is out, no idle or unfinished connection may hold the close open. */
  function closeUnowed(): void {
    if (!owed.size) server.closeAllConnections();
  }

  function close(): Promise<void> {
    closed ??= new Promise((resolve) => {
      limiter.close();
      // An error only says that the server was not listening.
      server.close(() => resolve());
    });
    closeUnowed();
    return closed;
  }

  const server = createServer({ keepAliveTimeout: KEEP_ALIVE_MS }, (request, response) => {
    latest.set(request.socket, response);
    // Only a failing log callback gets here: all other failures have been answered.
    answer(request, response).catch(() => response.destroy());
  });
  server.on('clientError', (error: NodeJS.ErrnoException, socket) => {
    const response = latest.get(socket);
    if (response?.socket && response.headersSent) {
      // The answer is on its way, and nothing may follow it.
      socket.end(() => socket.destroy());
    } else if (response && !response.headersSent && !response.req.complete) {
      // The body broke off: its reader answers.
      response.setHeader('Connection', 'close');
      response.req.emit('error', error);
    } else {
      refuse(socket, PARSER_REFUSALS[error.code ?? ''] ?? 400);
    }
  });
  server.on('connect', (_request, socket) => refuse(socket, 404));

  return {
    server,
    limiter,
    actionLedger: ledger.sessions,
    async listen(port = 0, host = '127.0.0.1') {
      server.listen(port, host);
      await once(server, 'listening');
      // A connection that could not be accepted must not end the process.
      server.on('error', (error) => log(`browser runtime rpc server error: ${error.message}`));
      const name = host.includes(':') ? `[${host}]` : host;
      return { url: `http://${name}:${(server.address() as AddressInfo).port}${RPC_PATH}`, close };
    },
  };
}

/** Starts the server on a free loopback port with a fresh token, which must not be logged or stored. */
export async function startBrowserRuntimeServer(
  options: Omit<RpcServerOptions, 'token'>,
): Promise<RpcListener & { token: string }> {
  const token = randomBytes(32).toString('base64url');
  return { ...(await createBrowserRuntimeRpcServer({ ...options, token }).listen()), token };
}

function isAuthorized(request: IncomingMessage, authorization: Buffer): boolean {
  const given = Buffer.from(request.headers.authorization ?? '');
  return given.length === authorization.length && timingSafeEqual(given, authorization);
}

function readBody(request: IncomingMessage): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    const take = (chunk: Buffer) => {
      chunks.push(chunk);
      size += chunk.length;
      if (size <= MAX_BODY_BYTES) return;
      // What is still coming is thrown away as it arrives, so that the client gets to read its answer.
      request.off('data', take).resume();
      reject(new BrowserRuntimeError('REQUEST_TOO_LARGE', 'request body is too large', { statusCode: 413 }));
    };
    request.on('data', take);
    request.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')));
    // The error's code belongs to the HTTP parser and means nothing to the backend.
    request.on('error', (error) => reject(new Error(error.message)));
  });
}

function failureStatus(error: unknown): number {
  const { statusCode, code } = (error ?? {}) as { statusCode?: unknown; code?: unknown };
  const status = Number(statusCode);
  if (Number.isInteger(status) && status >= 400 && status <= 599) return status;
  return code === 'BROWSER_QUEUE_FULL' ? 429 : 500;
}

function refusal(status: number): string {
  return JSON.stringify({ ok: false, error: STATUS_CODES[status]?.toLowerCase() });
}

function headersFor(body: string) {
  return { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) };
}

function send(response: ServerResponse, status: number, body: string): void {
  response.writeHead(status, headersFor(body)).end(body);
}

/** Answers a connection that has no proper request, and ends it. */
function refuse(socket: Duplex, status: number): void {
  if (!socket.writable) return;
  const body = refusal(status);
  const headers = Object.entries({ Connection: 'close', ...headersFor(body) }).map((header) => header.join(': '));
  const head = [`HTTP/1.1 ${status} ${STATUS_CODES[status]}`, ...headers].join('\r\n');
  socket.end(`${head}\r\n\r\n${body}`, () => socket.destroy());
}
