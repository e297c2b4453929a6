/** Chromium ends the connection at a message of 100 MiB, and base64 makes a body a third longer. In bytes. */
export const LARGEST_BODY = 74 * 1024 * 1024;

/** The body of an answer as it travels to Chromium. */
export function messageBody(bytes: Buffer): string {
  checkBody(bytes.length);
  return bytes.toString('base64');
}

/** Throws a RangeError when a body of this length can't travel. */
export function checkBody(length: number): void {
  if (length > LARGEST_BODY) throw new RangeError('The answer is too large for Chromium');
}
