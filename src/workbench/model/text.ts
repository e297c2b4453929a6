/** Ids and URLs from other rooms count as text; a missing one is the empty text, which names nothing. */
export function asText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value);
}

/** What a log line says of a thrown value. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return String(message || error);
}
