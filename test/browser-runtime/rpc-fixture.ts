import { EventEmitter, once } from 'node:events';
import { request } from 'node:http';
import { connect } from 'node:net';
import type { TestContext } from 'node:test';
import type { RpcRuntime } from '../../src/browser-runtime/action-ledger.js';
import type { RpcRequest } from '../../src/browser-runtime/rpc-request.js';
import { createBrowserRuntimeRpcServer } from '../../src/browser-runtime/rpc-server.js';

const TOKEN = 'secret';

export interface HostCall {
  request: RpcRequest;
  resolve: (result: unknown) => void;
  reject: (error: unknown) => void;
}

/** A host whose calls the test answers by hand. */
export class ManualHost implements RpcRuntime {
  readonly calls: HostCall[] = [];
  readonly #events = new EventEmitter();

  handleRpc(request: RpcRequest): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.calls.push({ request, resolve, reject });
      this.#events.emit('call');
    });
  }

  /** The call with this number, counted from 0, as soon as it is there. */
  async call(index: number): Promise<HostCall> {
    while (this.calls.length <= index) await once(this.#events, 'call');
    return this.calls[index]!;
  }
}

export interface Reply {
  status: number;
  text: string;
  // biome-ignore lint/suspicious/noExplicitAny: what a test expects of it is what it checks
  body: any;
}

export async function startRpc(context: TestContext, runtime: RpcRuntime) {
  const log: string[] = [];
  const handle = createBrowserRuntimeRpcServer({ runtime, token: TOKEN, log: (line) => log.push(line) });
  const { url, close } = await handle.listen();
  context.after(() => {
    handle.server.closeAllConnections();
    return close();
  });

  /** One request with a connection of its own; `body` is sent as it is when it is a text. */
  function send(
    body: unknown,
    options: { method?: string; path?: string; headers?: Record<string, string>; signal?: AbortSignal } = {},
  ) {
    const { method = 'POST', path = '/rpc', headers, signal } = options;
    return new Promise<Reply>((resolve, reject) => {
      const { hostname: host, port } = new URL(url);
      const sent = request({
        host,
        port,
        method,
        path,
        signal,
        agent: false,
        headers: { authorization: `Bearer ${TOKEN}`, ...headers },
      });
      sent.on('error', reject);
      sent.on('response', async (response) => {
        let text = '';
        for await (const chunk of response.setEncoding('utf8')) text += chunk;
        resolve({ status: response.statusCode!, text, body: text && JSON.parse(text) });
      });
      sent.end(typeof body === 'string' ? body : JSON.stringify(body));
    });
  }

  /** Sends these bytes, ends its own side, and gives all that comes back. */
  async function sendRaw(...pieces: string[]): Promise<string> {
    const socket = connect({ port: Number(new URL(url).port), host: '127.0.0.1', allowHalfOpen: true });
    for (const piece of pieces) socket.write(piece);
    socket.end();
    let text = '';
    for await (const chunk of socket.setEncoding('utf8')) text += chunk;
    return text;
  }

  return { ...handle, url, close, log, send, sendRaw, token: TOKEN };
}
