export const DEFAULT_FETCH_TIMEOUT_MS = 15_000;

/** Whole milliseconds from what a caller asked for, numeric texts included; anything else gives the fallback. */
export function resolveTimeoutMs(timeoutMs: unknown, fallbackMs: number = DEFAULT_FETCH_TIMEOUT_MS): number {
  const asked = typeof timeoutMs === 'string' ? Number(timeoutMs) : timeoutMs;
  return wholePositive(asked) ?? wholePositive(fallbackMs) ?? DEFAULT_FETCH_TIMEOUT_MS;
}

function wholePositive(value: unknown): number | null {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return null;
  // Zero would switch the time limit off.
  return Math.max(1, Math.round(value));
}
