import type { Picture } from '../../contract.js';
import { callText, evaluate } from '../protocol/page-script.js';
import type { Host } from './host.js';
import { encode, type PictureForm, pictures } from './pictures.page.js';

/** Of a picture in any format that Chromium shows; its bytes are base64. */
export async function encodePicture(host: Host, bytes: string, form: PictureForm): Promise<Picture> {
  const call = callText(encode, pictures, bytes, form);
  const encoded = (await evaluate(host.session, call)) as Awaited<ReturnType<typeof encode>>;
  return { ...encoded, bytes: Buffer.from(encoded.bytes, 'base64') };
}
