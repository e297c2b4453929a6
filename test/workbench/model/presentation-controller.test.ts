/*
 * Drives the controller that decides which phase each tab is in and whether the native page may be
 * seen. `setup` registers one tab, shows its surface and collects the published snapshots; the
 * tests then feed in navigation events and compare the returned snapshot with the published ones.
 * Events carry a view epoch, a navigation epoch and a document revision, and one that belongs to
 * an older view, navigation or document is refused with null. A table covers the operations phase
 * by phase, and the later tests follow longer sequences across navigations, views, tabs and
 * surfaces.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  BrowserPresentationController,
  PendingNavigationAttempts,
  type PresentationPhase,
  type PresentationSnapshot,
} from '../../../src/workbench/model/index.js';

const TAB = { workbenchId: 's', tabId: 's' };
const REFUSED = null;

/** A session whose surface is visible, with one tab under view epoch 1. */
function setup(registration: { url?: string; allowBlankReady?: boolean } = { url: 'https://a/' }) {
  const published: PresentationSnapshot[] = [];
  // An object rather than a string, so that a test can switch the active tab by assigning to it
  // while the controller keeps reading the same holder.
  const active = { tabId: 's' };
  const presentation = new BrowserPresentationController({
    getActiveTabId: () => active.tabId,
    onChange: (snapshot) => published.push(snapshot),
  });
  presentation.registerTab({ ...TAB, epoch: 1, ...registration });
  presentation.setPrimarySurface({ workbenchId: 's', visible: true });
  // Empties the array in place, because `onChange` and the caller hold this same array. Snapshots
  // caused by the preparation must not show up in a test's count.
  published.length = 0;
  return { presentation, published, active };
}

type Change = (presentation: BrowserPresentationController) => PresentationSnapshot | null;

test('every operation leads from every phase where it should', () => {
  const url = 'https://b/';
  // Each entry gives the URL to register and the steps that lead to the phase. 'loading' has to
  // pass through ready first, because loading without a shown document stays 'preparing'.
  const phases: [PresentationPhase, registeredUrl: string, ...Change[]][] = [
    ['blank', ''],
    ['preparing', 'https://a/'],
    ['loading', 'https://a/', (p) => p.markReady(TAB), (p) => p.markLoading({ ...TAB, navigationEpoch: 0 })],
    ['ready', 'https://a/', (p) => p.markReady(TAB)],
    ['failed', 'https://a/', (p) => p.markFailed(TAB)],
    ['suspended', 'https://a/', (p) => p.suspendTab(TAB)],
  ];
  // After the change from each of these phases; a dash stands for a refusal.
  const rows: [name: string, Change, after: string][] = [
    [
      'a newer navigation',
      (p) => p.beginNavigation({ ...TAB, navigationEpoch: 1 }),
      'preparing preparing loading loading preparing preparing',
    ],
    ['the same navigation', (p) => p.beginNavigation({ ...TAB, navigationEpoch: 0 }), '- - - - - -'],
    [
      'loading',
      (p) => p.markLoading({ ...TAB, navigationEpoch: 0 }),
      'preparing preparing loading loading failed preparing',
    ],
    ['unnumbered loading', (p) => p.markLoading(TAB), 'preparing preparing loading loading preparing preparing'],
    ['commit', (p) => p.markCommitted({ ...TAB, url }), 'blank preparing preparing blank - blank'],
    ['in-page', (p) => p.markInPage({ ...TAB, url }), 'ready loading loading ready - ready'],
    ['ready', (p) => p.markReady({ ...TAB, url }), 'ready ready ready ready - ready'],
    ['stopped', (p) => p.markStopped(TAB), 'blank blank ready ready failed suspended'],
    ['failed', (p) => p.markFailed(TAB), 'failed failed failed failed failed suspended'],
    ['suspended', (p) => p.suspendTab(TAB), 'suspended suspended suspended suspended suspended suspended'],
    [
      'new view',
      (p) => p.replaceTabView({ ...TAB, url }),
      'preparing preparing preparing preparing preparing preparing',
    ],
    ['new blank view', (p) => p.replaceTabView(TAB), 'blank blank blank blank blank blank'],
  ];
  // The words in `after` are in the order of `phases`. For 'stopped', the third word is 'ready': a
  // stopped load falls back to the document already shown, while from 'preparing', the second
  // word, it ends 'blank'.
  for (const [name, change, after] of rows) {
    phases.forEach(([phase, registeredUrl, ...steps], column) => {
      const { presentation, published } = setup({ url: registeredUrl });
      for (const step of steps) step(presentation);
      assert.equal(presentation.snapshot('s').phase, phase);
      // The steps that led to the starting phase have published too; only the change under test
      // may count.
      published.length = 0;

      const at = `${name} from ${phase}`;
      const wanted = after.split(' ')[column]!;
      const result = change(presentation);
      assert.equal(result === REFUSED, wanted === '-', at);
      // An accepted change publishes exactly one snapshot, the one it returns, even if the phase
      // stays the same. A refused one publishes nothing.
      assert.deepEqual(published, result ? [result] : [], at);
      const reached = presentation.snapshot('s');
      assert.equal(reached.phase, wanted === '-' ? phase : wanted, at);
      // 'loading' is visible because the earlier document is still on screen. This holds here
      // since the surface is visible and the tab is the active one.
      assert.equal(reached.nativeVisible, ['loading', 'ready'].includes(reached.phase), at);
    });
  }
});

