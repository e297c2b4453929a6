/*
 * Checks what a session's storage survives, with two browsers run one after the other on the same
 * profile folder. Pages of the test site write a login and put what they find stored into their
 * title, where the test reads it. The first browser hibernates, deletes and refuses sessions, and
 * the second shows what is left on disk. The first must have stopped before the second starts,
 * because both use the same folder.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { removeProfile } from '../../harness/profile.js';
import { type Site, startSite } from '../../harness/site.js';
import { PANE, type RunningBrowser, startBrowser, until } from './running-browser.js';

/**
 * The max-age makes this a persistent cookie; without it the login would end with the browser.
 */
const LOG_IN = '<script>document.cookie = "login=1; max-age=9999"; localStorage.login = "1"</script>';
/**
 * The array becomes text joined by a comma, so a logged-in page is titled "login=1,1" and one
 * without storage just ",". The comma thus shows that the script has run.
 */
const SHOW = '<script>document.title = [document.cookie, localStorage.login]</script>';

let site: Site;
let userData: string;
before(async () => {
  userData = mkdtempSync(join(tmpdir(), 'quor-storage-'));
  site = await startSite({ '/login': LOG_IN + SHOW, '/show': SHOW });
});
after(async () => {
  await site.close();
  await removeProfile(userData);
});

/** What the session's page finds stored. */
async function stored({ ask, host }: RunningBrowser, id: string, path = '/show'): Promise<string> {
  await ask('quor:browser:create', { id, url: site.url(path) });
  const title = () => host.livePage(id)?.getTitle() ?? '';
  await until(`${id} has looked`, () => title().includes(','));
  return title();
}

test('Logins outlive eviction and restart; a deleted session takes its storage along, and nobody else’s', async (context) => {
  const partitions = join(userData, 'Partitions');
  const first = await startBrowser({ userData });
  context.after(() => first.stop());
  // The id "deleted%2e" differs from "deleted" only by its ending, so a deletion that matched
  // names too loosely would be noticed.
  for (const id of ['kept', 'deleted', 'deleted%2e', 'draft-1']) {
    assert.equal(await stored(first, id, '/login'), 'login=1,1');
  }
  first.ask('quor:browser:hibernate', { id: 'kept' });
  first.ask('quor:browser:present', { id: 'kept', rect: PANE });
  await until('the page is back', () => first.host.livePage('kept')?.getTitle() === 'login=1,1');

  // The path is fetched while the session still exists, to look for the folder after the deletion.
  const folder = first.engine.session.fromPartition('persist:quor-browser-deleted').storagePath!;
  // The deletion is not awaited yet, so that the create request below arrives while it is still
  // under way.
  const deletion = first.ask('quor:browser:destroy', { id: 'deleted', reapPartition: true });
  // It may have to wait, but it must not bring the session back.
  assert.deepEqual(await first.ask('quor:browser:create', { id: 'deleted' }), { ok: false, browserWorkbenchId: null });
  assert.deepEqual(await deletion, { ok: true });
  assert.equal(existsSync(folder), false);
  // The text 'true' is not the boolean, so this session goes but its folder stays, as the listing
  // below confirms.
  await first.ask('quor:browser:destroy', { id: 'deleted%2e', reapPartition: 'true' });

  // None of these names a folder of its own.
  mkdirSync(join(partitions, 'beside'));
  writeFileSync(join(partitions, 'beside', 'file'), '');
  // Put behind the folder prefix, the first two ids would resolve to the folders of "kept" and
  // "beside", and the third to a folder above the profile. Each must be refused for opening as
  // well as for deletion.
  for (const id of ['x/../quor-browser-kept', 'x/../beside', 'x/../../..', '/']) {
    assert.deepEqual(await first.ask('quor:browser:newTab', { id }), { ok: false, tabId: null, reason: 'view-limit' });
    assert.deepEqual(await first.ask('quor:browser:destroy', { id, reapPartition: true }), { ok: false });
    assert.ok(first.log.at(-1)!.startsWith(`[browser] reap rm failed for ${id}: `));
  }
  assert.ok(existsSync(join(partitions, 'beside', 'file')));
  await first.stop();

  const second = await startBrowser({ userData });
  context.after(() => second.stop());
  assert.ok(!readdirSync(partitions).includes('quor-browser-deleted'));
  // This removes the folder of "draft-1", which no session was opened for in this run.
  await second.browser.reapOrphanDraftPartitions();
  const ofSessions = readdirSync(partitions).filter((name) => name.startsWith('quor-browser-'));
  assert.deepEqual(ofSessions.sort(), ['quor-browser-deleted%2e', 'quor-browser-kept']);
  assert.ok(existsSync(join(partitions, 'beside', 'file')));
  // The default path only reads, so the login in the title must come from the first browser's run.
  assert.equal(await stored(second, 'kept'), 'login=1,1');
  assert.equal(await stored(second, 'deleted%2e'), 'login=1,1');
  // An id that is used again after its deletion starts with empty storage.
  assert.equal(await stored(second, 'deleted'), ',');
});
