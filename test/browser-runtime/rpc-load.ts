// A process of its own that loads an HTTP server on loopback: `rpc-load.js PORT TOKEN COUNT CONNECTIONS`.
// Prints {seconds, p99} as JSON. Speaks HTTP by hand, because Node's own client costs more than the servers it measures.
import { connect } from 'node:net';

const MAX_SECONDS = 20;
const [port, token, count, connections] = process.argv.slice(2) as [string, string, string, string];
const body = JSON.stringify({ action: 'health', id: 's0' });
const head = `POST /rpc HTTP/1.1\r\nHost: 127.0.0.1\r\nAuthorization: Bearer ${token}\r\nContent-Length: ${body.length}`;
const request = Buffer.from(`${head}\r\n\r\n${body}`);

setTimeout(() => {
  throw new Error(`not done after ${MAX_SECONDS} seconds`);
}, MAX_SECONDS * 1000).unref();

const times: number[] = [];
let left = Number(count);

async function worker(): Promise<void> {
  const socket = connect({ port: Number(port), host: '127.0.0.1', noDelay: true });
  await new Promise<void>((resolve, reject) => {
    let sent = 0;
    let reply = '';
    const next = () => {
      if (left === 0) return resolve();
      left -= 1;
      sent = performance.now();
      socket.write(request);
    };
    socket.on('connect', next);
    socket.on('error', reject);
    socket.on('close', () => reject(new Error('the server closed a connection')));
    socket.on('data', (chunk) => {
      reply += chunk.toString('latin1');
      if (!reply.endsWith('}')) return;
      if (!reply.startsWith('HTTP/1.1 200')) return reject(new Error(reply));
      reply = '';
      times.push(performance.now() - sent);
      next();
    });
  });
  socket.destroy();
}

const started = performance.now();
await Promise.all(Array.from({ length: Number(connections) }, worker));
const seconds = (performance.now() - started) / 1000;
times.sort((a, b) => a - b);
console.log(JSON.stringify({ seconds, p99: times[Math.floor(times.length * 0.99)] }));
