import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { CERTIFICATE } from './certificate.js';

type Answer = string | ((request: IncomingMessage, response: ServerResponse, body: string) => void);

export interface Site {
  port: number;
  /** An address of this site; names ending in `.localhost` are different sites. */
  url(path: string, host?: string): string;
  /** Every request so far, as "GET /path". */
  requests: string[];
  close(): Promise<void>;
}

/** A small site on loopback. A text is answered as HTML; a path that is not given shows itself. */
export async function startSite(pages: Record<string, Answer> = {}, { isSecure = false } = {}): Promise<Site> {
  const requests: string[] = [];
  const answer = (request: IncomingMessage, response: ServerResponse) => {
    const path = new URL(request.url!, 'http://site').pathname;
    requests.push(`${request.method} ${request.url}`);
    let body = '';
    request.setEncoding('utf8').on('data', (chunk) => {
      body += chunk;
    });
    request.on('end', () => {
      const page = pages[path] ?? `<title>${path}</title><body>${path}</body>`;
      if (typeof page === 'function') page(request, response, body);
      else response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(page);
    });
  };
  const server = isSecure ? createSecureServer({ key: CERTIFICATE, cert: CERTIFICATE }, answer) : createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    port,
    requests,
    url: (path, host = 'a.localhost') => `${isSecure ? 'https' : 'http'}://${host}:${port}${path}`,
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
