import type { Protocol } from 'devtools-protocol';
import type { ElectronWatchdog } from './electron-watchdog.js';

export const screencastFrameOperations = {
  _handleScreencastFrame(_params: Protocol.Page.ScreencastFrameEvent, _sessionId: string | undefined): void {},
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type ScreencastFrameOperations = typeof screencastFrameOperations;
