import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { findProgram } from '../../src/base/programs.js';

export interface VirtualDisplay {
  /** For the environment of the programs that use it. */
  name: string;
  stop(): Promise<void>;
}

/** Why tests that need these programs are to be skipped; false when all are installed. */
export function missing(...programs: string[]): string | false {
  const absent = programs.filter((program) => !findProgram(program));
  return absent.length ? `${absent.join(' and ')} not installed` : false;
}

/** A screen that nobody sees, on a display number of its own. */
export async function startDisplay(
  options: { windowManager?: boolean; width?: number; height?: number } = {},
): Promise<VirtualDisplay> {
  const size = `${options.width ?? 1400}x${options.height ?? 900}x24`;
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', size, '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = (await once((server.stdio[3] as Readable).setEncoding('utf8'), 'data')) as [string];
  const name = `:${number.trim()}`;
  const env = { ...process.env, DISPLAY: name };
  const started: ChildProcess[] = [server];
  if (options.windowManager) {
    const ready = 'while ! xprop -root _NET_SUPPORTING_WM_CHECK | grep -q "window id"; do sleep 0.02; done';
    started.unshift(spawn('openbox', ['--sm-disable'], { env, stdio: 'ignore' }));
    execFileSync('sh', ['-c', ready], { env, timeout: 60_000 });
  }
  return {
    name,
    async stop() {
      for (const child of started) {
        const ended = once(child, 'exit');
        child.kill();
        await ended;
      }
    },
  };
}
