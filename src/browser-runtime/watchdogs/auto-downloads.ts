import type { Protocol } from 'devtools-protocol';
import type { ElectronWatchdog } from './electron-watchdog.js';

/** Nobody waits for these; a rejection is reported by `_reportAutoDownloadFailure`. */
export const autoDownloadOperations = {
  async _handleDownloadableResponse(
    _params: Protocol.Network.ResponseReceivedEvent,
    _sessionId: string | undefined,
  ): Promise<void> {},

  /** Called for addresses that the tab's policy lets pass. */
  async _handlePdfViewerNavigation(_url: string, _sessionId?: string): Promise<void> {},
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type AutoDownloadOperations = typeof autoDownloadOperations;
