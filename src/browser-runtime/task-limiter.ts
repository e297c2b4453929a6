import { BrowserRuntimeError } from './runtime-error.js';

interface WaitingTask {
  session: string;
  task: () => unknown;
  resolve: (result: unknown) => void;
  reject: (error: unknown) => void;
}

/** Runs tasks, one at a time for each session and a few in all; the others wait in one bounded queue. */
export class BrowserTaskLimiter {
  readonly maxConcurrent: number;
  readonly maxQueued: number;
  readonly activeSessions = new Set<string>();
  readonly queue: WaitingTask[] = [];
  active = 0;
  closed = false;

  constructor({ maxConcurrent = 4, maxQueued = 128 }: { maxConcurrent?: number; maxQueued?: number } = {}) {
    this.maxConcurrent = Math.max(1, maxConcurrent || 4);
    this.maxQueued = Number.isFinite(maxQueued) ? Math.max(0, maxQueued) : 128;
  }

  /** Settles as the task does, or rejects when the task can't be taken. The task never starts within this call. */
  run<T>(sessionId: string | null | undefined, task: () => T | Promise<T>): Promise<T> {
    if (this.closed) return Promise.reject(limiterClosed());
    if (typeof task !== 'function') return Promise.reject(new TypeError('task must be a function'));
    const session = sessionId ? String(sessionId) : 'main';
    if (!this.#canStart(session) && this.queue.length >= this.maxQueued) {
      return Promise.reject(
        new BrowserRuntimeError('BROWSER_QUEUE_FULL', 'Browser task queue is full', { statusCode: 429 }),
      );
    }
    return new Promise((resolve, reject) => {
      this.queue.push({ session, task, resolve: resolve as WaitingTask['resolve'], reject });
      this.#admit();
    });
  }

  /** Refuses the waiting tasks and all later ones. Running tasks finish. */
  close(): void {
    this.closed = true;
    for (const waiting of this.queue.splice(0)) waiting.reject(limiterClosed());
  }

  #canStart(session: string): boolean {
    return this.active < this.maxConcurrent && !this.activeSessions.has(session);
  }

  #admit(): void {
    while (this.active < this.maxConcurrent) {
      const next = this.queue.findIndex(({ session }) => !this.activeSessions.has(session));
      if (next < 0) return;
      this.#start(this.queue.splice(next, 1)[0]!);
    }
  }

  #start({ session, task, resolve, reject }: WaitingTask): void {
    this.active += 1;
    this.activeSessions.add(session);
    Promise.resolve()
      .then(task)
      .then(resolve, reject)
      .then(() => {
        this.active -= 1;
        this.activeSessions.delete(session);
        this.#admit();
      });
  }
}

function limiterClosed(): BrowserRuntimeError {
  return new BrowserRuntimeError('BROWSER_QUEUE_CLOSED', 'Browser task limiter is closed', { statusCode: 503 });
}
