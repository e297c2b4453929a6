import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { ContentCheck } from './content-check.js';
import { type AttachmentType, checkSize } from './file-type.js';

const CHUNK_BYTES = 262_144;
// Windows lacks the flags. Without the second, a pipe that took the file's place would hold the opening for ever.
const READ = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
const CREATE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);

/** As `bigint`, since device and inode numbers outgrow what a plain number holds. */
export interface FileIdentity {
  dev: bigint;
  ino: bigint;
}

export interface PrivateCopy {
  source: string;
  /** What lay at the source when it was judged: only that file is copied. */
  seen: FileIdentity;
  target: string;
  type: AttachmentType;
  openFile?: typeof open;
}

/** Reads the file once: copies it and checks its content on the way. After a failure the caller removes the copy. */
export async function copyPrivately(copy: PrivateCopy): Promise<{ size: number; sha256: string }> {
  const { source, seen, target, type, openFile = open } = copy;
  const from = await openFile(source, READ);
  try {
    const opened = await from.stat({ bigint: true });
    if (!opened.isFile() || !isSameFile(opened, seen)) throw new Error('所选文件在打开时发生变化');
    // It may have grown since it was looked at.
    checkSize(opened.size, type);
    const size = Number(opened.size);
    const to = await openFile(target, CREATE, 0o600);
    try {
      const check = new ContentCheck(type);
      await copyBytes(from, to, size, check);
      await to.sync();
      const copied = await from.stat({ bigint: true });
      const isUnchanged =
        isSameFile(copied, opened) && copied.size === opened.size && copied.mtimeNs === opened.mtimeNs;
      if (!isUnchanged) throw new Error('所选文件在复制时发生变化');
      return { size, sha256: check.finish() };
    } finally {
      await to.close();
    }
  } finally {
    await from.close();
  }
}

/** The shell goes on with its other work after each chunk. */
async function copyBytes(from: FileHandle, to: FileHandle, size: number, check: ContentCheck): Promise<void> {
  const buffer = Buffer.alloc(CHUNK_BYTES);
  for (let offset = 0; offset < size; ) {
    const { bytesRead } = await from.read(buffer, 0, Math.min(CHUNK_BYTES, size - offset), offset);
    if (!bytesRead) throw new Error('所选文件读取长度与声明不一致');
    check.add(buffer.subarray(0, bytesRead));
    for (let written = 0; written < bytesRead; ) {
      const { bytesWritten } = await to.write(buffer, written, bytesRead - written, offset + written);
      if (!bytesWritten) throw new Error('附件私有副本写入提前停止');
      written += bytesWritten;
    }
    offset += bytesRead;
  }
}

function isSameFile(one: FileIdentity, other: FileIdentity): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}
