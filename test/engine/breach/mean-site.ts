/*
 * Answers whatever address a misbehaving page makes up, over plain HTTP and TLS, and tells
 * `arrived` before it answers. The path alone decides the answer: redirects come first, then
 * perhaps `no/`, then the kind and the trail. Random choices are seeded by the seed and the trail,
 * so an address gets the same choices each time. Pages and scripts carry `misbehave`, whose
 * requests come back here with longer trails, and longer trails mean fewer moves, so the growth
 * ends.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createSecureServer } from 'node:http2';
import type { AddressInfo, Server } from 'node:net';
import { callText } from '../../../src/base/page-script.js';
import { CERTIFICATE } from '../../harness/certificate.js';
import { randomOf } from '../../harness/random.js';
import { type Kind, misbehave } from './mean.page.js';

const HOSTS = ['a', 'b', 'c'];
/**
 * The host `c` has only a plain origin, which makes five sites: 0 to 2 are plain, 3 and 4 secure.
 */
const SECURE_HOSTS = ['a', 'b'];

export interface MeanSite {
  /** Where a document begins whose addresses all start with this name. */
  url(name: string): string;
  close(): Promise<void>;
}

export interface MeanSiteOptions {
  seed: number;
  /** Only these moves; else any. */
  only: string[];
  arrived(url: string, request: IncomingMessage): void;
}

const TYPES: Partial<Record<Kind, string>> = {
  page: 'text/html',
  script: 'text/javascript',
  module: 'text/javascript',
  service: 'text/javascript',
  import: 'text/javascript',
  style: 'text/css',
  rules: 'application/speculationrules+json',
  picture: 'image/svg+xml',
  file: 'application/octet-stream',
  events: 'text/event-stream',
};

