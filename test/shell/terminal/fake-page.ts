import { EventEmitter } from 'node:events';
import type { WebContents } from '../../../src/engine/contract.js';

/** A page that keeps what it is sent. `answer` plays how long it takes to come round to it. */
export class FakePage extends EventEmitter {
  readonly sent: [channel: string, payload: unknown][] = [];
  answer: () => Promise<unknown> = () => Promise.resolve(0);
  #destroyed = false;

  get asPage(): WebContents {
    return this as unknown as WebContents;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  send(channel: string, payload: unknown): void {
    this.sent.push([channel, payload]);
    this.emit('sent');
  }

  executeJavaScript(): Promise<unknown> {
    return this.answer();
  }

  destroy(): void {
    this.#destroyed = true;
    this.emit('destroyed');
  }

  /** All output of a terminal so far. */
  output(id: string): string {
    const channel = `quor:terminal:${id}:data`;
    return this.sent
      .filter(([name]) => name === channel)
      .map(([, text]) => text)
      .join('');
  }

  exit(id: string): unknown {
    return this.sent.find(([name]) => name === `quor:terminal:${id}:exit`)?.[1];
  }

  async until<T>(found: () => T): Promise<NonNullable<T>> {
    for (;;) {
      const value = found();
      if (value) return value;
      await new Promise((resolve) => this.once('sent', resolve));
    }
  }
}
