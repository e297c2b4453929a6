import type { Protocol } from 'devtools-protocol';
import type { CustomSchemes } from '../../contract.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { fileResponse, shortenRange } from './file-response.js';
import { messageBody } from './message-body.js';

type SchemeHandler = (request: Request) => Response | Promise<Response>;

/** An answer travels whole to Chromium, so a player is given this much at a time and asks for the rest. */
const LARGEST_PART = 4 * 1024 * 1024;

/**
 * Chromium gives every answer of a scheme that it doesn't know an origin of its own, and a player takes all parts of a
 * file from one origin only. So a player is sent on to an address that is answered here too; ".invalid" has no servers.
 */
const playersAddress = (scheme: string) => `https://${scheme}.invalid/`;

/** Schemes that the shell itself answers, for the pages of one partition. */
export class Schemes implements CustomSchemes {
  readonly #handlers = new Map<string, SchemeHandler>();

  /** In this engine a scheme can do what its handler answers, without further rights. */
  registerSchemesAsPrivileged(): void {}

  handle(scheme: string, handler: SchemeHandler): void {
    this.#handlers.set(scheme, handler);
  }

  fileResponse(path: string, headers: Headers): Promise<Response> {
    return fileResponse(path, headers);
  }

  install(session: ProtocolSession): void {
    if (!this.#handlers.size) return;
    session.on('Fetch.requestPaused', (event) => {
      this.#answer(event).then(
        (answer) => session.post('Fetch.fulfillRequest', { requestId: event.requestId, ...answer }),
        () => session.post('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' }),
      );
    });
    const patterns = [...this.#handlers.keys()]
      .flatMap((scheme) => [`${scheme}:*`, `${playersAddress(scheme)}*`])
      .map((urlPattern) => ({ urlPattern }));
    session.post('Fetch.enable', { patterns });
  }

  async #answer({
    request,
  }: Protocol.Fetch.RequestPausedEvent): Promise<Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>> {
    const headers = new Headers(request.headers);
    const asked = new URL(request.url);
    const isPlayers = asked.protocol === 'https:';
    const url = isPlayers ? decodeURIComponent(asked.pathname.slice(1)) : request.url;
    const scheme = new URL(url).protocol.slice(0, -1);
    const handler = this.#handlers.get(scheme);
    if (!handler) throw new Error('No handler');
    if (!isPlayers && headers.has('Range')) {
      const location = playersAddress(scheme) + encodeURIComponent(url);
      return { responseCode: 307, responseHeaders: [{ name: 'Location', value: location }] };
    }
    shortenRange(headers, LARGEST_PART);
    const response = await handler(new Request(url, { method: request.method, headers }));
    const body = Buffer.from(await response.arrayBuffer());
    return {
      responseCode: response.status,
      responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
      body: messageBody(body),
    };
  }
}
