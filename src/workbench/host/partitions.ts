import { readdir, rm, rmdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorText } from '../../base/text.js';
import type { Session } from '../../engine/contract.js';
import type { BrowserWorkbench } from './workbench.js';

/** Sessions that were never kept: what a crash left of them goes at the next start. */
const DRAFT_PREFIX = 'quor-browser-draft-';

/** The storage that all tabs and popups of a session share. */
export function partitionOf(host: BrowserWorkbench, sessionId: string): Session {
  return host.options.engine.session.fromPartition(`persist:quor-browser-${sessionId}`);
}

/** Deletes a session's stored browsing data once `beforeReap` has settled. One deletion of an id runs at a time. */
export function _reapPartition(
  host: BrowserWorkbench,
  sessionId: string,
  beforeReap?: Promise<unknown>,
): Promise<void> {
  const { partitionReapPromises } = host;
  const pending = partitionReapPromises.get(sessionId);
  if (pending) return pending;
  const reap = deleteStorage(host, sessionId, beforeReap).finally(() => {
    if (partitionReapPromises.get(sessionId) === reap) partitionReapPromises.delete(sessionId);
  });
  partitionReapPromises.set(sessionId, reap);
  return reap;
}

export async function waitForPartitionReap(host: BrowserWorkbench, sessionId: string): Promise<void> {
  await host.partitionReapPromises.get(sessionId);
}

/** At the start of the shell; never fails. */
export async function reapOrphanDraftPartitions(host: BrowserWorkbench): Promise<void> {
  const folder = partitionsFolder(host);
  let orphans: string[];
  try {
    orphans = (await readdir(folder)).filter((name) => name.startsWith(DRAFT_PREFIX));
  } catch {
    return; // No partition has ever been made.
  }
  if (!orphans.length) return;
  for (const name of orphans) {
    await rm(join(folder, name), { recursive: true, force: true }).catch(() => {
      // The next start tries again.
    });
  }
  host._browserLog(`startup reaper: removed ${orphans.length} orphan draft partition(s)`);
}

async function deleteStorage(host: BrowserWorkbench, sessionId: string, beforeReap?: Promise<unknown>): Promise<void> {
  await beforeReap;
  let storagePath: string | null = null;
  try {
    const partition = partitionOf(host, sessionId);
    storagePath = partition.storagePath;
    const steps = [
      () => partition.clearStorageData(),
      () => partition.clearCodeCaches?.({ urls: [] }),
      () => partition.clearCache(),
    ];
    // The folder goes in any case, so a step that fails stops nothing.
    for (const step of steps)
      await Promise.resolve()
        .then(step)
        .catch(() => {});
  } catch (error) {
    host._browserLog(`reap clearStorage failed for ${sessionId}: ${errorText(error)}`);
  }
  try {
    if (storagePath) {
      // Chromium may write its last notes there meanwhile.
      await rm(storagePath, { recursive: true, force: true, maxRetries: 5 });
      // An engine that keeps its storage elsewhere may have an empty folder here that only bears the name.
      await rmdir(ownFolder(host, sessionId)).catch(() => {});
    } else {
      await rm(ownFolder(host, sessionId), { recursive: true, force: true });
    }
    host._browserLog(`reaped partition quor-browser-${sessionId}`);
  } catch (error) {
    host._browserLog(`reap rm failed for ${sessionId}: ${errorText(error)}`);
  }
}

/** The id is the UI's own text: one that leads out of the partitions' folder must not delete anything there. */
function ownFolder(host: BrowserWorkbench, sessionId: string): string {
  const name = `quor-browser-${sessionId}`;
  if (name !== basename(name) || /[\\/\0]/.test(name)) throw new Error('the session id names no folder of its own');
  return join(partitionsFolder(host), name);
}

function partitionsFolder(host: BrowserWorkbench): string {
  return join(host.options.engine.app.getPath('userData'), 'Partitions');
}
