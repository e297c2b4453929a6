import type { WebContentsEvents } from '../../contract.js';
import { outerMessage } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { createEvent, type TypedEmitter } from '../protocol/emitter.js';

/** Tells what a page writes to its console, and the errors that it leaves uncaught. */
export function followConsole(session: ProtocolSession, page: TypedEmitter<WebContentsEvents>): void {
  const tell = (message: string, level: 'debug' | 'info' | 'warning' | 'error', sourceId = '', line = 0) =>
    page.emit('console-message', createEvent(outerMessage({ message, level, sourceId, lineNumber: line + 1 })));
  session.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    // It can be thousands of lines a second, or one of many MB.
    if (!page.listenerCount('console-message')) return;
    const level = type === 'error' || type === 'warning' || type === 'debug' ? type : 'info';
    const texts = args.map((arg) => (arg.value === undefined ? (arg.description ?? arg.type) : String(arg.value)));
    const place = stackTrace?.callFrames[0];
    tell(texts.join(' '), level, place?.url, place?.lineNumber);
  });
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url, lineNumber } }) =>
    tell(exception?.description ?? text, 'error', url, lineNumber),
  );
}
