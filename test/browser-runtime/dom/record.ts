/**
 * Records the fixtures again from the installed Chromium: `node dist/test/browser-runtime/dom/record.js`, then look at
 * what `git diff` says. Ids and ports that change from run to run are replaced.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Protocol } from 'devtools-protocol';
import { snapshotCaptureParams } from '../../../src/browser-runtime/dom/capture.js';
import type { SnapshotCapture } from '../../../src/browser-runtime/dom/types.js';
import { Chromium } from './chromium.js';
import { FIXTURES, RECORDED_PAGES, type Recorded, type RecordedFrame, type RecordedPage } from './fixtures.js';

/** Columns of the capture that nothing reads. */
const UNREAD = new Set([
  'textBoxes',
  'stackingContexts',
  'pseudoType',
  'pseudoIdentifier',
  'currentSourceURL',
  'originURL',
  'blendedBackgroundColors',
  'textColorOpacities',
  'title',
  'baseURL',
  'contentLanguage',
  'encodingName',
  'publicId',
  'systemId',
]);

/**
 * Records one target through its session: the page itself, or a frame that has a target of its
 * own. The capture stands first in the result because renumbering follows the order of the keys.
 */
async function record(browser: Chromium, sessionId: string): Promise<Recorded> {
  // The parameters come from the source under test, so the fixtures hold the columns and styles
  // that it asks for.
  const capture = await browser.send('DOMSnapshot.captureSnapshot', snapshotCaptureParams(), sessionId);
  // Keeps accessibility ids steady between the calls below, one for each frame.
  await browser.send('Accessibility.enable', undefined, sessionId);
  const { frameTree } = await browser.send('Page.getFrameTree', undefined, sessionId);
  const nodes: Protocol.Accessibility.AXNode[] = [];
  for (const frameId of frameIds(frameTree)) {
    const tree = await browser.send('Accessibility.getFullAXTree', { frameId }, sessionId);
    nodes.push(...tree.nodes.map(readAccessibility));
  }
  return {
    url: frameTree.frame.url,
    devicePixelRatio: Number(await browser.evaluate(sessionId, 'devicePixelRatio')),
    capture: capture as SnapshotCapture,
    accessibility: { nodes },
    document: await browser.send('DOM.getDocument', { depth: -1, pierce: true }, sessionId),
    jsClickListenerBackendIds: await clickListeners(browser, sessionId),
  };
}

/**
 * Lists a frame before its children, depth first, so the joined trees have a fixed order.
 */
function frameIds({ frame, childFrames = [] }: Protocol.Page.FrameTree): string[] {
  return [frame.id, ...childFrames.flatMap(frameIds)];
}

function readAccessibility(node: Protocol.Accessibility.AXNode): Protocol.Accessibility.AXNode {
  const { nodeId, ignored, role, name, value, properties, backendDOMNodeId } = node;
  // Changes the node it was given, which is fine as the engine's answer is used nowhere else.
  if (name) delete name.sources;
  return { nodeId, ignored, role, name, value, properties, backendDOMNodeId } as Protocol.Accessibility.AXNode;
}

/**
 * Finds elements with click listeners in three steps: a script collects them in an array inside
 * the page, the array's properties give a handle for each, and each handle is turned into a
 * backend id. Elements in shadow roots and inner documents are not reached by the selector.
 */
async function clickListeners(browser: Chromium, sessionId: string): Promise<number[]> {
  const { result } = await browser.send(
    'Runtime.evaluate',
    {
      expression: "[...document.querySelectorAll('*')].filter((element) => getEventListeners(element).click)",
      includeCommandLineAPI: true,
    },
    sessionId,
  );
  const list = await browser.send(
    'Runtime.getProperties',
    { objectId: result.objectId!, ownProperties: true },
    sessionId,
  );
  // The array's own properties include its length, so only names made of digits are elements.
  const elements = list.result.filter(({ name }) => /^\d+$/.test(name));
  return Promise.all(
    elements.map(async ({ value }) => {
      const { node } = await browser.send('DOM.describeNode', { objectId: value!.objectId! }, sessionId);
      return node.backendNodeId;
    }),
  );
}

/** Frames of other sites that the page is made of. */
async function recordFrames(browser: Chromium, sessionId: string): Promise<RecordedFrame[]> {
  const attached: Protocol.Target.AttachedToTargetEvent[] = [];
  const stop = browser.events<Protocol.Target.AttachedToTargetEvent>('Target.attachedToTarget', (event) =>
    attached.push(event),
  );
  // The targets that exist already are reported before the command is answered.
  await browser.send(
    'Target.setAutoAttach',
    { autoAttach: true, waitForDebuggerOnStart: false, flatten: true },
    sessionId,
  );
  // The list is complete once the command is answered; later arrivals must not be added.
  stop();
  return Promise.all(
    attached.map(async ({ targetInfo, sessionId: frameSession }) => {
      // Asked in the page's session, because the iframe element belongs to the page's DOM. The id
      // is therefore one of the page's, while all that record returns comes from the frame's own
      // session.
      const owner = await browser.send('DOM.getFrameOwner', { frameId: targetInfo.targetId }, sessionId);
      return {
        frameId: targetInfo.targetId,
        frameOwnerBackendNodeId: owner.backendNodeId,
        ...(await record(browser, frameSession)),
      };
    }),
  );
}

