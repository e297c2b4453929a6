import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { makeFolder } from '../../base/files.js';
import { giveName } from '../../base/free-names.js';
import { callText } from '../../base/page-script.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { setBoundedMap } from './caps.js';
import { mediaType } from './download-rules.js';
import type { ElectronWatchdog } from './electron-watchdog.js';
import { releasePath, reservePath } from './reserved-paths.js';
import { fetchFile, findViewedPdf } from './shown-file.page.js';
import type { DownloadCandidate } from './watchdog-types.js';

/** For the page to have the whole file. */
const FETCH_LIMIT_MS = 15_000;
/** Of a file on its way from the page, in bytes: one message of the protocol holds up the shell while it is read. */
const PIECE = 1 << 20;
/** Frames whose documents are on their way. */
const MAX_AWAITED = 1000;

/**
 * Saves the PDFs that a tab shows and the attachments that it was sent, each address once. The engine saves by itself what
 * the page downloads. Nobody waits for these; a rejection is reported by `_examineForDownload`.
 */
export const autoDownloadOperations = {
  _autoDownloadEnabled(): boolean {
    return this.entry.autoDownloadPdfs !== false && process.env.ELECTRON_BROWSER_AUTO_DOWNLOAD_PDFS !== '0';
  },

  async _handleDownloadableResponse(
    params: Protocol.Network.ResponseReceivedEvent,
    sessionId: string | undefined,
  ): Promise<void> {
    this._noteDocumentType(params);
    const candidate = this._downloadCandidate(params);
    if (!candidate) return;
    const { type, frameId = '', requestId } = params;
    if (this._isForOtherFrame(params, sessionId) || mayBeDownloaded(params)) {
      setBoundedMap(this._awaitedDocuments, frameId, { candidate, requestId }, MAX_AWAITED);
      return;
    }
    if (type !== 'Document') candidate.frameId = frameId;
    await this._saveAutoDownloadCandidate(candidate, sessionId);
  },

  /** Called for addresses that the tab's policy lets pass. */
  async _handlePdfViewerNavigation(url: string, sessionId?: string): Promise<void> {
    await this._saveAutoDownloadCandidate(await this._pdfViewerCandidate(url, sessionId), sessionId);
  },

  /** A web page whose address only looks like that of a PDF is left alone. What an address holds may change. */
  _noteDocumentType({ type, response }: Protocol.Network.ResponseReceivedEvent): void {
    if (type !== 'Document' || !this._checkUrlForPdf(response.url)) return;
    const { url, mimeType } = response;
    if (mimeType === 'text/html') setBoundedMap(this.pdfViewerCache, url, false, this.maxDownloadCacheEntries);
    else if (this.pdfViewerCache.get(url) === false) this.pdfViewerCache.delete(url);
  },

  _downloadCandidate({
    type,
    response,
  }: Pick<Protocol.Network.ResponseReceivedEvent, 'type' | 'response'>): DownloadCandidate | null {
    const url = String(response?.url ?? '');
    // Our own way of fetching a file must not start the next one.
    if (!this._autoDownloadEnabled() || !isWebAddress(url) || type === 'Fetch' || type === 'XHR') return null;
    const headers = this._normalizedHeaders(response.headers);
    const contentType = (response.mimeType || headers['content-type'] || '').toLowerCase();
    const disposition = headers['content-disposition'] ?? '';
    const isPdf = contentType.includes('application/pdf');
    if (!isPdf && !/attachment/i.test(disposition)) return null;
    if (this._isUnwantedDownloadType(url, contentType)) return null;
    const headerName = this._filenameFromContentDisposition(disposition);
    if (!isPdf && this._isGenericTextAttachment(url, contentType, headerName)) return null;
    const fallback = this._filenameFromUrl(url, contentType);
    return { url, contentType, fileName: this._sanitizeDownloadFilename(headerName || fallback, fallback) };
  },

  async _pdfViewerCandidate(url: string, sessionId: string | undefined): Promise<DownloadCandidate | null> {
    const isViewer = this._isChromePdfViewerUrl(url);
    if (!this._autoDownloadEnabled() || !(isViewer || this._checkUrlForPdf(url))) return null;
    const isKnownAs = (address: string) => this.pdfViewerCache.get(address) === false;
    if (isKnownAs(url) || isKnownAs(withoutFragment(url))) return null;
    const note = (isPdf: boolean) => setBoundedMap(this.pdfViewerCache, url, isPdf, this.maxDownloadCacheEntries);
    note(true);
    const source = isViewer ? await this._resolveChromePdfViewerSourceUrl(url, sessionId) : url;
    if (!isWebAddress(source)) {
      note(false);
      return null;
    }
    const contentType = 'application/pdf';
    const name = this._filenameFromUrl(source, contentType);
    const fileName = /\.pdf$/i.test(name) ? name : `${name}.pdf`;
    return { url: withoutFragment(source), contentType, fileName, navigatedUrl: url };
  },

  /** Empty when the viewer doesn't tell. */
  async _resolveChromePdfViewerSourceUrl(url: string, sessionId: string | undefined): Promise<string> {
    const named = this._pdfViewerUrlFromLocation(url);
    if (named || !sessionId) return named;
    try {
      const script = { expression: callText(findViewedPdf), returnByValue: true };
      const { result } = await this.entry.client.send('Runtime.evaluate', script, sessionId);
      return String(result.value?.url ?? '');
    } catch {
      // The viewer has closed.
      return '';
    }
  },

  _pdfViewerUrlFromLocation(url: string): string {
    const parameters = new URLSearchParams(URL.canParse(url) ? new URL(url).search : '');
    return parameters.get('src') || parameters.get('file') || parameters.get('url') || '';
  },

  /**
   * A frame's document is announced to the page around it, which may not read it when it comes from elsewhere. The frame
   * itself may, once it shows the document.
   */
  _isForOtherFrame({ type, frameId }: Protocol.Network.ResponseReceivedEvent, sessionId: string | undefined): boolean {
    const { documentState, targetManager } = this.entry;
    const ownFrame = sessionId
      ? targetManager.sessions.get(sessionId)
      : documentState.frameId || targetManager.ownTargetId;
    return type === 'Document' && Boolean(frameId && ownFrame) && frameId !== ownFrame;
  },

  /** A frame shows a new document: one of its own session, or one that shares the session of the page around it. */
  _saveFrameDocument(frameId: string, sessionId: string | undefined, isOwnSession: boolean): void {
    const awaited = this._awaitedDocuments.get(frameId);
    if (!awaited) return;
    this._awaitedDocuments.delete(frameId);
    const candidate = { ...awaited.candidate, ...(!isOwnSession && { frameId }) };
    this._examineForDownload(candidate.url, this._saveAutoDownloadCandidate(candidate, sessionId));
  },

  /** The engine downloads it, or it didn't come. */
  _forgetFrameDocument(requestId: string): void {
    for (const [frameId, awaited] of this._awaitedDocuments) {
      if (awaited.requestId === requestId) this._awaitedDocuments.delete(frameId);
    }
  },

  async _saveAutoDownloadCandidate(candidate: DownloadCandidate | null, sessionId: string | undefined): Promise<void> {
    if (!candidate?.url) return;
    const { url, fileName, contentType: mimeType } = candidate;
    const { id } = this.entry;
    const saved = this.downloadedUrlPaths.get(url);
    // Nothing may be awaited from here to the entry in the set, or two reports of one file would both save it.
    if ((saved && existsSync(saved)) || this.detectedDownloadUrls.has(url)) return;
    this.detectedDownloadUrls.add(url);
    try {
      const wanted = { url, filename: fileName, mimeType, autoDownload: true };
      this.eventBus.emit(EVENT_TYPES.DOWNLOAD_STARTED, { id, download: wanted });
      const savePath = await this._downloadFileFromUrl(candidate, sessionId);
      if (!savePath) {
        this.eventBus.emit(EVENT_TYPES.DOWNLOAD_UPDATED, { id, state: 'failed', download: wanted });
        return;
      }
      const { size } = await stat(savePath);
      const download = {
        url,
        filename: basename(savePath),
        savePath,
        receivedBytes: size,
        totalBytes: size,
        fileSize: size,
        fileType: extname(savePath).slice(1).toLowerCase() || null,
        mimeType,
        autoDownload: true,
      };
      setBoundedMap(this.downloadedUrlPaths, url, savePath, this.maxDownloadCacheEntries);
      this._recordDownload('done', download, 'completed');
      this.eventBus.emit(EVENT_TYPES.DOWNLOAD_UPDATED, { id, state: 'completed', done: true, download });
    } finally {
      this.detectedDownloadUrls.delete(url);
    }
  },

  /**
   * Where the file lies then; null when the page gave none. The page holds on to it while it is fetched piece by piece: a
   * large one as a single answer would hold up the shell, and end the page.
   */
  async _downloadFileFromUrl(candidate: DownloadCandidate, sessionId: string | undefined): Promise<string | null> {
    const { client } = this.entry;
    const { url, frameId, fileName, navigatedUrl } = candidate;
    const world = frameId && (await client.send('Page.createIsolatedWorld', { frameId }, sessionId));
    const { result } = await client.send(
      'Runtime.evaluate',
      {
        expression: callText(fetchFile, url, 2 * FETCH_LIMIT_MS),
        awaitPromise: true,
        generatePreview: true,
        ...(world && { contextId: world.executionContextId }),
      },
      sessionId,
      FETCH_LIMIT_MS,
    );
    const { objectId, className, preview } = result;
    if (!objectId) return null;
    try {
      const facts = new Map(preview?.properties.map(({ name, value }) => [name, value]));
      if (className !== 'Blob' || facts.get('size') === '0') return null;
      if (mediaType(facts.get('type') ?? '') === 'text/html') {
        if (navigatedUrl) setBoundedMap(this.pdfViewerCache, navigatedUrl, false, this.maxDownloadCacheEntries);
        return null;
      }
      const { uuid } = await client.send('IO.resolveBlob', { objectId }, sessionId);
      return await this._writeDownload(`blob:${uuid}`, sessionId, fileName);
    } finally {
      // Gone already when the page is.
      client.send('Runtime.releaseObject', { objectId }, sessionId).catch(() => {});
    }
  },

  /** Under a name of its own until it is whole. */
  async _writeDownload(handle: string, sessionId: string | undefined, fileName: string): Promise<string> {
    const { client } = this.entry;
    const folder = this._downloadsPath();
    makeFolder(folder);
    const part = join(folder, `.${randomUUID()}.part`);
    try {
      const file = await open(part, 'wx');
      try {
        for (let isWhole = false; !isWhole; ) {
          const piece = await client.send('IO.read', { handle, size: PIECE }, sessionId);
          await file.writeFile(Buffer.from(piece.data, piece.base64Encoded ? 'base64' : 'utf8'));
          isWhole = piece.eof;
        }
      } finally {
        await file.close();
        client.send('IO.close', { handle }, sessionId).catch(() => {});
      }
      for (;;) {
        const path = this._uniqueDownloadPath(fileName);
        try {
          if (await giveName(part, path)) return path;
        } finally {
          releasePath(path);
        }
      }
    } finally {
      await rm(part, { force: true });
    }
  },

  /** Taken until it is released. */
  _uniqueDownloadPath(fileName: string): string {
    return reservePath(this._downloadsPath(), this._sanitizeDownloadFilename(fileName));
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type AutoDownloadOperations = typeof autoDownloadOperations;

/**
 * The engine downloads by itself what it can't show, and what is sent with any disposition but "inline". That a frame shows
 * the document tells for sure.
 */
function mayBeDownloaded({ type, response }: Protocol.Network.ResponseReceivedEvent): boolean {
  const [, disposition = ''] =
    Object.entries(response.headers).find(([name]) => name.toLowerCase() === 'content-disposition') ?? [];
  return type === 'Document' && !(response.mimeType === 'application/pdf' && /^\s*(inline|$)/i.test(disposition));
}

function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url);
}

/** Which part of a document is shown doesn't make it another file. */
function withoutFragment(url: string): string {
  return url.replace(/#.*$/, '');
}
