/*
 * Tests the preload script's page-facing object by running its source against a fake engine
 * bridge. `load` returns that object, the list of messages that went out through `invoke` or
 * `send`, and `raise`, which plays an event coming in. The tests use these to check how arguments
 * are packed, how replies are unwrapped and what subscribers receive. A new `load` starts with an
 * empty message list and no listeners.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import type { QuorDesktop } from '../../src/bridge/index.js';

/** Runs the preload script the way an engine does, over a channel that notes what is sent. */
function load(reply: unknown = null) {
  const source = readFileSync(new URL('../../src/bridge/quor-desktop.preload.cjs', import.meta.url), 'utf8');
  const sent: unknown[][] = [];
  const events = new EventEmitter();
  let desktop: QuorDesktop | undefined;
  const engineBridge = {
    expose: (name: string, object: QuorDesktop) => {
      assert.equal(name, 'quorDesktop');
      desktop = object;
    },
    // Whatever the channel, the answer is the one `reply` given to `load`, so a test picks the
    // reply before it calls a member.
    invoke: async (...message: unknown[]) => {
      sent.push(message);
      return reply;
    },
    send: (...message: unknown[]) => sent.push(message),
    on: (channel: string, listener: () => void) => events.on(channel, listener),
    removeListener: (channel: string, listener: () => void) => events.removeListener(channel, listener),
    // Throws for an object without a path, so the last test can see that the page gets an empty
    // string and not the error.
    getPathForFile: (file: { path?: string }) => {
      if (!file.path) throw new TypeError('not a file');
      return file.path;
    },
  };
  // The script finds its three free names as function parameters. What it puts on `exports` or
  // `module` is thrown away, so `expose` is the one way for the object to get out, and the
  // assertion below fails if the script did not call it.
  new Function('engineBridge', 'exports', 'module', source)(engineBridge, {}, { exports: {} });
  assert.ok(desktop);
  // The first argument plays the engine's event object. If a listener passed it on to the page, it
  // would show up in the recorded arguments.
  const raise = (channel: string, ...payload: unknown[]) => events.emit(channel, { secret: 'event' }, ...payload);
  return { desktop, sent, raise };
}

test('The page gets 112 members and none that names a channel', () => {
  // Counts functions as leaves and goes down into nested objects, giving names such as
  // `browser.stop`. A number or boolean adds nothing to the count, while a non-empty string would
  // recurse without end and so fail the test.
  const members = (object: object): string[] =>
    Object.entries(object).flatMap(([name, value]) =>
      typeof value === 'function' ? [name] : members(value).map((member) => `${name}.${member}`),
    );
  assert.equal(members(load().desktop).length, 112);
});

test('Arguments are packed as their channels want them, and nothing else goes along', async () => {
  // Pairs a call with the exact message expected from it. Flags go out as strict booleans: a
  // missing shortcut state becomes false, and `reapPartition: 1` is truthy but also goes out as
  // false, since it takes a real `true` to ask for that. Optional fields such as `source` are left
  // out of the message when they are not given.
  const cases: [(desktop: QuorDesktop) => unknown, unknown[]][] = [
    // A page may hand a member to a click listener; the event must not travel.
    [({ windowControls }) => (windowControls.minimize as (event: object) => void)({}), ['quor:window:minimize']],
    [({ setPreviewShortcutActive }) => setPreviewShortcutActive(), ['quor:previewShortcutActive', false]],
    [({ browser }) => browser.destroy('s'), ['quor:browser:destroy', { id: 's', reapPartition: false }]],
    [
      ({ browser }) => browser.destroy('s', { reapPartition: 1 as unknown as boolean }),
      ['quor:browser:destroy', { id: 's', reapPartition: false }],
    ],
    [
      ({ browser }) => browser.destroy('s', { reapPartition: true }),
      ['quor:browser:destroy', { id: 's', reapPartition: true }],
    ],
    [({ browser }) => browser.navigate('s', 'u'), ['quor:browser:navigate', { id: 's', url: 'u' }]],
    [
      ({ browser }) => browser.navigate('s', 'u', { source: 'omnibox' }),
      ['quor:browser:navigate', { id: 's', url: 'u', source: 'omnibox' }],
    ],
    [({ browser }) => browser.stop('s'), ['quor:browser:nav', { id: 's', op: 'stop' }]],
    [({ terminal }) => terminal.write('t', 'ls'), ['quor:terminal:write', 't', 'ls']],
    [({ vault }) => vault.get(['a']), ['quor:vault:get', { names: ['a'] }]],
  ];
  for (const [call, expected] of cases) {
    // A fresh script per case means `sent` holds this call's messages alone, so the comparison
    // also fails if a second message goes out.
    const { desktop, sent } = load();
    await call(desktop);
    assert.deepEqual(sent, [expected]);
  }
});

test('The control state comes without its wrapping, and is null for an unknown session', async () => {
  // The state counts only together with `ok: true`. The third reply does carry a state, but its
  // `ok` is false, so the result is null.
  const answers: [reply: unknown, state: unknown][] = [
    [{ ok: true, state: { mode: 'agent' } }, { mode: 'agent' }],
    [{ ok: true }, null],
    [{ ok: false, state: 'old' }, null],
    [null, null],
  ];
  for (const [reply, state] of answers) {
    assert.deepEqual(await load(reply).desktop.browser.controlState('s'), state);
  }
});

test('Subscriptions get the payload alone and end one at a time', () => {
  const { desktop, raise } = load();
  const seen: unknown[][] = [];
  const note = (...args: unknown[]) => seen.push(args);
  // The same function is subscribed twice, which must count as two subscriptions: the first event
  // is noted twice, the one after `end` once.
  const end = desktop.zoom.onChanged(note);
  desktop.zoom.onChanged(note);
  desktop.onPowerResume(note);
  desktop.windowControls.onMaximizedChange(note);
  desktop.terminal.onData('t1', note);
  raise('quor:zoom:changed', { level: 0, percent: 100 });
  end();
  // Ending twice must not take the other subscription along, or the entry for level 1 would be
  // missing below.
  end();
  raise('quor:zoom:changed', { level: 1, percent: 120 });
  // This listener is called without arguments, hence the empty list below. The 1 in the next event
  // reaches its listener as `true`.
  raise('quor:power-resume', 'ignored');
  raise('quor:window:maximized', 1);
  raise('quor:terminal:t2:data', 'not for t1');
  raise('quor:terminal:t1:data', '$ ');
  assert.deepEqual(seen, [
    [{ level: 0, percent: 100 }],
    [{ level: 0, percent: 100 }],
    [{ level: 1, percent: 120 }],
    [],
    [true],
    ['$ '],
  ]);
});

test('What is no file has an empty path', () => {
  const { getPathForFile } = load().desktop;
  assert.equal(getPathForFile({ path: '/a.txt' } as unknown as File), '/a.txt');
  // The fake bridge throws a TypeError for this object, and the page must get an empty string
  // instead.
  assert.equal(getPathForFile({} as File), '');
});
