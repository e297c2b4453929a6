/**
 * The text that calls a function in a page. The function must use nothing from outside its own body; its arguments
 * travel as JSON, where `undefined` arrives as a missing argument.
 */
export function callText<Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args): string {
  const list = args.map((arg) => (arg === undefined ? 'undefined' : JSON.stringify(arg))).join(', ');
  return `(${script.toString()})(${list})`;
}
