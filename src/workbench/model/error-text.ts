/** What a log line says of a thrown value: its message, or the value itself when it has none. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return String(message || error);
}
