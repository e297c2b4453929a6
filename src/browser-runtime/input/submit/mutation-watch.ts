/*
 * Installs, reads and removes the in-page mutation watches for a set of elements, across the tab's
 * page and its separate frame sessions. Each session gets a watch on its document, and each
 * element gets one more that also covers its shadow tree and surroundings; one token ties them
 * together. The returned watch object lists where they are, and reading, asserting and disposing
 * go by that list. An assertion fails both on a change and on a watch that can't be read, and a
 * failed install removes what it had already placed.
 */
import { callText } from '../../../base/page-script.js';
import { errorText, textOf } from '../../../base/text.js';
import type { ObservedElement } from '../../dom/index.js';
import type { ElectronBrowserRuntime } from '../../runtime-host.js';
import type { WorkbenchEntry } from '../../workbench-entry.js';
import { evaluateValue } from '../active-element.js';
import {
  __quorCreateFormSubmitMutationState,
  disposeWatch,
  type FirstMutation,
  installDocumentWatch,
  installElementWatch,
  readWatch,
  type WatchFailure,
  type WatchReading,
} from './mutation-watch.page.js';

/**
 * Names the property on both the page's global object and the watched elements, so the install,
 * read and dispose calls must all use it.
 */
export const FORM_SUBMIT_MUTATION_REGISTRY = '__quorBrowserRuntimeFormSubmitMutationWatches';

type Entry = Pick<WorkbenchEntry, 'client'> & { id: string; sessionId?: string };
/** None for the tab's own page. */
type Session = string | undefined;

interface WatchedRoot {
  backendNodeId: number;
  sessionId: Session;
}

export interface FormSubmitMutationWatch {
  token: string;
  sessions: Session[];
  roots: WatchedRoot[];
}

export interface FormSubmitMutationReading {
  kind: 'document' | 'element-root';
  sessionId: Session;
  /**
   * Set only for an element root; a document reading is identified by its session alone.
   */
  backendNodeId?: number;
  ok: true;
  changed: boolean;
  count: number;
  first: FirstMutation | null;
}

