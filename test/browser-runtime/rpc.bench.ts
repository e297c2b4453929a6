/*
 * Measures the RPC server's health replies while its limiter is full and compares them with a bare
 * HTTP server that sends a fixed text. It first fills the limiter with calls that don't end, then
 * has a separate process load both servers in turn, and reports the medians. The calls must stay
 * in place until the last round, or the figures would describe a server with less to carry.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { createBrowserRuntimeRpcServer } from '../../src/browser-runtime/rpc-server.js';
import { createRuntimeStub } from './runtime-stub.js';

const TOKEN = 'bench';
const ROUNDS = 5;
const REQUESTS = 20_000;
const CONNECTIONS = 16;
const RUNNING = 4;
const WAITING = 128;

async function load(port: number, requests = REQUESTS): Promise<{ rate: number; p99: number }> {
  const script = fileURLToPath(new URL('rpc-load.js', import.meta.url));
  const args = [script, port, TOKEN, requests, CONNECTIONS].map(String);
  // The client runs in another process so that its own work doesn't take time from the event loop
  // of the servers being measured.
  const { stdout } = await promisify(execFile)(process.execPath, args);
  const { seconds, p99 } = JSON.parse(stdout) as { seconds: number; p99: number };
  return { rate: requests / seconds, p99 };
}

/**
 * Sorts the given array in place, so callers pass a fresh one. Of 5 values it takes index 2, the
 * middle one.
 */
function median(values: number[]): number {
  return values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;
}

/** How fast `health` is answered while the limiter is full, against a server that does nothing. */
export async function run(report: (line: string) => void): Promise<void> {
  const bare = createServer((_request, response) => response.end('{"ok":true,"result":{"ok":true}}'));
  await once(bare.listen(0, '127.0.0.1'), 'listening');
  const barePort = (bare.address() as AddressInfo).port;

  const rpc = createBrowserRuntimeRpcServer({ runtime: createRuntimeStub(), token: TOKEN });
  const { url, close } = await rpc.listen();
  const rpcPort = Number(new URL(url).port);
  // 132 calls are spread over the sessions s0 to s3, 33 for each. One per session runs and the
  // other 128 wait.
  for (let index = 0; index < RUNNING + WAITING; index += 1) {
    const held = request(url, { method: 'POST', headers: { authorization: `Bearer ${TOKEN}` }, agent: false });
    held.on('error', () => {}); // Its connection is cut at the end.
    held.end(JSON.stringify({ action: 'hold', id: `s${index % RUNNING}` }));
  }
  while (rpc.limiter.active < RUNNING || rpc.limiter.queue.length < WAITING) await setImmediate();

  const rounds = { bare: [] as { rate: number; p99: number }[], rpc: [] as { rate: number; p99: number }[] };
  // One load of each server goes uncounted, so that start-up costs stay out of the rounds.
  for (const port of [barePort, rpcPort]) await load(port);
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.bare.push(await load(barePort));
    rounds.rpc.push(await load(rpcPort));
  }
  if (rpc.limiter.queue.length !== WAITING) throw new Error('the waiting tasks did not wait');
  // The running holds have nobody to release them, so their connections are cut before close is
  // awaited.
  rpc.server.closeAllConnections();
  bare.close();
  await close();

  const figures = (of: 'bare' | 'rpc') => ({
    rate: median(rounds[of].map(({ rate }) => rate)),
    p99: median(rounds[of].map(({ p99 }) => p99)),
  });
  const [own, least] = [figures('rpc'), figures('bare')];
  const text = ({ rate, p99 }: typeof own) => `${Math.round(rate)} requests/s, 99% within ${p99.toFixed(2)} ms`;
  report(`rpc health, ${RUNNING} running and ${WAITING} waiting: ${text(own)}`);
  report(`bare server: ${text(least)}; the rpc server reaches ${(own.rate / least.rate).toFixed(2)} of its rate`);
}
