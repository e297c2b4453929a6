import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { BLOCKED_HOST } from '../protocol/addresses.js';

/** Features that a view may use once a permission handler grants them. */
const VIEW_FEATURES = ['geolocation', 'microphone', 'camera', 'fullscreen', 'clipboard-read', 'clipboard-write'];

const MANIFEST = JSON.stringify({
  name: 'Quor',
  version: '1.0.0',
  id: '/',
  start_url: '/',
  scope: '/',
  display: 'standalone',
  isolated_storage: true,
  permissions_policy: Object.fromEntries([
    ...['cross-origin-isolated', 'controlled-frame', 'sync-xhr'].map((feature) => [feature, ['self']]),
    // Every site can be shown, and whether it may is decided each time.
    ...VIEW_FEATURES.map((feature) => [feature, ['*']]),
  ]),
  icons: [{ src: '/icon.svg', sizes: 'any', type: 'image/svg+xml' }],
});

/** The page that holds every native view as a frame. Its script is put in over the protocol. */
const HOST_PAGE = `<!doctype html><meta charset="utf-8"><title>Quor</title><link rel="manifest" href="/.well-known/manifest.webmanifest">
<style>html,body{margin:0;height:100%;overflow:hidden;background:#fff}controlledframe{position:fixed;border:0;margin:0}</style><body></body>`;

const HEADERS = {
  'Cross-Origin-Opener-Policy': 'same-origin',
  'Cross-Origin-Embedder-Policy': 'require-corp',
  'Cross-Origin-Resource-Policy': 'same-origin',
  'Content-Security-Policy':
    "default-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: blob:; frame-src 'self' https: http: blob: data:; connect-src 'self'; require-trusted-types-for 'script'; object-src 'none'; base-uri 'none'",
};

/** The letter Q in white on blue. */
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="512" height="512" fill="none" stroke="#fff" stroke-width="54">
<path fill="#2563c9" stroke="none" d="M0 0h512v512H0z"/><circle cx="256" cy="256" r="145"/><path d="m321 321 110 110"/></svg>`;

export interface HostServer {
  port: number;
  /** Paths whose requests are answered only when the function that each hands over is called. */
  readonly held: Map<string, (answer: () => void) => void>;
  close(): void;
}

/** Serves the host page to the engine's own Chromium. It gives away nothing, so it needs no login. */
export async function startHostServer(): Promise<HostServer> {
  const answer = (response: ServerResponse, type: string, body: string) =>
    response.writeHead(200, { ...HEADERS, 'Content-Type': type }).end(body);
  const hostServer: HostServer = {
    port: 0,
    held: new Map(),
    close: () => {
      server.close();
      server.closeAllConnections();
    },
  };
  const server: Server = createServer((request, response) => {
    const hold = hostServer.held.get(request.url!);
    if (request.headers.host === BLOCKED_HOST) response.writeHead(403).end();
    else if (hold) hold(() => response.writeHead(204, HEADERS).end());
    else if (request.url === '/') answer(response, 'text/html', HOST_PAGE);
    else if (request.url === '/.well-known/manifest.webmanifest') {
      answer(response, 'application/manifest+json', MANIFEST);
    } else if (request.url === '/icon.svg') answer(response, 'image/svg+xml', ICON);
    else response.writeHead(404, HEADERS).end('Not found');
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  hostServer.port = (server.address() as AddressInfo).port;
  return hostServer;
}
