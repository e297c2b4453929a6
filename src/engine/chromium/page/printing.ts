import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import type { Browser } from '../browser.js';
import type { ProtocolSession } from '../protocol/connection.js';
import { callText, evaluateApart } from '../protocol/page-script.js';
import { type FormState, findInPage, readFormState, restoreFormState } from './form-state.page.js';
import { readShownPdf } from './shown-pdf.page.js';

const LONGEST_READ_MS = 3000;

type PrintingBrowser = Pick<Browser, 'connection' | 'options'>;
interface PrintedView {
  session: ProtocolSession;
  targetId: string;
  /** Of its frames of other sites. */
  frames: ProtocolSession[];
}

/** The last print of each browser: Chromium fails at two that overlap. */
const turns = new WeakMap<object, Promise<unknown>>();

export function printToPdf(
  browser: PrintingBrowser,
  view: PrintedView,
  request: Protocol.Page.PrintToPDFRequest,
): Promise<Protocol.Page.PrintToPDFResponse> {
  const print = () => printView(browser, view, request);
  const printed = (turns.get(browser.connection) ?? Promise.resolve()).then(print, print);
  turns.set(browser.connection, printed);
  return printed;
}

/** A view can't be printed, so a saved copy of it is, in a page of its own that nobody sees. */
async function printView(
  { connection, options }: PrintingBrowser,
  view: PrintedView,
  request: Protocol.Page.PrintToPDFRequest,
): Promise<Protocol.Page.PrintToPDFResponse> {
  const { root } = connection;
  // What shows a document of this kind would be printed as an empty page.
  const shown = await evaluateApart(view.session, view.targetId, callText(readShownPdf));
  if (shown !== null) return { data: String(shown) };
  // On a screen it would flash up; without one a minimised page never prints.
  const place = options.headless ? {} : { newWindow: true, windowState: 'minimized' as const };
  const states = (await Promise.all([view.session, ...view.frames].map(readStates))).flat();
  const { data: copy } = await view.session.send('Page.captureSnapshot', { format: 'mhtml' });
  const folder = await mkdtemp(join(tmpdir(), 'quor-print-'));
  let targetId: string | undefined;
  try {
    const file = join(folder, 'page.mhtml');
    await writeFile(file, copy);
    ({ targetId } = await root.send('Target.createTarget', { url: 'about:blank', background: true, ...place }));
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const session = connection.session(sessionId);
    const { errorText } = await session.send('Page.navigate', { url: pathToFileURL(file).href });
    if (errorText) throw new Error(`The page could not be prepared for printing: ${errorText}`);
    await restoreStates(session, targetId, view.targetId, states);
    return await session.send('Page.printToPDF', { ...request, transferMode: 'ReturnAsBase64' });
  } finally {
    if (targetId) root.post('Target.closeTarget', { targetId });
    await rm(folder, { recursive: true, force: true });
  }
}

interface DocumentState {
  frameId: string;
  state: FormState;
}

/** Of all documents that a session reaches. One that hangs or has gone is printed as it was loaded. */
async function readStates(session: ProtocolSession): Promise<DocumentState[]> {
  const states: DocumentState[] = [];
  const read = async () => {
    const frames = framesIn((await session.send('Page.getFrameTree')).frameTree);
    const reading = frames.map(async ({ id: frameId }) => {
      const state = await evaluateApart(session, frameId, callText(readFormState, findInPage));
      states.push({ frameId, state: state as FormState });
    });
    await Promise.allSettled(reading);
  };
  await Promise.race([read().catch(() => {}), sleep(LONGEST_READ_MS, undefined, { ref: false })]);
  return states;
}

/** Each frame of the copy has the id of its original in its address, and is there once the copy has loaded. */
async function restoreStates(session: ProtocolSession, copyId: string, originalId: string, states: DocumentState[]) {
  const restore = (frameId: string, state: FormState) =>
    evaluateApart(session, frameId, callText(restoreFormState, state, findInPage));
  const own = states.find(({ frameId }) => frameId === originalId);
  await restore(copyId, own?.state ?? { fields: [], drawings: [] });
  for (const { id, url } of framesIn((await session.send('Page.getFrameTree')).frameTree)) {
    const original = states.find(({ frameId }) => url.includes(frameId));
    if (original) await restore(id, original.state);
  }
}

function framesIn({ frame, childFrames = [] }: Protocol.Page.FrameTree): Protocol.Page.Frame[] {
  return [frame, ...childFrames.flatMap(framesIn)];
}
