/*
 * Clicks an element that was found before, if possible with real mouse input sent over the
 * DevTools protocol. A click first settles on a point and tests whether something covers it; then
 * it either goes on to the pointer's press or ends in a script click within the page. Both ends
 * start a watcher for files before they click and share one last step, which builds the result,
 * checks toggles, collects downloads and emits the completion event. The page and the agent's
 * decision can change during each wait, so permission is asserted again between the steps. A
 * target that slips away from under the pointer gets a second approach.
 */
import type { Protocol } from 'devtools-protocol';
import type { ClickDownloadInfo, DownloadWatcher } from '../browser-io/click-downloads.js';
import type { ObservedElement } from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import { livePage, type WorkbenchEntry } from '../workbench-entry.js';
import type { ClickGeometry } from './click-geometry.js';
import { isFilledAnew, moveToMiddle, readSurroundings } from './click-geometry.page.js';
import type { Point } from './coordinates.js';
import { type HitAnswer, hitTestElement, isTiedByLabel } from './hit-test.page.js';
import { findWayInMenu } from './menu-way.page.js';
import { guardPress, type PressAnswer } from './press-guard.page.js';
import { clickByScript, type ScriptClick } from './script-click.page.js';
import type { ToggleVerdict } from './toggles.js';
import type { ToggleReading } from './toggles.page.js';
import { watchForWrongField, wrongFieldMessage } from './wrong-field.page.js';

type Params = Record<string, unknown>;
type Element = Partial<ObservedElement>;
type Guard = () => void;

/** Menus and tooltips open while the pointer rests. */
const HOVER_MS = 50;
/** As long as a person's click, which some controls tell from a long press. */
const PRESS_MS = 80;
/** From place to place in a menu. */
const MOVE_MS = 8;
/** So long a press may take to reach its page. */
const ARRIVAL_MS = 5000;
/** How often the pointer goes to where the element is. */
const APPROACHES = 2;

const CLICK_LOST =
  'The element got the press, but had moved or changed before the release, so the page got no click on it. ' +
  'Many lists and calendars choose at the press: observe before you click again.';

/** Runs between the pointer's arrival and the press. */
export type BeforeClick = (place?: { x: number; y: number; sessionId: string | undefined }) => unknown;

interface ScriptClickFacts extends ScriptClick {
  fallbackClick: true;
  fallbackReason: string;
}

/**
 * `x` and `y` are absent when no geometry was found. `hitTag` comes either with `occluded`, for a
 * click that was given to a script because something lay on top, or with `clickLost`, for a press
 * that brought no click.
 */
export interface ClickResult extends Partial<ScriptClickFacts>, Partial<ToggleVerdict>, ClickDownloadInfo {
  clicked: unknown;
  text: string;
  selector?: string;
  source?: string;
  x?: number;
  y?: number;
  clickPointSource?: string;
  occluded?: true;
  hitTag?: string;
  clickLost?: true;
  message?: string;
}

/** By now the pointer would press something else. */
class TargetMissed extends Error {
  /**
   * Carries the hit, so that the last approach can still report which tag lay on top.
   */
  constructor(readonly hit: HitAnswer) {
    super(`The target is no longer under the pointer, but ${hit.hitTag} is`);
  }
}

