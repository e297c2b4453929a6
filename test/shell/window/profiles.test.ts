/*
 * Checks how the window changes between the small login card and the workspace, and what is kept
 * on disk for the next start. The geometry functions are tested with plain rectangles, the
 * ProfileStore with files in a temporary folder. The remaining tests use setUp, which joins a real
 * store, a FakeWindow and one display into a WindowProfiles. They call setProfile and then compare
 * its answer, the window and the written JSON. Order matters there: the workspace place has to be
 * saved before the card takes over the window.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Rectangle, Screen } from '../../../src/engine/contract.js';
import {
  loginCardBounds,
  parseWorkspaceWindowState,
  restoredWorkspaceBounds,
} from '../../../src/shell/window/geometry.js';
import { ProfileStore } from '../../../src/shell/window/profile-store.js';
import { WindowProfiles } from '../../../src/shell/window/profiles.js';
import { FakeWindow } from './fake-window.js';

/**
 * The null entry must be skipped, not end the search, and the token counts because something is
 * left after trimming.
 */
const SIGNED_IN = { credential_pool: { quor: [null, { source: 'manual:quor-login', access_token: ' t ' }] } };
const CARD = { width: 400, height: 624 };
const area = (x: number, y: number, width: number, height: number) => ({ workArea: { x, y, width, height } });

