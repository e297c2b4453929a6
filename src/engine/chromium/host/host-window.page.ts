/** Runs in the host page of a real window and tells whenever the window has changed. */
export function watchWindow(binding: string, interval: number): void {
  const tell = (globalThis as unknown as Record<string, (size: string) => void>)[binding]!;
  const report = () =>
    tell(JSON.stringify({ width: innerWidth, height: innerHeight, isHidden: document.visibilityState === 'hidden' }));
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
