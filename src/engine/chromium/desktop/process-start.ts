import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';

/** Clocks of this process and of the system's process list may differ by this much, in milliseconds. */
const TOLERANCE = 10_000;

/** When this process started. With the process id it names one process for good: ids are used again. */
export function ownStart(): string {
  return process.platform === 'linux' ? linuxStart('self')! : String(Math.round(performance.timeOrigin));
}

/** Whether the process that once noted `start` for itself still runs. */
export function isRunningSince(pid: number, start: string): boolean {
  if (process.platform === 'linux') return linuxStart(String(pid)) === start;
  try {
    process.kill(pid, 0);
  } catch (error) {
    // Any other refusal means that the process is there.
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false;
  }
  const [command, ...args] =
    process.platform === 'win32'
      ? [
          'powershell.exe',
          '-NoProfile',
          '-Command',
          `(Get-Process -Id ${pid}).StartTime.ToUniversalTime().ToString('o')`,
        ]
      : ['ps', '-o', 'lstart=', '-p', String(pid)];
  const env = { ...process.env, LC_ALL: 'C' };
  const { stdout } = spawnSync(command!, args, { encoding: 'utf8', env, timeout: 5000, windowsHide: true });
  const started = Date.parse(stdout ?? '');
  // Without an answer the process counts as the same: two holders are worse than none.
  return Number.isNaN(started) || Math.abs(started - Number(start)) < TOLERANCE;
}

/** Start in clock ticks since the boot, which has an id of its own; undefined when the process has ended. */
function linuxStart(pid: string): string | undefined {
  try {
    // The second field, the program's name in parentheses, may hold anything.
    const fields = readFileSync(`/proc/${pid}/stat`, 'latin1')
      .replace(/^.*\)\s*/s, '')
      .split(' ');
    const ended = fields[0] === 'Z' || fields[0] === 'X';
    return ended ? undefined : `${readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim()}/${fields[19]}`;
  } catch {
    // No such process.
    return undefined;
  }
}
