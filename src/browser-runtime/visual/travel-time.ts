/**
 * How long a pointer takes over a distance in pixels: 120 ms and 90 more for each bit of difficulty of a target 40
 * pixels wide. Also handed to page scripts.
 */
export function travelTime(distance: number, longestMs: number): number {
  return Math.max(180, Math.min(longestMs, 120 + 90 * Math.log2((2 * distance) / 40 + 1)));
}
