/*
 * Pins down how the model decides whether late news, a load failure or a favicon, still belongs to
 * the document at hand. Pending navigation attempts are matched to failures by address, by
 * redirect target and by the current epoch, and each attempt can be charged once. Favicons are
 * first chosen from what the document declares, then accepted only if the gate and the event are
 * still current after the inspection. Most checks are tables of cases, where the order of failures
 * within a row matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  createFaviconDocumentGate,
  type FaviconInspection,
  isAbortedNavigationFailure,
  PendingNavigationAttempts,
  resolveCurrentDocumentFavicon,
  sameNavigationUrl,
  selectDocumentFavicon,
} from '../../../src/workbench/model/index.js';

test('a load failure is charged to the navigation that it belongs to', () => {
  const url = 'https://a/page';
  // Each failure gives its address, the options and the epoch of the attempt it should be charged
  // to, with undefined for none.
  type Failure = [url: string, options: { aborted?: boolean; currentEpoch?: number }, epoch: number | undefined];
  // Attempts 1 and 2 load the same page, attempt 3 another one that redirects.
  const cases: [name: string, ...Failure[]][] = [
    ['oldest first without a current navigation', [`${url}#x`, {}, 1], [url, {}, 2], [url, {}, undefined]],
    ['a real failure only to the current one', [url, { currentEpoch: 2 }, 2], [url, { currentEpoch: 2 }, undefined]],
    ['a late abort to the superseded one', [url, { currentEpoch: 2 }, 2], [url, { currentEpoch: 2, aborted: true }, 1]],
    ['an abort leaves the replacement', [url, { currentEpoch: 2, aborted: true }, 1], [url, { currentEpoch: 2 }, 2]],
    ['the only abort left is the current one', [url, {}, 1], [url, { currentEpoch: 2, aborted: true }, 2]],
    ['by redirect target', ['https://c/landed', {}, 3], ['https://b/', {}, undefined]],
    ['without an address, only when one is left', ['', {}, undefined], [url, {}, 1], [url, {}, 2], ['', {}, 3]],
    ['without an address, to the current one', ['', { currentEpoch: 3 }, 3], ['', { currentEpoch: 9 }, undefined]],
  ];
  // Every row starts from the same three attempts and works through its failures in order, so a
  // charged attempt is gone for the rest of the row. In the first row the address without its
  // fragment fits attempts 1 and 2, which are charged in turn, and the third failure finds none,
  // as attempt 3 went elsewhere.
  for (const [name, ...failures] of cases) {
    const attempts = new PendingNavigationAttempts();
    attempts.begin({ epoch: 1, url: `${url}#one` });
    attempts.begin({ epoch: 2, url });
    attempts.begin({ epoch: 3, url: 'https://b/' });
    assert.ok(attempts.addAlias(3, 'https://c/landed'));
    for (const [failedUrl, options, epoch] of failures) {
      // With a current epoch of 2, a real failure takes attempt 2 and the next one gets nothing,
      // although attempt 1 is still pending. An abort takes attempt 1 first, since it is the
      // replaced load that gets aborted.
      const charged = attempts.consumeFailure(failedUrl, options);
      assert.equal(charged?.epoch, epoch, name);
      if (charged) assert.equal(charged.url, failedUrl.replace('#x', ''), name);
    }
  }
});

test('attempts are numbered from 1, bounded, and leave one by one', () => {
  // An epoch must be a positive whole number; for others begin returns null.
  for (const epoch of [0, -1, 1.5, Number.NaN]) {
    assert.equal(new PendingNavigationAttempts().begin({ epoch, url: 'https://a/' }), null);
  }
  // Limits are held between 2 and 64, and 0 falls back to 16.
  for (const [limit, kept] of [
    [1, 2],
    [0, 16],
    [100, 64],
  ] as const) {
    const attempts = new PendingNavigationAttempts({ limit });
    // 65 attempts are one more than the highest limit, so at least one is dropped in every case.
    for (let epoch = 1; epoch <= 65; epoch += 1) attempts.begin({ epoch, url: '' });
    // The oldest go first. With 2 kept, epochs 64 and 65 remain and 63 is the newest one dropped;
    // with 64 kept, only epoch 1 is gone.
    assert.deepEqual([attempts.size, attempts.has(65), attempts.has(65 - kept)], [kept, true, false]);
  }
  const attempts = new PendingNavigationAttempts();
  for (const epoch of [5, 6, 7]) attempts.begin({ epoch, url: '' });
  // An alias needs an address and an attempt that is pending, so both of these calls are refused.
  assert.equal(attempts.addAlias(6, ''), false);
  assert.equal(attempts.addAlias(9, 'https://a/'), false);
  assert.deepEqual(attempts.consumeOldest(), { epoch: 5 });
  assert.deepEqual(attempts.consumeEpoch(7), { epoch: 7 });
  assert.equal(attempts.consumeEpoch(7), null);
  // Epoch 5 left as the oldest and 7 by its number, so 6 remains.
  assert.equal(attempts.size, 1);
});

test('an abort is known by number or text, and an address without its fragment', () => {
  for (const abort of [
    -3,
    '-3',
    { errorCode: -3 },
    { code: 'ERR_ABORTED', errno: -3 },
    new Error('net::err_aborted'),
  ]) {
    assert.equal(isAbortedNavigationFailure(abort), true);
  }
  // In the fourth value errno is -2 and code is -3: errno decides, so it is no abort.
  for (const failure of [-2, undefined, 'ERR_FAILED', { errno: -2, code: -3 }, { description: 'ERR_FAILED' }]) {
    assert.equal(isAbortedNavigationFailure(failure), false);
  }
  assert.ok(sameNavigationUrl('https://a#x', ' https://a/#y'));
  // Two empty addresses do not count as the same, and a query makes a difference where a fragment
  // does not.
  assert.ok(!sameNavigationUrl('', '') && !sameNavigationUrl('https://a/', 'https://a/?q'));
});

test('a document gets an icon that it declares, or else the default one of its origin', () => {
  const documentUrl = 'https://a/deep/page';
  const data = "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>";
  // A null favicon means that all candidates are refused. Of several declared candidates the last
  // one wins, so the first row gives 2.png. The undeclared /favicon.ico passes only if the
  // document declares no icon and shares its web origin.
  const cases: [candidates: string[], inspection: FaviconInspection, favicon: string | null][] = [
    [['https://a/1.png', 'https://a/2.png'], { documentUrl, declaredIcons: ['/1.png', '/2.png'] }, 'https://a/2.png'],
    [['https://a/1.png', 'https://b/2.png'], { documentUrl, declaredIcons: [' /1.png '] }, 'https://a/1.png'],
    [['https://b/icon.png'], { documentUrl, declaredIcons: ['/1.png'] }, null],
    [['https://a/favicon.ico'], { documentUrl }, 'https://a/favicon.ico'],
    [['https://a/favicon.ico'], { documentUrl, declaredIcons: ['/1.png'] }, null],
    [['https://b/favicon.ico'], { documentUrl }, null],
    [['file:///favicon.ico'], { documentUrl: 'file:///page.html' }, null],
    [[data], { documentUrl, declaredIcons: [data] }, data],
    [['', ' '], { documentUrl }, ''],
    [[], { documentUrl, declaredIcons: ['/1.png'] }, null],
  ];
  for (const [candidates, inspection, favicon] of cases) {
    // A refusal and an accepted blank candidate both have an empty favicon, so only the accepted
    // flag tells them apart.
    const expected = { accepted: favicon !== null, favicon: favicon ?? '' };
    assert.deepEqual(selectDocumentFavicon(candidates, inspection), expected, candidates.join());
  }
});

test('an icon is refused when its document, or the event, is no longer the current one', async () => {
  const first = { documentRevision: 7, navigationEpoch: 3, viewEpoch: 2 };
  const icon = 'https://a/1.png';
  const gate = createFaviconDocumentGate(first);
  let latest = 0;
  // Each event makes itself the latest one, and its inspection stays open until finish is called,
  // so the test decides the order in which they end.
  const startEvent = () => {
    const event = ++latest;
    let finish = () => {};
    const inspection = new Promise<FaviconInspection>((resolve) => {
      finish = () => resolve({ documentUrl: 'https://a/', declaredIcons: [icon] });
    });
    const selection = resolveCurrentDocumentFavicon({
      candidates: [icon],
      documentIdentity: first,
      gate,
      inspectDocument: () => inspection,
      isCurrent: () => event === latest,
    });
    return { selection, finish };
  };
  // Both events concern the same document, so the gate lets both through and only isCurrent turns
  // the older one away.
  const [older, newer] = [startEvent(), startEvent()];
  newer.finish();
  older.finish();
  assert.equal((await older.selection).accepted, false);
  assert.deepEqual(await newer.selection, { accepted: true, favicon: icon });

  const overtaken = startEvent();
  // The document changes while the inspection is open, so the gate has to be asked again after it,
  // even though this event is still the latest.
  gate.bind({ ...first, documentRevision: 8 });
  overtaken.finish();
  assert.equal((await overtaken.selection).accepted, false);

  // The gate is still bound to revision 8, so a request for revision 7 must be refused before any
  // inspection starts.
  const inspectDocument = () => assert.fail('inspected for a document that is gone');
  const stale = { candidates: [icon], documentIdentity: first, gate, inspectDocument };
  assert.equal((await resolveCurrentDocumentFavicon(stale)).accepted, false);
  // With the first document bound again the inspection does run, and its failure is passed on to
  // the caller.
  gate.bind(first);
  await assert.rejects(
    resolveCurrentDocumentFavicon({ ...stale, inspectDocument: () => Promise.reject(new Error('x')) }),
  );
  gate.invalidate();
  // After invalidation nothing matches, not even a call without an identity.
  assert.equal(gate.matches(first), false);
  assert.equal(gate.matches(), false);
});
