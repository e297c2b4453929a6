import type { Protocol } from 'devtools-protocol';
import { callText } from '../../base/page-script.js';
import { textOf } from '../../base/text.js';
import { inTurns } from '../../base/turns.js';
import { type AccessibilitySummary, accessibilitySummary } from '../dom/index.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { DownloadInfo } from '../watchdogs/watchdog-types.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import { findClickListeners } from './listener-probe.page.js';
import { AX_TIMEOUT_MS, accessibilityOfCapture, type TakeCapture } from './page-accessibility.js';

const MOST_LISTENERS = 500;
const BATCH = 32;
const VIEWER = /^(?:chrome-extension:\/\/.*pdf|chrome:\/\/.*pdf)/i;

export interface PdfViewerInfo {
  isPdfViewer: boolean;
  pdfDownloadPath?: string;
}

/** Looks at one page, or at one frame of another site by its session. None of them changes anything of ours. */
export const captureOperations = {
  /** Whether the tab shows a PDF, and where that was saved. */
  _pdfViewerInfo({ watchdog }: Pick<WorkbenchEntry, 'watchdog'>, url: unknown = ''): PdfViewerInfo {
    const address = textOf(url);
    const downloads = watchdog.downloads.map(({ download }) => download);
    const isPdf = ({ mimeType }: DownloadInfo) => mimeType?.toLowerCase() === 'application/pdf';
    const saved = watchdog.downloadedUrlPaths.get(address) ?? '';
    const ownPath = /\.pdf$/i.test(saved) ? saved : '';
    const isPdfViewer =
      VIEWER.test(address) ||
      Boolean(ownPath) ||
      watchdog.pdfViewerCache.get(address) === true ||
      downloads.some((download) => download.url === address && isPdf(download));
    if (!isPdfViewer) return { isPdfViewer };
    const isSavedPdf = (download: DownloadInfo) =>
      Boolean(download.savePath) && (isPdf(download) || download.fileType?.toLowerCase() === 'pdf');
    const path = ownPath || downloads.findLast(isSavedPdf)?.savePath;
    return { isPdfViewer, ...(path && { pdfDownloadPath: path }) };
  },

  /** What listens for clicks, whatever its markup says. */
  async _detectJsClickListenerBackendIds(entry: WorkbenchEntry, sessionId?: string): Promise<Set<number>> {
    const { client } = entry;
    const found = new Set<number>();
    const suffix = Math.random().toString(36).slice(2, 8);
    const objectGroup = `quor-browser-listeners-${Date.now().toString(36)}-${suffix}`;
    const probe = { expression: callText(findClickListeners), includeCommandLineAPI: true, objectGroup };
    const { result } = await client.send('Runtime.evaluate', { ...probe, returnByValue: false }, sessionId);
    const { objectId } = result ?? {};
    if (!objectId) return found;
    try {
      const list = await client.send('Runtime.getProperties', { objectId, ownProperties: true }, sessionId);
      const objects = list.result
        .filter(({ name, value }) => /^\d+$/.test(name) && value?.objectId)
        .slice(0, MOST_LISTENERS)
        .map(({ value }) => value!.objectId!);
      for (let at = 0; at < objects.length; at += BATCH) {
        const nodes = await Promise.allSettled(
          objects.slice(at, at + BATCH).map((each) => client.send('DOM.describeNode', { objectId: each }, sessionId)),
        );
        for (const node of nodes) {
          const id = node.status === 'fulfilled' ? node.value.node?.backendNodeId : undefined;
          if (Number.isFinite(id)) found.add(id!);
        }
      }
      return found;
    } finally {
      client
        .send('Runtime.releaseObjectGroup', { objectGroup }, sessionId)
        .catch(() => client.send('Runtime.releaseObject', { objectId }, sessionId))
        .catch(() => {});
    }
  },

  async _captureDomDocument({ client }: WorkbenchEntry, sessionId?: string): Promise<Protocol.DOM.GetDocumentResponse> {
    await client.send('DOM.enable', {}, sessionId).catch(() => {});
    return client.send('DOM.getDocument', { depth: -1, pierce: true }, sessionId);
  },

  /** Parents first. */
  _frameIdsFromFrameTree(tree: Partial<Protocol.Page.FrameTree> | null | undefined): string[] {
    if (!tree) return [];
    const id = textOf(tree.frame?.id);
    const inner = (tree.childFrames ?? []).flatMap((child) => this._frameIdsFromFrameTree(child));
    return id ? [id, ...inner] : inner;
  },

  /**
   * Roles, names and states of all frames that the session reaches. With a capture of the page it takes a small part of the
   * time.
   */
  async _captureAccessibility(
    { client, targetManager, watchdog }: WorkbenchEntry,
    sessionId?: string,
    capture?: TakeCapture,
  ): Promise<AccessibilitySummary> {
    // The engine guesses once for each table whether it holds data. In a tree that it has kept since the last page it did so
    // while the table was still coming, and each visit may have another answer.
    if (watchdog.loadedSessions.delete(sessionId ?? '')) {
      client.send('Accessibility.disable', undefined, sessionId).catch(() => {});
    }
    client.send('Accessibility.enable', undefined, sessionId).catch(() => {});
    const frameId = sessionId ? targetManager.sessions.get(sessionId) : targetManager.ownTargetId;
    if (capture && frameId) {
      const summary = await accessibilityOfCapture(client, { frameId, sessionId }, capture).catch((error) => {
        // A page that hangs would keep its tree back as well.
        if (error?.code === 'CDP_COMMAND_TIMEOUT') throw error;
        return null;
      });
      if (summary) return summary;
    }
    client.send('Page.enable', {}, sessionId).catch(() => {});
    const tree = await client.send('Page.getFrameTree', undefined, sessionId).catch(() => null);
    const read = (frame: { frameId?: string }) =>
      client.send('Accessibility.getFullAXTree', frame, sessionId, AX_TIMEOUT_MS);
    const frameIds = this._frameIdsFromFrameTree(tree?.frameTree);
    const answers = await Promise.allSettled(frameIds.map((frameId) => read({ frameId })));
    // Without the page itself the rest says little.
    if (answers[0]?.status === 'rejected') throw answers[0].reason;
    const nodes = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.nodes : []));
    return inTurns(accessibilitySummary((nodes.length ? { nodes } : await read({})) as never));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type CaptureOperations = typeof captureOperations;
