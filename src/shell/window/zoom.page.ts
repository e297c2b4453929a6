/** These run in the UI page, so they use nothing from outside their own bodies. */

export function storeZoomLevel(key: string, level: string): void {
  try {
    localStorage.setItem(key, level);
  } catch {
    // A page without storage just forgets its zoom.
  }
}

export function readZoomLevel(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    // As above.
    return null;
  }
}
