import type { Browser } from '../browser.js';
import { askAboutKey } from '../input/held-keys.js';
import type { PlaceInWindow } from '../input/watch-input.page.js';
import { toOuter } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createCancellableEvent, createEvent } from '../protocol/emitter.js';
import type { Page } from './page.js';
import type { WorldReport } from './world.page.js';

export interface ReportSource {
  session: ProtocolSession;
  contextId: number;
  /** It comes from the page's own document or a frame of the same site. */
  isRoot: boolean;
}

/** Passes on what the engine's scripts tell from inside a page. */
export function hearWorld(page: Page, browser: Browser, report: WorldReport, source: ReportSource): void {
  if (report.report === 'title') page.navigationEvents.titleChanged(report.title);
  else if (report.report === 'icons') page.navigationEvents.iconsChanged(report.urls.map(toOuter));
  else if (report.report === 'menu') {
    askForMenu(page, browser, report).catch(() => {
      // The window has gone, and nobody waits for its menu.
    });
  } else if (report.report === 'focus') {
    page.input.focusMoved(source.isRoot ? null : source.session);
    browser.keyboard.claimedBy(page);
  } else if (report.report === 'press') {
    page.input.glass.pressSeen();
    browser.keyboard.pressed(page, report, source);
    tellUserInput(page, 'press');
  } else if (report.report === 'release') {
    if (!browser.keyboard.isReleasedIn(page) && page.input.isNewDocument) tellUserInput(page, 'press');
    page.input.glass.releaseSeen(report.at);
    page.input.lostFocus.regain();
    if (browser.keyboard.owner === page) browser.keyboard.released();
  } else if (report.report === 'rest') {
    placeInHost(browser, report.place).then(
      (place) => page.input.glass.restSeen(report, place),
      () => {
        // The window has gone, and its pointer with it.
      },
    );
  } else if (report.report === 'typing') {
    if (page.input.keys.take(report.key)) return;
    if (browser.keyboard.owner === page) browser.keyboard.heard(report, source);
    else if (browser.keyboard.heardElsewhere(report, source)) return;
    tellUserInput(page, 'key');
  } else if (report.report === 'key-release') {
    const isKnown = page.input.keys.take(report.key, true) || browser.keyboard.comesFromElsewhere(report.code, page);
    if (!isKnown && page.input.isNewDocument) tellUserInput(page, 'key');
  } else {
    askAboutKey(page, report, source).catch(() => {
      // The document has gone, and the key with it.
    });
  }
}

/** The person acts in the page. */
export function tellUserInput(page: Page, kind: 'press' | 'key'): void {
  const event = createCancellableEvent();
  page.emit('user-input', event, kind);
  if (event.defaultPrevented) page.input.claim();
}

/** The window's border is alike on all sides but the upper one, where the title bar is. */
async function placeInHost({ host }: Browser, place: PlaceInWindow): Promise<{ x: number; y: number }> {
  const { width, height } = (await host.ask('size')) as { width: number; height: number };
  const border = (place.width - width) / 2;
  return { x: place.x - border, y: place.y - (place.height - height - border) };
}

/** The frame in question knows its place on the screen, but not in the page. */
async function askForMenu(
  page: Page,
  browser: Browser,
  { facts, place }: Extract<WorldReport, { report: 'menu' }>,
): Promise<void> {
  const pointer = await placeInHost(browser, place);
  browser.pointer = pointer;
  const origin = page.surface.fills ? { x: 0, y: 0 } : page.surface.bounds;
  const x = Math.round((pointer.x - origin.x) / page.getZoomFactor());
  const y = Math.round((pointer.y - origin.y) / page.getZoomFactor());
  if (!page.isDestroyed())
    page.emit('context-menu', createEvent(), {
      ...facts,
      srcURL: toOuter(facts.srcURL),
      linkURL: toOuter(facts.linkURL),
      x,
      y,
    });
}
