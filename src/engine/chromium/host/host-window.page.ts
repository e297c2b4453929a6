/** Runs in the host page of a real window and tells whenever the window has changed. */
export function watchWindow(binding: string, interval: number): void {
  const tell = (globalThis as unknown as Record<string, (size: string) => void>)[binding]!;
  let ratio = devicePixelRatio;
  const report = () => {
    const zoom = Number(document.documentElement.style.getPropertyValue('--zoom')) || 1;
    const size = { width: Math.round(innerWidth * zoom), height: Math.round(innerHeight * zoom) };
    const isZoomed = devicePixelRatio !== ratio;
    ratio = devicePixelRatio;
    tell(JSON.stringify({ ...size, isZoomed, isHidden: document.visibilityState === 'hidden' }));
  };
  addEventListener('resize', report);
  document.addEventListener('visibilitychange', report);
  // A move raises no event.
  let place = `${screenX} ${screenY}`;
  setInterval(() => {
    const now = `${screenX} ${screenY}`;
    if (now === place) return;
    place = now;
    report();
  }, interval);
  // Chromium then asks before it closes the window, and the shell can say no.
  addEventListener('beforeunload', (event) => event.preventDefault());
}