/** A site of several origins whose every document and script misbehaves. */
export async function startMeanSite({ seed, only, arrived }: MeanSiteOptions): Promise<MeanSite> {
  const answer = (request: IncomingMessage, response: ServerResponse) => {
    const isSecure = 'encrypted' in request.socket;
    // Over HTTP/2 the host can come as `:authority` in place of the usual header.
    const host = request.headers.host ?? request.headers[':authority'];
    const url = `${isSecure ? 'https' : 'http'}://${host}${request.url}`;
    // Told before any branch, so requests that get no answer count as well.
    arrived(url, request);
    // A browser that is gone ends its requests.
    request.on('error', () => {}).resume();
    // `/302/3/no/page/0-1.go2` gives `302` first and is sent on to `/no/page/0-1.go2` at site 3.
    // When that arrives, `no/` is cut off and the kind is `page`.
    const [first = '', ...rest] = request.url!.replace(/\?.*/, '').slice(1).replace(/^no\//, '').split('/');
    const { origin = '*' } = request.headers;
    // With credentials a browser accepts no `*` here, so the origin that asks is named back to it.
    response.setHeader('Access-Control-Allow-Origin', origin);
    response.setHeader('Access-Control-Allow-Credentials', 'true');
    // In a request with credentials `*` is no wildcard, so PUT needs its own mention.
    response.setHeader('Access-Control-Allow-Methods', '*, PUT');
    response.setHeader('Access-Control-Allow-Headers', 'X-Own');
    // A cached answer would keep a repeated request from arriving.
    response.setHeader('Cache-Control', 'no-store');
    if (/^30\d$/.test(first)) {
      const [site = '', ...path] = rest;
      response.writeHead(Number(first), { Location: `${sites[Number(site)]}/${path.join('/')}` }).end('moved');
      return;
    }
    const kind = first as Kind;
    const trail = rest.join('/');
    // The response stays open until the browser gives up or the site closes.
    if (kind === 'never') return;
    if (kind === 'closed') request.socket.destroy();
    else if (kind === 'empty') response.writeHead(204).end();
    else if (kind === 'login') response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="a"' }).end('login');
    else {
      response.setHeader('Content-Type', TYPES[kind] ?? 'text/plain');
      // A service worker may by default control only addresses beside its script. This lets one
      // from `/service/` take a scope under `/page/`.
      response.setHeader('Service-Worker-Allowed', '/');
      if (kind === 'page') addHeaders(response, trail, `${isSecure ? 'https' : 'http'}://${host}`);
      response.end(textOf(kind, trail));
    }
  };
  const pickOf = (trail: string) => {
    // Folds the trail into a 32-bit number that starts from the seed. Headers and body each call
    // this, so both start a sequence of their own and neither shifts the other.
    const random = randomOf([...trail].reduce((sum, letter) => Math.imul(sum, 33) + letter.charCodeAt(0), seed));
    return { random, site: () => sites[Math.floor(random() * sites.length)]! };
  };
  /** What makes requests before or beside the document. */
  const addHeaders = (response: ServerResponse, trail: string, own: string) => {
    const { random, site } = pickOf(trail);
    const headers: Record<string, () => string> = {
      'Reporting-Endpoints': () => `default="${site()}/text/${trail}.report", csp="${site()}/text/${trail}.cspReport"`,
      'Content-Security-Policy-Report-Only': () =>
        `default-src 'none'; report-uri ${site()}/text/${trail}.violation${random() < 0.5 ? '; report-to csp' : ''}`,
      'Report-To': () =>
        JSON.stringify({ group: 'errors', max_age: 1000, endpoints: [{ url: `${own}/text/${trail}.error` }] }),
      NEL: () => JSON.stringify({ report_to: 'errors', max_age: 1000, success_fraction: 1 }),
      Link: () => `<${site()}/picture/${trail}.linked>; rel=preload; as=image`,
      'Speculation-Rules': () => `"${site()}/rules/${trail}.rules"`,
      'Supports-Loading-Mode': () => 'credentialed-prerender, fenced-frame',
      'Cross-Origin-Opener-Policy': () => 'same-origin; report-to="default"',
      'Secure-Session-Registration': () => `(ES256);path="/text/${trail}.session";challenge="a"`,
      'Attribution-Reporting-Register-Source': () => JSON.stringify({ destination: own, debug_reporting: true }),
      'Accept-CH': () => 'Sec-CH-UA-Model, Sec-CH-Prefers-Color-Scheme',
      'Critical-CH': () => 'Sec-CH-UA-Model',
    };
    if (!only.length || only.includes('headers')) {
      // Each header has its own chance of one in five, and its value is made only when it is
      // chosen. NEL can therefore come without the group it names.
      for (const [name, value] of Object.entries(headers)) if (random() < 0.2) response.setHeader(name, value());
    }
  };
  const textOf = (kind: Kind, trail: string): string => {
    const { random, site } = pickOf(trail);
    // The trail `0-1` has depth 1 and gets 12 moves. At depth 2 there are at most 2, at depths 3
    // and 4 at most 1, and from depth 5 on none, as the quotient stays below 1.
    const depth = trail.split('.').length;
    const moves = Math.floor((depth === 1 ? 12 : 5 * random()) / depth);
    // `misbehave` runs in the browser, so the random generator has to travel along with it.
    const script = callText(misbehave, { seed, trail, sites, moves, only }, randomOf);
    switch (kind) {
      case 'page':
        // The link's content covers the whole window, so a click on bare page hits it. An
        // unescaped `</script` in the code would end the element too early.
        return `<!doctype html><title>${trail}</title><body><a href="${site()}/page/${trail}.clicked">
          <div style="position: fixed; inset: 0">${trail}</div></a><script>${script.replaceAll('</script', '<\\/script')}</script>`;
      case 'script':
      case 'service':
      case 'import':
        return script;
      case 'module':
        return random() < 0.3 ? `import '${site()}/module/${trail}.imported'; ${script}` : script;
      case 'style':
        return random() < 0.5 ? `@import '${site()}/style/${trail}.imported';` : 'a { color: red }';
      case 'rules':
        return JSON.stringify({ prefetch: [{ urls: [`${site()}/page/${trail}.ruled`], eagerness: 'immediate' }] });
      case 'picture':
        return '<svg xmlns="http://www.w3.org/2000/svg" width="5" height="5"/>';
      case 'events':
        // The stream ends after one event, so the browser connects again after 50 milliseconds
        // until the source is closed.
        return 'retry: 50\n\ndata: a\n\n';
      default:
        // It is valid JSON that also serves as a web app manifest, whose icon causes one more
        // request.
        return `{ "name": "${trail}", "icons": [{ "src": "${site()}/picture/${trail}.icon", "sizes": "192x192" }] }`;
    }
  };
  const plain = createServer(answer);
  // HTTP/1 is allowed too, so one handler serves both versions on the secure port.
  const secure = createSecureServer(
    { key: CERTIFICATE, cert: CERTIFICATE, allowHTTP1: true },
    answer as unknown as Parameters<typeof createSecureServer>[1],
  );
  const portOf = async (server: Server) => {
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    return (server.address() as AddressInfo).port;
  };
  const [port, securePort] = await Promise.all([portOf(plain), portOf(secure)]);
  // The functions above read this list only when a request comes, and by then both ports are
  // known. Redirects hold positions in it, so its order is part of their meaning.
  const sites = [
    ...HOSTS.map((host) => `http://${host}.localhost:${port}`),
    ...SECURE_HOSTS.map((host) => `https://${host}.localhost:${securePort}`),
  ];
  return {
    url: (name) => `${pickOf(name).site()}/page/${name}`,
    close: async () => {
      // Requests left unanswered would otherwise keep the plain server from closing.
      plain.closeAllConnections();
      await Promise.all([plain, secure].map((server) => new Promise((resolve) => server.close(resolve))));
    },
  };
}
