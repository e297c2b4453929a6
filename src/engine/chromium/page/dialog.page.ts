/**
 * Runs in the page's own world, before its scripts: what a dialog says travels to the shell, and too much of it hangs or
 * ends Chromium as a whole. Proxies look and behave like the functions behind them.
 */
export function keepDialogsShort(longest: number): void {
  const { apply } = Reflect;
  const { slice } = String.prototype;
  const short = (text: unknown) => (text === undefined ? undefined : apply(slice, `${text}`, [0, longest]));
  for (const name of ['alert', 'confirm', 'prompt'] as const) {
    const original = Object.getOwnPropertyDescriptor(globalThis, name);
    if (!original) continue;
    const value = new Proxy(original.value, {
      apply: (target, self, args) => {
        if (!args.length) return apply(target, self, []);
        return apply(target, self, name === 'prompt' ? [short(args[0]), short(args[1])] : [short(args[0])]);
      },
    });
    Object.defineProperty(globalThis, name, { ...original, value });
  }
}
