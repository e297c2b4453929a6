/*
 * Gives the shell a clipboard by running `useClipboard` in the host page's session. Calls form a
 * queue: each starts when the one before it has settled, and the first also waits until the host's
 * origin may read and write. Bytes of pictures become base64 on the way in and a `Buffer` again on
 * the way out.
 */
import type { Clipboard } from '../../contract.js';
import type { Browser } from '../browser.js';
import { HOST_ORIGIN } from '../host/host.js';
import { pictures } from '../host/pictures.page.js';
import { callText, evaluate } from '../protocol/page-script.js';
import { type ClipboardMembers, useClipboard } from './clipboard.page.js';

/** The system's own clipboard, which Chromium gives to the host page. */
export function createClipboard(browser: () => Browser): Clipboard {
  let isAllowed: Promise<unknown> | null = null;
  /** So that what was written last is what stays. */
  let last: Promise<unknown> = Promise.resolve();

  const allow = async () => {
    const { root } = browser().connection;
    await Promise.all(
      ['clipboard-read', 'clipboard-write'].map((name) =>
        root.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: HOST_ORIGIN }),
      ),
    );
  };
  const call = <Name extends keyof ClipboardMembers>(
    name: Name,
    ...args: Parameters<ClipboardMembers[Name]>
  ): ReturnType<ClipboardMembers[Name]> => {
    const answer = last.then(async () => {
      // Set by the first call and kept, so the permissions are requested once and not at start.
      isAllowed ??= allow();
      await isAllowed;
      return evaluate(browser().host.session, callText(useClipboard, pictures, name, args));
    });
    // The queue goes on after a failed call, while the caller still gets the rejection through
    // `answer`.
    last = answer.catch(() => {});
    return answer as ReturnType<ClipboardMembers[Name]>;
  };
  return {
    writeText: (text) => call('writeText', text),
    readText: () => call('readText'),
    writeImage: (bytes) => call('writePicture', Buffer.from(bytes).toString('base64')),
    readImage: async () => {
      const bytes = await call('readPicture');
      return bytes === null ? null : Buffer.from(bytes, 'base64');
    },
  };
}
