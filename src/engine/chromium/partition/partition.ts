/*
 * Keeps the state of one storage partition and puts requests to its listener. When a request may
 * belong to several partitions, askPartitions asks each of them and merges their answers into one.
 * Cookies, the storage path and clearing come from the parts given to the constructor. The
 * permission handlers are only stored here.
 */
import { lookup } from 'node:dns/promises';
import type {
  BeforeRequestListener,
  Cookies,
  PermissionCheckHandler,
  PermissionRequestHandler,
  Session,
  SessionEvents,
} from '../../contract.js';
import { TypedEmitter } from '../protocol/emitter.js';
import { Schemes } from './schemes.js';

export type RequestDetails = Parameters<BeforeRequestListener>[0];

/** Calls back once all have answered; one that cancels the request is enough. */
export function askPartitions(
  partitions: readonly Partition[],
  details: RequestDetails,
  answer: (isCancelled: boolean) => void,
): void {
  // Set to the full number before anyone is asked: a partition without a listener answers within
  // the loop, and a growing count would reach 0 too early.
  let waiting = partitions.length;
  let isCancelled = false;
  // The loop won't run then, and the request would wait for good.
  if (!waiting) answer(false);
  for (const partition of partitions) {
    partition.beforeRequest(details, (cancel) => {
      // A cancel doesn't cut the wait short: after false, true, false the answer comes once, at
      // the third, and is true.
      isCancelled ||= cancel;
      waiting -= 1;
      if (!waiting) answer(isCancelled);
    });
  }
}

export interface PartitionParts {
  /** Where the partition's storage lies; null for one in memory. */
  folder(name: string): string | null;
  clear(partition: Partition, types: Record<string, boolean>): Promise<void>;
  cookies(partition: Partition): Cookies;
}

/** One storage partition, shared by all pages that name it. */
export class Partition extends TypedEmitter<SessionEvents> implements Session {
  readonly name: string;
  readonly storagePath: string | null;
  /** Whether pages may answer requests from the HTTP cache. */
  isCached = true;
  readonly protocol = new Schemes();
  readonly cookies: Cookies;
  readonly webRequest = {
    onBeforeRequest: (listener: BeforeRequestListener | null) => {
      this.#beforeRequest = listener;
    },
  };
  permissionRequest: PermissionRequestHandler | null = null;
  permissionCheck: PermissionCheckHandler | null = null;
  readonly #parts: PartitionParts;
  #beforeRequest: BeforeRequestListener | null = null;

  constructor(name: string, parts: PartitionParts) {
    super();
    this.name = name;
    this.#parts = parts;
    // The partition is handed out half built here: its name is set, its storagePath not yet.
    this.cookies = parts.cookies(this);
    this.storagePath = parts.folder(name);
  }

  beforeRequest(details: RequestDetails, answer: (cancel: boolean) => void): void {
    if (!this.#beforeRequest) {
      answer(false);
      return;
    }
    // A second call from the listener would lower the count in askPartitions twice, and so answer
    // before the other partitions have.
    let answered = false;
    // There is no time limit: the request waits until the listener calls back.
    this.#beforeRequest(details, ({ cancel }) => {
      if (answered) return;
      answered = true;
      // A missing cancel lets the request go.
      answer(cancel === true);
    });
  }

  clearStorageData(): Promise<void> {
    return this.#parts.clear(this, {
      cookies: true,
      persistentCookies: true,
      sessionCookies: true,
      fileSystems: true,
      indexedDB: true,
      localStorage: true,
    });
  }

  clearCache(): Promise<void> {
    return this.#parts.clear(this, { cache: true });
  }

  async resolveHost(host: string): Promise<{ endpoints: { address: string }[] }> {
    // Gives all addresses in the resolver's order, and rejects when the lookup fails.
    const found = await lookup(host, { all: true, verbatim: true });
    return { endpoints: found.map(({ address }) => ({ address })) };
  }

  setPermissionRequestHandler(handler: PermissionRequestHandler | null): void {
    this.permissionRequest = handler;
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler | null): void {
    this.permissionCheck = handler;
  }
}
