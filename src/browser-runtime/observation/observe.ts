/*
 * Looks at a tab and turns what it finds into numbered elements, texts and facts for the agent.
 * Each attempt holds a lease on the document while page and frames are looked at together, their
 * elements joined in one list, numbered and written out. Numbering and DOM state stay in local
 * copies until the lease has been compared a last time. Then they go onto the tab's entry without
 * a wait in between, an event is emitted and the result returned. The next look at the same
 * document starts from what was left on the entry.
 */
import { type Lines, withTexts } from '../../base/long-texts.js';
import { errorText, textOf } from '../../base/text.js';
import { giveWay, inParts, inTurns, nextTurn, partByPart } from '../../base/turns.js';
import { within } from '../../base/values.js';
import {
  backendNodeIdsOf,
  type DomState,
  type EnhancedSnapshotState,
  type EnhancedSnapshotStats,
  elementsByIndex,
  linesInPieces,
  type ObservedElement,
  type PaginationInfo,
  paginationOf,
  withoutIndexMarks,
} from '../dom/index.js';
import { EVENT_TYPES } from '../events/event-types.js';
import * as pipelineLog from '../pipeline-log.js';
import { firstText } from '../rpc-request.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { BrowserContextSnapshot } from '../session/session-state.js';
import type { DownloadRecord } from '../watchdogs/watchdog-types.js';
import type { CaptchaState, WorkbenchEntry } from '../workbench-entry.js';
import type { TargetViews } from './attached-targets.js';
import type { InPageObservation } from './collector.page.js';
import { type DocumentView, viewDocument } from './document-view.js';
import type { FrameMetadata } from './frame-metadata.js';
import { unseenFrames } from './hidden-frames.js';
import type { ObservationLease } from './lease.js';
import { writeTexts } from './observation-texts.js';
import { truncationHint, withPrefixLines } from './prefix-lines.js';
import { SYNTHETIC_SELECTOR_INDEX_BASE, type SyntheticSelectorIndexState } from './stable-indexes.js';

const ATTEMPTS = 2;
/**
 * Bounds the list of node ids in the diagnostics only; the count beside it stays complete.
 */
const MOST_LISTED_LISTENERS = 200;
/** What an attempt answers when its document has gone meanwhile. */
const STALE_OBSERVATION = Symbol('stale observation');

type Params = Record<string, unknown>;

/** What the agent gets of a tab. */
export interface ObservationResult extends Partial<InPageObservation> {
  elements: never[] | InPageObservation['elements'];
  text: string;
  compactText: string;
  flatText: string;
  pagination: PaginationInfo;
  documentRevision: number;
  selectorGeneration: number;
  observationGeneration: number;
  captcha: CaptchaState;
  browserContext: BrowserContextSnapshot;
  [field: string]: unknown;
}

