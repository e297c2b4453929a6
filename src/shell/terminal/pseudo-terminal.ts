import { readSync } from 'node:fs';
import type { ReadStream } from 'node:tty';
import { TerminalInput } from './input.js';

export interface PseudoTerminal {
  onData(listener: (text: string) => void): unknown;
  /** Comes after all output. */
  onExit(listener: (exit: { exitCode: number; signal?: number }) => void): unknown;
  write(text: string): void;
  resize(cols: number, rows: number): void;
  kill(): void;
  /** Paused, the program stops as soon as the system's buffer is full. */
  pause(): void;
  resume(): void;
}

export interface PseudoTerminalOptions {
  name: string;
  cols: number;
  rows: number;
  cwd: string;
  env: Record<string, string>;
}

export interface PseudoTerminals {
  spawn(file: string, args: string[], options: PseudoTerminalOptions): PseudoTerminal;
}

/** What a system holds of a terminal's output, several times over. Background jobs may go on writing for ever. */
const REST_MAX_BYTES = 262_144;

/**
 * Makes a new terminal give all of its output, and take input only while it is open.
 *
 * The last lines would often be missing: Node takes the hang-up of a terminal for the end of its output while the system
 * still holds some, and the library closes the terminal 200 ms after the exit, paused or not. So what is left is read
 * before either. And the library goes on writing input that the program left unread once the terminal is closed, when
 * its descriptor may already be that of a file.
 */
export function keepWhole(terminal: PseudoTerminal): PseudoTerminal {
  const { _socket: socket, fd } = terminal as { _socket?: ReadStream; fd?: number };
  if (process.platform === 'win32' || !socket || fd === undefined) return terminal;
  const { push, destroy } = socket;
  const { kill } = terminal;
  let ended = false;
  const pushRest = () => {
    if (ended) return;
    ended = true;
    for (let length = 0; length < REST_MAX_BYTES; ) {
      const bytes = readNow(fd);
      if (!bytes.length) return;
      length += bytes.length;
      push.call(socket, bytes);
    }
  };
  socket.push = (chunk: unknown, encoding?: BufferEncoding) => {
    if (chunk === null) pushRest();
    return push.call(socket, chunk, encoding);
  };
  socket.destroy = (error?: Error) => {
    if (!socket.destroyed) {
      pushRest();
      while (socket.read() !== null);
    }
    return destroy.call(socket, error);
  };
  const input = new TerminalInput(fd, () => !socket.destroyed);
  terminal.write = (text) => input.push(text);
  terminal.kill = () => {
    kill.call(terminal);
    // A shell that ignores the hang-up signal would wait for input for ever.
    socket.destroy();
  };
  // The library throws an error that nobody else listens to, which would end the process. The exit follows anyway.
  socket.on('error', () => {});
  return terminal;
}

function readNow(fd: number): Buffer {
  const bytes = Buffer.allocUnsafe(65_536);
  try {
    return bytes.subarray(0, readSync(fd, bytes));
  } catch {
    // Nothing there now, or nobody left who could write.
    return bytes.subarray(0, 0);
  }
}
