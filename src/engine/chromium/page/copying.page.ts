/**
 * Turns values into JSON that keeps what it would lose: `undefined`, NaN, infinities, big integers, dates, byte arrays, maps,
 * sets and errors. It runs on both sides, so it uses nothing from outside its body and keeps its own references to what
 * a page could replace.
 */
export function makeCopier() {
  const { isArray } = Array;
  const { entries, fromEntries, getPrototypeOf } = Object;
  const text = String;
  const MapType = Map;
  const SetType = Set;
  const DateType = Date;
  const BytesType = Uint8Array;
  const BufferType = ArrayBuffer;
  const ErrorType = Error;
  const TypeErrorType = TypeError;
  const BigIntType = BigInt;
  const isView = ArrayBuffer.isView;
  const { fromCharCode } = String;
  const toBinary = typeof btoa === 'function' ? btoa : undefined;
  const fromBinary = typeof atob === 'function' ? atob : undefined;
  const node = (globalThis as { Buffer?: typeof Buffer }).Buffer;

  const toBase64 = (bytes: Uint8Array): string => {
    if (node) return node.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
    let binary = '';
    // More arguments than this overflow the stack.
    for (let at = 0; at < bytes.length; at += 8192) binary += fromCharCode(...bytes.subarray(at, at + 8192));
    return toBinary!(binary);
  };
  const fromBase64 = (encoded: string): Uint8Array => {
    if (node) return new BytesType(node.from(encoded, 'base64'));
    const binary = fromBinary!(encoded);
    const bytes = new BytesType(binary.length);
    for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
    return bytes;
  };

  // A tagged value is an array whose first item is a number; a real array is wrapped as [0, items].
  const pack = (value: unknown, above: unknown[]): unknown => {
    if (value === null || typeof value === 'boolean' || typeof value === 'string') return value;
    if (value === undefined) return [1];
    if (typeof value === 'number') {
      return Number.isFinite(value) && !Object.is(value, -0) ? value : [2, Object.is(value, -0) ? '-0' : text(value)];
    }
    if (typeof value === 'bigint') return [3, text(value)];
    if (typeof value !== 'object') throw new TypeErrorType(`A ${typeof value} can't be copied`);
    if (above.includes(value)) throw new TypeErrorType("A value that contains itself can't be copied");
    if (value instanceof DateType) return [4, value.getTime()];
    if (isView(value)) return [5, toBase64(new BytesType(value.buffer, value.byteOffset, value.byteLength))];
    if (value instanceof BufferType) return [6, toBase64(new BytesType(value))];
    const inner = [...above, value];
    if (isArray(value)) return [0, value.map((item) => pack(item, inner))];
    if (value instanceof MapType) return [7, [...value].map(([key, item]) => [pack(key, inner), pack(item, inner)])];
    if (value instanceof SetType) return [8, [...value].map((item) => pack(item, inner))];
    if (value instanceof ErrorType) return [9, value.name, value.message];
    const prototype = getPrototypeOf(value);
    if (
      prototype !== null &&
      getPrototypeOf(prototype) !== null &&
      typeof (value as Promise<unknown>).then === 'function'
    ) {
      throw new TypeErrorType("A promise can't be copied");
    }
    return fromEntries(entries(value).map(([key, item]) => [key, pack(item, inner)]));
  };

  const unpack = (value: unknown): unknown => {
    if (value === null || typeof value !== 'object') return value;
    if (!isArray(value)) return fromEntries(entries(value).map(([key, item]) => [key, unpack(item)]));
    const [kind, content, more] = value as [number, never, string];
    if (kind === 0) return (content as unknown[]).map(unpack);
    if (kind === 1) return undefined;
    if (kind === 2) return +content;
    if (kind === 3) return BigIntType(content);
    if (kind === 4) return new DateType(content);
    if (kind === 5) return fromBase64(content);
    if (kind === 6) return fromBase64(content).buffer;
    if (kind === 7)
      return new MapType((content as [unknown, unknown][]).map(([key, item]) => [unpack(key), unpack(item)]));
    if (kind === 8) return new SetType((content as unknown[]).map(unpack));
    const error = new ErrorType(more);
    error.name = content;
    return error;
  };

  return {
    /** What it gives is to be written as JSON, once, by whoever sends it. */
    copy: (value: unknown): unknown => pack(value, []),
    read: unpack,
  };
}