function quorHome(t: TestContext, files: Record<string, unknown> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'quor-window-'));
  t.after(() => rmSync(home, { recursive: true }));
  // A string is written as it stands, so a case can store broken JSON; other values are
  // serialized.
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(join(home, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return home;
}

function setUp(t: TestContext, bounds: Rectangle, files: Record<string, unknown> = {}) {
  const home = quorHome(t, files);
  const window = new FakeWindow(bounds);
  // Both screen methods return this one object, so a test can change its workArea later and the
  // next lookup sees the new size.
  const display = area(0, 0, 1920, 1080);
  const screen = { getAllDisplays: () => [display], getDisplayMatching: () => display } as unknown as Screen;
  const hidden: string[] = [];
  const profiles = new WindowProfiles({
    getWindow: () => window.asWindow,
    screen,
    store: new ProfileStore(home),
    hideBrowser: () => hidden.push('browser'),
    platform: 'linux',
  });
  const geometry = join(home, 'desktop-workspace-window.json');
  return { home, window, profiles, display, hidden, geometry };
}

test('The sign-in and the stored profile decide what the window is born as', (t) => {
  // Without a sign-in the answer is login, whatever is stored. With one, a file that cannot be
  // parsed counts as no file and gives workspace, while the valid JSON null gives login. A blank
  // token or another source is no sign-in.
  const cases: [files: Record<string, unknown>, profile: string][] = [
    [{}, 'login'],
    [{ 'auth.json': SIGNED_IN }, 'workspace'],
    [{ 'auth.json': SIGNED_IN, 'desktop-window-profile.json': { profile: 'login' } }, 'login'],
    [{ 'auth.json': SIGNED_IN, 'desktop-window-profile.json': 'null' }, 'login'],
    [{ 'auth.json': SIGNED_IN, 'desktop-window-profile.json': '{' }, 'workspace'],
    [{ 'desktop-window-profile.json': { profile: 'workspace' } }, 'login'],
    [{ 'auth.json': { credential_pool: { quor: [{ source: 'manual:quor-login', access_token: ' ' }] } } }, 'login'],
    [{ 'auth.json': { credential_pool: { quor: [{ source: 'import', access_token: 't' }] } } }, 'login'],
  ];
  for (const [files, profile] of cases) {
    assert.equal(new ProfileStore(quorHome(t, files)).readPersistedWindowProfile(), profile, JSON.stringify(files));
  }
});

test('A saved window comes back where a display still shows enough of it', () => {
  // The flag is not a boolean on purpose: only a real true may count as maximized, as the check
  // for false below shows.
  const saved = (x: number, y: number, width = 1000, height = 700) =>
    parseWorkspaceWindowState({ x, y, width, height, isMaximized: 'yes' });
  const two = [area(0, 0, 1920, 1040), area(1920, 0, 1000, 1400)];
  // At least 48 pixels must show in both directions on a single display. At x -953 a window 1000
  // wide shows 47, so its position is dropped and only the size is kept; at -952 it shows 48 and
  // stays. Sizes are capped by the largest width and height among the displays and raised to at
  // least 900 by 620, which is why 500 becomes 900 even with no display.
  const cases: [state: ReturnType<typeof saved>, displays: ReturnType<typeof area>[], expected: object | null][] = [
    [null, two, null],
    [saved(2500, 100), two, { x: 2500, y: 100, width: 1000, height: 700 }],
    // Too far to the left by one pixel, then just far enough in.
    [saved(-953, 0), two, { width: 1000, height: 700 }],
    [saved(-952, 0), two, { x: -952, y: 0, width: 1000, height: 700 }],
    // On either display one direction lacks a pixel.
    [saved(1920 - 47, 1400 - 47), [area(0, 0, 1920, 1400), area(1920, 0, 1000, 1400)], { width: 1000, height: 700 }],
    [saved(0, 0, 3000, 2000), [area(0, 0, 1920, 1040)], { x: 0, y: 0, width: 1920, height: 1040 }],
    // The widest and the highest may be two displays.
    [saved(0, 0, 3000, 2000), two, { x: 0, y: 0, width: 1920, height: 1400 }],
    [saved(-10.5, 0.5, 500, 620), [], { width: 900, height: 620 }],
  ];
  for (const [state, displays, expected] of cases) {
    assert.deepEqual(restoredWorkspaceBounds(state, displays), expected);
  }
  assert.equal(saved(-10.5, 0)?.x, -10);
  assert.equal(saved(0, 0)?.isMaximized, false);
  // Both width and height must be numbers; a numeric string is not converted.
  for (const broken of [null, 'x', [], { width: 900 }, { width: '900', height: 700 }]) {
    assert.equal(parseWorkspaceWindowState(broken), null);
  }
  // The height leaves 16 pixels above and below, 500 - 32 = 468, while the width may fill the
  // whole area: min(400, 300) = 300.
  assert.deepEqual(loginCardBounds({ x: 0, y: 0, width: 300, height: 500 }), { x: 0, y: 16, width: 300, height: 468 });
});

test('The card locks the window, and the workspace comes back as it was', (t) => {
  const place = { x: 100, y: 50, width: 1300, height: 850 };
  const { home, window, profiles, hidden, geometry } = setUp(t, place);
  window.maximized = true;
  // The card is centred in the work area: (1920 - 400) / 2 = 760 and (1080 - 624) / 2 = 228.
  const card = { x: 760, y: 228, ...CARD };
  assert.deepEqual(profiles.setProfile('login'), { ok: true, enabled: true, bounds: card });
  assert.deepEqual(hidden, ['browser']);
  // The file holds the normal bounds next to the maximized flag, not the size of the maximized
  // window or of the card.
  assert.deepEqual(JSON.parse(readFileSync(geometry, 'utf8')), { ...place, isMaximized: true });
  assert.equal(readFileSync(join(home, 'desktop-window-profile.json'), 'utf8'), '{"profile":"login"}');

  // A resize from outside has no effect while the card is locked.
  window.setBounds({ width: 1000, height: 900 });
  assert.deepEqual(window.bounds, card);
  // A flush while the card is shown must write nothing, or the next start would open the workspace
  // at 400 by 624.
  profiles.flushWorkspaceWindowState();
  assert.equal(JSON.parse(readFileSync(geometry, 'utf8')).width, 1300);
  // Asking again for a card that already fits succeeds without another call to the window.
  const calls = window.calls.length;
  assert.equal(profiles.setProfile('login').ok, true);
  assert.equal(window.calls.length, calls);

  assert.equal(profiles.setProfile('workspace').enabled, false);
  assert.deepEqual([window.getNormalBounds(), window.maximized], [place, true]);
  assert.deepEqual(profiles.setProfile('other'), { ok: false, enabled: false });
});

// The geometry written in the test above has no field for full screen, so this relies on the same
// WindowProfiles instance living through both changes.
test('Full screen is left for the card and earlyShell again after it', (t) => {
  const { window, profiles } = setUp(t, { x: 0, y: 0, width: 1920, height: 1080 });
  window.fullScreen = true;
  profiles.setProfile('login');
  assert.equal(window.fullScreen, false);
  profiles.setProfile('workspace');
  assert.equal(window.fullScreen, true);
});

test('A resize that the platform ignored is told, and repaired by asking again', (t) => {
  const { window, profiles } = setUp(t, { x: 760, y: 228, ...CARD });
  window.ignoresResizes = true;
  // The answer reports the bounds the window really has, not those asked for. The failed attempt
  // must not be remembered as done, or the second request would be skipped like a repeated card.
  assert.deepEqual(profiles.setProfile('workspace'), {
    ok: false,
    enabled: false,
    bounds: { x: 760, y: 228, ...CARD },
  });
  window.ignoresResizes = false;
  // With nothing saved, the workspace is 1220 by 800 and centred: (1920 - 1220) / 2 = 350 and
  // (1080 - 800) / 2 = 140.
  assert.deepEqual(profiles.setProfile('workspace'), {
    ok: true,
    enabled: false,
    bounds: { x: 350, y: 140, width: 1220, height: 800 },
  });
  // One unanimated setBounds for each request, so a resize that was ignored is not retried until
  // the next request.
  assert.deepEqual(
    window.calls.map(([name, , animate]) => [name, animate]),
    [
      ['setBounds', false],
      ['setBounds', false],
    ],
  );
});

test('A card on a smaller display shrinks when it is asked for again; the saved workspace then counts', (t) => {
  const saved = { x: 10, y: 20, width: 1000, height: 700, isMaximized: true };
  const { window, profiles, display } = setUp(
    t,
    { x: 760, y: 228, ...CARD },
    { 'desktop-workspace-window.json': saved },
  );
  // The window already has the size of the card here, so there is no workspace place to take from
  // it. The saved file must survive this step and supply the place at the end.
  profiles.setProfile('login');
  display.workArea = { x: 0, y: 0, width: 300, height: 500 };
  assert.deepEqual(profiles.setProfile('login').bounds, { x: 0, y: 16, width: 300, height: 468 });
  display.workArea = { x: 0, y: 0, width: 1920, height: 1080 };
  profiles.setProfile('workspace');
  assert.deepEqual(window.getNormalBounds(), { x: 10, y: 20, width: 1000, height: 700 });
  assert.equal(window.maximized, true);
});

test('The place is written once the window rests, and at once when flushed', async (t) => {
  // Switched on before anything is scheduled, so the delay runs on the mocked clock.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { window, profiles, geometry } = setUp(t, { x: 1, y: 2, width: 1000, height: 700 });
  profiles.scheduleWorkspaceWindowStatePersist();
  t.mock.timers.tick(200);
  profiles.scheduleWorkspaceWindowStatePersist();
  // 449 ms after the first request but only 249 after the second: each request starts the 250 ms
  // wait anew, and the next tick completes it.
  t.mock.timers.tick(249);
  assert.equal(existsSync(geometry), false);
  t.mock.timers.tick(1);
  assert.equal(JSON.parse(readFileSync(geometry, 'utf8')).x, 1);
  window.bounds.x = 7;
  // A minimized window is not written, so the file keeps x at 1 until the window is back.
  window.minimized = true;
  profiles.flushWorkspaceWindowState();
  assert.equal(JSON.parse(readFileSync(geometry, 'utf8')).x, 1);
  window.minimized = false;
  profiles.flushWorkspaceWindowState();
  assert.equal(JSON.parse(readFileSync(geometry, 'utf8')).x, 7);
});
