const GIB = 2 ** 30;
const MIB = 2 ** 20;
const MIN_MEMORY_BUDGET_MB = 1024;
const MAX_MEMORY_BUDGET_MB = 3072;

/** How many live page views a machine with this much memory should hold. */
export function defaultLiveViewBudget(totalBytes: number): number {
  if (!isKnown(totalBytes)) return 6;
  const gib = totalBytes / GIB;
  if (gib <= 10) return 4;
  if (gib <= 20) return 6;
  return gib <= 40 ? 8 : 10;
}

/** How much memory all the application's processes may take before views are given up. */
export function defaultMemoryBudgetMB(totalBytes: number): number {
  if (!isKnown(totalBytes)) return MAX_MEMORY_BUDGET_MB;
  const quarter = Math.round(totalBytes / MIB / 4);
  return Math.min(Math.max(quarter, MIN_MEMORY_BUDGET_MB), MAX_MEMORY_BUDGET_MB);
}

function isKnown(totalBytes: number): boolean {
  return Number.isFinite(totalBytes) && totalBytes > 0;
}
