import type { Protocol } from 'devtools-protocol';
import type { DrawnBox } from '../host/overlay.page.js';
import type { ProtocolSession } from '../protocol/connection.js';

const SILENCE = 'Silence this page';

type Opened = Protocol.Page.JavascriptDialogOpeningEvent;

export interface PageDialogOptions {
  run(command: (session: ProtocolSession) => void): void;
  /** The shell's debugger answers. */
  isLeftToClient(): boolean;
  /** Null when nobody sees the page. */
  ask(question: DrawnBox): Promise<{ response: number; entry: string }> | null;
}

/**
 * The dialog that a page shows. It stops the page, so one that the shell's debugger does not answer is for the person
 * who sees the page, and is else answered here. Chromium as a whole crashes at an answer to one whose document has gone.
 */
export class PageDialog {
  readonly #options: PageDialogOptions;
  #open: Opened | null = null;
  /** The site that asked last, how often in a row, and whether the person has had enough of it. */
  #asker = { host: '', times: 0, isSilenced: false };

  constructor(options: PageDialogOptions) {
    this.#options = options;
  }

  get isOpen(): boolean {
    return this.#open !== null;
  }

  /** Where the page asks. */
  get frameId(): string | undefined {
    return this.#open?.frameId;
  }

  listen(session: ProtocolSession): void {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (!frame.parentId) this.forget();
    });
    session.on('Page.javascriptDialogOpening', (event) => {
      this.opened(event);
      if (!this.#options.isLeftToClient()) this.#ask(event);
    });
    session.on('Page.javascriptDialogClosed', () => this.forget());
  }

  /** The shell's debugger may hear of the dialog first, and answers it at once. */
  opened(event: Opened): void {
    this.#open = event;
  }

  answer(accept = this.#open?.type === 'alert', promptText?: string): void {
    if (!this.#open) return;
    const answer = promptText === undefined ? { accept } : { accept, promptText };
    this.forget();
    this.#options.run((session) => session.post('Page.handleJavaScriptDialog', answer));
  }

  forget(): void {
    this.#open = null;
  }

  #ask(event: Opened): void {
    const { type, message, defaultPrompt = '', url } = event;
    const host = URL.canParse(url) ? new URL(url).host : '';
    if (host !== this.#asker.host) this.#asker = { host, times: 0, isSilenced: false };
    const asker = this.#asker;
    asker.times += 1;
    const buttons = type === 'alert' ? ['OK'] : ['Cancel', 'OK'];
    // Without a way out a page could keep the whole window from the person.
    if (asker.times > 1) buttons.unshift(SILENCE);
    const asked =
      // Chromium leaves such a page in any case.
      type === 'beforeunload' || asker.isSilenced
        ? null
        : this.#options.ask({
            type: 'none',
            message: `${host || 'This page'} says`,
            detail: message,
            buttons,
            defaultId: buttons.length - 1,
            cancelId: buttons.indexOf(type === 'alert' ? 'OK' : 'Cancel'),
            entry: type === 'prompt' ? defaultPrompt : null,
          });
    if (!asked) {
      this.answer();
      return;
    }
    asked.then(
      ({ response, entry }) => {
        asker.isSilenced = buttons[response] === SILENCE;
        // The page may have gone on without the person.
        if (this.#open === event) this.answer(buttons[response] === 'OK', type === 'prompt' ? entry : undefined);
      },
      () => this.answer(),
    );
  }
}
