/**
 * The text that calls a function in a page. The function must use nothing from outside its own body but its arguments.
 * Those travel as JSON, where `undefined` arrives as a missing argument; functions travel as their own text and keep
 * the same rule.
 */
export function callText<Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args): string {
  return `(${script.toString()})(${args.map(argumentText).join(', ')})`;
}

function argumentText(value: unknown): string {
  return typeof value === 'function' ? value.toString() : (JSON.stringify(value) ?? 'undefined');
}
