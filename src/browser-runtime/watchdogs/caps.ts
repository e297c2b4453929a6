/** A limit that can be set from outside. Anything but a number other than 0 leaves it at its default. */
export function capFromEnvironment(name: string, { standard, floor }: { standard: number; floor: number }): number {
  return Math.max(floor, Number(process.env[name]) || standard);
}

/** Makes the key the newest, and lets the oldest ones go while there are too many. */
export function setBoundedMap<Key, Value>(map: Map<Key, Value>, key: Key, value: Value, maxEntries: number): void {
  map.delete(key);
  map.set(key, value);
  for (const oldest of map.keys()) {
    if (map.size <= maxEntries) return;
    map.delete(oldest);
  }
}

/** In characters; longer than any address that leads somewhere. */
const LONGEST_TEXT = 65_536;

/** The beginning of what a page can make as long as it likes: an address may hold a whole file. */
export function boundedText(text: string | undefined): string {
  if (!text || text.length <= LONGEST_TEXT) return text ?? '';
  // A mere slice would keep the whole text in memory.
  return Buffer.from(text.slice(0, LONGEST_TEXT)).toString();
}
