/** The text form of anything that can be thrown, logged or sent; empty for a missing value. Never fails. */
export function textOf(value: unknown): string {
  return value === undefined || value === null ? '' : toText(value);
}

/** What a log line or a caller is told of a failure: the error's message, or whatever else was thrown. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return toText(message || error);
}

function toText(value: unknown): string {
  try {
    return String(value);
  } catch {
    // An object without a prototype, for one, has no text form.
    return Object.prototype.toString.call(value);
  }
}
