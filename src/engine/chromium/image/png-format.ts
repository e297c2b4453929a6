/**
 * Holds what PNG reading and writing have in common: the signature, the colour types of the
 * header, the predictor of the fourth row filter and the framing of a chunk with its checksum.
 */
export const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

export const GREY = 0;
export const RGB = 2;
export const PALETTE = 3;
export const GREY_ALPHA = 4;
export const RGBA = 6;

/** The row filter of type 4: whichever neighbour is nearest to left + above - corner. */
export function paeth(left: number, above: number, corner: number): number {
  // Left + above - corner, less left, is above - corner; likewise for the others. Ties go to left,
  // then above.
  const toLeft = Math.abs(above - corner);
  const toAbove = Math.abs(left - corner);
  const toCorner = Math.abs(left + above - 2 * corner);
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}

export function chunk(type: string, body: Buffer): Buffer[] {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(body.length);
  const name = Buffer.from(type, 'latin1');
  const sum = Buffer.alloc(4);
  // The checksum covers the name and the body, not the length.
  sum.writeUInt32BE(checksum([name, body]));
  return [length, name, body, sum];
}

let checksumTable: Uint32Array | undefined;

/** CRC-32; node:zlib has it only from Node 20.15 on. */
function checksum(parts: Buffer[]): number {
  checksumTable ??= Uint32Array.from({ length: 256 }, (_, index) => {
    let value = index;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1;
    return value;
  });
  const table = checksumTable;
  let sum = -1;
  for (const part of parts) for (let i = 0; i < part.length; i++) sum = table[(sum ^ part[i]!) & 255]! ^ (sum >>> 8);
  // Unsigned, since `writeUInt32BE` throws for negative numbers.
  return ~sum >>> 0;
}
