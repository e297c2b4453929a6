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

/**
 * Tells whenever the person goes from the window to another program or back. While a view has the keyboard this page gets
 * no event of that, but it may draw its scrollbars differently, and so learns of it from the size of what lies between.
 */
export function watchActivity(binding: string, settling: number): void {
  const tell = (globalThis as unknown as Record<string, (activity: string) => void>)[binding]!;
  const style = document.createElement('style');
  style.textContent = `
    #activity { position: fixed; width: 100px; height: 100px; overflow-y: scroll; visibility: hidden }
    #activity::-webkit-scrollbar { width: 10px }
    #activity::-webkit-scrollbar:window-inactive { width: 90px }`;
  const box = document.createElement('div');
  box.id = 'activity';
  const inside = document.createElement('div');
  box.append(style, inside);
  // The body may not be there yet.
  document.documentElement.append(box);
  let told = true;
  const look = () => {
    const isActive = box.clientWidth > 50;
    if (isActive === told) return;
    told = isActive;
    tell(JSON.stringify({ isActive }));
  };
  // A window that comes back is inactive for a moment.
  new ResizeObserver(() => setTimeout(look, settling)).observe(inside);
}