export const observeOperations = {
  /**
   * Looks at the tab's page and gives each thing in it that can be used a number. The numbers hold for this page only, so
   * an observation during which the page changed is thrown away whole, and made once more.
   */
  async observe(id: string, params: Params = {}): Promise<ObservationResult> {
    // Fetched again before a second attempt, so that attempt works on what is registered under the
    // id by then.
    let entry = this.getWorkbench(id);
    for (let attempt = 1; ; attempt++) {
      await this._prepare(entry);
      // Taken after the preparation and before the first look, so that a change at any point of
      // the look shows as a lease that no longer matches.
      const lease = this._observationLease(entry);
      try {
        const result = await this._observeOnce(entry, params, lease);
        if (result !== STALE_OBSERVATION) return result;
      } catch (error) {
        // An error counts as the look's own only while the document is still the same. Otherwise
        // it is put down to the page having changed, and the attempt is treated like a stale one.
        if (this._observationLeaseMatches(entry, lease)) throw error;
      }
      // With two attempts, a first stale one leads to a second look, and a second stale one ends
      // here with an error instead of a result that mixes documents.
      if (attempt === ATTEMPTS) throw this._staleDocumentError(entry, lease, attempt);
      entry = this.getWorkbench(id);
    }
  },

  async _observeOnce(
    entry: WorkbenchEntry,
    params: Params,
    lease: ObservationLease,
  ): Promise<ObservationResult | typeof STALE_OBSERVATION> {
    // Everything is on unless it is exactly false: undefined, null, 0 or the string 'false' leave
    // it on. Where two spellings are passed, false in either one turns it off.
    const isOn = (...names: string[]) => names.every((name) => params[name] !== false);
    // '50' gives 50; 0, a negative number or something that is no number means no cap, which the
    // largest safe integer stands for below.
    const cap = Number(params.maxElements) > 0 ? Number(params.maxElements) : Number.MAX_SAFE_INTEGER;
    const { documentRevision } = lease;
    // The state of an earlier document would make old nodes look known, so it is dropped when the
    // revisions differ. A missing state counts as revision 0.
    const previousState = (entry.domState?.documentRevision ?? 0) === documentRevision ? entry.domState : null;
    const looks = {
      includeSnapshot: isOn('includeSnapshot'),
      includeAccessibility: isOn('includeAccessibility'),
      includeDomDocument: isOn('includeDomDocument', 'include_dom_document'),
      includeJsListeners: isOn('includeJsListeners', 'include_js_listeners'),
    };
    let frameError: string | undefined;
    // A failure here must not reject the Promise.all below and lose the page's own view with it,
    // so it is kept as text for the diagnostics and the frames become null.
    const collectFrames = async () => {
      if (!isOn('includeTargets')) return null;
      return this._collectFrameMetadata(entry).catch((error) => {
        frameError = errorText(error);
        return null;
      });
    };
    // Not awaited yet: the frames' metadata is collected while this runs.
    const looked = viewDocument(this, entry, { ...looks, maxElements: cap, previousState: previousState ?? null });
    const frameMetadata = collectFrames();
    const lookIntoFrames = async () => {
      // Other processes can look at the same time, unless what they may list depends on what the page itself has.
      const own = cap === Number.MAX_SAFE_INTEGER ? 0 : (await looked).elements.length;
      const options = { ...looks, maxElements: Math.max(cap - own, 0), startIndex: own + 1 };
      return this._observeAttachedTargets(entry, { ...options, frameMetadata });
    };
    // With the targets turned off, an empty view of the same shape stands in, so that nothing
    // further down has to ask whether frames were looked into.
    const [view, frames, inFrames] = await Promise.all([
      looked,
      frameMetadata,
      isOn('includeTargets') ? lookIntoFrames() : { elements: [], observations: [], roots: new Map() },
    ]);
    // Covered or hidden frames are split off before the cap is applied, so their elements take no
    // place from those in sight.
    const { unseen, targets } = inSight(inFrames, view.enhanced);

    const synthetic = syntheticState(entry, documentRevision);
    // The page's own elements come first and so are the last to be cut. Everything after this,
    // from the texts to the selector map, works on this one list.
    const elements = [...view.elements, ...targets.elements].slice(0, cap);
    await giveWay();
    // What nobody sees now keeps its number for later.
    await inTurns(this._stableSelectorIndexes(synthetic, unseen.length ? [...elements, ...unseen] : elements));
    // It marks the elements that lead to other pages, so it comes before the texts.
    const pagination = paginationOf(
      await inTurns(inParts(elements, (part) => this._detectPagination(part).candidates)),
    );
    const flatText = await inTurns(linesInPieces(partByPart(elements, (part) => this._formatElementsText(part))));
    // Its length also feeds the notice about loading, so an empty list leaves that notice to the
    // ready state alone.
    const pending = pendingRequests(entry, params, isOn);
    const { page, accessibility } = view;
    const navigationFailure = failureOf(entry);
    const written = await writeTexts(this, view, { ...targets, elements });
    // A page may have words and nothing that can be used.
    const stats: Partial<EnhancedSnapshotStats> | null = written.trees.domTreeText
      ? view.enhanced!.stats
      : view.snapshotStats;
    await giveWay();
    // In compact form the text field carries the compact lines too, unless there are none; then it
    // falls back to the full ones. The compactText field is filled either way.
    const isCompact = firstText(params.domFormat, params.dom_format).toLowerCase() === 'compact';
    const { compactText } = written;
    const texts = withPrefixLines(
      { text: isCompact && compactText.length ? compactText : written.text, compactText },
      {
        viewport: page.viewport,
        readyState: page.readyState,
        navigationFailure,
        pendingRequestCount: pending.length,
        stats,
        elementCount: elements.length,
        dialogs: entry.untoldDialogs,
        download: downloadInPlaceOfPage(entry),
        accessibility,
      },
    );
    await giveWay();
    logStages(entry, view, elements, texts.compactText.length ? texts.compactText : texts.text);

    // Later spreads win over earlier ones. When the script in the page failed, address and title
    // may be empty, and the tab itself is asked for them.
    const facts = {
      ...page,
      ...(view.errors.evaluate !== undefined && {
        evaluateError: view.errors.evaluate,
        url: page.url || this._visibleUrl(entry),
        title: page.title || titleOf(entry),
      }),
      ...(navigationFailure && { navigationFailure }),
      elements,
      ...truncation(stats, elements.length, cap),
      pagination,
      ...written.facts,
      pendingNetworkRequests: pending,
      ...(frames && { frames: toldFrames(this, frames) }),
      ...diagnostics(view, frameError),
      ...recentEventsFor(this, params),
      tabs: this._tabsSummary(entry),
    };
    await giveWay();
    // Built now but not stored: an attempt that turns out stale must leave the tab's former state
    // in place.
    const domState = nextDomState(view.enhanced, previousState, elements, documentRevision);
    await giveWay();
    // Done before the last check because it is awaited, and no wait may come between that check
    // and the publishing.
    const byIndex = await inTurns(elementsByIndex(elements));

    await nextTurn();
    // From here on nothing waits, so that all that is published belongs to one document.
    // A page that crashed on the way answers only some of the looks, and gets a new view a moment later.
    if (entry.webContents.isCrashed() || !this._observationLeaseMatches(entry, lease)) return STALE_OBSERVATION;
    // Here the copy becomes the tab's own. Indexes, revision and next number go together, since
    // the next look trusts the first and the last only when the revision fits.
    entry.syntheticSelectorIndexes = synthetic.syntheticSelectorIndexes!;
    entry.syntheticSelectorDocumentRevision = documentRevision;
    entry.nextSyntheticSelectorIndex = synthetic.nextSyntheticSelectorIndex!;
    entry.selectorMap.publish(byIndex);
    entry.domState = domState;
    // Address facts from the PDF viewer are added after the page's own, so they win where both
    // name the same field.
    const seen = { ...facts, ...this._pdfViewerInfo(entry, facts.url), documentRevision };
    // The result has a captcha object even when nothing was found, while the event below carries
    // null in that case.
    const captcha = this._detectCaptcha(entry, seen, elements) ?? { detected: false };
    // Read after the publishing, so that the generation told to the agent is that of the map
    // holding these elements.
    const selectorGeneration = entry.selectorMap.generation;
    const session = this._sessionIdForEntry(entry);
    // Comes before the event, because the context it answers is sent along with it.
    const browserContext = this._clearObserveRequirement(session, entry.id, 'dom.observed', { selectorGeneration });
    // The count is the size of the published map, and errors that didn't happen are sent as null
    // rather than left out.
    this.eventBus.emit(EVENT_TYPES.DOM_OBSERVED, {
      id: entry.id,
      tabId: entry.id,
      sessionId: session,
      count: entry.selectorMap.size,
      selectorGeneration,
      context: browserContext,
      pagination,
      captcha: captcha.detected ? captcha : null,
      snapshot: stats,
      snapshotError: view.errors.snapshot ?? null,
      frames: frames && { count: frames.frames.length },
      frameMetadataError: frameError ?? null,
      accessibility: accessibility?.stats ?? null,
      accessibilityError: view.errors.accessibility ?? null,
    });
    // Revision and selector generation are given in both spellings, as the parameters are read in
    // both.
    const told = {
      ...seen,
      document_revision: documentRevision,
      captcha,
      selectorGeneration,
      selector_generation: selectorGeneration,
      browserContext,
      observationGeneration: lease.pageGeneration,
    };
    return withTexts(told, { ...texts, flatText, ...written.trees }) as unknown as ObservationResult;
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type ObserveOperations = typeof observeOperations;

/** What happened lately, when the agent asks for it. */
function recentEventsFor(runtime: ElectronBrowserRuntime, params: Params) {
  // Unlike the looks, which are on unless refused, this is left out unless asked for in either
  // spelling.
  if (!params.includeRecentEvents && !params.include_recent_events) return {};
  // A limit of 0 is raised to 1 and one of 500 lowered to 100; 'abc' gives the standard 10.
  const limit = countFrom([params.recentEventLimit, params.recent_event_limit], { standard: 10, least: 1 });
  const recentEvents = runtime._projectEventsForAgent(runtime.eventBus.getHistory(limit));
  return { recentEvents, recent_events: JSON.stringify(recentEvents) };
}

/** The first number that is given, up to 100. */
function countFrom(values: unknown[], { standard, least }: { standard: number; least: number }): number {
  // Null and undefined are passed over, so the second spelling counts when the first is missing. A
  // first value that is given but is no number doesn't lead on to the second; it ends in the
  // standard.
  const number = Number(values.find((value) => value !== undefined && value !== null) ?? standard);
  return Number.isFinite(number) ? within(least, 100, number) : standard;
}

function pendingRequests(entry: WorkbenchEntry, params: Params, isOn: (...names: string[]) => boolean) {
  if (!isOn('includePendingNetworkRequests', 'include_pending_network_requests')) return [];
  const limits = [params.pendingNetworkLimit, params.pending_network_limit];
  // The least is 0 here, so a caller's 0 is passed on as it is.
  return entry.watchdog.pendingNetworkRequests(countFrom(limits, { standard: 20, least: 0 }));
}

/** A new tab whose address is a file stays empty. */
function downloadInPlaceOfPage({ watchdog, documentState }: WorkbenchEntry): DownloadRecord | undefined {
  // Only the latest download counts, and only while the tab shows no address of its own; on a
  // loaded page a download says nothing about its content.
  return ['', 'about:blank'].includes(documentState.url) ? watchdog.downloads.at(-1) : undefined;
}

/** What is covered can still be read, as in the page itself, but not used. */
function inSight({ elements, observations, roots }: TargetViews, page: EnhancedSnapshotState | null) {
  // The page's own root goes in under the empty session id, beside the frames' roots under theirs.
  const unseen = unseenFrames(observations, new Map([...roots, ...(page ? [['', page.root] as const] : [])]));
  const shown = observations.flatMap((frame) => {
    const state = unseen.get(frame.sessionId);
    if (!state) return frame;
    const { text, compactText } = frame;
    // A hidden frame loses its texts altogether. One unseen in another way keeps its words but not
    // the index marks, as its elements are taken out of the list and a number would lead nowhere.
    return state === 'hidden'
      ? []
      : { ...frame, text: withoutIndexMarks(text), compactText: withoutIndexMarks(compactText) };
  });
  // Elements without a session id belong to the page itself, hence the same empty id as above.
  const isUnseen = ({ sessionId = '' }: ObservedElement) => unseen.has(sessionId);
  return {
    targets: { elements: elements.filter((element) => !isUnseen(element)), observations: shown, roots },
    unseen: elements.filter(isUnseen),
  };
}

/** A copy: only what is published may change the tab's own. */
function syntheticState(entry: WorkbenchEntry, documentRevision: number): SyntheticSelectorIndexState {
  // An undefined revision becomes NaN, which equals nothing, so such an entry starts with an empty
  // map and the base number.
  const isSame = Number(entry.syntheticSelectorDocumentRevision) === documentRevision;
  return {
    syntheticSelectorIndexes: new Map(isSame ? entry.syntheticSelectorIndexes : []),
    nextSyntheticSelectorIndex: (isSame && entry.nextSyntheticSelectorIndex) || SYNTHETIC_SELECTOR_INDEX_BASE,
  };
}

function failureOf({ mainFrameNavigationFailure: failure }: WorkbenchEntry) {
  if (!failure) return undefined;
  const { networkErrorCode, errorDescription, validatedUrl } = failure;
  // A code that is no finite number is left out rather than sent, and a missing address becomes an
  // empty string, which the notice above the text then skips.
  return {
    ...(Number.isFinite(networkErrorCode) && { networkErrorCode: networkErrorCode! }),
    errorDescription: errorDescription || 'Navigation failed',
    validatedUrl: validatedUrl || '',
  };
}

function titleOf({ webContents }: WorkbenchEntry): string {
  // Electron throws when a destroyed webContents is asked for its title, and the tab may be closed
  // during the look.
  return webContents.isDestroyed() ? '' : webContents.getTitle();
}

function truncation(stats: Partial<EnhancedSnapshotStats> | null, count: number, cap: number) {
  const dropped = stats?.truncatedInteractiveCount ?? 0;
  // A list that just fills the cap counts as cut: with a cap of 50 and 50 elements, nothing here
  // can tell whether there was a 51st. With 49 and none dropped, no field is added.
  if (!dropped && count < cap) return {};
  return {
    truncated: true,
    omittedInteractiveCount: dropped,
    maxElements: cap,
    truncationHint: truncationHint(cap, dropped),
  };
}

function toldFrames(runtime: ElectronBrowserRuntime, { frames }: FrameMetadata) {
  return { count: frames.length, frames: frames.map((frame) => runtime._compactFrameMetadata(frame)) };
}

/** How each look went, for whoever wonders why something is missing. */
function diagnostics({ errors, listeners, ...view }: DocumentView, frameError: string | undefined): object {
  // With 350 listeners the count says 350 and the list has the first 200 ids. An error is told
  // even when no listener was found.
  const given = {
    frameMetadataError: frameError,
    snapshot: view.snapshotStats,
    snapshotError: errors.snapshot,
    accessibility: view.accessibility?.stats,
    accessibilityError: errors.accessibility,
    jsClickListeners:
      listeners.size || errors.listeners !== undefined
        ? {
            count: listeners.size,
            backendNodeIds: [...listeners].slice(0, MOST_LISTED_LISTENERS),
            ...(errors.listeners !== undefined && { error: errors.listeners }),
          }
        : undefined,
    domDocument: view.domDocumentStats,
    domDocumentError: errors.domDocument,
  };
  // Drops only null and undefined, so a count of 0 or an empty text is still told.
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined && value !== null));
}