async function servePages() {
  const server = createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    try {
      // Read for each request, as the port is not known until the server listens.
      const port = (server.address() as AddressInfo).port;
      const page = readFileSync(new URL(`pages${request.url}`, FIXTURES), 'utf8');
      // The pages name hosts without a port, so 'a.localhost/' becomes 'a.localhost:5000/' if the
      // port is 5000. The fixture text undoes this.
      response.end(page.replaceAll('.localhost/', `.localhost:${port}/`));
    } catch {
      response.statusCode = 404; // Icons, pictures and links that the pages only pretend to have.
      response.end('Not found');
    }
  });
  // Port 0 lets the system pick a free one.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return server;
}

/**
 * Keys whose value is a backend id or a list of them. frameOwnerBackendNodeId is left out on
 * purpose: it counts in the page's numbers, not the frame's.
 */
const BACKEND_IDS = new Set(['backendNodeId', 'backendDOMNodeId', 'jsClickListenerBackendIds']);

/** Counts a target's backend ids anew, in the order of the capture: the engine's depend on who asked for a node first. */
function renumbered<T>(target: T, ids: Map<unknown, number>): T {
  // Ids 57, 12, 57 become 1, 2, 1. Zero and missing ids get no number and come back unchanged.
  const numbered = (id: unknown) => {
    if (id && !ids.has(id)) ids.set(id, ids.size + 1);
    return ids.get(id) ?? id;
  };
  return JSON.parse(
    JSON.stringify(target, (key, value) => {
      if (UNREAD.has(key)) return undefined;
      // The new list is then walked under the keys '0', '1' and so on, which are not in the set,
      // so nothing is numbered twice.
      if (BACKEND_IDS.has(key)) return Array.isArray(value) ? value.map(numbered) : numbered(value);
      // Ids of the accessibility tree are texts; those of the DOM's nodes are their backend ids.
      if (key === 'nodeId' && typeof value === 'string' && Number(value) > 0) return String(numbered(Number(value)));
      // Negative accessibility ids and the numeric nodeId of DOM nodes also end up here.
      return value;
    }),
  ) as T;
}

/** The text of a fixture, the same for each recording by the same Chromium, with short lists on one line. */
function fixtureText(page: RecordedPage, port: number): string {
  const frames = new Map<string, string>();
  // Takes out the port, names frame ids, then joins the innermost lists and objects: a bracket
  // with no other bracket before its end loses its line breaks and indents. Line breaks inside
  // strings are escaped in JSON, so they survive.
  return JSON.stringify(page, null, 1)
    .replaceAll(`.localhost:${port}`, '.localhost')
    .replace(/\b[0-9A-F]{32}\b/g, (id) => {
      // The first id seen becomes FRAME-1, and the same id gets the same name everywhere, so
      // references between page and frames still match.
      if (!frames.has(id)) frames.set(id, `FRAME-${frames.size + 1}`);
      return frames.get(id)!;
    })
    .replace(/[[{]\n[^[\]{}]*[\]}]/g, (list) => list.replace(/\n */g, ''));
}

const server = await servePages();
const { port } = server.address() as AddressInfo;
try {
  // The ratio is set when the browser starts, so each one needs its own browser. At 2 only
  // 'scroll-ratio-2' is recorded, from the same scroll.html as 'scroll'.
  for (const ratio of [1, 2]) {
    const browser = await Chromium.start({ ratio });
    try {
      for (const name of RECORDED_PAGES.filter((name) => name.endsWith('-ratio-2') === (ratio === 2))) {
        const sessionId = await browser.open(`http://a.localhost:${port}/${name.replace('-ratio-2', '')}.html`);
        const ids = new Map<unknown, number>();
        // Must come before the frames: it fills the map in which their owners are looked up.
        const page = renumbered(await record(browser, sessionId), ids);
        // Each frame has ids of its own that may equal the page's, so it gets a fresh map. Only
        // the owner is replaced by its number in the page.
        const frames = (await recordFrames(browser, sessionId)).map((frame) => ({
          ...renumbered(frame, new Map()),
          frameOwnerBackendNodeId: ids.get(frame.frameOwnerBackendNodeId)!,
        }));
        writeFileSync(new URL(`${name}.json`, FIXTURES), `${fixtureText({ ...page, frames }, port)}\n`);
        console.log(`recorded ${name}`);
      }
    } finally {
      await browser.close();
    }
  }
} finally {
  server.close();
  // Connections kept alive would otherwise hold the process open after the server stops listening.
  server.closeAllConnections();
}
