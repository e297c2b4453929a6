import type { Protocol } from 'devtools-protocol';
import { isInnerFile, toOuter } from '../protocol/addresses.js';
import type { KnownFrames } from './known-frames.js';
import { serveFile } from './local-files.js';
import type { PausedRequest } from './paused-request.js';

/** Without it every local document could read every local file. */
const OWN_ORIGIN = {
  name: 'Content-Security-Policy',
  value:
    'sandbox allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads allow-pointer-lock allow-top-navigation',
};
const FOR_OWN_ORIGIN = { name: 'Access-Control-Allow-Origin', value: 'null' };

/** Decides who gets which local file, and answers with it. */
export class FileRequests {
  readonly #frames: KnownFrames;
  /** Frames that were given a local file as their document, until it is announced. */
  readonly #opening = new Set<string>();

  constructor(frames: KnownFrames) {
    this.#frames = frames;
  }

  answer(paused: PausedRequest, isShellsLoad: boolean): void {
    if (isShellsLoad || this.#isAllowed(paused)) this.#serve(paused);
    else if (this.#opening.has(paused.frameId)) {
      this.#frames.whenTold(paused.frameId, () => {
        if (this.#isAllowed(paused)) this.#serve(paused);
        else paused.fail('AccessDenied');
      });
    } else paused.fail('AccessDenied');
  }

  /**
   * Any page can name the files' host, so only loads by the shell and documents from there are answered, and the way
   * back to what they have shown.
   */
  #isAllowed({ request, frameId, type }: PausedRequest): boolean {
    const page = this.#frames.get(frameId)?.page;
    if (page?.targetId === frameId && page.shownFiles.has(request.url) && page.isRevisiting(request.url)) return true;
    const isFromFile =
      this.#frames.comesFromFile(frameId, type === 'Document') ||
      // No page can choose its own referrer.
      isInnerFile(request.headers.Referer ?? '');
    return isFromFile && ((type !== 'XHR' && type !== 'Fetch') || page?.isTrusted === true);
  }

  #serve(paused: PausedRequest): void {
    const { request, frameId, type } = paused;
    const page = this.#frames.get(frameId)?.page;
    // A local page in a frame there would otherwise have all the rights of the shell's page.
    const isShellsOwn = page?.isTrusted && page.targetId === frameId;
    if (type === 'Document') {
      if (page?.targetId === frameId) page.shownFiles.add(request.url);
      this.#opening.add(frameId);
      this.#frames.whenTold(frameId, () => this.#opening.delete(frameId));
    }
    serveFile(toOuter(request.url), request.headers).then(
      (answer) => {
        if (!isShellsOwn) {
          if (type === 'Document') answer.responseHeaders.push(OWN_ORIGIN);
          if (type === 'Font' || type === 'Script') answer.responseHeaders.push(FOR_OWN_ORIGIN);
        }
        paused.answer(answer);
      },
      (errorReason: Protocol.Network.ErrorReason) => paused.fail(errorReason),
    );
  }
}
