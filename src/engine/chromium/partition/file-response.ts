import { constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { contentTypeOf } from '../../../base/file-types.js';

const CHUNK = 256 * 1024;

interface Range {
  start: number;
  /** Exclusive. */
  end: number;
}

/**
 * A local file as a response, which never fails: 206 for a `Range` in `headers`, 416 when nothing of the file lies in
 * it, 404 when there is no such regular file.
 */
export async function fileResponse(path: string, headers: Headers): Promise<Response> {
  let size: number;
  try {
    const found = await stat(path);
    if (!found.isFile()) return new Response('Not a file', { status: 404 });
    size = found.size;
  } catch {
    // Missing or unreadable: the page learns no more than that.
    return new Response('File not found', { status: 404 });
  }
  const range = requestedRange(headers.get('range'), size);
  if (range === 'unsatisfiable') {
    return new Response('Nothing in this range', { status: 416, headers: { 'content-range': `bytes */${size}` } });
  }
  const { start, end } = range ?? { start: 0, end: size };
  return new Response(fileBody(path, start, end), {
    status: range ? 206 : 200,
    headers: {
      'accept-ranges': 'bytes',
      'content-length': String(end - start),
      'content-type': contentTypeOf(path),
      ...(range && { 'content-range': `bytes ${start}-${end - 1}/${size}` }),
    },
  });
}

/** Makes a request for a part of a file one for at most so many bytes. Whoever reads on asks again. */
export function shortenRange(headers: Headers, most: number): void {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(headers.get('range') ?? '') ?? [];
  if (!first) return;
  const end = Math.min(last ? Number(last) : Number.POSITIVE_INFINITY, Number(first) + most - 1);
  headers.set('range', `bytes=${first}-${end}`);
}

/** Null stands for the whole file: without a range, and for forms that a server may ignore (several ranges). */
function requestedRange(header: string | null, size: number): Range | 'unsatisfiable' | null {
  const [, first, last] = /^\s*bytes\s*=\s*(\d*)\s*-\s*(\d*)\s*$/i.exec(header ?? '') ?? [];
  if (!first && !last) return null;
  if (!first) {
    const length = Math.min(Number(last), size);
    return length > 0 ? { start: size - length, end: size } : 'unsatisfiable';
  }
  const start = Number(first);
  const end = last ? Math.min(Number(last) + 1, size) : size;
  if (last && Number(last) < start) return null;
  return start < size ? { start, end } : 'unsatisfiable';
}

/** Opens the file only when somebody reads, so a response that nobody wants leaves nothing open. */
function fileBody(path: string, start: number, end: number): ReadableStream<Uint8Array> {
  let file: FileHandle | undefined;
  let position = start;
  const close = async () => {
    const open = file;
    file = undefined;
    await open?.close();
  };
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        try {
          if (position < end) {
            // Not blocking: the file may have become a pipe meanwhile.
            file ??= await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
            const chunk = new Uint8Array(Math.min(CHUNK, end - position));
            const { bytesRead } = await file.read(chunk, 0, chunk.length, position);
            if (bytesRead === 0) throw new Error(`The file has become shorter: ${path}`);
            position += bytesRead;
            controller.enqueue(chunk.subarray(0, bytesRead));
          }
          if (position < end) return;
          await close();
          controller.close();
        } catch (error) {
          await close();
          throw error;
        }
      },
      cancel: close,
    },
    { highWaterMark: 0 },
  );
}
