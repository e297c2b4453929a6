import { errorText, textOf } from '../../base/text.js';
import { defaultLiveViewBudget, defaultMemoryBudgetMB } from './resource-policy.js';

export const DEFAULT_INACTIVE_TTL_MS = 60_000;
export const DEFAULT_BACKGROUND_ACTIVE_TTL_MS = 300_000;
export const MIN_IDLE_TTL_MS = 30_000;
export const KEEPALIVE_GRACE_MS = 20_000;
/** What one evicted view is expected to free. */
export const PER_VIEW_COST_MB = 165;
/** Pressure eviction aims below the budget, or the next tick would start again. */
export const MEMORY_CLEAR_RATIO = 0.9;
export const GOVERNOR_INTERVAL_MS = 15_000;

const MIN_LIVE_VIEWS = 2;

/** "background-active" is the active tab of a session that is not in front. */
export type RetentionClass = 'inactive' | 'background-active';

export type GovernorEvictionReason = 'admit' | 'idle' | 'pressure';

/** Transitions that count as activity. What a page does by itself never does, or it could renew its own retention. */
export type TouchReason =
  | 'created'
  | 'tab-activated'
  | 'tab-deactivated'
  | 'popup-opened'
  | 'foreground-shown'
  | 'foreground-left'
  | 'session-backgrounded'
  | 'overview-live'
  | 'overview-left'
  | 'agent-control-started'
  | 'agent-control-finished'
  | 'agent-action-active'
  | 'agent-action-finished'
  | 'agent-operating-started'
  | 'agent-operating-finished';

/** The eviction countdown of one view, in milliseconds of the governor's clock. */
export interface ResourceState {
  lastTouchAt: number;
  lastTouchReason: string;
  retentionClass: RetentionClass;
  ttlMs: number;
  eligibleAt: number;
  remainingMs: number;
}

export interface ResourceGovernorOptions {
  /** In the order of the host's registry. */
  getLiveViewIds(): Iterable<string>;
  getRetentionClass?(viewId: string): RetentionClass;
  /** The host's protection rules, the keepalive of {@link BrowserResourceGovernor.isWithinKeepalive} among them. */
  canEvict(viewId: string): boolean;
  /** True when a live view was given up; it must have left the live ids by then. */
  evict(viewId: string, reason: GovernorEvictionReason): boolean;
  getTotalRssMB(): number;
  getTotalMemoryBytes(): number;
  log?(message: string): void;
  now?(): number;
  setInterval?(tick: () => void, intervalMs: number): unknown;
  clearInterval?(timer: unknown): void;
  env?: Readonly<Record<string, string | undefined>>;
  platform?: string;
}

/**
 * Decides when a tab's native view is given up to save memory: budgets, idle clocks and the order of eviction. The host
 * owns the views and says which are protected.
 */
export class BrowserResourceGovernor {
  readonly liveViewBudget: number;
  readonly inactiveTtlMs: number;
  readonly backgroundActiveTtlMs: number;
  readonly idleTtlMs: number;
  readonly pressureEnabled: boolean;

  private readonly activity = new Map<string, { at: number; reason: string }>();
  private readonly memoryOverrideMB: number;
  private memoryBudgetMB = 0;
  private timer: { handle: unknown } | null = null;

  constructor(private readonly options: ResourceGovernorOptions) {
    const env = options.env ?? process.env;
    const unifiedTtl = Number(env.QUOR_VIEW_IDLE_TTL_MS) || 0;
    const ttl = (name: string, fallback: number): number =>
      Math.max(MIN_IDLE_TTL_MS, unifiedTtl || Number(env[name]) || fallback);

    const defaultBudget = defaultLiveViewBudget(options.getTotalMemoryBytes());
    this.liveViewBudget = Math.max(MIN_LIVE_VIEWS, Number(env.QUOR_LIVE_VIEW_BUDGET) || defaultBudget);
    this.inactiveTtlMs = ttl('QUOR_INACTIVE_VIEW_IDLE_TTL_MS', DEFAULT_INACTIVE_TTL_MS);
    this.backgroundActiveTtlMs = ttl('QUOR_BACKGROUND_ACTIVE_VIEW_IDLE_TTL_MS', DEFAULT_BACKGROUND_ACTIVE_TTL_MS);
    this.idleTtlMs = this.backgroundActiveTtlMs;
    // On macOS the summed working sets count shared memory over and over: no signal, unless it is asked for.
    this.pressureEnabled =
      env.QUOR_MEM_GOVERNOR === undefined
        ? (options.platform ?? process.platform) !== 'darwin'
        : env.QUOR_MEM_GOVERNOR !== '0';
    this.memoryOverrideMB = Number(env.QUOR_MEM_BUDGET_MB) || 0;
  }

  touch(viewId: string, reason?: TouchReason, at?: number): void;
  touch(viewId: string, at: number): void;
  touch(viewId: string, reason?: TouchReason | number, at: number = this.now()): void {
    const record =
      typeof reason === 'number'
        ? { at: reason, reason: 'legacy' }
        : { at, reason: (typeof reason === 'string' && reason) || 'unspecified' };
    this.activity.set(textOf(viewId), record);
  }

