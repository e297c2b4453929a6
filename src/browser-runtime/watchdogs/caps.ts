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
