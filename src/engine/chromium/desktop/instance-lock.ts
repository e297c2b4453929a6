import { createHash, randomUUID } from 'node:crypto';
import { chmodSync, linkSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { makeFolder } from '../../../base/files.js';
import { type InstanceMessage, receiveMessages } from './instance-message.js';
import { isRunningSince, ownStart } from './process-start.js';

export type SecondInstanceListener = (argv: string[], cwd: string) => Promise<void>;

export interface InstanceLockOptions {
  /** The user-data folder that only one process may use. It is made when missing. */
  folder: string;
  /** Handed to the holder when there is one. */
  argv: readonly string[];
  cwd: string;
}

interface Holder {
  pid: number;
  start: string;
  /** Unique for each request of the lock. */
  id: string;
  /** Where the holder listens. */
  address: string;
}

/** One that ends may take as long to close Chromium; of one that hangs the second process gives up then. In milliseconds. */
const PATIENCE = 20_000;
/** Longer addresses of local sockets are cut off or refused. In bytes. */
const LONGEST_ADDRESS = 100;

/** Held until it is released or the process ends. What a killed process left behind does not count. */
export class InstanceLock {
  readonly #options: InstanceLockOptions;
  #release: (() => void) | null = null;

  constructor(options: InstanceLockOptions) {
    this.#options = options;
  }

  /**
   * True when this process holds the lock from now on, or did before. False when another one does; that one has
   * received this one's command line then, unless it doesn't react at all. `onSecondInstance` hears of later processes,
   * which end when it is done. While it isn't they wait, and one of them takes over when this process ends.
   */
  acquire(onSecondInstance: SecondInstanceListener): boolean {
    if (this.#release) return true;
    const { folder, argv, cwd } = this.#options;
    makeFolder(folder, 0o700);
    const path = join(folder, 'instance.lock');
    const self = { pid: process.pid, start: ownStart(), id: randomUUID(), address: addressIn(folder) };
    const limit = performance.now() + PATIENCE;
    for (;;) {
      const holder = take(path, self);
      if (!holder) break;
      // Another lock object of this process, which could not answer while this call waits.
      if (holder.pid === process.pid) return false;
      if (send(holder.address, { argv: [...argv], cwd }, limit - performance.now())) return false;
      if (performance.now() > limit) return false;
      pause(50);
    }
    this.#release = hold(path, self.address, onSecondInstance);
    process.once('exit', this.#release);
    return true;
  }

  release(): void {
    if (!this.#release) return;
    process.removeListener('exit', this.#release);
    this.#release();
    this.#release = null;
  }
}

/** Listens for later processes, and answers how to give the lock back. */
function hold(path: string, address: string, onSecondInstance: SecondInstanceListener): () => void {
  const isFile = process.platform !== 'win32';
  if (isFile) {
    makeFolder(dirname(address), 0o700);
    // Left behind by a holder that was killed.
    rmSync(address, { force: true });
  }
  const server = receiveMessages(address, ({ argv, cwd }) => onSecondInstance(argv, cwd));
  if (isFile) chmodSync(address, 0o600);
  return () => {
    // In this order: the next holder uses the same address.
    server.close();
    if (isFile && dirname(address) !== dirname(path)) rmSync(dirname(address), { recursive: true, force: true });
    rmSync(path, { force: true });
  };
}

function addressIn(folder: string): string {
  if (process.platform === 'win32') {
    return `\\\\.\\pipe\\instance-${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
  }
  const address = join(folder, 'instance.sock');
  return Buffer.byteLength(address) <= LONGEST_ADDRESS ? address : join(tmpdir(), `instance-${randomUUID()}`, 's');
}

/**
 * Makes `self` the owner of the file, or answers who is. An owner that has ended is replaced by whoever owns a second
 * file that is named for it, so of several processes that find it only one comes through.
 */
function take(path: string, self: Holder): Holder | null {
  for (;;) {
    // First, so that an owner is found on a full disk too.
    const owner = read(path);
    if (!owner) {
      try {
        // Unlike a file that is opened and then written, a link appears with its content.
        withDraft(path, self, (draft) => linkSync(draft, path));
        return null;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
        continue;
      }
    }
    if (isRunningSince(owner.pid, owner.start)) return owner;
    const guard = `${path}.${owner.id}`;
    if (take(guard, self)) {
      pause(5);
      continue;
    }
    try {
      if (read(path)?.id !== owner.id) continue;
      withDraft(path, self, (draft) => renameSync(draft, path));
      return null;
    } finally {
      rmSync(guard, { force: true });
    }
  }
}

/** Nothing is left of a file that could not be written or used. */
function withDraft(path: string, self: Holder, use: (draft: string) => void): void {
  const draft = `${path}.${process.pid}.new`;
  try {
    writeFileSync(draft, JSON.stringify(self), { mode: 0o600 });
    use(draft);
  } catch (error) {
    // A failed write doesn't say where by itself.
    throw Object.assign(error as Error, { path: dirname(path) });
  } finally {
    rmSync(draft, { force: true });
  }
}

/** Null when there is no file. A damaged one (after a power cut) counts as that of a process that has ended. */
function read(path: string): Holder | null {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  try {
    const { pid, start, id, address } = JSON.parse(text) as Record<keyof Holder, unknown>;
    if (Number.isInteger(pid) && /^[\w-]+$/.test(String(id))) {
      return { pid: Number(pid), start: String(start), id: String(id), address: String(address) };
    }
  } catch {
    // See above.
  }
  return { pid: 0, start: '', id: 'damaged', address: '' };
}

/** Another thread sends, because this one must not return before the message has arrived. */
function send(address: string, message: InstanceMessage, patience: number): boolean {
  const signal = new Int32Array(new SharedArrayBuffer(4));
  const worker = new Worker(new URL('./instance-message-worker.js', import.meta.url), {
    workerData: { address, message, signal },
    execArgv: [],
  });
  worker.unref();
  Atomics.wait(signal, 0, 0, Math.max(patience, 0));
  return Atomics.load(signal, 0) === 1;
}

function pause(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
