import { setTimeout as delay } from 'node:timers/promises';
import type { BootProgressState, BootstrapState } from '../../bridge/index.js';

const FAKE_STEP_DEFAULT_MS = 650;
const FAKE_STEP_MIN_MS = 120;

export type BootProgressUpdate = Partial<Omit<BootProgressState, 'fakeMode' | 'timestamp'>>;

/** An installer's snapshot that the page may still ask for. No installer runs, so it never changes. */
export function initialBootstrapState(): BootstrapState {
  return {
    active: false,
    manifest: null,
    stages: {},
    error: null,
    log: [],
    startedAt: null,
    completedAt: null,
    unsupportedPlatform: null,
  };
}

export interface BootProgressOptions {
  log(text: string): void;
  /** Sends the record to the UI page, if there is one. */
  broadcast(state: BootProgressState): void;
  env?: NodeJS.ProcessEnv;
}

/** How far the backend's start has come, as the page's boot screen shows it. */
export class BootProgress {
  readonly #options: BootProgressOptions;
  readonly #fakeMode: boolean;
  readonly #fakeStepMs: number;
  #state: BootProgressState;

  constructor(options: BootProgressOptions) {
    const env = options.env ?? process.env;
    this.#options = options;
    this.#fakeMode = env.QUOR_DESKTOP_BOOT_FAKE === '1';
    this.#fakeStepMs = fakeStepMs(env.QUOR_DESKTOP_BOOT_FAKE_STEP_MS);
    this.#state = {
      error: null,
      fakeMode: this.#fakeMode,
      message: 'Waiting to start Quor backend',
      phase: 'idle',
      progress: 0,
      running: false,
      timestamp: Date.now(),
    };
  }

  get state(): BootProgressState {
    return this.#state;
  }

  updateBootProgress(update: BootProgressUpdate, { allowDecrease = false } = {}): void {
    const current = this.#state;
    const asked = typeof update.progress === 'number' ? clampBootProgress(update.progress) : current.progress;
    this.#state = {
      ...current,
      ...update,
      error: update.error === undefined ? current.error : update.error,
      fakeMode: this.#fakeMode,
      progress: allowDecrease ? asked : Math.max(asked, current.progress),
      timestamp: Date.now(),
    };
    if (update.message) this.#options.log(`[boot] ${update.message}`);
    this.broadcastBootProgress();
  }

  /** Shows a running step. In fake mode it lasts long enough to be watched; the signal cuts that short. */
  async advanceBootProgress(phase: string, message: string, progress: number, signal?: AbortSignal): Promise<void> {
    this.updateBootProgress({ phase, message, progress, running: true, error: null });
    if (this.#fakeMode) await delay(this.#fakeStepMs, undefined, signal ? { signal } : {});
  }

  broadcastBootProgress(): void {
    this.#options.broadcast(this.#state);
  }
}

export function clampBootProgress(value: number): number {
  return Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0;
}

function fakeStepMs(setting: string | undefined): number {
  const parsed = Number.parseInt(setting ?? '', 10);
  return parsed > 0 ? Math.max(FAKE_STEP_MIN_MS, parsed) : FAKE_STEP_DEFAULT_MS;
}
