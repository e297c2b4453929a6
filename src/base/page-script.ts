import { randomUUID } from 'node:crypto';

/**
 * Of the element through which the engine types into a page. It takes it out of all that the protocol tells of the page;
 * the page's scripts can see it. No element of a page bears the name by itself.
 */
export const KEYS_HOLDER_ID = `__quor_keys_${randomUUID()}`;

/**
 * The text that calls a function in a page. The function must use nothing from outside its own body but its arguments.
 * Those travel as JSON, where `undefined` arrives as a missing argument; functions travel as their own text and keep
 * the same rule.
 */
export function callText<Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args): string {
  return `(${script.toString()})(${args.map(argumentText).join(', ')})`;
}

/**
 * The text of a function for the protocol to call on a page's object. The script gets that object first and those that the
 * protocol hands over last.
 */
export function methodText<Target, Args extends unknown[]>(
  script: (target: Target, ...args: Args) => unknown,
  ...args: Args
): string {
  const list = ['this', ...args.map(argumentText), '...objects'].join(', ');
  return `function (...objects) { return (${script.toString()})(${list}); }`;
}

/** The text of functions that call each other by their names. */
export function definitionsText(...functions: { toString(): string }[]): string {
  return functions.join('\n');
}

/** One of such functions, to be handed to a page script together with the others. */
export function definedFunction<Script extends (...args: never[]) => unknown>(
  definitions: string,
  name: string,
): Script {
  return functionOfText(`(...args) => {\n${definitions}\nreturn ${name}(...args);\n}`) as unknown as Script;
}

/** A function that is known only by its text. It can be handed to a page script like any other, and not be called here. */
export function functionOfText<Args extends unknown[], Result>(text: string): (...args: Args) => Result {
  const notHere = () => {
    throw new Error('This function runs only in a page');
  };
  return Object.assign(notHere, { toString: () => text });
}

function argumentText(value: unknown): string {
  return typeof value === 'function' ? value.toString() : (JSON.stringify(value) ?? 'undefined');
}
