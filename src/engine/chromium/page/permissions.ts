import { randomBytes } from 'node:crypto';
import type { PermissionDetails } from '../../contract.js';
import type { Browser } from '../browser.js';
import { HOST_ORIGIN } from '../host/host.js';
import type { HostReport } from '../host/host.page.js';
import { toInner, toOuter } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText } from '../protocol/page-script.js';
import { keepDialogsShort } from './dialog.page.js';
import type { Page } from './page.js';
import { askFirst, passQuestions } from './permissions.page.js';

/** Chromium's names, and how the handlers are asked for each. */
const KINDS: { name: string; permission: string; mediaType?: 'audio' | 'video' }[] = [
  { name: 'microphone', permission: 'media', mediaType: 'audio' },
  { name: 'camera', permission: 'media', mediaType: 'video' },
  { name: 'geolocation', permission: 'geolocation' },
  { name: 'notifications', permission: 'notifications' },
  { name: 'clipboard-read', permission: 'clipboard-read' },
  { name: 'clipboard-write', permission: 'clipboard-sanitized-write' },
  { name: 'midi', permission: 'midi' },
];
const BINDING = 'quorPermission';
/** In characters, of each text of a dialog. */
const LONGEST_TEXT = 10_000;

interface Question {
  question: number;
  permission: string;
  mediaTypes: ('audio' | 'video')[];
  /** That of a service worker, which needs no permission, but whose request is to be asked about. */
  script?: string;
  url: string;
  isMainFrame: boolean;
}

/**
 * Nothing is granted unless the handlers of the page's partition say so. Chromium grants to an origin, whatever the
 * partition, so an origin gets only what the handlers of all its pages agree on.
 */
export class Permissions {
  readonly #browser: Browser;
  /** Names the events between the two worlds of a document; no page can guess it. */
  readonly #channel = `quor-${randomBytes(12).toString('hex')}`;
  /** "name origin" of everything that Chromium has been told to grant. */
  readonly #granted = new Set<string>();
  /** Pages that may have the devices that they have just asked for. */
  readonly #devicesAllowed = new WeakSet<Page>();

  constructor(browser: Browser) {
    this.#browser = browser;
  }

  /** The shell's own page talks to the backend on this machine, which Chromium keeps other pages from. */
  letReachLocalServers(url: string): void {
    const origin = originOf(url);
    if (!origin) return;
    const permission = { name: 'loopback-network' };
    this.#browser.connection.root.post('Browser.setPermission', { permission, setting: 'granted', origin });
  }

