import type { BackendConnection } from '../../bridge/index.js';

/** A start that the shell itself called off. It says nothing about the backend, so it leaves no latch and no report. */
export class StartInterrupted extends Error {
  override name = 'StartInterrupted';
}

/** One attempt to get a backend running, from the request to readiness or failure. */
export class BackendStart {
  /** What every caller of this start waits for. */
  readonly connection: Promise<BackendConnection>;
  state: 'starting' | 'ready' | 'failed' = 'starting';
  /** One fault makes one pair of report and diagnostic, whoever sees it first. */
  faultRecorded = false;
  readonly #stop = new AbortController();

  constructor(run: (start: BackendStart) => Promise<BackendConnection>, onFailure: (error: unknown) => void) {
    // Begins on a later turn, so that the owner holds the start before the start can call anyone.
    this.connection = Promise.resolve()
      .then(() => this.during(run(this)))
      .catch((error) => {
        onFailure(error);
        throw error;
      });
    // Each caller sees the failure through its own wait; a start that nobody waits for any more must not end the shell.
    this.connection.catch(() => {});
  }

  get signal(): AbortSignal {
    return this.#stop.signal;
  }

  /** Ends every wait of this start at once. */
  abort(error: unknown): void {
    this.#stop.abort(error);
  }

  /** Waits for the work, but no longer than the start lives. */
  during<T>(work: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      const stop = () => reject(this.signal.reason);
      if (this.signal.aborted) stop();
      this.signal.addEventListener('abort', stop, { once: true });
      work.then(resolve, reject).finally(() => this.signal.removeEventListener('abort', stop));
    });
  }
}
