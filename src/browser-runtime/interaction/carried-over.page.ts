/** Resolves at the latest after so many milliseconds. */
export function nextCarriedOver(latest: number): Promise<void> {
  return new Promise((done) => {
    const enter = () => done();
    for (const type of ['dragenter', 'dragover']) addEventListener(type, enter, { capture: true, once: true });
    setTimeout(done, latest);
  });
}

/** Without a change that anybody, or the page, could notice. */
export function drawAnew(): void {
  document.documentElement.animate({ opacity: [0.999, 1] }, 1);
}
