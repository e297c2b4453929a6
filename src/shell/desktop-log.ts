import { statSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileExists } from '../base/files.js';
import { appendRotatingFile, appendRotatingFileSync } from '../base/rotating-file.js';
import { errorText, textOf } from '../base/text.js';
import type { DesktopShell } from '../engine/contract.js';
import { redactionSteps } from '../support/index.js';

const DESKTOP_LOG_FLUSH_MS = 120;
const DESKTOP_LOG_BUFFER_MAX_CHARS = 65_536;
const DESKTOP_LOG_MAX_BYTES = 5_242_880;
const DESKTOP_LOG_BACKUPS = 3;
const CHUNK_MAX_CHARS = 4 * DESKTOP_LOG_BUFFER_MAX_CHARS;
const RING_LINES = 300;
const PREFIX = '[quor] ';

/** A batch that waits for its append takes later text along until it has this length; far below the file's limit. */
const BATCH_CHARS = 8 * DESKTOP_LOG_BUFFER_MAX_CHARS;

/**
 * Work that logging may do in one turn of the event loop, in characters that a redaction step goes through; what is left
 * goes to the next turn. This much takes a few milliseconds. Not a time limit, so that what a caller finds in memory does
 * not depend on how busy the machine is.
 */
const TURN_WORK = 4_000_000;
const WORK_PER_STEP = 500;
/** Text waiting beyond this would be rotated away before anyone could read it, so the oldest goes at once. */
const WAITING_MAX_CHARS = DESKTOP_LOG_MAX_BYTES * (DESKTOP_LOG_BACKUPS + 1);

/**
 * The shell's one log: redacted, kept in memory for the UI and for error messages, and appended in batches to a private
 * rotating file. It never fails a caller, and never holds one up for long.
 */
export class DesktopLog {
  /** Chunks still to be redacted, in order; those before `#next` are done. */
  #backlog: string[] = [];
  #next = 0;
  #backlogLength = 0;
  /** The redaction of the next chunk, when it has begun. */
  #steps: Generator<number, string> | null = null;
  /** Ends the turn of the event loop whose work is being counted. */
  #turn: NodeJS.Immediate | null = null;
  #workLeft = 0;

  readonly #quorLog: string[] = [];
  #desktopLogBuffer = '';
  #desktopLogFlushTimer: NodeJS.Timeout | null = null;
  #desktopLogFlushPromise = Promise.resolve();
  /** Batches that have left the buffer and wait for their append. */
  #batches: string[] = [];
  #appending: { text: string; finalSize: number | null } | null = null;

  constructor(readonly path: string) {}

