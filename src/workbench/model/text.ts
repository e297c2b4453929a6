/** Ids and URLs from other rooms count as text; a missing one is the empty text, which names nothing. */
export function asText(value: unknown): string {
  return value === undefined || value === null ? '' : String(value);
}
