import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { parentPort } from 'node:worker_threads';

/** A site in a thread or process of its own, so that a busy shell doesn't hold it up. It tells how much it was sent. */
const server = createServer((request, response) => {
  let length = 0;
  request.on('data', (chunk: Buffer) => {
    length += chunk.length;
  });
  request.on('end', () => response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<title>${length}</title>`));
});
server.listen(0, '127.0.0.1', () => {
  const { port } = server.address() as AddressInfo;
  if (parentPort) parentPort.postMessage(port);
  else process.send!(port);
});