  /** Takes text, bytes or anything with a text form. Can be passed on as a callback. */
  readonly rememberLog = (chunk: unknown): void => {
    const text = chunk instanceof Uint8Array ? Buffer.from(chunk).toString('utf8') : textOf(chunk);
    if (!text) return;
    this.#backlog.push(text);
    this.#backlogLength += text.length;
    while (this.#backlogLength > WAITING_MAX_CHARS && this.#next < this.#backlog.length - 1) this.#dropNext();
    if (!this.#turn) this.#startTurn();
    this.#work();
  };

  /** The last lines, oldest first. */
  recentLines(count: number): string[] {
    if (this.#backlog.length) this.#startTurn();
    this.#work();
    return this.#quorLog.slice(-count);
  }

  recentQuorLog(): string {
    return this.recentLines(20).join('\n');
  }

  /** Resolves when all that was logged so far is written or lost; never rejects. */
  async flushDesktopLogBufferAsync(): Promise<void> {
    while (this.#backlog.length) await nextTurn();
    this.#appendBuffer();
    await this.#desktopLogFlushPromise;
  }

  /** For the end of the process: whatever was logged before is in the file when this returns. */
  flushDesktopLogBufferSync(): void {
    this.#workLeft = Number.POSITIVE_INFINITY;
    this.#work();
    this.#cancelFlushTimer();
    const texts = [...this.#batches.splice(0), this.#desktopLogBuffer];
    this.#desktopLogBuffer = '';
    if (this.#appending?.finalSize === null) texts.unshift(this.#appending.text);
    else if (this.#appending) waitForSize(this.path, this.#appending.finalSize);
    this.#appending = null;
    for (const text of texts) {
      try {
        if (text) appendRotatingFileSync(this.path, text, ROTATION);
      } catch {
        // There is nowhere to report a log that can't be written.
      }
    }
  }

  #startTurn(): void {
    this.#workLeft = TURN_WORK;
    this.#turn ??= setImmediate(() => {
      this.#turn = null;
      if (!this.#backlog.length) return;
      this.#startTurn();
      this.#work();
    });
  }

  #work(): void {
    while (this.#backlog.length && this.#workLeft > 0) {
      this.#steps ??= redactionSteps(this.#backlog[this.#next], CHUNK_MAX_CHARS);
      const step = this.#steps.next();
      if (step.done) {
        this.#dropNext();
        this.#keep(step.value.trim());
      } else {
        this.#workLeft -= step.value + WORK_PER_STEP;
      }
    }
  }

  #dropNext(): void {
    this.#backlogLength -= this.#backlog[this.#next]?.length ?? 0;
    this.#backlog[this.#next++] = '';
    this.#steps = null;
    if (this.#next < this.#backlog.length) return;
    this.#backlog = [];
    this.#next = 0;
  }

  #keep(text: string): void {
    if (!text) return;
    const lines = text.split(/\r?\n/).map((line) => PREFIX + line);
    this.#quorLog.push(...lines.slice(-RING_LINES));
    if (this.#quorLog.length > RING_LINES) this.#quorLog.splice(0, this.#quorLog.length - RING_LINES);
    this.#desktopLogBuffer += `${lines.join('\n')}\n`;
    if (this.#desktopLogBuffer.length < DESKTOP_LOG_BUFFER_MAX_CHARS) {
      this.#scheduleDesktopLogFlush();
    } else {
      this.#cancelFlushTimer();
      this.#appendBuffer();
    }
  }

  #scheduleDesktopLogFlush(): void {
    this.#desktopLogFlushTimer ??= setTimeout(() => {
      this.#desktopLogFlushTimer = null;
      this.#appendBuffer();
    }, DESKTOP_LOG_FLUSH_MS);
  }

  #appendBuffer(): void {
    const text = this.#desktopLogBuffer;
    this.#desktopLogBuffer = '';
    const last = this.#batches.length - 1;
    if (last >= 0 && this.#batches[last]!.length < BATCH_CHARS) {
      this.#batches[last] += text;
    } else if (text) {
      this.#batches.push(text);
      if (this.#batches.length > WAITING_MAX_CHARS / BATCH_CHARS) this.#batches.shift();
      this.#desktopLogFlushPromise = this.#desktopLogFlushPromise.then(() => this.#appendBatch());
    }
  }

  #cancelFlushTimer(): void {
    if (this.#desktopLogFlushTimer) clearTimeout(this.#desktopLogFlushTimer);
    this.#desktopLogFlushTimer = null;
  }

  async #appendBatch(): Promise<void> {
    const text = this.#batches.shift();
    // A synchronous flush has taken it.
    if (text === undefined) return;
    const appending = { text, finalSize: null as number | null };
    this.#appending = appending;
    const beforeWrite = (finalSize: number) => {
      appending.finalSize = finalSize;
      return this.#appending === appending;
    };
    // There is nowhere to report a log that can't be written.
    await appendRotatingFile(this.path, text, { ...ROTATION, beforeWrite }).catch(() => {});
    if (this.#appending === appending) this.#appending = null;
  }
}

const ROTATION = { maxBytes: DESKTOP_LOG_MAX_BYTES, backups: DESKTOP_LOG_BACKUPS };

/** A write that is under way in another thread ends by itself; later text must not overtake it. Waits 200 ms at most. */
function waitForSize(path: string, size: number): void {
  const pause = new Int32Array(new SharedArrayBuffer(4));
  for (let waited = 0; waited < 200; waited++) {
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats || stats.size >= size) return;
    Atomics.wait(pause, 0, 0, 1);
  }
}

/** Answers the UI's request for the log. */
export function recentLogs(log: DesktopLog): { path: string; lines: string[] } {
  return { path: log.path, lines: log.recentLines(200) };
}

/** Shows the log in the file manager, and makes one to show when there is none yet. */
export async function revealLog(
  log: DesktopLog,
  shell: Pick<DesktopShell, 'showItemInFolder'>,
): Promise<{ ok: true; path: string } | { ok: false; path: string; error: string }> {
  try {
    if (!fileExists(log.path)) await appendRotatingFile(log.path, '', ROTATION);
    shell.showItemInFolder(log.path);
    return { ok: true, path: log.path };
  } catch (error) {
    return { ok: false, path: log.path, error: errorText(error) };
  }
}
