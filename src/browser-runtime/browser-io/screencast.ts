import { within } from '../../base/values.js';
import { EVENT_TYPES } from '../events/event-types.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';

type Params = Record<string, unknown>;

const MAX_FRAMES = 2000;
const INACTIVE = { active: false, maxFrames: 0, captureFrames: false };

/** A film of a tab. Its watchdog takes the pictures as they come. */
export const screencastOperations = {
  async startScreencast(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'startScreencast');
    const maxFrames = within(0, MAX_FRAMES, Number(params.maxFrames ?? params.max_frames) || 0);
    const captureFrames = (params.captureFrames ?? params.capture_frames) === true;
    const maxWidth = Number(params.maxWidth ?? params.max_width) || 0;
    const maxHeight = Number(params.maxHeight ?? params.max_height) || 0;
    // The first picture may come before the answer.
    entry.screencast = { active: true, frames: [], maxFrames, captureFrames };
    await entry.client.send('Page.startScreencast', {
      format: (params.format || 'png') as 'png' | 'jpeg',
      quality: within(1, 100, Number(params.quality) || 80),
      ...(maxWidth && { maxWidth }),
      ...(maxHeight && { maxHeight }),
      everyNthFrame: within(1, 60, Number(params.everyNthFrame ?? params.every_nth_frame) || 1),
    });
    this.eventBus.emit(EVENT_TYPES.SCREENCAST_STARTED, { id: entry.id, maxFrames, captureFrames });
    return { started: true, maxFrames, captureFrames };
  },

  async stopScreencast(id: string, params: Params = {}) {
    const entry = this.getWorkbench(id);
    await this._prepare(entry);
    this._assertEntryDecisionToken(entry, params, 'stopScreencast');
    await entry.client.send('Page.stopScreencast').catch(() => {});
    const { frames } = entry.screencast;
    entry.screencast = { ...INACTIVE, frames: [] };
    const frameCount = frames.length;
    this.eventBus.emit(EVENT_TYPES.SCREENCAST_STOPPED, { id: entry.id, frameCount });
    const isWanted = (params.includeFrames ?? params.include_frames) === true;
    return { stopped: true, frameCount, ...(isWanted && { frames }) };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ScreencastOperations = typeof screencastOperations;
