/*
 * Translates between the shell's cookie records and those of the DevTools protocol. Both
 * directions borrow a session through the same callback and keep no cookies here, so every read
 * asks Chromium anew. Reading narrows the reply by name and domain before converting it; writing
 * sends just the fields that were given and throws on refusal.
 */
import type { Protocol } from 'devtools-protocol';
import type { CookieRecord, Cookies } from '../../contract.js';
import type { ProtocolSession } from '../protocol/connection.js';

const SAME_SITE = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const;
/**
 * `unspecified` maps to undefined, so that `set` leaves the attribute out.
 */
const SAME_SITE_BACK = { strict: 'Strict', lax: 'Lax', no_restriction: 'None', unspecified: undefined } as const;

/** A partition's cookies, read and written through a page of it. */
export class PartitionCookies implements Cookies {
  /**
   * The session is reached only inside the callback, so none is held between calls.
   */
  readonly #ask: <T>(use: (session: ProtocolSession) => Promise<T>) => Promise<T>;

  constructor(ask: <T>(use: (session: ProtocolSession) => Promise<T>) => Promise<T>) {
    this.#ask = ask;
  }

  async get(filter: { url?: string; name?: string; domain?: string }): Promise<CookieRecord[]> {
    // With a URL Chromium picks the cookies that apply to it; an empty one counts as none and
    // fetches all.
    const { cookies } = await this.#ask((session) =>
      filter.url
        ? session.send('Network.getCookies', { urls: [filter.url] })
        : (session.send('Network.getAllCookies') as Promise<Protocol.Network.GetAllCookiesResponse>),
    );
    const domain = filter.domain?.replace(/^\./, '').toLowerCase();
    // The dot put before both sides keeps matches to whole labels: `example.com` finds
    // `.shop.example.com` and `example.com` itself, but not `badexample.com`.
    return cookies
      .filter(({ name }) => filter.name === undefined || name === filter.name)
      .filter((cookie) => domain === undefined || `.${cookie.domain.replace(/^\./, '')}`.endsWith(`.${domain}`))
      .map((cookie) => ({
        name: cookie.name,
        value: cookie.value,
        domain: cookie.domain,
        hostOnly: !cookie.domain.startsWith('.'),
        path: cookie.path,
        secure: cookie.secure,
        httpOnly: cookie.httpOnly,
        session: cookie.session,
        ...(cookie.session ? {} : { expirationDate: cookie.expires }),
        sameSite: cookie.sameSite ? SAME_SITE[cookie.sameSite] : 'unspecified',
        ...(cookie.partitionKey ? { partitionKey: cookie.partitionKey } : {}),
      }));
  }

  async set(details: Partial<CookieRecord> & { url: string }): Promise<void> {
    const {
      url,
      name = '',
      value = '',
      domain,
      path,
      secure,
      httpOnly,
      expirationDate,
      sameSite,
      partitionKey,
    } = details;
    // Flags are compared with undefined, so an explicit false is still sent. Without
    // `expirationDate` the cookie lasts for the session.
    const { success } = await this.#ask((session) =>
      session.send('Network.setCookie', {
        url,
        name,
        value,
        // Without the dot Chromium would keep the cookie for this host alone.
        ...(domain ? { domain: `.${domain.replace(/^\./, '')}` } : {}),
        ...(path ? { path } : {}),
        ...(secure === undefined ? {} : { secure }),
        ...(httpOnly === undefined ? {} : { httpOnly }),
        ...(expirationDate === undefined ? {} : { expires: expirationDate }),
        ...(partitionKey ? { partitionKey } : {}),
        ...(sameSite && SAME_SITE_BACK[sameSite] ? { sameSite: SAME_SITE_BACK[sameSite] } : {}),
      }),
    );
    // Chromium can report a refusal in a reply that otherwise succeeds, so it is turned into a
    // rejection here.
    if (!success) throw new Error(`The cookie '${name}' was refused`);
  }
}
