/** The second frame begins when the first has been drawn. */
export function nextFrameDrawn(): Promise<void> {
  return new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())));
}