  forget(viewId: string): void {
    this.activity.delete(textOf(viewId));
  }

  isWithinKeepalive(viewId: string, at: number = this.now()): boolean {
    return at - this.lastTouchAt(textOf(viewId)) < KEEPALIVE_GRACE_MS;
  }

  resourceState(viewId: string, at: number = this.now()): ResourceState {
    const id = textOf(viewId);
    const retentionClass = this.retentionClass(id);
    const lastTouchAt = this.lastTouchAt(id);
    const ttlMs = retentionClass === 'inactive' ? this.inactiveTtlMs : this.backgroundActiveTtlMs;
    const eligibleAt = lastTouchAt + ttlMs;
    return {
      lastTouchAt,
      lastTouchReason: this.activity.get(id)?.reason ?? 'unknown',
      retentionClass,
      ttlMs,
      eligibleAt,
      remainingMs: Math.max(0, eligibleAt - at),
    };
  }

  /**
   * Makes room for one more view and answers how many were given up. The budget is soft: when every view is protected,
   * none is.
   */
  evictToAdmit(): number {
    if (this.liveViewIds().length < this.liveViewBudget) return 0;
    let evicted = 0;
    for (const viewId of this._lruCandidates()) {
      if (this.liveViewIds().length < this.liveViewBudget) break;
      if (this.options.evict(viewId, 'admit')) evicted += 1;
    }
    return evicted;
  }

  start(): void {
    if (this.timer) return;
    this.memoryBudgetMB =
      this.memoryOverrideMB > 0 ? this.memoryOverrideMB : defaultMemoryBudgetMB(this.options.getTotalMemoryBytes());
    this.log(
      `view governor ON: liveBudget=${this.liveViewBudget} idleTTL=${this.idleTtlMs}ms ` +
        `inactiveTTL=${this.inactiveTtlMs}ms backgroundActiveTTL=${this.backgroundActiveTtlMs}ms ` +
        `memBudget=${this.memoryBudgetMB}MB pressure=${this.pressureEnabled ? 'on' : 'off'}`,
    );
    const tick = (): void => {
      try {
        this._runOnce();
      } catch (error) {
        this.log(`view governor tick failed: ${errorText(error)}`);
      }
    };
    const handle = (this.options.setInterval ?? setInterval)(tick, GOVERNOR_INTERVAL_MS);
    (handle as { unref?(): void } | null)?.unref?.();
    this.timer = { handle };
  }

  stop(): void {
    if (!this.timer) return;
    const { handle } = this.timer;
    this.timer = null;
    if (this.options.clearInterval) this.options.clearInterval(handle);
    else clearInterval(handle as ReturnType<typeof setInterval>);
  }

  private _runOnce(): void {
    const at = this.now();
    for (const viewId of this.liveViewIds()) {
      if (this.resourceState(viewId, at).remainingMs === 0 && this.options.canEvict(viewId)) {
        this.options.evict(viewId, 'idle');
      }
    }
    if (this.pressureEnabled) this.relievePressure();
  }

  private relievePressure(): void {
    const totalMB = this.options.getTotalRssMB();
    if (!(totalMB > this.memoryBudgetMB)) return;
    const overshootMB = totalMB - this.memoryBudgetMB * MEMORY_CLEAR_RATIO;
    const needed = Math.max(1, Math.ceil(overshootMB / PER_VIEW_COST_MB));
    let evicted = 0;
    for (const viewId of this._lruCandidates()) {
      if (evicted >= needed) break;
      if (this.options.evict(viewId, 'pressure')) evicted += 1;
    }
    if (evicted) {
      this.log(
        `pressure governor: RSS=${Math.round(totalMB)}MB > budget ${this.memoryBudgetMB}MB — evicted ${evicted} view(s)`,
      );
    }
  }

  /** The evictable views, the first to go first. */
  private _lruCandidates(): string[] {
    return this.liveViewIds()
      .filter((viewId) => this.options.canEvict(viewId))
      .map((viewId) => ({
        viewId,
        rank: this.retentionClass(viewId) === 'inactive' ? 0 : 1,
        at: this.lastTouchAt(viewId),
      }))
      .sort((a, b) => a.rank - b.rank || a.at - b.at)
      .map((candidate) => candidate.viewId);
  }

  private liveViewIds(): string[] {
    return Array.from(this.options.getLiveViewIds(), textOf);
  }

  private retentionClass(viewId: string): RetentionClass {
    return this.options.getRetentionClass?.(viewId) === 'inactive' ? 'inactive' : 'background-active';
  }

  private lastTouchAt(viewId: string): number {
    return this.activity.get(viewId)?.at ?? 0;
  }

  private now(): number {
    return this.options.now?.() ?? Date.now();
  }

  private log(message: string): void {
    this.options.log?.(message);
  }
}
