import type { CustomSchemes } from '../../engine/contract.js';
import { isStreamableMedia } from './file-types.js';
import { resolveReadableFileForIpc } from './path-guard.js';

/** Pages play a local file from `quor-media://local/` followed by `encodeURIComponent(absolutePath)`. */
export const MEDIA_PROTOCOL = 'quor-media';

/** Counts only before the engine is ready. */
export function declareMediaProtocol(protocol: Pick<CustomSchemes, 'registerSchemesAsPrivileged'>): void {
  protocol.registerSchemesAsPrivileged([
    { scheme: MEDIA_PROTOCOL, privileges: { standard: true, secure: true, stream: true, supportFetchAPI: true } },
  ]);
}

export function registerMediaProtocol(protocol: Pick<CustomSchemes, 'handle' | 'fileResponse'>): void {
  protocol.handle(MEDIA_PROTOCOL, async ({ url, headers }) => {
    let path: string;
    try {
      ({ realPath: path } = await resolveReadableFileForIpc(requestedPath(url), 'Media stream'));
    } catch {
      // One answer for every refusal: a page learns nothing about files that it may not have.
      return new Response('Media not found', { status: 404 });
    }
    if (!isStreamableMedia(path)) return new Response('Unsupported media type', { status: 415 });
    return protocol.fileResponse(path, headers);
  });
}

/** The slashes of the address go first: those of an absolute path are still encoded then. */
function requestedPath(url: string): string {
  return decodeURIComponent(new URL(url).pathname.replace(/^\/+/, ''));
}
