/** A text of many lines, some together in each piece, that nobody has joined yet. */
export type Lines = readonly string[];

const linesBehind = new WeakMap<() => string, Lines>();

/**
 * Gives a record texts that are joined only for those who read them. To join one of some megabytes takes as much memory at
 * once, and the system can take longer to give that, and to have it back, than anybody should wait.
 */
export function withTexts<Fields extends object, Name extends string>(
  record: Fields,
  texts: Partial<Record<Name, Lines>>,
): Fields & Record<Name, string> {
  for (const [name, lines] of Object.entries<Lines | undefined>(texts)) {
    if (!lines) continue;
    const get = () => lines.join('\n');
    linesBehind.set(get, lines);
    Object.defineProperty(record, name, { get, enumerable: true, configurable: true });
  }
  return record as Fields & Record<Name, string>;
}

/** What a record's text will be joined from. Undefined for any other member. */
export function linesOf(record: object, name: string): Lines | undefined {
  const get = Object.getOwnPropertyDescriptor(record, name)?.get;
  return get && linesBehind.get(get);
}

/** A copy that has such texts, too: a spread would join them. */
export function copyOf<Fields extends object>(record: Fields): Fields {
  const copies = Object.entries(Object.getOwnPropertyDescriptors(record)).flatMap(([name, member]) => {
    if (!member.enumerable) return [];
    const isLong = member.get && linesBehind.has(member.get);
    const value = isLong ? undefined : record[name as keyof Fields];
    return [[name, isLong ? member : { value, enumerable: true, configurable: true, writable: true }]];
  });
  return Object.defineProperties({}, Object.fromEntries(copies)) as Fields;
}
