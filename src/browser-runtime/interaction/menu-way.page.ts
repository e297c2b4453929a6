import type { Point } from './coordinates.js';

/**
 * Runs in a page and gives places for the pointer to go by on its way to a target in a menu that is open only while the pointer
 * is in it. None when the straight way stays inside, or no other does.
 */
export function findWayInMenu(target: Element, from: Point, to: Point): Point[] {
  const pixelsApart = 12;
  const page = target.ownerDocument;
  const menu = target.parentElement?.closest('body :hover');
  if (!menu || page.defaultView?.frameElement) return [];
  const line = (start: Point, end: Point) => {
    const [dx, dy] = [end.x - start.x, end.y - start.y];
    const count = Math.ceil(Math.hypot(dx, dy) / pixelsApart);
    return Array.from({ length: count }, (_, at) => ({
      x: start.x + (dx * at) / count,
      y: start.y + (dy * at) / count,
    }));
  };
  const isInside = (way: Point[]) => way.every(({ x, y }) => menu.contains(page.elementFromPoint(x, y)));
  if (isInside(line(from, to))) return [];
  for (const corner of [
    { x: to.x, y: from.y },
    { x: from.x, y: to.y },
  ]) {
    const way = [...line(from, corner), corner];
    if (isInside([...way, ...line(corner, to)])) return way;
  }
  return [];
}
