import type { Protocol } from 'devtools-protocol';
import { EVENT_TYPES } from '../events/event-types.js';
import { boundedText } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';

const ABORTED = -3;

/** Watches where a tab's page goes, and keeps it from staying where its session may not be. */
export const navigationWatchOperations = {
  _watchNavigations(): void {
    const { entry, eventBus } = this;
    const { id } = entry;

    this._on('did-start-navigation', (_event, address, isInPlace, isMainFrame, frameProcessId, frameRoutingId) => {
      const url = boundedText(address);
      if (isMainFrame) {
        entry.selectorMap.clear('navigation.started');
        // The engine's own error page must not wipe out the failure that it shows.
        if (!isInPlace && !isErrorPage(url)) entry.mainFrameNavigationFailure = null;
      }
      const frame = { isMainFrame, frameProcessId, frameRoutingId, source: 'electron' };
      eventBus.emit(EVENT_TYPES.NAVIGATION_STARTED, { id, url, isInPlace, ...frame });
      this._emitAboutBlank(url, { id, ...frame });
    });

    this._on('did-navigate', (_event, address, httpResponseCode, httpStatusText) => {
      const url = boundedText(address);
      entry.selectorMap.clear('navigation.completed');
      const status = Number(httpResponseCode);
      const isServerError = Number.isInteger(status) && status >= 500 && status <= 599;
      if (isServerError) {
        const text = String(httpStatusText ?? '').trim();
        const errorDescription = `HTTP ERROR ${status}${text && `: ${text}`}`;
        entry.mainFrameNavigationFailure = Object.freeze({
          httpStatusCode: status,
          errorDescription,
          validatedUrl: url,
          failedAt: Date.now(),
        });
        eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, {
          id,
          httpResponseCode: status,
          httpStatusText: text,
          errorDescription,
          url,
          isMainFrame: true,
          source: 'electron-http',
        });
      } else {
        const response = { httpResponseCode, httpStatusText, source: 'electron' };
        eventBus.emit(EVENT_TYPES.NAVIGATION_COMPLETED, { id, url, ...response });
      }
      this._emitAboutBlank(url, { id, isMainFrame: true, httpResponseCode, httpStatusText, source: 'electron' });
      const isRefused = this._enforceUrlPolicy(url, { source: 'electron-did-navigate' });
      if (!isRefused && !isServerError) this._examineForDownload(url, this._handlePdfViewerNavigation(url));
    });

    this._on('did-navigate-in-page', (_event, address, isMainFrame, frameProcessId, frameRoutingId) => {
      const url = boundedText(address);
      if (isMainFrame) entry.selectorMap.clear('navigation.in-page');
      const facts = { isMainFrame, frameProcessId, frameRoutingId, inPage: true, source: 'electron' };
      eventBus.emit(EVENT_TYPES.NAVIGATION_COMPLETED, { id, url, ...facts });
      this._emitAboutBlank(url, { id, ...facts });
      if (!isMainFrame || this._enforceUrlPolicy(url, { source: 'electron-did-navigate-in-page' })) return;
      this._examineForDownload(url, this._handlePdfViewerNavigation(url));
    });

    this._on('did-fail-load', (_event, errorCode, errorDescription, address, isMainFrame) => {
      const url = boundedText(address);
      const code = Number(errorCode);
      const description = String(errorDescription ?? '');
      const isAborted = code === ABORTED || /\bERR_ABORTED\b/i.test(description);
      if (isMainFrame && !isAborted) {
        entry.mainFrameNavigationFailure = Object.freeze({
          ...(Number.isFinite(code) && { networkErrorCode: code }),
          errorDescription: description || 'Navigation failed',
          validatedUrl: url,
          failedAt: Date.now(),
        });
      }
      const failure = { errorCode, errorDescription, url, isMainFrame, source: 'electron' };
      eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, { id, ...failure });
    });
  },

  /** A lost page is rebuilt by the shell. */
  _watchRenderProcess(): void {
    const { entry, eventBus } = this;
    const { id } = entry;
    this._on('render-process-gone', (_event, details) => {
      eventBus.emit(EVENT_TYPES.RENDER_PROCESS_GONE, { id, details: details ?? {} });
    });
    this._on('unresponsive', () => {
      eventBus.emit(EVENT_TYPES.RENDER_PROCESS_UNRESPONSIVE, { id });
    });
    this._on('responsive', () => {
      eventBus.emit(EVENT_TYPES.RENDER_PROCESS_RESPONSIVE, { id });
    });
  },

  /** A committed document, as the protocol tells it. Frames of other sites report on a session of their own. */
  _frameNavigated(frame: Protocol.Page.Frame, sessionId: string | undefined): void {
    const { entry } = this;
    const url = boundedText(frame.url);
    if (!sessionId && !frame.parentId) {
      this.runtime._commitDocumentState(entry, frame);
      this._pageReplaced(frame);
    }
    this._updateHarPageTitle(frame);
    this._emitAboutBlank(url, {
      id: entry.id,
      frameId: frame.id ?? '',
      isMainFrame: !frame.parentId,
      source: 'cdp',
    });
    if (frame.parentId || this._enforceUrlPolicy(url, { source: 'cdp-frame-navigated', sessionId })) return;
    this._examineForDownload(url, this._handlePdfViewerNavigation(url, sessionId));
  },

  /** The connection broke after a part of the page had come. It stays as it is, and would be waited for in vain. */
  _documentCutOff({ requestId, errorText, canceled }: Protocol.Network.LoadingFailedEvent): void {
    const { entry } = this;
    const { loaderId, url } = entry.documentState;
    if (canceled || requestId !== loaderId) return;
    entry.mainFrameNavigationFailure = Object.freeze({
      errorDescription: errorText.replace(/^net::/, ''),
      validatedUrl: url,
      failedAt: Date.now(),
    });
  },

  /** The page rewrote its document in place. That of a frame alone is no other page. */
  _documentUpdated(sessionId: string | undefined): void {
    if (sessionId) return;
    const details = { source: 'cdp', method: 'DOM.documentUpdated' };
    this.runtime._clearSelectorMap(this.entry, 'dom.documentUpdated', details);
  },

  _emitAboutBlank(url: string, facts: object): void {
    if (String(url).trim().toLowerCase() !== 'about:blank') return;
    this.eventBus.emit(EVENT_TYPES.ABOUT_BLANK_DETECTED, { ...facts, url: 'about:blank' });
  },

  /**
   * Sends the page away from an address that the tab's policy refuses, whatever brought it there. Answers whether it did.
   * The engine's error page is on no list; leaving it would make a failed load look like a healthy empty page.
   */
  _enforceUrlPolicy(url: string, context: { source?: string; sessionId?: string | undefined }): boolean {
    if (isErrorPage(url)) return false;
    const { entry, eventBus } = this;
    const { allowed, reason } = this.runtime.urlPolicyDecision(entry, url);
    if (allowed) return false;
    eventBus.emit(EVENT_TYPES.NAVIGATION_FAILED, {
      id: entry.id,
      url: url ?? '',
      errorDescription: `Navigation blocked by URL policy: ${reason}`,
      reason,
      source: context.source ?? 'url-policy',
    });
    // The page may be gone before it gets there.
    entry.client.send('Page.navigate', { url: 'about:blank' }, context.sessionId).catch(() => {});
    return true;
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type NavigationWatchOperations = typeof navigationWatchOperations;

function isErrorPage(url: string): boolean {
  return /^chrome-error:\/\//i.test(String(url ?? ''));
}
