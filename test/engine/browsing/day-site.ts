import { startSite } from '../../harness/site.js';

export interface DaySite {
  url(kind: Kind, number: number, host?: string): string;
  close(): Promise<void>;
}

/** What the server makes of an address: the last four never become a document. */
export type Kind = 'page' | 'frames' | 'moved' | 'refused' | 'empty' | 'never' | 'file';

/** Each page bears its number as its title, and shows a colour of its own. */
export async function startDaySite(): Promise<DaySite> {
  const html = { 'Content-Type': 'text/html; charset=utf-8' };
  const page = (number: string, inside = '') => {
    return `<title>${number}</title><body style="background: #${colorOf(Number(number))}">${inside}`;
  };
  const numberIn = (url: string | undefined) => url!.split('?')[1]!;
  const site = await startSite({
    '/page': ({ url }, response) => response.writeHead(200, html).end(page(numberIn(url))),
    // Chromium puts a frame of another site beside any page of that site: no page is at the second one's.
    '/frames': ({ url }, response) => {
      const frame = (address: string) => `<iframe width="50" height="50" src="${address}"></iframe>`;
      const frames = frame('/inner') + frame(site.url('/inner', 'frames.localhost'));
      response.writeHead(200, html).end(page(numberIn(url), frames));
    },
    '/moved': ({ url }, response) => response.writeHead(302, { Location: `/page?${numberIn(url)}` }).end('moved'),
    '/refused': (request) => request.socket.destroy(),
    '/empty': (_request, response) => response.writeHead(204).end(),
    '/never': () => {},
    '/file': ({ url }, response) => response.writeHead(200, { 'Content-Type': 'text/csv' }).end(numberIn(url)),
  });
  return { url: (kind, number, host) => site.url(`/${kind}?${number}`, host), close: site.close };
}

/** As "rrggbb". */
export function colorOf(number: number): string {
  return ((number * 0x3d0b51) & 0xffffff).toString(16).padStart(6, '0');
}
