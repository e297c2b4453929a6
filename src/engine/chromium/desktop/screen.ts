import type { Display, Rectangle, Screen, TestSettings } from '../../contract.js';

/** The displays stand in the settings; the first one is the primary one. */
export function createScreen(settings: Pick<TestSettings, 'displays'>): Screen {
  return {
    getAllDisplays: () => structuredClone(settings.displays),
    getPrimaryDisplay: () => structuredClone(primaryOf(settings.displays)),
    getDisplayMatching: (area) => structuredClone(displayMatching(settings.displays, area)),
  };
}

/** The display that shows most of an area; the primary one when none does. */
export function displayMatching(displays: readonly Display[], area: Rectangle): Display {
  const best = displays.reduce<Display | undefined>((found, display) => {
    const size = sharedSize(display.bounds, area);
    return size > (found ? sharedSize(found.bounds, area) : 0) ? display : found;
  }, undefined);
  return best ?? primaryOf(displays);
}

function primaryOf([display]: readonly Display[]): Display {
  if (!display) throw new Error('There is no display');
  return display;
}

function sharedSize(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(width, 0) * Math.max(height, 0);
}