  watch(page: Page): void {
    page.on('did-navigate', (_event, url) => {
      const origin = originOf(url);
      if (!origin) return;
      this.#apply(origin, (each, kind) => isChecked(each, kind, origin)).catch(() => {
        // Chromium has ended.
      });
    });
  }

  /** For each session on a page or on a frame in it; `world` is the engine's own there. */
  install(page: Page, session: ProtocolSession, world: string): void {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name !== BINDING) return;
      const question = JSON.parse(payload) as Question;
      const answer = (isRefused: boolean) =>
        session.post('Runtime.evaluate', { expression: `quorAnswer(${question.question}, ${isRefused})`, contextId });
      // Whatever went wrong, the page's call then meets a refusal.
      const goOn = () => answer(false);
      if (question.script === undefined) this.#decide(page, question).then(goOn, goOn);
      else page.partition.beforeRequest({ url: toOuter(question.script), resourceType: 'other' }, answer);
    });
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: world });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: callText(passQuestions, BINDING, this.#channel),
      worldName: world,
    });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: `${callText(askFirst, this.#channel)}; ${callText(keepDialogsShort, LONGEST_TEXT)}`,
    });
  }

  /** What Chromium asks for a frame. Downloads have a decision of their own. */
  requested(page: Page, { request, permission, url }: Extract<HostReport, { report: 'permission' }>): void {
    const answer = (granted: boolean) => {
      this.#browser.host.ask('answerPermission', request, granted).catch(() => {
        // The window has gone, and the page with it.
      });
    };
    // The file system is one that only the site itself has, as part of its storage.
    if (permission === 'filesystem') answer(true);
    else if (permission === 'download') this.#letDownload(page, url, answer);
    // Chromium doesn't say which devices; the page's own question has.
    else if (permission === 'media') answer(this.#devicesAllowed.delete(page));
    // A handler that fails has granted nothing.
    else ask(page, permission, { requestingUrl: toOuter(url) }).then(answer, () => answer(false));
  }

  /** Once the page has left its document, Chromium tells nobody of the request itself. */
  #letDownload(page: Page, url: string, answer: (granted: boolean) => void): void {
    if (!/^http/.test(url)) {
      answer(true);
      return;
    }
    page.partition.beforeRequest({ url: toOuter(url), resourceType: 'other' }, (isCancelled) => {
      const isGranted = !isCancelled && !page.isDestroyed();
      if (isGranted) this.#browser.comingDownloads.granted(page, url);
      answer(isGranted);
    });
  }

  /** Resolves when Chromium knows the answer, so that the page's own call can go on and meet it. */
  async #decide(page: Page, { permission, mediaTypes, url, isMainFrame }: Question): Promise<void> {
    const origin = originOf(url);
    const details: PermissionDetails = { requestingUrl: toOuter(url), isMainFrame };
    if (permission === 'media') details.mediaTypes = mediaTypes;
    const granted = await ask(page, permission, details);
    if (!origin) return;
    if (permission === 'media') {
      if (granted) this.#devicesAllowed.add(page);
      // A frame can't have more than the page that holds it, which has no use for devices of its own.
      await Promise.all([
        this.#set('microphone', HOST_ORIGIN, granted && mediaTypes.includes('audio')),
        this.#set('camera', HOST_ORIGIN, granted && mediaTypes.includes('video')),
      ]);
    }
    const isAsked = (kind: (typeof KINDS)[number]) =>
      kind.permission === permission && (!kind.mediaType || mediaTypes.includes(kind.mediaType));
    await this.#apply(origin, (each, kind) =>
      each === page && isAsked(kind) ? granted : isChecked(each, kind, origin),
    );
  }

  async #apply(origin: string, isAllowed: (page: Page, kind: (typeof KINDS)[number]) => boolean): Promise<void> {
    const pages = [...this.#browser.pages.values()].filter((page) => originOf(page.getURL()) === origin);
    await Promise.all(
      KINDS.map((kind) =>
        this.#set(kind.name, origin, pages.length > 0 && pages.every((page) => isAllowed(page, kind))),
      ),
    );
  }

  async #set(name: string, origin: string, isGranted: boolean): Promise<void> {
    const key = `${name} ${origin}`;
    if (isGranted === this.#granted.has(key)) return;
    if (isGranted) this.#granted.add(key);
    else this.#granted.delete(key);
    const setting = isGranted ? 'granted' : 'denied';
    await this.#browser.connection.root.send('Browser.setPermission', { permission: { name }, setting, origin });
  }
}

function ask(page: Page, permission: string, details: PermissionDetails): Promise<boolean> {
  const handler = page.partition.permissionRequest;
  if (!handler) return Promise.resolve(false);
  return new Promise((resolve) => handler(page, permission, (granted) => resolve(granted === true), details));
}

function isChecked(page: Page, { permission, mediaType }: (typeof KINDS)[number], origin: string): boolean {
  const details: PermissionDetails = mediaType ? { mediaType } : {};
  return page.partition.permissionCheck?.(page, permission, toOuter(`${origin}/`), details) === true;
}

/** As Chromium knows it; empty for a document without one. */
function originOf(url: string): string {
  const inner = toInner(url);
  const origin = URL.canParse(inner) ? new URL(inner).origin : 'null';
  return origin === 'null' ? '' : origin;
}
