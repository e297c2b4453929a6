/*
 * Runs the whole start of the shell on a fake engine and follows it by the calls it leaves. The
 * hooks write their names into the same list as the engine, so one comparison covers the order of
 * both. Tests raise the engine's events by hand: ready opens the window, and later events have to
 * find it through the hooks.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import test, { type TestContext } from 'node:test';
import { READY_STEPS, type ShellHooks, startEarlyShell, startShell } from '../../../src/shell/index.js';
import { fakeEngine, fakeWindow } from '../fake-engine.js';

function setUp(t: TestContext, options: Partial<Parameters<typeof fakeEngine>[0]> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'quor-start-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  // Three levels that don't exist, so the shell has to create them.
  const userData = join(folder, 'not', 'there', 'yet');
  // Has to be set before the shell starts, which takes its data folder from here.
  process.env.QUOR_DESKTOP_USER_DATA_DIR = userData;
  const fake = fakeEngine({ appPath: folder, ...options });
  const { window, page, asWindow } = fakeWindow();
  const note = (name: string) => () => {
    fake.calls.push([name]);
  };
  // Null until the 'main window' step runs. getMainWindow reads it at each call, so a test can
  // also take the window away again.
  const open = { window: null as typeof asWindow | null };
  const hooks: ShellHooks = {
    getMainWindow: () => open.window,
    getWindowState: () => ({ isFullscreen: false, nativeOverlayWidth: 0, windowButtonPosition: null }),
    ensureBrowserRuntimeServer: () => Promise.reject(new Error('not in this test')),
    scheduleSupportDiagnosticReconcile: () => {},
    onBackendGone: () => {},
    load: { schemes: note('schemes'), workbench: note('workbench'), channels: note('channels') },
    ready: {
      menu: note('menu'),
      'microphone permissions': note('microphone permissions'),
      'media scheme': note('media scheme'),
      'spell checker': note('spell checker'),
      'draft partitions': note('draft partitions'),
      'main window': () => {
        fake.calls.push(['main window']);
        open.window = asWindow;
        fake.windows.push(asWindow);
      },
      'memory governor': note('memory governor'),
    },
    teardown: {
      terminals: note('end terminals'),
      'memory governor': note('end governor'),
      'preview watchers': note('end watchers'),
      'browser runtime': note('end runtime'),
    },
  };
  // The early part is an argument, so it is complete before startShell begins.
  const shell = startShell(fake.engine, startEarlyShell(fake.engine, hooks.getMainWindow), hooks);
  const names = () => fake.calls.map(([name]) => name);
  return { ...fake, shell, userData, window, page, open, names };
}

test('the first instance loads, gets ready and ends in order', (t) => {
  const { calls, names, userData, raise, shell, page } = setUp(t, { argv: ['/opt/engine', 'app'], defaultApp: true });
  assert.ok(existsSync(userData));
  assert.deepEqual(calls[0], ['lock', userData], 'the lock belongs to the folder that was asked for');
  assert.equal(shell.home, join(userData, 'quor-home'));
  assert.deepEqual(names().slice(-4), ['setName', 'schemes', 'workbench', 'channels']);

  // Emptied in place, because the engine, the hooks and names() all hold this same array.
  calls.length = 0;
  raise('ready');
  // Started through a bare engine, the app is named by an argument, which must be made absolute
  // for the link handler.
  assert.deepEqual(calls[0], ['protocol client', 'quor', '/opt/engine', [join(process.cwd(), 'app')]]);
  assert.deepEqual(
    names(),
    READY_STEPS.filter((name) => !['fonts', 'power listeners', 'activation'].includes(name)),
  );

  calls.length = 0;
  // A loading page isn't asked to save, so the quit passes and the teardown runs at once.
  page.loading = true;
  assert.equal(raise('before-quit').defaultPrevented, false);
  assert.deepEqual(names(), ['end terminals', 'end governor', 'end watchers', 'end runtime']);
});

test('later launches, links, the dock and a resume reach the main window', (t) => {
  const { raise, power, window, windows, page, open, calls, shell } = setUp(t);
  // Comes before there is a window. Its channel isn't lost: it is part of the update sent after
  // the next launch.
  raise('second-instance', ['quor', 'quor://install?channel=website'], '/');
  assert.deepEqual(window.calls, []);
  raise('ready');
  window.minimized = true;
  raise('second-instance', ['quor', '--quor-campaign=launch'], '/');
  // splice also empties the list, so the later checks see only new calls.
  assert.deepEqual(window.calls.splice(0), ['restore', 'show', 'focus']);
  assert.deepEqual(page.sent.pop(), ['quor:launch-attribution-updated', { channel: 'website', campaign: 'launch' }]);
  assert.equal(raise('open-url', 'quor://install?channel=mail').defaultPrevented, true);
  // The newer link replaces the channel 'website'.
  assert.equal(shell.attribution.current.channel, 'mail');

  power.emit('resume', {});
  assert.deepEqual(page.sent.pop(), ['quor:power-resume']);

  window.minimized = false;
  raise('activate');
  // Also shows that neither the link nor the resume touched the window.
  assert.deepEqual(window.calls, [], 'a visible window is left alone');
  window.visible = false;
  raise('activate');
  assert.deepEqual(window.calls, ['show', 'focus']);
  windows.length = 0;
  open.window = null;
  // With no window left to tell, this must simply pass.
  power.emit('unlock-screen', {});
  calls.length = 0;
  raise('activate');
  // The dock icon repeats only the window step, not the whole of READY_STEPS.
  assert.deepEqual(calls, [['main window']]);
});

// The modules still load after the quit, but the home folder isn't created, there is no support
// object, and a later ready does nothing.
test('without the lock the process ends, having opened nothing', (t) => {
  const { calls, names, raise, shell, userData } = setUp(t, { lock: false });
  assert.deepEqual(names().slice(0, 2), ['lock', 'quit']);
  assert.deepEqual(names().slice(-3), ['schemes', 'workbench', 'channels']);
  assert.equal(shell.support, null);
  assert.ok(!existsSync(join(userData, 'quor-home')));
  calls.length = 0;
  raise('ready');
  assert.deepEqual(calls, []);
});
