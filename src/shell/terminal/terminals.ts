/*
 * Starts shells in pseudo-terminals for pages and carries input, output and size changes between
 * the two. A request names a terminal by its id, and the session map tells whether it is still
 * alive and which page owns it. Output runs from the program through a batching object to a
 * channel that carries the id. A session leaves the map when its program exits or when it is
 * disposed of, whichever comes first; the end of a page disposes of what it still owns.
 */
import { randomUUID } from 'node:crypto';
import { textOf } from '../../base/text.js';
import { fieldsOf, type RequestHandlers, type TerminalStart } from '../../bridge/index.js';
import type { WebContents } from '../../engine/contract.js';
import { TerminalOutput } from './output.js';
import { keepWhole, type PseudoTerminal, type PseudoTerminals } from './pseudo-terminal.js';
import {
  safeTerminalCwd,
  TERMINAL_TYPE,
  terminalShellCommand,
  terminalShellEnv,
  terminalSize,
} from './shell-command.js';

export interface TerminalsOptions {
  /** The pseudo-terminal library; null when this installation has none. */
  library: PseudoTerminals | null;
  appVersion: string;
  /** The user's home folder. */
  homeFolder: string;
  env?: NodeJS.ProcessEnv;
}

interface TerminalSession {
  readonly program: PseudoTerminal;
  /** The page contents, which outlive a reload. */
  readonly owner: WebContents;
  readonly output: TerminalOutput;
}

/** The user's terminals. Each belongs to the page that started it; to any other page its id means nothing. */
export class Terminals {
  /**
   * Entries are removed before the program's end is reported or forced, so an id found here has
   * neither exited nor been disposed of.
   */
  readonly terminalSessions = new Map<string, TerminalSession>();
  readonly #options: TerminalsOptions;
  /** Pages whose end is already waited for. */
  readonly #owners = new WeakSet<WebContents>();

  constructor(options: TerminalsOptions) {
    this.#options = options;
  }

  /** Synchronous: the page can listen only once it has the id, and the output does not wait for it. */
  start(owner: WebContents, options: { cwd?: unknown; cols?: unknown; rows?: unknown }): TerminalStart {
    // Without an `env` option the process environment is read at each start, so later changes to
    // it reach new terminals.
    const { library, appVersion, homeFolder, env = process.env } = this.#options;
    if (!library) {
      throw new Error('PTY support is unavailable. Reinstall desktop dependencies and restart Quor.');
    }
    const id = randomUUID();
    const { file, args, shell } = terminalShellCommand(env);
    const cwd = safeTerminalCwd(options.cwd, homeFolder);
    // Wrapped before any listener is attached or input written, because the wrapper replaces the
    // terminal's own `write` and `kill`.
    const program = keepWhole(
      library.spawn(file, args, {
        name: TERMINAL_TYPE,
        ...terminalSize(options.cols, options.rows),
        cwd,
        env: terminalShellEnv(env, appVersion),
      }),
    );
    this.#connect(id, program, owner);
    // `cwd` is the folder really used, which can differ from the requested one. On Windows the
    // `shell` key is absent rather than undefined.
    return { cwd, id, ...(shell && { shell }) };
  }

  #connect(id: string, program: PseudoTerminal, owner: WebContents): void {
    const send = (event: 'data' | 'exit', payload: unknown) => {
      // A program can still print or exit after its page is gone, for instance while it is being
      // killed for that very reason.
      if (!owner.isDestroyed()) owner.send(`quor:terminal:${id}:${event}`, payload);
    };
    const output = new TerminalOutput({
      program,
      send: (text) => send('data', text),
      // The script does nothing; its result shows that the page is running scripts again after the
      // earlier messages. `async` turns an immediate throw, as from a destroyed page, into a
      // rejection, which the output treats as an answer. A plain throw would leave it asking for
      // ever.
      pageAnswer: async () => owner.executeJavaScript('0'),
    });
    this.terminalSessions.set(id, { program, owner, output });
    // One listener per page, however many terminals it starts: with three terminals the first adds
    // it, and the other two find the page in the set. It looks up the sessions when it fires, so
    // later ones are included.
    if (!this.#owners.has(owner)) owner.once('destroyed', () => this.#endAll((session) => session.owner === owner));
    this.#owners.add(owner);
    program.onData((text) => output.push(text));
    program.onExit(({ exitCode, signal }) => {
      this.terminalSessions.delete(id);
      // Sends the batch still waiting for its timer, so that the page has the last output before
      // the exit message.
      output.flush();
      output.release();
      send('exit', { code: exitCode, signal: signal || null });
    });
  }

  write(page: WebContents, id: string, text: string): boolean {
    const session = this.#ownedBy(page, id);
    session?.program.write(text);
    return session !== undefined;
  }

  resize(page: WebContents, id: string, size: { cols?: unknown; rows?: unknown }): boolean {
    const session = this.#ownedBy(page, id);
    if (!session) return false;
    // A missing measure falls back to the default, not to the present size: `{ cols: 120 }` gives
    // 120 by 24.
    const { cols, rows } = terminalSize(size.cols, size.rows);
    try {
      session.program.resize(cols, rows);
    } catch {
      // The program is ending; its exit follows.
    }
    // True means that the page owns the terminal, even when the resize itself failed.
    return true;
  }

  dispose(page: WebContents, id: string): boolean {
    return this.#ownedBy(page, id) !== undefined && this.disposeTerminalSession(id);
  }

  /** For the shell itself, whoever owns the terminal. */
  disposeTerminalSession(id: string): boolean {
    const session = this.terminalSessions.get(id);
    if (!session) return false;
    // Removed first, so a second call answers false. The exit listener stays attached and can
    // still send the last output and the exit message.
    this.terminalSessions.delete(id);
    // Before the kill, so that a program paused for a slow page is resumed and can end.
    session.output.release();
    try {
      session.program.kill();
    } catch {
      // It has ended by itself meanwhile.
    }
    return true;
  }

  /** For the quit. */
  endAll(): void {
    this.#endAll(() => true);
  }

  #endAll(which: (session: TerminalSession) => boolean): void {
    // Goes through a copy, as each disposal removes an entry from the map.
    for (const [id, session] of [...this.terminalSessions]) if (which(session)) this.disposeTerminalSession(id);
  }

  /**
   * Unknown ids and those of another page give the same undefined, so the answer does not reveal
   * that a foreign terminal exists.
   */
  #ownedBy(page: WebContents, id: string): TerminalSession | undefined {
    const session = this.terminalSessions.get(id);
    return session?.owner === page ? session : undefined;
  }
}

/**
 * The page is taken from the event's sender, never from the arguments, so a request can't name
 * another owner. `satisfies` checks the channels against the bridge's contract and keeps the exact
 * type of this object.
 */
export function terminalHandlers(terminals: Terminals) {
  return {
    'quor:terminal:start': ({ sender }, options) => terminals.start(sender, fieldsOf(options)),
    'quor:terminal:write': ({ sender }, id, text) => terminals.write(sender, textOf(id), textOf(text)),
    'quor:terminal:resize': ({ sender }, id, size) => terminals.resize(sender, textOf(id), fieldsOf(size)),
    'quor:terminal:dispose': ({ sender }, id) => terminals.dispose(sender, textOf(id)),
  } satisfies Partial<RequestHandlers>;
}
