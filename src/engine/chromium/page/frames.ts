import type { Protocol } from 'devtools-protocol';
import { quorDeepActiveElementInfo } from '../../../base/active-element.page.js';
import { insertAtFocus } from '../../../base/insert-text.page.js';
import { disableBrowserKeys } from '../input/browser-keys.page.js';
import { CLIENT_PRESSURE } from '../input/client-input.js';
import type { KeyEntrance } from '../input/key-entrance.js';
import { keepFieldKnown } from '../input/known-field.page.js';
import { followPresses } from '../input/late-press.page.js';
import { watchInput } from '../input/watch-input.page.js';
import { keepWordsWhole } from '../input/whole-words.page.js';
import type { KnownFrames, RequestingPage } from '../partition/known-frames.js';
import { FILES_HOST } from '../protocol/addresses.js';
import type { Connection, ProtocolSession } from '../protocol/connection.js';
import { callText, evaluate, OWN_WORLD } from '../protocol/page-script.js';
import type { ForgottenFrames } from './forgotten-frames.js';
import { countFramesInView } from './joined-picture.page.js';
import { nextFrameDrawn } from './painting.page.js';
import { pageWorld, stayWhenCallingPrograms, type WorldReport } from './world.page.js';

const BINDING = 'quorReport';
const ATTACH_FRAMES = {
  autoAttach: true,
  // A frame's first script may open a window, and wait for that until its session lets it go on.
  waitForDebuggerOnStart: true,
  flatten: true,
  // Workers would wait for ever if they weren't named.
  filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'service_worker' }],
};

export interface FramesOptions {
  connection: Connection;
  known: KnownFrames;
  forgotten: ForgottenFrames;
  page: RequestingPage;
  /** `session` and `contextId` lead back to the frame that reports. */
  hear(report: WorldReport, session: ProtocolSession, contextId: number): void;
  entrance: KeyEntrance;
  /** Whether the page is the window's own, which lies below all others. */
  isWindows(): boolean;
  removed(frameId: string): void;
  /** A service worker of the page waits at its start for `go`. */
  serviceWorkerFound(targetId: string, go: () => void): void;
  /** Adds what else every document needs; `world` is the engine's own there. */
  install(session: ProtocolSession, world: string): void;
}

/**
 * Reaches every frame of a page: puts the engine's own world into it, and notes that its requests are this page's.
 * Frames of other sites have sessions of their own, and those inside them again.
 */
export class Frames {
  readonly #options: FramesOptions;
  /** Each with the session of the document that shows it. */
  readonly #children = new Map<ProtocolSession, ProtocolSession>();
  /** The same by target, and the page's own. */
  readonly #sessions = new Map<string, ProtocolSession>();
  readonly #workers = new Set<ProtocolSession>();
  #seesFocused = false;

  constructor(options: FramesOptions) {
    this.#options = options;
  }

