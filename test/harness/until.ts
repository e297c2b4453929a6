/** Far more than any load takes; it is there to name what never came. In milliseconds. */
const LIMIT = 60_000;
const PAUSE = 20;

/** Waits for a state that raises no event here. `seen` tells what was there instead. */
export async function until(what: string, isSo: () => unknown, seen: () => unknown = () => ''): Promise<void> {
  for (const end = performance.now() + LIMIT; !(await isSo()); ) {
    if (performance.now() > end) throw new Error(`Waited in vain for this: ${what} ${JSON.stringify(await seen())}`);
    await new Promise((resolve) => setTimeout(resolve, PAUSE));
  }
}
