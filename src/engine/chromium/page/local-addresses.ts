/*
 * Puts two scripts into a page's coming documents, and hands each local address that Chromium's
 * log reports as refused to the script in the main frame.
 */
import { FILES_HOST } from '../protocol/addresses.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, OWN_WORLD } from '../protocol/page-script.js';
import { leadToFiles, openFiles } from './local-addresses.page.js';

const REFUSAL = 'Not allowed to load local resource: ';
/** Chromium shortens longer addresses. */
const LONGEST = 1024;

/** Lets a page lead to local files. Page and Runtime must be on. */
export function reachLocalFiles(session: ProtocolSession, mainFrame: string, isShells: boolean): void {
  const add = (source: string, worldName?: string) =>
    session.post('Page.addScriptToEvaluateOnNewDocument', { source, ...(worldName && { worldName }) });
  add(callText(leadToFiles, FILES_HOST, isShells), OWN_WORLD);
  add(callText(openFiles, FILES_HOST, isShells));

  let context = 0;
  // A new document brings a new context, so the latest id replaces the one before.
  session.on('Runtime.executionContextCreated', ({ context: { id, name, auxData } }) => {
    if (name === OWN_WORLD && auxData?.frameId === mainFrame) context = id;
  });
  session.on('Log.entryAdded', ({ entry: { source, text, stackTrace } }) => {
    const url = text.slice(REFUSAL.length);
    // An address of 1024 characters or more may have been cut, and would lead elsewhere.
    if (source !== 'security' || !text.startsWith(REFUSAL) || url.length >= LONGEST) return;
    // Where `leadToFiles` returned early there is no `quorRefused`, hence the `?.`. A stack trace
    // counts as a script's doing.
    const expression = `globalThis.quorRefused?.(${JSON.stringify(url)}, ${stackTrace !== undefined})`;
    session.post('Runtime.evaluate', { expression, contextId: context });
  });
  session.post('Log.enable');
}