  /**
   * Resolves once the session's process has taken up what every document needs. Page and Runtime must be on. One that is
   * empty has only the document that nobody gets to see.
   */
  enter(session: ProtocolSession, isEmpty = false): Promise<unknown> {
    const { connection, known, forgotten, page, hear, install, entrance, isWindows } = this.#options;
    if (!this.#children.has(session)) this.#sessions.set('', session);
    session.on('Page.frameAttached', (event) => {
      if (!entrance.isHidden(event)) known.add(event.frameId, page, '', event.parentFrameId);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) entrance.documentChanged();
      known.leaves(frame.id);
      forgotten.arrives(frame.id, session, this.sessionOf()!);
      if (!entrance.has(frame.id)) known.add(frame.id, page, frame.url, frame.parentId);
    });
    session.on('Page.frameRequestedNavigation', () => known.asksToLeave());
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      if (/sameDocument/i.test(navigationType)) return;
      known.leaves(frameId, url);
      forgotten.leaves(frameId);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      entrance.stopped(frameId);
      known.leaves(frameId);
      forgotten.loaded(frameId);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason !== 'remove') return;
      entrance.stopped(frameId);
      this.#options.removed(frameId);
      known.remove(frameId);
      forgotten.remove(frameId);
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) hear(JSON.parse(payload) as WorldReport, session, executionContextId);
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = connection.session(sessionId);
      if (targetInfo.type !== 'iframe') {
        const go = () => child.post('Runtime.runIfWaitingForDebugger');
        if (targetInfo.type === 'service_worker') this.#options.serviceWorkerFound(targetInfo.targetId, go);
        else {
          this.#workers.add(child);
          child.onEnd(() => this.#workers.delete(child));
          go();
        }
        return;
      }
      if (entrance.has(targetInfo.targetId)) {
        const inner = new Promise<ProtocolSession>((found) => {
          child.on('Target.attachedToTarget', (event) => found(connection.session(event.sessionId)));
        });
        child.post('Target.setAutoAttach', { ...ATTACH_FRAMES, waitForDebuggerOnStart: false });
        child.post('Runtime.runIfWaitingForDebugger');
        entrance.reached({ session: child, inner });
        return;
      }
      known.add(targetInfo.targetId, page, targetInfo.url);
      child.post('Page.enable');
      child.post('Runtime.enable');
      this.#children.set(child, session);
      this.#sessions.set(targetInfo.targetId, child);
      child.onEnd(() => {
        this.#children.delete(child);
        if (this.#sessions.get(targetInfo.targetId) === child) this.#sessions.delete(targetInfo.targetId);
      });
      if (this.#seesFocused) this.#tellFocused(child);
      this.enter(child).catch(() => {
        // The frame has gone already.
      });
      child.post('Runtime.runIfWaitingForDebugger');
      this.#addPresent(child);
    });
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: OWN_WORLD });
    install(session, OWN_WORLD);
    const entered = session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: worldScript(isWindows()),
      worldName: OWN_WORLD,
      runImmediately: !isEmpty,
    });
    session.post('Target.setAutoAttach', ATTACH_FRAMES);
    return entered;
  }

  /** Of the frames of other sites. */
  get sessions(): ProtocolSession[] {
    return [...this.#children.keys()];
  }

  /** Of all that goes with the page's document: those frames, and workers. */
  get inner(): ProtocolSession[] {
    return [...this.#children.keys(), ...this.#workers];
  }

  /** The way to the process of one of the page's frames, or of the page itself. */
  sessionOf(frameId = ''): ProtocolSession | undefined {
    let id: string | undefined = frameId;
    while (id !== undefined && !this.#sessions.has(id)) id = this.#options.known.get(id)?.parentId;
    return this.#sessions.get(id ?? '');
  }

  get hasForeign(): boolean {
    return this.#children.size > 0;
  }

  /** Resolves once the frames of other sites that are in view have been drawn. They are apart from what shows them. */
  async drawn(within: ProtocolSession): Promise<void> {
    const inside = [...this.#children].filter(([, around]) => around === within);
    if (!inside.length) return;
    let left = Number(await evaluate(within, callText(countFramesInView)));
    await new Promise<void>((resolve) => {
      const note = () => {
        left -= 1;
        if (left <= 0) resolve();
      };
      if (left <= 0) resolve();
      // One that is out of view never answers.
      for (const [frame] of inside) {
        evaluate(frame, callText(nextFrameDrawn))
          .then(() => this.drawn(frame))
          .then(note, note);
      }
    });
  }

  /** Makes the frames of other sites see themselves focused, or no longer. */
  seeFocused(on: boolean): void {
    this.#seesFocused = on;
    for (const child of this.#children.keys()) this.#tellFocused(child);
  }

  #tellFocused(child: ProtocolSession): void {
    child.post('Emulation.setFocusEmulationEnabled', { enabled: this.#seesFocused });
  }

  /** For a popup, whose first document is there before the script for new documents is. */
  catchUp(session: ProtocolSession): void {
    session
      .send('Page.createIsolatedWorld', { frameId: this.#options.page.targetId, worldName: OWN_WORLD })
      .then(({ executionContextId: contextId }) => {
        session.post('Runtime.evaluate', { expression: worldScript(this.#options.isWindows()), contextId });
      })
      .catch(() => {
        // The document has already made room for the next one, which gets the script in time.
      });
    this.#addPresent(session);
  }

  #addPresent(session: ProtocolSession): void {
    const add = ({ frame, childFrames = [] }: Protocol.Page.FrameTree) => {
      this.#options.known.add(frame.id, this.#options.page, frame.url, frame.parentId);
      for (const child of childFrames) add(child);
    };
    session.send('Page.getFrameTree').then(
      ({ frameTree }) => add(frameTree),
      () => {
        // The frame has gone already.
      },
    );
  }
}

function worldScript(isWindows: boolean): string {
  const parts = [disableBrowserKeys, keepFieldKnown, keepWordsWhole];
  if (!isWindows) parts.push(stayWhenCallingPrograms);
  return [
    ...parts.map((part) => callText(part)),
    callText(followPresses, insertAtFocus, quorDeepActiveElementInfo),
    callText(pageWorld, BINDING, FILES_HOST, watchInput, CLIENT_PRESSURE, isWindows),
  ].join('; ');
}
