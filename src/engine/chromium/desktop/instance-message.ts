import { connect, createServer, type Server, type Socket } from 'node:net';

/** What a second process hands to the first one. */
export interface InstanceMessage {
  argv: string[];
  cwd: string;
}

/** The longest command lines that systems allow are shorter. */
const MAX_LENGTH = 8 * 1024 * 1024;
const RECEIPT = 'received\n';
/** For one connection, in milliseconds. */
const TIME_LIMIT = 10_000;

/**
 * Listens from this call on, so a message that comes before the event loop turns is not lost. It counts as received when
 * `receive` is done with it.
 */
export function receiveMessages(address: string, receive: (message: InstanceMessage) => Promise<void>): Server {
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8').setTimeout(TIME_LIMIT, () => socket.destroy());
    // The sender went away; nothing is lost but its own message.
    socket.on('error', () => socket.destroy());
    socket.on('data', (part) => {
      text += part;
      if (text.length > MAX_LENGTH) return void socket.destroy();
      if (!text.endsWith('\n')) return;
      const message = parse(text);
      if (!message) return void socket.destroy();
      receive(message).then(
        () => socket.end(RECEIPT),
        () => socket.destroy(),
      );
    });
    socket.unref();
  });
  return server.listen(address).unref();
}

function parse(text: string): InstanceMessage | null {
  try {
    const { argv, cwd } = JSON.parse(text) as Partial<InstanceMessage>;
    const valid = Array.isArray(argv) && argv.every((arg) => typeof arg === 'string') && typeof cwd === 'string';
    return valid ? { argv, cwd } : null;
  } catch {
    // Not from this program.
    return null;
  }
}

/** Resolves with whether the other process has confirmed the message. */
export function sendMessage(address: string, message: InstanceMessage): Promise<boolean> {
  return new Promise((resolve) => {
    let answer = '';
    const socket: Socket = connect(address, () => socket.write(`${JSON.stringify(message)}\n`));
    socket.setEncoding('utf8').setTimeout(TIME_LIMIT, () => socket.destroy());
    socket.on('data', (part) => {
      answer += part;
    });
    // Nobody listens, or the other process ended; `close` follows.
    socket.on('error', () => {});
    socket.on('close', () => resolve(answer === RECEIPT));
  });
}
