import type { LoadOptions } from '../../contract.js';
import { isInnerFile } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import type { Partition } from './partition.js';

export interface RequestingPage {
  readonly partition: Partition;
  readonly targetId: string;
  /** The way to the processes of its frames. */
  readonly frames: { sessionOf(frameId: string): ProtocolSession | undefined };
  /** Whether the page's own attempt to go there was refused; true once. */
  takeRefused(url: string): boolean;
  /** Local files that were documents of this page. */
  readonly shownFiles: Set<string>;
  /** Whether it is about to go to another document, or has been told to. */
  readonly isLeaving: boolean;
  /** Whether the page is going there by a reload or a step in its history. */
  isRevisiting(url: string): boolean;
  /** The shell's own page; any other document from a file gets an origin of its own, as browsers do it. */
  readonly isTrusted: boolean;
  /** The hook has cancelled the request for the page's next document. */
  loadCancelled(): void;
  /** What the shell added to the load that this request begins; undefined for any other. */
  takeLoad(url: string): LoadOptions | undefined;
}

interface Frame {
  page: RequestingPage;
  url: string;
  /** Where it is going on the web; empty otherwise. What comes from there can ask for more before it is announced. */
  next: string;
  /** None for a page's main frame. */
  parentId: string | undefined;
}

/** After that a frame's request is decided as a worker's is. */
const LONGEST_UNKNOWN_MS = 1000;

/** By then whoever was to leave has told of the next document, or stays. */
const LONGEST_ASKING_MS = 5000;

/** By then a document that has been left has sent its last, unless it means harm. */
const LONGEST_ENDING_MS = 10_000;

/** Whose each frame is, and what it shows. A request names only its frame. */
export class KnownFrames {
  readonly #frames = new Map<string, Frame>();
  /** Documents that were left lately, and can still be sending. */
  readonly #ending = new Set<Frame>();
  #lastAsked = Number.NEGATIVE_INFINITY;
  readonly #awaited = new Map<string, (() => void)[]>();

  add(frameId: string, page: RequestingPage, url = '', parentId?: string): void {
    const known = this.#frames.get(frameId);
    if (known && url && known.url !== url) this.#left(known);
    this.#frames.set(frameId, {
      page,
      url: url || (known?.url ?? ''),
      next: known?.next ?? '',
      parentId: parentId ?? known?.parentId,
    });
    this.announce(frameId);
  }

  /** The frame is on its way to another document, or no longer, without an address. */
  leaves(frameId: string, url = ''): void {
    const frame = this.#frames.get(frameId);
    if (frame) frame.next = isInnerFile(url) ? '' : url;
  }

  /** A script, a link or a client has just asked for another document. Chromium tells a little later that it is on its way. */
  asksToLeave(): void {
    this.#lastAsked = Date.now();
  }

  get(frameId: string): Frame | undefined {
    return this.#frames.get(frameId);
  }

  remove(frameId: string): void {
    const frame = this.#frames.get(frameId);
    if (frame) this.#left(frame);
    this.#frames.delete(frameId);
  }

  removePage(page: RequestingPage): void {
    for (const [frameId, frame] of this.#frames) if (frame.page === page) this.remove(frameId);
  }

  #left(frame: Frame): void {
    this.#ending.add(frame);
    setTimeout(() => this.#ending.delete(frame), LONGEST_ENDING_MS).unref();
  }

  hasFrames(frameId: string): boolean {
    return [...this.#frames.values()].some(({ parentId }) => parentId === frameId);
  }

  /** Whether a frame, or a target that is one, lies in this page. */
  isIn(page: RequestingPage, frameId: string): boolean {
    return this.#frames.get(frameId)?.page === page;
  }

  /** Whether a frame is the other one or lies somewhere in it. */
  isWithin(frameId: string, outerId: string): boolean {
    let id: string | undefined = frameId;
    while (id !== undefined && id !== outerId) id = this.#frames.get(id)?.parentId;
    return id !== undefined;
  }

  /** A new frame or document can ask for something before its page's session has told of it. */
  whenTold(frameId: string, go: () => void): void {
    this.#awaited.set(frameId, [...(this.#awaited.get(frameId) ?? []), go]);
    setTimeout(() => this.announce(frameId), LONGEST_UNKNOWN_MS).unref();
  }

  announce(frameId: string): void {
    const waiting = this.#awaited.get(frameId) ?? [];
    this.#awaited.delete(frameId);
    for (const go of waiting) go();
  }

  partitions(): Partition[] {
    return [...new Set([...this.#frames.values(), ...this.#ending].map(({ page }) => page.partition))];
  }

  /** Whether any page or frame is on its way to another document. */
  areLeaving(): boolean {
    const isAsking = Date.now() - this.#lastAsked < LONGEST_ASKING_MS;
    return isAsking || [...this.#frames.values()].some(({ next, page }) => next !== '' || page.isLeaving);
  }

  partitionsShowing(address: string): Partition[] {
    return partitionsWith(address, this.#frames.values());
  }

  /** Those that something may come from which names no view but this origin. */
  partitionsSending(origin: string): Partition[] {
    const found = partitionsWith(origin, [...this.#frames.values(), ...this.#ending]);
    return found.length ? found : this.partitions();
  }

  /** Whether a local file asks. A frame's own document is the doing of the one around it. */
  comesFromFile(frameId: string, isDocument: boolean): boolean {
    const parentOf = (frame?: Frame) => (frame?.parentId ? this.#frames.get(frame.parentId) : undefined);
    let frame = this.#frames.get(frameId);
    if (isDocument) frame = parentOf(frame) ?? frame;
    // Documents without an address belong to the one around them as well.
    while (frame && /^(?:about:|$)/.test(frame.url)) frame = parentOf(frame);
    return isInnerFile((frame?.next || frame?.url)?.replace(/^blob:/, '') ?? '');
  }
}

function partitionsWith(address: string, frames: Iterable<Frame>): Partition[] {
  const origin = originOf(address);
  if (!origin || origin === 'null') return []; // Documents without an origin have nothing in common.
  const showing = [...frames].filter(({ url }) => originOf(url) === origin);
  return [...new Set(showing.map(({ page }) => page.partition))];
}

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : '';
}
