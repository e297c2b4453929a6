import type { Protocol } from 'devtools-protocol';
import type { TestSettings } from '../contract.js';
import type { Host } from './host/host.js';
import { type HostWindow, paintUnseen } from './host/host-window.js';
import { SpareViews } from './host/spare-views.js';
import { Keyboard } from './input/keyboard.js';
import type { Ipc } from './page/ipc.js';
import type { Page } from './page/page.js';
import { Permissions } from './page/permissions.js';
import { Popups } from './page/popups.js';
import { ComingDownloads } from './partition/coming-downloads.js';
import { Downloads } from './partition/downloads.js';
import type { Partition } from './partition/partition.js';
import { askAboutStray, askHook } from './partition/request-hook.js';
import type { Requests } from './partition/requests.js';
import { FIRST_VIEW, viewStartingAt } from './protocol/addresses.js';
import type { Connection } from './protocol/connection.js';
import { evaluate } from './protocol/page-script.js';
import type { Launched } from './start/launch.js';

export interface BrowserOptions {
  userData: string;
  headless: boolean;
  settings: TestSettings;
  ipc: Ipc;
  partition(name: string): Partition;
  /** Null when the user doesn't want the file after all. */
  askWhereToSave(name: string): Promise<string | null>;
}

/** Who takes a new frame's target. */
interface ViewLink {
  /** Called when its process is only about to start, if that is known by then. */
  meet(targetId: string): void;
  attach(targetId: string): void;
}

/** What the engine's parts share once Chromium runs. */
export class Browser {
  readonly connection: Connection;
  readonly host: Host;
  readonly window: HostWindow;
  readonly requests: Requests;
  readonly guarded: Promise<void>;
  readonly strayGuarded: Promise<void>;
  readonly popups: Popups;
  readonly permissions: Permissions;
  readonly spareViews = new SpareViews(this);
  readonly comingDownloads = new ComingDownloads();
  readonly userAgent: string;
  readonly clientHints: Launched['clientHints'];
  readonly options: BrowserOptions;
  /** Living pages, by their target. */
  readonly pages = new Map<string, Page>();
  readonly keyboard: Keyboard;
  /** Where the last context menu was asked for, in the window. */
  pointer = { x: 0, y: 0 };
  readonly #newViews = new Map<number, ViewLink>();
  /** The targets of frames whose process is only about to start. */
  readonly #startingViews = new Map<number, string>();
  /** Those of the frames that began lately. */
  readonly #viewTargets: Map<number, string>;
  #lastId = FIRST_VIEW;

  constructor(launched: Launched, options: BrowserOptions) {
    this.options = options;
    this.connection = launched.chromium.connection;
    this.host = launched.host;
    this.window = launched.window;
    this.userAgent = launched.userAgent;
    this.clientHints = launched.clientHints;
    this.requests = launched.requests;
    this.guarded = launched.guarded;
    this.strayGuarded = launched.strayGuarded;
    launched.gate.decide = this.#noting(
      askHook({
        pages: this.pages,
        partition: options.partition,
        beforeUpload: (targetId, isForm) => {
          this.popups.begin(targetId);
          this.requests.stopPausing(targetId, isForm);
        },
      }),
    );
    launched.strays.decide = this.#noting(askAboutStray(this.requests.frames));
    this.#viewTargets = launched.viewTargets;
    this.keyboard = new Keyboard(this, launched.server);
    this.popups = new Popups(this, launched.server);
    this.permissions = new Permissions(this);
    new Downloads(this);
    this.#follow();
  }

  nextId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  /** Hands over the target of a frame, unless somebody else asks before it is there. */
  onViewTarget(view: number, link: ViewLink): void {
    const known = this.#viewTargets.get(view);
    const starting = this.#startingViews.get(view);
    if (known) link.attach(known);
    else this.#newViews.set(view, link);
    if (!known && starting) link.meet(starting);
  }

  /**
   * The number under which a view's next frame begins. Chromium can still tell of the target of the one before, which goes
   * with it.
   */
  renumber(link: ViewLink): number {
    for (const [view, waiting] of this.#newViews) if (waiting === link) this.#newViews.delete(view);
    const view = this.nextId();
    this.onViewTarget(view, link);
    return view;
  }

  /** Decides about requests, and notes which downloads are among them. */
  #noting<Request extends { url: string }, Answer>(decide: (request: Request, answer: Answer) => void) {
    return (request: Request, answer: Answer): void => {
      this.comingDownloads.requested(request.url);
      decide(request, answer);
    };
  }

  #follow(): void {
    const { root } = this.connection;
    this.window.onMinimized = (isMinimized) => {
      paintUnseen(this.host.session, isMinimized);
      for (const page of this.pages.values()) page.inputFocus.windowChanged();
    };
    this.window.onZoomed = () => {
      for (const page of this.pages.values()) page.setZoomFactor(page.getZoomFactor());
    };
    root.on('Target.targetCreated', ({ targetInfo }) => {
      this.#seen(targetInfo);
      this.popups.targetCreated(targetInfo);
      if (targetInfo.type.endsWith('worker')) this.requests.workers.add(targetInfo);
    });
    root.on('Target.targetInfoChanged', ({ targetInfo }) => this.#seen(targetInfo));
    root.on('Target.targetDestroyed', ({ targetId }) => {
      const destroy = () => this.pages.get(targetId)?.destroy();
      // A host page that crashes takes its views along, which is told before its own end. Nobody has closed them.
      if (this.pages.has(targetId)) evaluate(this.host.session, '0').then(destroy, destroy);
      this.requests.removeTarget(targetId);
      for (const views of [this.#viewTargets, this.#startingViews]) {
        for (const [view, target] of views) if (target === targetId) views.delete(view);
      }
    });
    root.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.requests.targetCrashed(targetId);
      this.pages.get(targetId)?.processGone(status, errorCode);
    });
    this.requests.onStart = (view, targetId, isReady) => {
      if (isReady) {
        this.#begun(view, targetId);
        return;
      }
      this.#startingViews.set(view, targetId);
      this.#newViews.get(view)?.meet(targetId);
    };
    this.host.onLeft = () => {
      if (this.keyboard.owner) this.keyboard.give(this.keyboard.owner);
    };
    this.host.onAstray = () => this.keyboard.owner?.input.lostFocus.missed();
    root.post('Target.setDiscoverTargets', {
      discover: true,
      filter: ['webview', 'page', 'other', 'service_worker', 'shared_worker'].map((type) => ({ type })),
    });
  }

  #seen(info: Protocol.Target.TargetInfo): void {
    const view = viewStartingAt(info.url);
    // One that is being set up is told of before it has its document, and has no title yet.
    if (view === null || !info.title) return;
    this.#startingViews.delete(view);
    this.#begun(view, info.targetId);
  }

  #begun(view: number, targetId: string): void {
    const link = this.#newViews.get(view);
    this.#newViews.delete(view);
    if (link) link.attach(targetId);
    else this.#viewTargets.set(view, targetId);
  }
}
