import { callText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { type PointElement, readElementAt, viewportSize } from './point-element.page.js';

export interface Point {
  x: number;
  y: number;
}

type Params = Record<string, unknown>;

/** The most of either axis of a place that was read off a picture. */
const NORMALIZED_SIZE = 1000;

/** Places that the agent gives in place of an element, in CSS pixels of the viewport unless it says otherwise. */
export const coordinateOperations = {
  _isNormalizedCoordinate({ normalized, coordinatesNormalized, coordinates_normalized }: Params): boolean {
    return [normalized, coordinatesNormalized, coordinates_normalized].includes(true);
  },

  /** Null without both values. */
  _coordinateFromParams(params: Params): Point | null {
    const given = [
      params.coordinateX ?? params.coordinate_x ?? params.x,
      params.coordinateY ?? params.coordinate_y ?? params.y,
    ];
    if (given.some((value) => !textOf(value).trim())) return null;
    const [x, y] = given.map(Number) as [number, number];
    if (!Number.isFinite(x) || !Number.isFinite(y)) {
      throw new Error('coordinate_x and coordinate_y must be finite numbers');
    }
    return { x: Math.max(0, x), y: Math.max(0, y) };
  },

  /** Null when the agent names no place. One that it has read off a picture must be on a picture of the page as it is. */
  async _placeToClick(entry: WorkbenchEntry, params: Params): Promise<Point | null> {
    const place = this._coordinateFromParams(params);
    if (!place || !this._isNormalizedCoordinate(params)) return place;
    this._assertVisualEvidence(entry, params);
    return this._normalizedToCssPx(entry, place.x, place.y);
  },

  /** Unchanged when the page doesn't tell its size. */
  async _normalizedToCssPx(entry: WorkbenchEntry, x: unknown, y: unknown, sessionId?: string): Promise<Point> {
    const given = { x: Number(x), y: Number(y) };
    const request = { expression: callText(viewportSize), returnByValue: true };
    const answer = await entry.client.send('Runtime.evaluate', request, sessionId).catch(() => null);
    const { width = 0, height = 0 } = (answer?.result?.value ?? {}) as Partial<ReturnType<typeof viewportSize>>;
    if (!(width > 0 && height > 0)) return given;
    return { x: (given.x / NORMALIZED_SIZE) * width, y: (given.y / NORMALIZED_SIZE) * height };
  },

  async _elementAtCoordinate(
    { client }: WorkbenchEntry,
    x: number,
    y: number,
    sessionId?: string,
  ): Promise<PointElement | null> {
    const request = { expression: callText(readElementAt, x, y), returnByValue: true };
    const found = (await client.send('Runtime.evaluate', request, sessionId)).result?.value;
    return found?.ok === true ? found : null;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type CoordinateOperations = typeof coordinateOperations;
