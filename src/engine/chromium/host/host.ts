import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { disableBrowserKeys } from '../input/browser-keys.page.js';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import { callText, evaluate } from '../protocol/page-script.js';
import { fileChooser } from './file-chooser.page.js';
import { glasses } from './glass.page.js';
import { type HostOrder, type HostReport, hostPage, type ViewStyle } from './host.page.js';
import { type Overlay, overlay } from './overlay.page.js';
import { OVERLAY_STYLE } from './overlay-style.js';

/** Fixed, so that an installed profile finds the same app again: 32 bytes of the kind for apps under development. */
export const HOST_ORIGIN = 'isolated-app://pdbvoymds75yb7dqkgtjwut7kw4kymyoft7hqtv6zk7xppr34r6qaaac';
const APP_ID = `${HOST_ORIGIN}/`;
/** What Chromium makes of the address above. */
const INSTALLED_ID = 'ceklgiafgihkgikhipkdhknjhmmdenlp';
/** A window that Chromium was told to open and that isn't there by then may never come: the profile may have lost the app. */
const OPENING_LIMIT_MS = 5000;
const BINDING = 'quorHostReport';
/** Where the host page's members are. */
export const HOST = 'quorHost';
const DRAWINGS = 'quorDrawings';

type HostMembers = ReturnType<typeof hostPage>;
type Drawings = Pick<Overlay, 'box' | 'menu' | 'closeMenu'> & ReturnType<typeof fileChooser>;

export interface ViewOwner {
  report(report: HostReport): void;
}

/** One top-level window of Chromium: a page of the engine's own that holds views as frames. */
export class Host {
  readonly session: ProtocolSession;
  readonly targetId: string;
  /** Nobody has the keyboard: Tab has led out of a view, or what was drawn above them has gone. */
  onLeft = () => {};
  /** Nobody has it, and nobody would get it. */
  onAstray = () => {};
  #orders: HostOrder[] = [];
  #seenThrough = 0;
  #drawings: Promise<unknown> | null = null;
  readonly #owners = new Map<number, ViewOwner>();

  private constructor(session: ProtocolSession, targetId: string) {
    this.session = session;
    this.targetId = targetId;
  }

  /** `isOpening` tells that Chromium was started with the window to open; `first` is what the page begins with. */
  static async open(connection: Connection, isOpening: boolean, first: HostOrder[] = []): Promise<Host> {
    const { root } = connection;
    let timer: NodeJS.Timeout | undefined;
    const targetId = await new Promise<string>((resolve, reject) => {
      root.on('Target.targetCreated', ({ targetInfo: { type, url, targetId: id } }) => {
        // A window's page turns from "page" to "app" while it loads.
        if ((type === 'app' || type === 'page') && url.startsWith(APP_ID)) resolve(id);
      });
      root.post('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }, { type: 'app' }] });
      const install = () => launch(root).catch(reject);
      if (!isOpening) install();
      // A Chromium that is only slow would open a second window.
      else
        timer = setTimeout(
          () => root.send('PWA.getOsAppState', { manifestId: APP_ID }).catch(install),
          OPENING_LIMIT_MS,
        );
    });
    clearTimeout(timer);
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const host = new Host(connection.session(sessionId), targetId);
    await host.#prepare(first);
    return host;
  }

  async #prepare(first: HostOrder[]): Promise<void> {
    const { session } = this;
    const loaded = new Promise<void>((resolve) => {
      session.on('Runtime.executionContextCreated', ({ context }) => {
        if (context.origin.startsWith('isolated-app:') && context.auxData?.frameId === this.targetId) resolve();
      });
    });
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === BINDING) this.#receive(JSON.parse(payload) as HostReport);
    });
    session.post('Runtime.addBinding', { name: BINDING });
    session.post('Page.enable');
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: `${callText(disableBrowserKeys)}; ${callText(hostPage, BINDING, HOST, first, glasses)}`,
      runImmediately: true,
    });
    await session.send('Runtime.enable');
    await loaded;
  }

  order(order: HostOrder): void {
    this.#orders.push(order);
    // Whatever one turn of the shell orders is carried out, and painted, together.
    if (this.#orders.length === 1) queueMicrotask(() => this.#flush());
  }

  /** Its target is to come, under the address of its start. */
  createView(view: number, partition: string, style: ViewStyle, start: string, owner: ViewOwner): void {
    this.#owners.set(view, owner);
    this.order({ order: 'create', view, partition, style, start });
  }

  /** Hands a view over to a page of its own. */
  ownView(view: number, owner: ViewOwner): void {
    this.#owners.set(view, owner);
  }

  adoptPopup(
    view: number,
    partition: string,
    style: ViewStyle,
    { number: popup, path }: { number: number; path: string },
    owner: ViewOwner,
  ): void {
    this.#owners.set(view, owner);
    this.order({ order: 'adopt', view, partition, style, popup, path });
  }

  removeView(view: number): void {
    this.#owners.delete(view);
    this.order({ order: 'remove', view });
  }

  /** Chromium draws nothing of a page that others cover wholly, unless they are not quite opaque. */
  seeThrough(change: 1 | -1): void {
    const before = this.#seenThrough;
    this.#seenThrough += change;
    if (!before !== !this.#seenThrough) this.ask('seeThrough', this.#seenThrough > 0).catch(() => {});
  }

  /** Draws above all views and answers what the user did. */
  draw<Name extends keyof Drawings>(name: Name, ...args: Parameters<Drawings[Name]>): ReturnType<Drawings[Name]> {
    this.#drawings ??= this.#evaluate(`{
      const drawn = ${callText(overlay, OVERLAY_STYLE, HOST)};
      globalThis.${DRAWINGS} = { ...drawn, ...(${fileChooser})(drawn) };
    }`);
    const answer = this.#drawings.then(() => this.#evaluate(`${DRAWINGS}.${name}(...${JSON.stringify(args)})`));
    return answer as ReturnType<Drawings[Name]>;
  }

  /** Calls one of the host page's members after all that was ordered before. */
  async ask<Name extends keyof HostMembers>(name: Name, ...args: Parameters<HostMembers[Name]>): Promise<unknown> {
    this.#flush();
    return this.#evaluate(`${HOST}.${name}(...${JSON.stringify(args)})`);
  }

  #flush(): void {
    if (!this.#orders.length) return;
    const orders = JSON.stringify(this.#orders);
    this.#orders = [];
    this.#evaluate(`${HOST}.carryOut(${orders})`).catch(() => {
      // The window has gone, and its views with it; each page reports that itself.
    });
  }

  #evaluate(expression: string): Promise<unknown> {
    return evaluate(this.session, expression);
  }

  #receive(report: HostReport): void {
    if (report.report === 'left') {
      this.onLeft();
      return;
    }
    if (report.report === 'astray') {
      this.onAstray();
      return;
    }
    this.#owners.get(report.view)?.report(report);
  }
}

async function launch(root: ProtocolSession): Promise<void> {
  const app = { manifestId: APP_ID, installUrlOrBundleUrl: 'http://shell.localhost/' };
  await root.send('PWA.install', app).catch((error: Error) => {
    if (!error.message.includes('already installed')) throw error;
  });
  await root.send('PWA.launch', { manifestId: APP_ID });
}

/** Opens the window with Chromium itself, which is quicker, in a profile that knows the app. */
export function openingSwitch(userData: string): string | null {
  const known = join(userData, 'Default', 'Web Applications', 'Manifest Resources', INSTALLED_ID);
  return existsSync(known) ? `--app-id=${INSTALLED_ID}` : null;
}
