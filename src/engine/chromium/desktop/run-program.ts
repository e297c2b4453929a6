import { spawn } from 'node:child_process';

/** Some openers stay as long as the program that they start. In milliseconds. */
const LONG_ENOUGH = 5000;

/**
 * Starts a program of the desktop, which outlives this process. No shell reads the arguments. Rejects when the program
 * is missing or soon ends with a failure.
 */
export function runProgram(
  name: string,
  args: string[],
  options?: { windowsVerbatimArguments: boolean },
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(name, args, { ...options, detached: true, stdio: 'ignore', windowsHide: true });
    const timer = setTimeout(() => {
      child.unref();
      resolve();
    }, LONG_ENOUGH);
    child.once('error', (error) => {
      clearTimeout(timer);
      reject(error);
    });
    child.once('exit', (code, signal) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`${name} ended with ${signal ?? `code ${code}`}`));
    });
  });
}
