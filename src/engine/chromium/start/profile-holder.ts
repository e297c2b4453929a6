import { execFileSync } from 'node:child_process';
import { readlinkSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** A Chromium whose shell was killed ends by itself within this time, in milliseconds, or not at all. */
const PATIENCE = 3000;

/**
 * Waits for the end of a Chromium that still has the profile, because its shell was killed a moment ago. A new one
 * would otherwise hand its work over to the old one and end. Only for the process that holds the profile's lock.
 */
export async function freeProfile(userData: string): Promise<void> {
  const pid = holderOf(userData);
  const limit = performance.now() + PATIENCE;
  while (pid && isOn(pid, userData)) {
    if (performance.now() > limit) process.kill(pid, 'SIGKILL');
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  removeSocket(userData);
}

/** Chromium keeps it in a temporary folder of its own, which stays there when the process is killed. */
function removeSocket(userData: string): void {
  try {
    const folder = dirname(readlinkSync(join(userData, 'SingletonSocket')));
    for (const name of ['SingletonSocket', 'SingletonCookie']) rmSync(join(folder, name), { force: true });
    rmdirSync(folder);
  } catch {
    // The last one has ended as it should, or there was none.
  }
}

/** Chromium notes its computer and process as the target of a link. Windows has no such file, and no such trouble. */
function holderOf(userData: string): number | null {
  try {
    return Number(/-(\d+)$/.exec(readlinkSync(join(userData, 'SingletonLock')))?.[1]) || null;
  } catch {
    return null;
  }
}

/** Process ids are used again, so the command line decides. */
function isOn(pid: number, userData: string): boolean {
  try {
    const line = execFileSync('ps', ['-ww', '-o', 'stat=,args=', '-p', String(pid)], { encoding: 'utf8' });
    return !line.startsWith('Z') && line.includes(`--user-data-dir=${userData}`);
  } catch {
    // There is no such process.
    return false;
  }
}
