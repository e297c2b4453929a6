import http from 'node:http';
import https from 'node:https';
import { UNKNOWN_TYPE } from '../../base/file-types.js';
import { mimeTypeForPath } from '../files/file-types.js';
import { resolveRequestedPathForIpc } from '../files/path-guard.js';
import { readRegularFile } from '../files/read-file.js';

/** What lies behind an image's address. */
export interface Resource {
  bytes: Buffer;
  mimeType: string;
}

export interface ResourceLimits {
  maxBytes: number;
  /** How long a server may send nothing. */
  idleMs: number;
}

const LIMITS: ResourceLimits = { maxBytes: 128 * 1024 * 1024, idleMs: 30_000 };

/** Answers the whole resource or fails. */
export async function resourceBufferFromUrl(url: string, limits = LIMITS): Promise<Resource> {
  if (!url) throw new Error('Missing URL');
  if (url.startsWith('data:')) return dataResource(url);
  if (url.startsWith('file:')) {
    const purpose = 'Read resource';
    const path = resolveRequestedPathForIpc(url, purpose);
    return { bytes: await readRegularFile(path, purpose, limits.maxBytes), mimeType: mimeTypeForPath(path) };
  }
  return httpResource(url, limits);
}

function dataResource(url: string): Resource {
  // Only the head: a pattern over a payload of many megabytes can exhaust the matcher.
  const head = /^data:([^;,]*)(;base64)?,/.exec(url);
  if (!head) throw new Error('Invalid data URL');
  const payload = url.slice(head[0].length);
  const bytes = head[2] ? Buffer.from(payload, 'base64') : Buffer.from(decodeURIComponent(payload));
  return { bytes, mimeType: head[1] || UNKNOWN_TYPE };
}

/** Follows no redirect: the answer itself is the resource. */
function httpResource(url: string, { maxBytes, idleMs }: ResourceLimits): Promise<Resource> {
  const address = new URL(url);
  const { get } = address.protocol === 'https:' ? https : http;
  return new Promise((resolve, reject) => {
    const request = get(address, { timeout: idleMs }, (response) => {
      const status = response.statusCode || 500;
      const mimeType = response.headers['content-type'] || UNKNOWN_TYPE;
      response.on('error', reject);
      const isRefusal = status >= 400;
      if (isRefusal) reject(new Error(`Failed to fetch ${url}: ${status}`));
      const chunks: Buffer[] = [];
      let size = 0;
      response.on('data', (chunk: Buffer) => {
        // What comes with a refusal is read and dropped, but not for ever either.
        if (!isRefusal) chunks.push(chunk);
        size += chunk.length;
        if (size > maxBytes) response.destroy(new Error(`Failed to fetch ${url}: more than ${maxBytes} bytes`));
      });
      response.on('end', () => resolve({ bytes: Buffer.concat(chunks), mimeType }));
    });
    request.on('timeout', () => {
      request.destroy(new Error(`Failed to fetch ${url}: the server sent nothing for ${idleMs / 1000} s`));
    });
    request.on('error', reject);
  });
}
