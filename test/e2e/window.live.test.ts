/*
 * Checks the size and place of the real window on a virtual display with a window manager, as the
 * profile changes between the login card and the workspace. The page is asked through the shell,
 * while `xdotool` moves the window and reads its edges from outside. All tests share one display,
 * home and shell and run in order: the first finds the card that the shell starts with, and the
 * later ones build on the workspace left to them.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { missing, startDisplay, type VirtualDisplay } from '../harness/display.js';
import { type RunningShell, startShell } from '../harness/shell.js';
import { until } from '../harness/until.js';

const options = { skip: missing('Xvfb', 'openbox', 'xdotool') };
const SCREEN = { width: 1280, height: 800 };

let display: VirtualDisplay;
let home: string;
let shell: RunningShell;

before(async () => {
  // The skip option belongs to the tests alone, so both hooks check it themselves.
  if (options.skip) return;
  display = await startDisplay({ windowManager: true, ...SCREEN });
  home = mkdtempSync(join(tmpdir(), 'quor-window-'));
  const ui = join(home, 'ui');
  mkdirSync(ui);
  writeFileSync(join(ui, 'index.html'), '<!doctype html><title>UI</title>The page');
  shell = await startShell({ home, ui, headed: true, env: { DISPLAY: display.name }, withoutBackend: true });
});
after(async () => {
  if (options.skip) return;
  assert.equal(await shell?.stop(), 0);
  await display.stop();
  rmSync(home, { recursive: true });
});

const tool = (...args: string[]) =>
  execFileSync('xdotool', args, { env: { ...process.env, DISPLAY: display.name }, encoding: 'utf8' });
/** Looked for only once: a search fails when any window goes meanwhile. */
let found = '';
const id = () => {
  found ||= tool('search', '--classname', 'crx_').trim();
  return found;
};

/** Edges of the real window, its title bar included. */
function real() {
  // The lookbehind keeps only the values of the four wanted lines. X=40, Y=30, WIDTH=1008 and
  // HEIGHT=732 become a right edge of 1048 and a bottom edge of 762.
  const [x, y, width, height] = tool('getwindowgeometry', '--shell', id())
    .match(/(?<=^(?:X|Y|WIDTH|HEIGHT)=).*$/gm)!
    .map(Number) as [number, number, number, number];
  return { x, y, right: x + width, bottom: y + height };
}

const isAt = (what: string, isSo: (place: ReturnType<typeof real>) => boolean) => until(what, () => isSo(real()), real);
const profile = (name: 'login' | 'workspace') =>
  shell.ui.evaluate<{ ok: boolean }>(`quorDesktop.windowControls.setProfile('${name}')`);
/**
 * In the middle both margins are equal, so the left and right edges add up to the screen's width:
 * 400 and 880 make 1280. The sum may be off by 2, which is one pixel of displacement.
 */
const isCentredCard = ({ x, y, right, bottom }: ReturnType<typeof real>) =>
  Math.abs(x + right - SCREEN.width) <= 2 && Math.abs(y + bottom - SCREEN.height) <= 2 && right - x < 520;

test('the card lies in the middle, and the workspace fits on the screen', options, async () => {
  await isAt('the card lies in the middle', isCentredCard);
  assert.equal((await profile('workspace')).ok, true);
  await isAt('the workspace lies on the screen', (place) => {
    return place.x >= 0 && place.y >= 0 && place.right <= SCREEN.width && place.bottom === SCREEN.height;
  });
  // This is the page's width. The window around it is 1228 wide, as a later test checks, so the
  // frame takes 8 pixels.
  assert.equal(await shell.ui.evaluate('innerWidth'), 1220);
});

test('a card can not be maximised', options, async () => {
  await profile('login');
  await isAt('the card lies in the middle', isCentredCard);
  const { x, y } = real();
  // The page notes its greatest width itself, since polling could miss a width that is soon gone.
  await shell.ui.evaluate('widest = 0; onresize = () => { widest = Math.max(widest, innerWidth) }');
  // A double click on the title bar, 15 pixels below the window's upper edge. The place was read
  // after the card had settled, or the clicks could miss it.
  tool('mousemove', String(x + 200), String(y + 15), 'click', '--repeat', '2', '--delay', '50', '1');
  // It lasts only a moment.
  await until('the card has been maximised', () => shell.ui.evaluate(`widest === ${SCREEN.width}`));
  await isAt('the card is itself again', isCentredCard);
  await profile('workspace');
  await isAt('the workspace is there', ({ x, right }) => right - x === 1228);
});

test('a profile that changes while the window is an icon leaves the workspace where it was', options, async () => {
  const file = join(home, 'desktop-workspace-window.json');
  const saved = () => JSON.parse(readFileSync(file, 'utf8'));
  // The tool sets the outer size, while the file holds the page's: 1008 less the 8 pixels of the
  // frame is the saved 1000.
  tool('windowsize', id(), '1008', '732', 'windowmove', id(), '40', '30');
  await until('the place is saved', () => saved().x === 40 && saved().width === 1000, saved);
  const place = saved();
  const isBack = ({ x, y, right, bottom }: ReturnType<typeof real>) =>
    [x, y, right, bottom].join() === [40, 30, 1048, 762].join();
  await isAt('the workspace is in its place', isBack);

  // The rounds build on each other: the first goes to the card and back while hidden, the second
  // ends with the card, and the third starts from it.
  for (const names of [['login', 'workspace'], ['login'], ['workspace']] as const) {
    tool('windowminimize', id());
    const isIcon = async () => !(await shell.platform.ask('state')).visible;
    await until('the window is an icon', isIcon);
    for (const name of names) await profile(name);
    tool('windowactivate', id());
    await until('the window is back', async () => !(await isIcon()));
    await isAt(names.join(), names.at(-1) === 'login' ? isCentredCard : isBack);
    // The card's place must never be saved as that of the workspace, whichever profile came last.
    assert.deepEqual(saved(), place);
  }
});
