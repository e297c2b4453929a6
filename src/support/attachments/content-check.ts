import { createHash } from 'node:crypto';
import { type AttachmentType, CRASH_DUMP_REFUSED } from './file-type.js';

const PREFIX_BYTES = 16;

/** What a file of each type begins with, one character for each byte. */
const SIGNATURES: Record<string, { name: string; parts: [offset: number, bytes: string][] }> = {
  'image/png': { name: 'PNG', parts: [[0, '\x89PNG\r\n\x1a\n']] },
  'image/jpeg': { name: 'JPEG', parts: [[0, '\xff\xd8\xff']] },
  'image/webp': {
    name: 'WebP',
    parts: [
      [0, 'RIFF'],
      [8, 'WEBP'],
    ],
  },
  'application/zip': { name: 'ZIP', parts: [[0, 'PK\x03\x04']] },
  'application/gzip': { name: 'GZIP', parts: [[0, '\x1f\x8b']] },
};

/** Looks at a file's bytes as they pass, and fails when they are not what the name promises. */
export class ContentCheck {
  readonly #type: AttachmentType;
  readonly #hash = createHash('sha256');
  readonly #decoder = new TextDecoder('utf-8', { fatal: true });
  #prefix = '';
  #hasZeroByte = false;

  constructor(type: AttachmentType) {
    this.#type = type;
  }

  add(chunk: Uint8Array): void {
    this.#hash.update(chunk);
    if (this.#prefix.length < PREFIX_BYTES) {
      this.#prefix += Buffer.from(chunk.subarray(0, PREFIX_BYTES - this.#prefix.length)).toString('latin1');
      // Before the text rules, which would refuse a dump with another name too, but not say why.
      if (this.#prefix.startsWith('MDMP')) throw new Error(CRASH_DUMP_REFUSED);
    }
    if (!this.#type.isText) return;
    this.#hasZeroByte ||= chunk.includes(0);
    this.#decode(chunk);
  }

  /** Answers the SHA-256 of all bytes. */
  finish(): string {
    const signature = SIGNATURES[this.#type.contentType];
    const isGenuine = signature?.parts.every(([offset, bytes]) => this.#prefix.startsWith(bytes, offset)) ?? true;
    if (!isGenuine) throw new Error(`${signature!.name} 文件头无效`);
    if (this.#hasZeroByte) throw new Error('文本附件包含二进制空字节');
    // A last character that is cut off shows only now.
    if (this.#type.isText) this.#decode();
    return this.#hash.digest('hex');
  }

  #decode(chunk?: Uint8Array): void {
    try {
      this.#decoder.decode(chunk, { stream: chunk !== undefined });
    } catch {
      throw new Error('文本附件必须是有效 UTF-8');
    }
  }
}
