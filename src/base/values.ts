/** Whether a value from outside has fields. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The nearest number between the two. */
export function within(least: number, most: number, value: number): number {
  return Math.min(Math.max(value, least), most);
}