/** For the next observation of the same document, to tell what is new. */
function nextDomState(
  enhanced: EnhancedSnapshotState | null,
  previous: DomState | null | undefined,
  elements: readonly ObservedElement[],
  documentRevision: number,
): DomState | null {
  // A snapshot that failed or came back empty doesn't wipe what was known of this document. The
  // node ids and count are replaced in either case, by those of the final list.
  const base = enhanced?.elements.length ? enhanced.state : previous;
  if (!base) return null;
  return { ...base, backendNodeIds: backendNodeIdsOf(elements), elementCount: elements.length, documentRevision };
}

function logStages(entry: WorkbenchEntry, view: DocumentView, elements: readonly ObservedElement[], text: Lines): void {
  // Asked first, so that joining the whole text costs nothing while the log is off.
  if (!pipelineLog.enabled()) return;
  const { page, accessibility, snapshotStats, domDocumentStats, listeners, errors } = view;
  pipelineLog.begin(entry.id, textOf(page.url));
  pipelineLog.stage(1, 'page', undefined, { viewport: page.viewport, devicePixelRatio: page.devicePixelRatio });
  pipelineLog.stage(2, 'listeners', undefined, { count: listeners.size, error: errors.listeners });
  pipelineLog.stage(3, 'accessibility', undefined, accessibility?.stats ?? { error: errors.accessibility });
  pipelineLog.stage(4, 'snapshot', undefined, snapshotStats ?? { error: errors.snapshot });
  pipelineLog.stage(5, 'supplement', undefined, domDocumentStats ?? { error: errors.domDocument });
  // In goes the number of the page's own elements, out comes that of the final list, so frames
  // make it grow and the cap makes it shrink.
  pipelineLog.stage(6, 'elements', { count: view.elements.length }, { count: elements.length });
  if (elements[0]) pipelineLog.sample('element', elements[0]);
  pipelineLog.final(text.join('\n'));
}