test('a shown document stays until the next one commits, and that one waits for its own first frame', () => {
  const { presentation } = setup();
  presentation.markReady({ ...TAB, documentRevision: 1 });
  assert.equal(presentation.beginNavigation({ ...TAB, epoch: 1, navigationEpoch: 1 })?.nativeVisible, true);
  const committed = { ...TAB, epoch: 1, navigationEpoch: 1, documentRevision: 2, url: 'https://b/landed' };
  // The commit swaps the document, so the frame that made revision 1 ready says nothing about
  // revision 2, and the page is hidden again.
  assert.equal(presentation.markCommitted(committed)?.nativeVisible, false);

  // Each of the three refusals has one stale or foreign number: the old document revision, the old
  // navigation epoch, and a view epoch that is not the current 1.
  assert.equal(presentation.markReady({ ...TAB, documentRevision: 1 }), REFUSED);
  assert.equal(presentation.markReady({ ...TAB, navigationEpoch: 0, documentRevision: 2 }), REFUSED);
  assert.equal(presentation.markReady({ ...TAB, epoch: 2, documentRevision: 2 }), REFUSED);
  assert.deepEqual(presentation.markReady({ ...TAB, epoch: 1, navigationEpoch: 1, documentRevision: 2 }), {
    activeTabId: 's',
    committedUrl: 'https://b/landed',
    documentRevision: 2,
    error: null,
    id: 's',
    navigationEpoch: 1,
    nativeVisible: true,
    phase: 'ready',
    viewEpoch: 1,
    workbenchId: 's',
  });
});

test('a failed navigation hides the page, whatever its error document does, until a newer one starts', () => {
  const { presentation } = setup();
  presentation.markReady(TAB);
  presentation.beginNavigation({ ...TAB, navigationEpoch: 1 });
  const error = { code: -102, description: 'ERR_CONNECTION_REFUSED', url: 'https://b/' };
  assert.equal(presentation.markFailed({ ...TAB, navigationEpoch: 1, error })?.nativeVisible, false);

  // Has the current navigation epoch and a newer revision, so numbers alone would let it through.
  // The failed phase is what keeps it out.
  const errorDocument = { ...TAB, navigationEpoch: 1, documentRevision: 9, url: 'chrome-error://chromewebdata/' };
  assert.equal(presentation.markCommitted(errorDocument), REFUSED);
  assert.equal(presentation.markReady(errorDocument), REFUSED);
  assert.equal(presentation.adoptReadyDocument(errorDocument), REFUSED);
  // A second failure of the same navigation does not replace the first error, which the next
  // assertions still find.
  presentation.markFailed({ ...TAB, navigationEpoch: 1, error: 'a later one' });
  const failed = presentation.markStopped(TAB);
  assert.deepEqual([failed?.phase, failed?.navigationEpoch, failed?.error], ['failed', 1, error]);

  // The old document is still usable, so the retry shows it again.
  const retried = presentation.beginNavigation({ ...TAB, navigationEpoch: 2 });
  assert.deepEqual([retried?.phase, retried?.error, retried?.nativeVisible], ['loading', null, true]);
  // Navigation 2 has started, so the late failure of navigation 1 may not turn the retry into a
  // failure.
  assert.equal(presentation.markFailed({ ...TAB, navigationEpoch: 1, error }), REFUSED);
});

test('a late failure of a superseded navigation to the same address leaves the newer one alone', () => {
  const { presentation } = setup();
  const attempts = new PendingNavigationAttempts();
  for (const navigationEpoch of [1, 2]) {
    attempts.begin({ epoch: navigationEpoch, url: 'https://b/' });
    presentation.beginNavigation({ ...TAB, navigationEpoch });
  }
  // The address alone cannot tell the two attempts apart, so the failure is charged to the older
  // one. Epoch 1 is then behind the presentation's epoch 2 and is refused; charged to 2, it would
  // have failed the live navigation.
  const charged = attempts.consumeFailure('https://b/');
  assert.equal(charged?.epoch, 1);
  assert.equal(presentation.markFailed({ ...TAB, navigationEpoch: charged.epoch }), REFUSED);
  assert.equal(presentation.snapshot('s').phase, 'preparing');
});