export const clickPipelineOperations = {
  /**
   * Presses the pointer on an element that was looked up and checked. Where that can't be done, the page clicks it by a
   * script, or with `_quorFailClosedClick` nothing does.
   */
  async _clickResolvedElement(
    entry: WorkbenchEntry,
    element: Element,
    sessionId: string | undefined,
    params: Params = {},
    toggleBefore: ToggleReading | null = null,
  ): Promise<ClickResult> {
    const isFailClosed = params._quorFailClosedClick === true;
    // Read once, before anything scrolls, and compared in each approach. Null, after a failed
    // read, skips that comparison and doesn't stop the click.
    const before = await this._callOnElement(entry, element, readSurroundings, [], { sessionId }).catch(() => null);
    // Ends only by a return or a throw. A target missed in approach 1 starts again with fresh
    // geometry; missed in approach 2, it goes to `giveUp`.
    for (let approach = 1; ; approach += 1) {
      // A fail-closed click ignores `allowOccluded`: with both set to true, the point must still
      // be clear.
      const mustBeClear = isFailClosed || params.allowOccluded !== true;
      let geometry = await this._resolveClickGeometry(entry, element, sessionId);
      if (mustBeClear && geometry?.occluded) {
        // It is in view, but may lie under a bar that stays at the edge.
        await this._callOnElement(entry, element, moveToMiddle, [], { sessionId }).catch(() => {});
        // The move has changed where the element lies, so the old point is of no use. This may
        // also come back null, which is handled below.
        geometry = await this._resolveClickGeometry(entry, element, sessionId);
      }
      this._assertEntryDecisionToken(entry, params, 'click');
      const isAnother =
        before && this._callOnElement(entry, element, isFilledAnew, [before, readSurroundings], { sessionId });
      // A check that fails counts as "the same element", so only a clear yes stops the click. It
      // comes before the geometry is used, because a list that reuses its rows may now show
      // something else under the same index.
      if (await isAnother?.catch(() => false)) {
        const message = `Element index ${element.index} became another one when the page scrolled to it. Observe again.`;
        throw this._staleElementError(element.index, message, 'click');
      }
      // Without a point there is nowhere to send the pointer, so only the script is left, and a
      // fail-closed click may not use that.
      if (!geometry) {
        if (isFailClosed) throw this._failClosedClickError(element, 'no-geometry');
        return this._finalizeClickFallback(entry, element, sessionId, params, toggleBefore, 'no-geometry');
      }
      const { x, y, strategy } = geometry;
      // Reached after waits, from the retries below or from a missed press, so the decision is
      // asserted once more before a script acts in place of the pointer.
      const giveUp = (hitTag: string) => {
        this._assertEntryDecisionToken(entry, params, 'click');
        if (isFailClosed) throw this._failClosedClickError(element, 'occluded');
        const facts = { x, y, occluded: true, hitTag, ...pointSource(geometry) } as const;
        return this._finalizeClickFallback(entry, element, sessionId, params, toggleBefore, 'occluded', facts);
      };
      if (mustBeClear) {
        // Starts with the answer that came with the geometry, so a clear point costs no further
        // test. With 2 retries and an element that stays covered, it sleeps twice, tests twice and
        // gives up. A test without an answer (null) ends the loop and doesn't count as covered.
        let hit: HitAnswer | null = geometry;
        for (let retry = 0; hit?.occluded && retry < this.clickActionableRetries; retry += 1) {
          await this._sleep(this.clickActionableRetryMs);
          hit = await this._recheckOcclusion(entry, element, x, y, sessionId, strategy);
        }
        if (hit?.occluded) return giveUp(hit.hitTag);
      }
      this._assertEntryDecisionToken(entry, params, 'click');
      try {
        // The `await` matters: without it a rejection would leave this function past the `catch`,
        // and there would be no second approach.
        return await this._finalizeClickDispatch(entry, element, sessionId, params, toggleBefore, x, y, geometry);
      } catch (error) {
        if (!(error instanceof TargetMissed)) throw error;
        if (approach === APPROACHES) return giveUp(error.hit.hitTag);
      }
    }
  },

  _recheckOcclusion(
    entry: WorkbenchEntry,
    element: Element,
    x: number,
    y: number,
    sessionId: string | undefined,
    strategy: ClickGeometry['strategy'],
  ): Promise<HitAnswer | null> {
    // The test must find the element in the same way as the geometry did, or the two could speak
    // of different nodes.
    return strategy === 'backend'
      ? this._hitTestBackendNode(entry, element, x, y, sessionId)
      : this._selectorHitTest(entry, element, x, y, sessionId);
  },

  /** The end with a real press. */
  async _finalizeClickDispatch(
    entry: WorkbenchEntry,
    element: Element,
    sessionId: string | undefined,
    params: Params,
    toggleBefore: ToggleReading | null,
    x: number,
    y: number,
    geometry: ClickGeometry,
  ): Promise<ClickResult> {
    const { width: w = 0, height: h = 0 } = geometry.rect ?? {};
    // Started before the cursor moves and awaited after it: the call reads the pointer's last
    // place from the entry at once, and the page searches in the meantime.
    const way = wayInMenu(this, entry, element, sessionId, { x, y });
    await this._cursorTo(entry, x, y, sessionId, { click: true, w, h });
    const placesBetween = await way;
    // From here until the press is done, each failure has to dispose of the watcher, which the
    // `catch` below does in one place.
    const watcher = this._watchClickFiles(entry, params, sessionId);
    const facts: Partial<ClickResult> = { x, y, ...pointSource(geometry) };
    let pressing: Promise<PressAnswer | null> | undefined;
    /** A menu or a banner may have come up on the pointer's way, or the element may have left. */
    const lookAgain = async () => {
      const scripts = [hitTestElement, isTiedByLabel, geometry.strategy === 'selector', watchForWrongField] as const;
      const options = { sessionId, timeoutMs: 2 * ARRIVAL_MS };
      // Not awaited here, since the guard answers about a press that is yet to come. The command
      // may take 10,000 ms, twice what the guard itself is given, so that the guard's own limit
      // runs out first.
      const answer = this._callOnElement(entry, element, guardPress, [x, y, ARRIVAL_MS, ...scripts], options);
      // A page that gives way to another tells no more.
      pressing = answer.catch(() => null);
      // The guard stands when the test that was sent after it has an answer, and fails before that when the element has gone.
      const test = this._recheckOcclusion(entry, element, x, y, sessionId, geometry.strategy);
      // Usually the test wins, as the guard is still waiting for the press. The guard is in the
      // race so that its early failure, when the element has gone, stops the click before the
      // press.
      const hit = await Promise.race([answer, test]);
      if (hit?.occluded) throw new TargetMissed(hit);
    };
    // A callback from the caller takes the place of the look, and `allowOccluded` drops it. In
    // both cases `pressing` stays undefined, and the checks after the press find nothing to
    // report.
    const beforeClick = beforeClickOf(params) ?? (params.allowOccluded === true ? null : lookAgain);
    try {
      const guard = guardFor(this, entry, element, params);
      guard();
      // Each step lasts at least `MOVE_MS`, so 10 places take 80 ms or more. The place is recorded
      // after each move, so that a click that breaks off here leaves the entry with where the
      // pointer really is.
      for (const place of placesBetween) {
        const move = { type: 'mouseMoved', ...place } as const;
        await Promise.all([entry.client.send('Input.dispatchMouseEvent', move, sessionId), this._sleep(MOVE_MS)]);
        guard();
        Object.assign(entry, { _lastMouseX: place.x, _lastMouseY: place.y });
      }
      await this._dispatchClickSequence(entry, x, y, sessionId, guard, beforeClick);
      const met = await pressing;
      // Even after the dispatch the guard may tell that the press met something else. The throw
      // leads through the `catch` to the caller's next approach.
      if (met?.occluded) throw new TargetMissed(met);
      // A lost click isn't an error: the press did reach the element, and a second try could
      // choose twice. The message tells the agent to look first. One about a wrong field, set
      // after it, replaces it.
      if (met?.isClickLost) Object.assign(facts, { clickLost: true, hitTag: met.hitTag, message: CLICK_LOST });
      if (met?.wrongField) facts.message = wrongFieldMessage(met.wrongField);
    } catch (error) {
      try {
        // Neither of these may end in a script click: a missed target belongs to the caller's
        // loop, and a replan error means that the action itself no longer holds.
        if (error instanceof TargetMissed || this._isBrowserReplanError(error)) throw error;
        if (params._quorFailClosedClick === true) {
          // `beforeDispatch` is given as undefined on purpose: some input may have gone out
          // already, so the error leaves the field out and doesn't claim either way.
          const provenance = { dispatchAttempted: true, beforeDispatch: undefined };
          throw this._failClosedClickError(element, 'mouse-dispatch-failed', error, provenance);
        }
        // A page that is busy gets the press later.
        if ((error as { code?: unknown }).code === 'CDP_COMMAND_TIMEOUT') throw error;
        const clicked = await scriptClick(this, entry, element, sessionId, params, 'mouse-dispatch-failed');
        // The result keeps the pointer's `x` and `y` beside the fallback fields, since the pointer
        // was tried at that place first.
        return await complete(this, entry, element, sessionId, toggleBefore, watcher, facts, clicked);
      } catch (failure) {
        watcher.dispose();
        throw failure;
      }
    }
    entry.selectorMap.clear('click');
    // Outside the `try`, because the press has been made: a failure while the result is put
    // together must not bring a script click on top of it.
    return complete(this, entry, element, sessionId, toggleBefore, watcher, facts);
  },

  /** The end without one. */
  async _finalizeClickFallback(
    entry: WorkbenchEntry,
    element: Element,
    sessionId: string | undefined,
    params: Params,
    toggleBefore: ToggleReading | null,
    reason = '',
    extraFields: Partial<ClickResult> = {},
  ): Promise<ClickResult> {
    // Checked here as well as by the callers above, so that a fail-closed click can't reach the
    // script by this way.
    if (params._quorFailClosedClick === true) {
      throw this._failClosedClickError(element, reason || 'javascript-fallback');
    }
    const watcher = this._watchClickFiles(entry, params, sessionId);
    try {
      const clicked = await scriptClick(this, entry, element, sessionId, params, reason);
      return await complete(this, entry, element, sessionId, toggleBefore, watcher, extraFields, clicked);
    } catch (error) {
      watcher.dispose();
      throw error;
    }
  },

  /** Moves the pointer there, and presses and releases it. The guard throws once the action may not go on. */
  async _dispatchClickSequence(
    entry: WorkbenchEntry,
    x: number,
    y: number,
    sessionId?: string,
    decisionGuard: Guard | null = null,
    beforeClick: BeforeClick | null = null,
    button: Protocol.Input.MouseButton = 'left',
  ): Promise<void> {
    // A move names no button. Press and release must name the same one, with a `clickCount` of 1,
    // for Chromium to make a single click of them.
    const dispatch = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased') => {
      const press = type === 'mouseMoved' ? {} : { button, clickCount: 1 };
      return entry.client.send('Input.dispatchMouseEvent', { type, x, y, ...press }, sessionId);
    };
    // The guard runs again after each wait up to the press, since permission can end during any of
    // them. After the press it no longer runs, so that the release isn't held back.
    decisionGuard?.();
    await this._humanMouseTrajectory(entry, x, y, sessionId, null, decisionGuard);
    decisionGuard?.();
    await Promise.all([dispatch('mouseMoved'), this._sleep(HOVER_MS)]);
    decisionGuard?.();
    await this._markActingOn(entry.client, sessionId);
    decisionGuard?.();
    // Comes after the hover time, so that it also sees a menu or tooltip that the resting pointer
    // has opened.
    if (beforeClick) {
      await beforeClick({ x, y, sessionId });
      // Nothing may wait from here to the press: what has just been checked could change.
      decisionGuard?.();
    }
    const unlessClosed = (error: unknown) => {
      // The click may have closed its page.
      if (livePage(entry)) throw error;
    };
    await dispatch('mousePressed').catch(unlessClosed);
    // A press without its release would leave the page with a button held down.
    await this._sleep(PRESS_MS);
    await dispatch('mouseReleased').catch(unlessClosed);
  },

  async _fallbackElementClick(
    entry: WorkbenchEntry,
    element: Element,
    sessionId?: string,
    reason = 'fallback',
  ): Promise<ScriptClickFacts> {
    const { index, backendNodeId, selector } = element;
    if (!backendNodeId && !selector) throw new Error('No resolvable element for JavaScript click fallback');
    try {
      // Lets the script run as if the person had acted, which browsers ask for before they allow
      // things such as opening a window.
      const options = { sessionId, userGesture: true };
      const clicked = await this._callOnElement(entry, element, clickByScript, [], options);
      return { fallbackClick: true, fallbackReason: reason, ...clicked };
    } catch (error) {
      const { message } = error as Error;
      if (message === 'element is disabled') throw this._disabledElementError(index, 'click');
      // Sorts the failures: a disabled element has its own error, one that looks stale asks for a
      // new observation, and anything else goes up unchanged.
      if (!this._elementFailureLooksStale(error)) throw error;
      const isTold = message === 'element not found' || message === 'element is detached';
      const text = isTold ? message : 'Failed to resolve element for JavaScript click fallback';
      throw this._staleElementError(index, text, 'click');
    }
  },

  _buildClickResult(
    element: Element,
    extraFields: Partial<ClickResult> = {},
    fallbackMetadata: Partial<ScriptClickFacts> = {},
  ): ClickResult {
    const { index, text = '', selector, source } = element;
    // Later spreads win, so what the fallback tells replaces an extra field of the same name. An
    // empty `selector` or `source` is left out.
    return {
      clicked: index,
      text,
      ...(selector && { selector }),
      ...(source && { source }),
      ...extraFields,
      ...fallbackMetadata,
    };
  },

  _failClosedClickError(
    element: Element,
    reason = 'unsafe-click',
    cause?: unknown,
    provenance: { dispatchAttempted?: boolean; beforeDispatch?: boolean | undefined } = {},
  ): BrowserRuntimeError {
    const { index } = element;
    // Three cases: not given means true, a given boolean stays, and a given undefined drops the
    // field from the details. A default in the destructuring would turn that last case into true.
    const beforeDispatch = 'beforeDispatch' in provenance ? provenance.beforeDispatch : true;
    const message = `Submit element index ${index} was not clicked because the native click path was unsafe (${reason}).`;
    return new BrowserRuntimeError('FORM_SUBMIT_CLICK_UNSAFE', message, {
      details: {
        retryable: true,
        replanRequired: true,
        dispatchAttempted: Boolean(provenance.dispatchAttempted),
        action: 'formSubmit',
        reason,
        index: Number(index),
        ...(beforeDispatch !== undefined && { beforeDispatch }),
      },
      ...(cause !== undefined && { cause }),
    });
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ClickPipelineOperations = typeof clickPipelineOperations;

function pointSource({ source }: ClickGeometry) {
  return source ? { clickPointSource: source } : {};
}

/** The pointer's usual way would close a menu that it leaves for a moment. */
async function wayInMenu(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  element: Element,
  sessionId: string | undefined,
  to: Point,
): Promise<Point[]> {
  const { _lastMouseX: x, _lastMouseY: y } = entry;
  // No way is needed when trajectories are off, when the pointer's last place isn't known, or when
  // it is there already. A failed search gives an empty list too, and the pointer then goes its
  // usual way.
  if (!runtime.mouseTrajectory || x === undefined || y === undefined || (x === to.x && y === to.y)) return [];
  return runtime._callOnElement(entry, element, findWayInMenu, [{ x, y }, to], { sessionId }).catch(() => []);
}

function beforeClickOf({ _quorBeforeClick: callback }: Params): BeforeClick | null {
  return typeof callback === 'function' ? (callback as BeforeClick) : null;
}

/** To be called right before each input: it throws once the click may no longer reach the page. */
function guardFor(runtime: ElectronBrowserRuntime, entry: WorkbenchEntry, element: Element, params: Params): Guard {
  // The lease is taken once and asked at each call. The document is checked with it, because a
  // page that was replaced meanwhile would get a click meant for the old one.
  const assertAllowed = runtime._entryActionLease(entry, params, 'click');
  return () => {
    assertAllowed();
    runtime._assertElementDocument(entry, element, 'click');
  };
}

async function scriptClick(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  element: Element,
  sessionId: string | undefined,
  params: Params,
  reason: string,
): Promise<ScriptClickFacts> {
  const guard = guardFor(runtime, entry, element, params);
  guard();
  // Called without a place, as no pointer is involved. It can wait, hence the guard on both sides.
  // After a failed mouse dispatch it may run a second time for the same click.
  await beforeClickOf(params)?.();
  guard();
  return runtime._fallbackElementClick(entry, element, sessionId, reason);
}

/** What came of the click, once it is done. */
async function complete(
  runtime: ElectronBrowserRuntime,
  entry: WorkbenchEntry,
  element: Element,
  sessionId: string | undefined,
  toggleBefore: ToggleReading | null,
  watcher: DownloadWatcher,
  extraFields: Partial<ClickResult>,
  clicked?: ScriptClickFacts,
): Promise<ClickResult> {
  const result = runtime._buildClickResult(element, extraFields, clicked);
  Object.assign(result, await runtime._verifyToggleClick(entry, element, sessionId, toggleBefore));
  await runtime._applyClickDownloadMetadata(result, watcher);
  // Only for a script click: the pointer's path has cleared the map before it came here. The event
  // follows last, so that listeners get the finished result.
  if (clicked) entry.selectorMap.clear('click');
  runtime.eventBus.emit(EVENT_TYPES.ACTION_COMPLETED, { id: entry.id, action: 'click', result });
  return result;
}