/** Tells whether the pages of some controls have changed their structure since the watch began. */
export const mutationWatchOperations = {
  /** The tab's own page first, then the frames of other sites that hold one of the elements. */
  _formSubmitMutationSessions(elements: readonly Partial<ObservedElement>[]): Session[] {
    // The set drops repeats and keeps the order: elements with no session, S1 and S1 give
    // undefined and S1. The tab's own page is included even when no element lies in it.
    return [...new Set<Session>([undefined, ...elements.map(sessionOf)])];
  },

  _formSubmitMutationStateFactorySource(): string {
    return __quorCreateFormSubmitMutationState.toString();
  },

  async _installFormSubmitMutationWatch(
    entry: Entry,
    elements: readonly Partial<ObservedElement>[],
  ): Promise<FormSubmitMutationWatch> {
    // A missing, invalid or negative counter starts again from 0, so the first number is 1. The
    // counter keeps tokens apart when two watches begin in the same millisecond.
    this._formSubmitMutationWatchSequence = Math.max(Number(this._formSubmitMutationWatchSequence) || 0, 0) + 1;
    const token = `${this._sessionIdForEntry(entry)}:${Date.now()}:${this._formSubmitMutationWatchSequence}`;
    const sessions = this._formSubmitMutationSessions(elements);
    // Filled as each watch succeeds, so that the catch below removes just those that were reported
    // as installed.
    const installed: FormSubmitMutationWatch = { token, sessions: [], roots: [] };
    const create = __quorCreateFormSubmitMutationState;
    const assertInstalled = (answer: { ok: true } | WatchFailure | undefined, failure: string) => {
      if (answer?.ok !== true) throw new Error(answer?.reason || failure);
    };
    try {
      for (const sessionId of sessions) {
        const expression = callText(installDocumentWatch, FORM_SUBMIT_MUTATION_REGISTRY, token, create);
        const answer = evaluateValue<{ ok: true } | WatchFailure>(entry.client, expression, sessionId);
        assertInstalled(await answer, 'observer-install-failed');
        installed.sessions.push(sessionId);
      }
      for (const element of elements) {
        const backendNodeId = Number(element.backendNodeId);
        // A missing id becomes NaN and is refused here too, since without a valid node id the
        // element could be neither watched nor read again.
        if (!Number.isSafeInteger(backendNodeId) || backendNodeId < 1) {
          throw new Error(`element ${element.index ?? 0} has no stable backend node`);
        }
        const root = { backendNodeId, sessionId: sessionOf(element) };
        const args = [FORM_SUBMIT_MUTATION_REGISTRY, token, create] as [string, string, typeof create];
        const answer = await this._callOnElement(entry, root as ObservedElement, installElementWatch, args);
        assertInstalled(answer, 'element-root-observer-install-failed');
        installed.roots.push(root);
      }
    } catch (error) {
      // Disposal settles its own calls without failing, so the error about the install still
      // reaches the caller, with the first failure as its cause.
      await this._disposeFormSubmitMutationWatch(entry, installed);
      throw this._formSubmitMutationError(
        'Stable form submission could not install its DOM mutation guard.',
        'FORM_SUBMIT_MUTATION_WATCH_UNAVAILABLE',
        { reason: 'mutation-watch-unavailable', cause: errorText(error) },
      );
    }
    return { ...installed, sessions };
  },

  /** Null when any part of the watch can't be read, which is never the same as "unchanged". */
  async _readFormSubmitMutationWatch(
    entry: Entry,
    watch: FormSubmitMutationWatch | null | undefined,
  ): Promise<FormSubmitMutationReading[] | null> {
    if (!watch?.token || !Array.isArray(watch.sessions)) return null;
    const { token, sessions, roots = [] } = watch;
    const readings: FormSubmitMutationReading[] = [];
    for (const sessionId of sessions) {
      const expression = callText(readWatch, null, FORM_SUBMIT_MUTATION_REGISTRY, token);
      const reading = evaluateValue<WatchReading | WatchFailure>(entry.client, expression, sessionId);
      const answer = await reading.catch(() => undefined);
      // One document that can't be read settles the matter, so the remaining sessions and the
      // elements are not asked.
      if (!answer?.ok) return null;
      readings.push({ kind: 'document', sessionId, ...readingOf(answer) });
    }
    const ofRoots = await Promise.all(
      roots.map(async (root): Promise<FormSubmitMutationReading | null> => {
        const args: [string, string] = [FORM_SUBMIT_MUTATION_REGISTRY, token];
        const answer = await this._callOnElement(entry, root as ObservedElement, readWatch, args).catch(
          () => undefined,
        );
        return answer?.ok ? { kind: 'element-root', ...root, ...readingOf(answer) } : null;
      }),
    );
    const known = ofRoots.filter((reading) => reading !== null);
    // All or nothing: 2 sessions and 3 roots give 5 readings, but if one root doesn't answer the
    // result is null and not a list of 4.
    return known.length === roots.length ? [...readings, ...known] : null;
  },

  async _assertFormSubmitMutationWatch(entry: Entry, watch: FormSubmitMutationWatch | null | undefined): Promise<void> {
    // No watch means nothing to check, which passes; a watch that exists but can't be read does
    // not.
    if (!watch) return;
    const readings = await this._readFormSubmitMutationWatch(entry, watch);
    if (!readings) {
      throw this._formSubmitMutationError(
        'Stable form submission lost its DOM mutation guard before submit.',
        'FORM_SUBMIT_MUTATION_WATCH_UNAVAILABLE',
        { reason: 'mutation-watch-unavailable' },
      );
    }
    // Documents come before element roots in the list, so a change seen by both is reported from
    // the document. The count is that of this one reading; adding them up would count the same
    // change twice.
    const change = readings.find(({ changed }) => changed);
    if (!change) return;
    throw this._formSubmitMutationError(
      'The page structure changed while form fields were being entered; the form was not submitted.',
      'FORM_SUBMIT_DOM_MUTATED',
      { reason: 'dom-mutated', mutation: change.first, mutationCount: change.count },
    );
  },

  /** Never fails: what is left may have gone with its page. */
  async _disposeFormSubmitMutationWatch(
    entry: Entry,
    watch: FormSubmitMutationWatch | null | undefined,
  ): Promise<void> {
    if (!watch?.token || !Array.isArray(watch.sessions)) return;
    const { token, sessions, roots = [] } = watch;
    const expression = callText(disposeWatch, null, FORM_SUBMIT_MUTATION_REGISTRY, token);
    // One session that is gone must not keep the others from being cleaned up, so each result is
    // awaited and rejections are ignored.
    await Promise.allSettled(sessions.map((sessionId) => evaluateValue(entry.client, expression, sessionId)));
    const args: [string, string] = [FORM_SUBMIT_MUTATION_REGISTRY, token];
    const dispose = (root: WatchedRoot) =>
      this._callOnElement(entry, root as ObservedElement, disposeWatch, args, { isDetachedToo: true });
    await Promise.allSettled(roots.map(dispose));
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

export type MutationWatchOperations = typeof mutationWatchOperations;

function sessionOf({ sessionId }: Partial<ObservedElement>): Session {
  // A blank session id becomes undefined, so that it falls together with the tab's own page and
  // isn't taken for a further session.
  return textOf(sessionId).trim() || undefined;
}

function readingOf({ changed, count, first }: WatchReading) {
  // Gives the values that came back from the page a fixed shape: a count that isn't a number
  // becomes 0 and a missing first change becomes null.
  return { ok: true as const, changed, count: Number(count) || 0, first: first ?? null };
}