test('a new native view starts hidden, and no event of the old one reaches it', () => {
  const { presentation } = setup();
  presentation.markReady(TAB);
  presentation.beginNavigation({ ...TAB, navigationEpoch: 5 });
  presentation.suspendTab(TAB);
  // The epoch 0 passed in is not taken over: the view epoch moves on from 1 to 2. The navigation
  // epoch restarts, from 5 back to 0, which is why events need the view epoch to be told apart.
  const replaced = presentation.replaceTabView({ ...TAB, epoch: 0, documentRevision: 3, url: 'https://a/' });
  assert.deepEqual([replaced?.viewEpoch, replaced?.navigationEpoch, replaced?.phase], [2, 0, 'preparing']);

  // Carries no navigation epoch, so the view epoch is the only reason left for a refusal.
  const old = { ...TAB, epoch: 1 };
  const events: Change[] = [
    (p) => p.beginNavigation(old),
    (p) => p.markLoading(old),
    (p) => p.markCommitted(old),
    (p) => p.markInPage(old),
    (p) => p.markReady(old),
    (p) => p.markStopped(old),
    (p) => p.markFailed(old),
    (p) => p.adoptReadyDocument(old),
  ];
  for (const event of events) assert.equal(event(presentation), REFUSED);
  assert.deepEqual(presentation.snapshot('s'), replaced);
  assert.equal(presentation.markReady({ ...TAB, epoch: 2, documentRevision: 3 })?.nativeVisible, true);

  // Registering a known tab again does not overwrite its view epoch, so 9 is ignored.
  presentation.registerTab({ ...TAB, epoch: 9 });
  assert.equal(presentation.snapshot('s').viewEpoch, 2);
});

test('only an adopted blank popup counts as a usable blank document', () => {
  for (const allowBlankReady of [true, false]) {
    const { presentation } = setup({ url: 'about:blank', allowBlankReady });
    // Adoption is not refused without `allowBlankReady`; it returns a snapshot that stays 'blank'.
    const phase = presentation.adoptReadyDocument({ ...TAB, url: 'about:blank' })?.phase;
    assert.equal(phase, allowBlankReady ? 'ready' : 'blank');
  }
});

test('a failure is told by code, description and address, as far as they are known', () => {
  // A numeric string becomes a number, so '-118' gives -118, while 'ERR_X' is no number and gives
  // null. A plain string is used as the description, and an empty or absent description becomes
  // 'ERR_FAILED'.
  const cases: [error: unknown, code: number | null, description: string, url: string][] = [
    [undefined, null, 'ERR_FAILED', ''],
    ['ERR_CONNECTION_TIMED_OUT', null, 'ERR_CONNECTION_TIMED_OUT', ''],
    [{ code: '-118', description: '', url: 'https://a/' }, -118, 'ERR_FAILED', 'https://a/'],
    [{ code: 'ERR_X', description: 'broken' }, null, 'broken', ''],
  ];
  for (const [error, code, description, url] of cases) {
    assert.deepEqual(setup().presentation.markFailed({ ...TAB, error })?.error, { code, description, url });
  }
});

test('a snapshot follows the active tab, and tells of tabs and sessions that are gone', () => {
  const { presentation, published, active } = setup();
  presentation.markReady(TAB);
  presentation.registerTab({ workbenchId: 's', tabId: 's#t1', url: 'https://b/' });
  assert.equal(presentation.snapshot('s').nativeVisible, true);
  // No event tells the controller of this switch; a snapshot asks for the active tab at the moment
  // it is taken.
  active.tabId = 's#t1';
  assert.deepEqual([presentation.snapshot('s').nativeVisible, presentation.snapshot('s').phase], [false, 'preparing']);
  // The event concerns a tab in the background, but the answer describes the session, and so its
  // active tab.
  assert.equal(presentation.markReady(TAB)?.activeTabId, 's#t1');

  published.length = 0;
  // The active id still names the removed tab, and the snapshot then reports null instead of an id
  // that no longer exists.
  presentation.unregisterTab({ workbenchId: 's', tabId: 's#t1' });
  presentation.destroyWorkbench('s');
  // Destroying twice publishes once, hence the single 'destroyed' entry below.
  presentation.destroyWorkbench('s');
  assert.deepEqual(
    published.map(({ activeTabId, phase }) => [activeTabId, phase]),
    [
      [null, 'blank'],
      [null, 'destroyed'],
    ],
  );
  assert.equal(presentation.tabSnapshot('s', 's'), null);
});

test('surfaces are declared field by field and hidden together', () => {
  const { presentation, published } = setup();
  const rect = { x: 1, y: 2, width: 3, height: 4 };
  presentation.markReady(TAB);
  // An omitted field keeps its value: this call leaves the surface visible, and the next one
  // leaves the rectangle. Only an explicit null clears the rectangle.
  presentation.setPrimarySurface({ workbenchId: 's', rect });
  assert.equal(presentation.setPrimarySurface({ workbenchId: 's', visible: false })?.nativeVisible, false);
  assert.deepEqual(presentation.surfaceRect('s'), rect);
  presentation.setPrimarySurface({ workbenchId: 's', rect: null, visible: true });
  assert.equal(presentation.surfaceRect('s'), null);
  presentation.setPrimarySurface({ workbenchId: 'hidden', visible: false });
  assert.equal(presentation.setPrimarySurface({ workbenchId: '', visible: true }), REFUSED);

  published.length = 0;
  // Publishes for 's' alone, since the session 'hidden' has nothing left to hide.
  presentation.hideAllPrimarySurfaces();
  assert.deepEqual(
    published.map(({ id, nativeVisible }) => [id, nativeVisible]),
    [['s', false]],
  );
});
