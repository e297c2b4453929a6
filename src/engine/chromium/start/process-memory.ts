import { readFileSync } from 'node:fs';

/** A process's working set in KB; 0 when it has gone or the system doesn't tell. */
export function memoryOf(pid: number): number {
  if (pid === process.pid) return Math.round(process.memoryUsage.rss() / 1024);
  try {
    return Number(/^VmRSS:\s*(\d+) kB/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}

/** A process and all that it has started, as far as the system tells. */
export function childProcesses(root: number): { pid: number; type: string }[] {
  const found = [{ pid: root, type: 'Browser' }];
  for (const { pid } of found) {
    for (const child of childrenOf(pid)) found.push({ pid: child, type: typeOf(child) });
  }
  return found;
}

function childrenOf(pid: number): number[] {
  try {
    const text = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8');
    return text.split(' ').filter(Boolean).map(Number);
  } catch {
    // The process has ended, or the system has no such list.
    return [];
  }
}

function typeOf(pid: number): string {
  try {
    const kind = /--type=([\w-]+)/.exec(readFileSync(`/proc/${pid}/cmdline`, 'utf8'))?.[1];
    return kind === 'renderer' ? 'Tab' : kind === 'gpu-process' ? 'GPU' : 'Utility';
  } catch {
    return 'Utility';
  }
}
