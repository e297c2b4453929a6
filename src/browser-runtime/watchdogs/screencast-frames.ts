import type { Protocol } from 'devtools-protocol';
import { EVENT_TYPES } from '../events/event-types.js';
import { capFromEnvironment } from './caps.js';
import type { ElectronWatchdog } from './electron-watchdog.js';
import type { ScreencastFrame } from './watchdog-types.js';

/** The most frames that a tab holds, however many were asked for. */
export const SCREENCAST_FRAME_HARD_CAP = capFromEnvironment('ELECTRON_BROWSER_SCREENCAST_FRAME_CAP', {
  standard: 120,
  floor: 1,
});

export const screencastFrameOperations = {
  /** Keeps the first frames of a screencast, not the latest. The page sends no further one without its acknowledgement. */
  _handleScreencastFrame(params: Protocol.Page.ScreencastFrameEvent, sessionId: string | undefined): void {
    const { id, client, screencast } = this.entry;
    if (!screencast.active) return;
    const { data = '', metadata = {}, sessionId: frameSessionId } = params;
    const frame: ScreencastFrame = {
      ...(sessionId && { sessionId }),
      frameSessionId,
      metadata,
      receivedAt: Date.now(),
      ...(screencast.captureFrames && { data }),
    };
    const cap = Math.min(screencast.maxFrames || SCREENCAST_FRAME_HARD_CAP, SCREENCAST_FRAME_HARD_CAP);
    if (screencast.frames.length < cap) screencast.frames.push(frame);
    const frameCount = screencast.frames.length;
    this.eventBus.emit(EVENT_TYPES.SCREENCAST_FRAME, { id, sessionId, frameSessionId, metadata, frameCount });
    if (frameSessionId === undefined || frameSessionId === null) return;
    // The page may be gone, and its screencast with it.
    client.send('Page.screencastFrameAck', { sessionId: frameSessionId }, sessionId).catch(() => {});
  },
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type ScreencastFrameOperations = typeof screencastFrameOperations;
