import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../protocol/connection.js';

/**
 * The dialog that a page shows. It stops the page, so one that the shell's debugger does not answer is answered here.
 * Chromium as a whole crashes at an answer to one whose document has gone.
 */
export class PageDialog {
  readonly #run: (command: (session: ProtocolSession) => void) => void;
  readonly #isLeftToClient: () => boolean;
  #type: Protocol.Page.DialogType | null = null;
  #frameId: string | undefined;

  constructor(run: (command: (session: ProtocolSession) => void) => void, isLeftToClient: () => boolean) {
    this.#run = run;
    this.#isLeftToClient = isLeftToClient;
  }

  get isOpen(): boolean {
    return this.#type !== null;
  }

  listen(session: ProtocolSession): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.forget();
    });
    session.on('Page.frameDetached', ({ frameId }) => {
      if (frameId === this.#frameId) this.forget();
    });
    session.on('Page.javascriptDialogOpening', (event) => {
      this.opened(event);
      if (!this.#isLeftToClient()) this.answer();
    });
    session.on('Page.javascriptDialogClosed', () => this.forget());
  }

  /** The shell's debugger may hear of the dialog first, and answers it at once. */
  opened({ type, frameId }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    this.#frameId = frameId;
    this.#type = type;
  }

  answer(): void {
    if (!this.#type) return;
    const accept = this.#type === 'alert';
    this.#run((session) => session.post('Page.handleJavaScriptDialog', { accept }));
  }

  forget(): void {
    this.#type = null;
  }
}
