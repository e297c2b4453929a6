import { randomUUID } from 'node:crypto';
import type { Host } from '../host/host.js';
import type { HostServer } from '../host/host-server.js';
import type { Connection } from '../protocol/connection.js';

/** Where the dot lies that Chromium asks about: at the window's edge, where nobody misses it. */
const DOT = { x: 0, y: 100 };

/**
 * Chromium hands out presses one after the other, and waits with all while it asks the host page what lies at a place.
 * If that page stands still, they gather, and go out together once it goes on: no key of the person comes in between.
 */
export class PressQueue {
  readonly #host: Host;
  readonly #server: HostServer;
  readonly #connection: Connection;
  #dot: Promise<unknown> | null = null;
  #turn: Promise<unknown> = Promise.resolve();

  constructor(host: Host, server: HostServer, connection: Connection) {
    this.#host = host;
    this.#server = server;
    this.#connection = connection;
  }

  /** Sends nothing before it `may`. Resolves once Chromium has all that is sent. */
  together<T>(may: () => Promise<unknown>, send: () => T): Promise<T> {
    return this.apart(() => this.#together(may, send));
  }

  /** While no presses gather. */
  apart<T>(work: () => Promise<T>): Promise<T> {
    const turn = this.#turn.then(work);
    this.#turn = turn.catch(() => {});
    return turn;
  }

  async #together<T>(may: () => Promise<unknown>, send: () => T): Promise<T> {
    this.#dot ??= this.#host.ask('addDot', DOT.x, DOT.y).catch(() => {});
    await this.#dot;
    await may();
    const goOn = await this.#stop();
    try {
      const release = { type: 'mouseReleased' as const, x: DOT.x + 0.5, y: DOT.y + 0.5, button: 'none' as const };
      // A press of the person that came in between would have the keyboard stay in the client's page until it is handed out.
      const sent = this.#connection.inOnePiece(() => {
        this.#host.session.post('Input.dispatchMouseEvent', release);
        return send();
      });
      // Any answer will do: what was sent before has been taken up.
      await this.#connection.root.send('Browser.getVersion');
      return sent;
    } finally {
      goOn();
    }
  }

  /** Resolves when the host page stands still, with the function that lets it go on. */
  #stop(): Promise<() => void> {
    // No other page can know it, and be taken for this one.
    const path = `/${randomUUID()}`;
    return new Promise((resolve) => {
      this.#server.held.set(path, resolve);
      // It answers only afterwards, unless it can't stand still at all.
      const late = () => {
        this.#server.held.delete(path);
        resolve(() => {});
      };
      this.#host.ask('standStill', path).then(late, late);
    });
  }
}
