/*
 * Clicks at a point of the viewport and not on an element known by its index. Unless the caller
 * turns `force` off, the pointer goes straight there; otherwise the element at the point is read
 * first, and it may refuse the click or be handled as a print button. The press itself uses the
 * click pipeline's `_dispatchClickSequence`, between the start and the end of a file watcher. A
 * started event is followed by a completed or a failed one.
 */
import { errorText } from '../../base/text.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { WorkbenchEntry } from '../workbench-entry.js';
import type { Point } from './coordinates.js';

/** A click on whatever lies at a place. */
export const coordinateClickOperations = {
  /** By default without a look at what lies there, so that nothing stands between the agent and the page. */
  async _clickCoordinate(entry: WorkbenchEntry, params: Record<string, unknown>, { x, y }: Point) {
    const { id } = entry;
    const sessionId = firstText(params.sessionId, params.session_id) || undefined;
    // Only a literal `false` turns it off; a missing value, null or 0 still forces.
    const force = params.force !== false;
    this.eventBus.emit(EVENT_TYPES.ACTION_STARTED, { id, action: 'click', x, y, coordinate: true, force });
    const complete = <Result extends object>(result: Result): Result => {
      this.eventBus.emit(EVENT_TYPES.ACTION_COMPLETED, { id, action: 'click', result });
      return result;
    };
    try {
      // Null also when nothing was found there. The click then goes ahead without validation, with
      // an empty `tag` and `text`.
      const element = force ? null : await this._elementAtCoordinate(entry, x, y, sessionId);
      const clicked = { clickedCoordinate: true, x, y, force, tag: element?.tag ?? '', text: element?.text ?? '' };
      if (!force) this._assertEntryDecisionToken(entry, params, 'click');
      if (element) {
        const refusal = this._clickValidationError(element);
        if (refusal) throw new Error(refusal);
        const printed = await this._handlePrintButtonClick(entry, element, sessionId);
        // The print button has been dealt with, so no press follows and no watcher is needed.
        if (printed) return complete({ ...clicked, ...printed });
      }
      const { width: w = 0, height: h = 0 } = element?.rect ?? {};
      await this._cursorTo(entry, x, y, sessionId, { click: true, w, h });
      const watcher = this._watchClickFiles(entry, params, sessionId);
      try {
        const guard = this._entryActionLease(entry, params, 'click');
        guard();
        // No `beforeClick` is passed: with no element to compare, nothing tests what lies under
        // the pointer right before the press.
        await this._dispatchClickSequence(entry, x, y, sessionId, guard);
      } catch (error) {
        watcher.dispose();
        throw error;
      }
      entry.selectorMap.clear('click-coordinate');
      return complete(await this._applyClickDownloadMetadata(clicked, watcher));
    } catch (error) {
      // Refusals and lost permission end up here too. The error is thrown on after the event, so
      // the caller still learns of it.
      const failure = { id, action: 'click', error: errorText(error), x, y, coordinate: true };
      this.eventBus.emit(EVENT_TYPES.ACTION_FAILED, failure);
      throw error;
    }
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type CoordinateClickOperations = typeof coordinateClickOperations;
