/*
 * Checks the helpers around a page: context menu, permissions, spell checker language, zoom and
 * shortcuts. The menu, permission and language tests pass plain values in and compare what comes
 * out. The zoom and shortcut tests hand over a FakeWindow and then read what its page received:
 * the zoom level, sent messages, scripts and calls. Where something may fail, the log callback
 * collects the text, so the tests also show that a failure is reported and not thrown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ContextMenuFacts, MenuItem, PermissionDetails } from '../../../src/engine/contract.js';
import { type ContextMenuActions, contextMenuItems } from '../../../src/shell/window/context-menu.js';
import {
  isAudioCaptureCheck,
  isAudioCapturePermission,
  spellCheckerLanguage,
} from '../../../src/shell/window/permissions.js';
import { installShortcuts } from '../../../src/shell/window/shortcuts.js';
import {
  percentToZoomLevel,
  restorePersistedZoomLevel,
  setAndPersistZoomLevel,
  zoomLevelToPercent,
} from '../../../src/shell/window/zoom.js';
import { FakeWindow } from './fake-window.js';

const BOUNDS = { x: 0, y: 0, width: 1000, height: 700 };

test('The context menu fits what lies under the pointer', async () => {
  // The base that each case overrides. The selection is a single space, which counts as no
  // selection: canCopy is true, yet the plain case offers only selectAll.
  const nothing = {
    x: 0,
    y: 0,
    selectionText: ' ',
    mediaType: 'none',
    srcURL: '',
    linkURL: '',
    isEditable: false,
    editFlags: { canCut: false, canCopy: true, canPaste: true, canSelectAll: true },
    misspelledWord: '',
    dictionarySuggestions: [],
  };
  const done: string[] = [];
  const actions = {
    openExternalUrl: (url: string) => done.push(`open ${url}`),
    // Rejects on purpose, to show that a failed copy ends in the log and not in an unhandled
    // rejection.
    copyImageFromUrl: async () => {
      throw new Error('no image');
    },
    saveImageFromUrl: async () => true,
    copyText: (text: string) => done.push(`copy ${text}`),
    replaceMisspelling: (word: string) => done.push(`replace ${word}`),
    addToDictionary: (word: string) => done.push(`learn ${word}`),
    log: (text: string) => done.push(text),
  } as ContextMenuActions;
  const itemsFor = (facts: Partial<ContextMenuFacts>) => contextMenuItems({ ...nothing, ...facts }, actions);
  // Flattens a menu to short strings: a separator becomes a dash, an item its label or else its
  // role, and a disabled item gets an exclamation mark. So cut! below is the cut role with canCut
  // false.
  const names = (items: MenuItem[]) =>
    items.map(
      (item) => `${item.type === 'separator' ? '-' : (item.label ?? item.role)}${item.enabled === false ? '!' : ''}`,
    );
  const image = ['Open Image', 'Copy Image', 'Copy Image Address', 'Save Image As...'];
  const edit = ['cut!', 'copy', 'paste', '-', 'selectAll'];
  const words = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'];
  // Groups are split by separators, with none at the start or the end. Of the eight suggestions
  // five are shown. A misspelled word adds nothing when there are no suggestions or the field
  // cannot be edited, and an image with a data: address cannot be opened but can still be copied
  // and saved.
  const cases: [Partial<ContextMenuFacts>, string[]][] = [
    [{}, ['selectAll']],
    [{ selectionText: 'word' }, ['copy']],
    [{ mediaType: 'image', srcURL: 'data:image/png,' }, ['Open Image!', ...image.slice(1)]],
    [
      { mediaType: 'image', srcURL: 'https://a/i.png', linkURL: 'https://a/' },
      [...image, '-', 'Open Link', 'Copy Link'],
    ],
    [
      { isEditable: true, misspelledWord: 'wrod', dictionarySuggestions: words },
      [...words.slice(0, 5), '-', 'Add to dictionary', '-', ...edit],
    ],
    [{ isEditable: true, misspelledWord: 'wrod' }, edit],
    [{ misspelledWord: 'wrod', dictionarySuggestions: words }, ['selectAll']],
  ];
  for (const [facts, expected] of cases) assert.deepEqual(names(itemsFor(facts)), expected);

  itemsFor({ mediaType: 'image', srcURL: 'https://a/i.png' })[1]?.click?.();
  itemsFor({ isEditable: true, misspelledWord: 'wrod', dictionarySuggestions: words })[0]?.click?.();
  // The rejected copy is reported only after its promise settles, so its line follows the
  // replacement although it was clicked first.
  await new Promise(setImmediate);
  assert.deepEqual(done, ['replace a', 'Copy image failed: no image']);
});

test('The microphone is granted, and nothing that could see', () => {
  // Absent or empty mediaTypes pass as audio. One video entry refuses the whole request, even with
  // audio beside it.
  const requests: [permission: string, details: PermissionDetails | undefined, granted: boolean][] = [
    ['audioCapture', undefined, true],
    ['media', undefined, true],
    ['media', { mediaTypes: [] }, true],
    ['media', { mediaTypes: ['audio'] }, true],
    ['media', { mediaTypes: ['audio', 'video'] }, false],
    ['media', { mediaTypes: ['video'] }, false],
    ['notifications', undefined, false],
  ];
  for (const [permission, details, granted] of requests) {
    assert.equal(isAudioCapturePermission(permission, details), granted, `${permission} ${details?.mediaTypes}`);
  }
  // A check carries a single mediaType where a request carries a list; here too a missing one
  // passes.
  assert.equal(isAudioCaptureCheck('media', {}), true);
  assert.equal(isAudioCaptureCheck('media', { mediaType: 'audio' }), true);
  assert.equal(isAudioCaptureCheck('media', { mediaType: 'video' }), false);
  assert.equal(isAudioCaptureCheck('notifications', {}), false);
});

test('The spell checker speaks the nearest language on offer', () => {
  assert.equal(spellCheckerLanguage('de-AT', ['de', 'en-US']), 'de');
  assert.equal(spellCheckerLanguage('', ['en-US', 'fr']), 'en-US');
  // The fallback is en-US even when the list does not offer it.
  assert.equal(spellCheckerLanguage('fr-FR', ['de']), 'en-US');
});

test('Zoom levels and percents meet at both ends of the scale', () => {
  // The percent is 100 times 1.2 to the power of the level, rounded: 0.5 gives 109.5 and so 110.
  // Levels are held between -9 and 9, so 20 reads like 9.
  for (const [level, percent] of [
    [0, 100],
    [1, 120],
    [-1, 83],
    [0.5, 110],
    [9, 516],
    [-9, 19],
    [20, 516],
  ] as const) {
    assert.equal(zoomLevelToPercent(level), percent);
  }
  // Zero, negative and NaN percents have no logarithm to use and give level 0. The far ends are
  // clamped: 1000 percent would be about level 12.6 and becomes 9.
  for (const [percent, level] of [
    [100, 0],
    [0, 0],
    [-5, 0],
    [Number.NaN, 0],
    [1000, 9],
    [10, -9],
  ] as const) {
    assert.equal(percentToZoomLevel(percent), level);
  }
  // 125 percent is about level 1.22. The level must keep its fraction, since a whole level 1 would
  // come back as 120.
  assert.equal(zoomLevelToPercent(percentToZoomLevel(125)), 125);
});

test('A changed zoom is told and stored; a restored one is silent and never breaks on what was stored', async () => {
  const { webContents: page, asWindow } = new FakeWindow(BOUNDS);
  const log: string[] = [];
  // 8.95 plus 0.1 passes the upper end, so the page, the message and the stored text must all show
  // the clamped 9.
  page.zoomLevel = 8.95;
  setAndPersistZoomLevel(asWindow, page.zoomLevel + 0.1, (text) => log.push(text));
  assert.equal(page.zoomLevel, 9);
  assert.deepEqual(page.sent, [['quor:zoom:changed', { level: 9, percent: 516 }]]);
  assert.match(page.scripts[0]!, /"quor:desktop:zoomLevel", "9"/);

  // From here the script result plays the stored value. Text that is no number sets the level back
  // from 9 to 0 without a log line; only the rejected script below is logged.
  page.executeJavaScript = async () => 'wide';
  await restorePersistedZoomLevel(asWindow, (text) => log.push(text));
  assert.equal(page.zoomLevel, 0);
  page.executeJavaScript = async () => '-2.5';
  await restorePersistedZoomLevel(asWindow, (text) => log.push(text));
  assert.equal(page.zoomLevel, -2.5);
  page.executeJavaScript = async () => {
    throw new Error('gone');
  };
  await restorePersistedZoomLevel(asWindow, (text) => log.push(text));
  assert.deepEqual([page.sent.length, log], [1, ['[zoom] restore failed: gone']]);
});

test('Keys act once for each press, and are kept from the page only when they act', () => {
  const window = new FakeWindow(BOUNDS);
  const page = window.webContents;
  const state = { preview: false, closed: 0 };
  installShortcuts(window.asWindow, {
    isPreviewActive: () => state.preview,
    closePreview: () => {
      state.closed++;
    },
    log: () => {},
    platform: 'linux',
  });
  const control = { control: true };
  assert.equal(page.press('w', control), false);
  state.preview = true;
  assert.equal(page.press('W', control), true);
  // A repeat from a held key is still kept from the page, but closes nothing: closed stays at 1.
  assert.equal(page.press('w', { ...control, isAutoRepeat: true }), true);
  assert.equal(page.press('w', { ...control, shift: true }), false);
  assert.equal(page.press('w', { meta: true }), false);
  assert.equal(state.closed, 1);

  assert.equal(page.press('=', control), true);
  assert.equal(page.press('=', { ...control, type: 'keyUp' }), false);
  assert.equal(page.press('=', { ...control, alt: true }), false);
  // Still a single step of 0.1, so neither the key release nor the press with alt has zoomed.
  assert.equal(page.zoomLevel, 0.1);
  page.press('0', control);
  assert.equal(page.zoomLevel, 0);

  page.press('F12');
  // Both keys drive the same toggle: F12 opens the tools, and this one closes them again.
  page.press('I', { control: true, shift: true });
  assert.deepEqual(page.calls, ['openDevTools', 'closeDevTools']);
});
