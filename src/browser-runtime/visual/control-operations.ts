/*
 * Keeps, for a session, a record of the turn in which the agent controls the browser, and answers
 * calls with snapshots of it. A change puts a new record with a higher revision in the map instead
 * of altering the old one, so code that has waited can compare object identity to learn whether
 * its record still stands. Beginning, ending and moving a turn store the record first, then queue
 * a reconcile of the visuals, and emit the event only if that record is still the stored one.
 * Deletion drops the record and emits at once.
 */
import { errorText } from '../../base/text.js';
import type { RuntimeEvent } from '../events/event-bus.js';
import { EVENT_TYPES } from '../events/event-types.js';
import { sessionKey } from '../rpc-request.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { ElectronBrowserRuntime } from '../runtime-host.js';
import type { ControlSnapshot, ControlState } from './control-state.js';

/**
 * The agent's turns. A record and the session's operating flag change at once; `control.state` tells the UI that a turn
 * is active only when its page shows it and no newer record has come.
 */
export const controlOperations = {
  /** Starts a turn, or refreshes the active one for its next tool step. */
  async beginControl(id: string, params: unknown): Promise<ControlSnapshot> {
    const session = this._controlSessionId(id);
    const given = recordOf(params);
    const controlId = requiredControlId(given.controlId, 'beginControl requires a non-empty controlId');
    const previous = this._controlStates.get(session);
    // A control id can't be used again once its turn has ended, as long as that record is stored.
    // A tool step that arrives late therefore gets a stale answer and doesn't revive the turn.
    if (previous && !previous.active && previous.controlId === controlId) {
      return this._controlSnapshotFromState(previous, { accepted: false, idempotent: true, stale: true });
    }

    // An active turn with another control id counts as no refresh: the new record simply takes its
    // place, with its own start time, and no stopped event goes out for the old one.
    const refreshed = previous?.active && previous.controlId === controlId ? previous : null;
    const now = Date.now();
    const activeTabId = this._activeTabId(session) || session;
    const toolName = textOf(given.toolName) ?? refreshed?.toolName ?? null;
    const toolCallId = textOf(given.toolCallId) ?? refreshed?.toolCallId ?? null;
    // URLs carry over only within one tool step. If call "a" is refreshed without tool fields, it
    // inherits them and keeps its URLs; with call "b", the target URL falls to null and the
    // initial URL is read again, unless given. Without a refreshed turn the comparison is
    // undefined with null, which fails as it must.
    const sameStep = refreshed?.toolName === toolName && refreshed.toolCallId === toolCallId ? refreshed : null;
    const state: ControlState = {
      sessionId: session,
      workbenchId: session,
      controlId,
      revision: this._nextControlRevision(session),
      active: true,
      toolName,
      toolCallId,
      targetUrl: textOf(given.targetUrl) ?? sameStep?.targetUrl ?? null,
      initialUrl:
        textOf(given.initialUrl) ??
        (sameStep ? sameStep.initialUrl : this._controlCurrentUrl(session, activeTabId) || null),
      activeTabId,
      startedAt: refreshed?.startedAt ?? now,
      updatedAt: now,
      stoppedAt: null,
    };
    // Stored before the wait below, so that calls made meanwhile already find the turn active.
    this._controlStates.set(session, state);
    this._notifyOperatingState(session, activeTabId);

    // A failed reconcile doesn't refuse the turn: it is still accepted, but with visualReady false
    // and without an event.
    const visualReady = await this._queueOperatingReconcile(session).catch((error) => {
      this.log(`control visual reconcile failed for ${session}: ${errorText(error)}`);
      return false;
    });
    const stored = this._controlStates.get(session);
    // Another call may have replaced or deleted the record during the wait. If refreshes 5 and 6
    // overlap, the call for 5 finds record 6 here and answers with that, marked stale. After a
    // deletion it has only its own record to show.
    if (stored !== state) {
      const overtaken = { accepted: false, started: false, stale: true, visualReady: false };
      return this._controlSnapshotFromState(stored ?? state, overtaken);
    }
    const reason = textOf(given.reason) || (refreshed ? 'control-refreshed' : 'control-began');
    const event = visualReady ? this._emitControlState(state, { reason, visualReady }) : null;
    return this._controlSnapshotFromState(state, {
      accepted: true,
      started: !refreshed,
      updated: Boolean(refreshed),
      visualReady,
      eventId: event?.id ?? null,
    });
  },

  async endControl(id: string, params: unknown): Promise<ControlSnapshot> {
    const session = this._controlSessionId(id);
    const given = recordOf(params);
    // Only a literal true forces. A forced end skips the comparison of ids, so its control id may
    // be missing and is merely echoed when there is no record.
    const forced = given.force === true;
    const requestedControlId = forced
      ? textOf(given.controlId)?.trim() || null
      : requiredControlId(given.controlId, 'endControl requires controlId');
    const state = this._controlStates.get(session);
    if (!state) {
      const nothing = { requestedControlId, ended: false, idempotent: true, stale: false, forced };
      return this._emptyControlSnapshot(session, nothing);
    }
    // The late end of an earlier turn must not stop the one that has replaced it.
    if (!forced && state.controlId !== requestedControlId) {
      const other = { requestedControlId, ended: false, idempotent: false, stale: true };
      return this._controlSnapshotFromState(state, other);
    }
    if (!state.active) {
      return this._controlSnapshotFromState(state, { ended: false, idempotent: true, stale: false, forced });
    }

    const stopped = stoppedCopy(state, this._nextControlRevision(session));
    this._controlStates.set(session, stopped);
    this._notifyOperatingState(session, stopped.activeTabId);
    this._clearControlIntervention(session);
    await this._queueOperatingReconcile(session).catch((error) => {
      this.log(`control visual cleanup failed for ${session}: ${errorText(error)}`);
    });
    // A new turn may have begun during the wait. Its takeover flags must then stay, and a stopped
    // event would come after its record; the caller still learns that its own turn ended.
    const isCurrent = this._controlStates.get(session) === stopped;
    // Until the frame had gone, a press of the user still counted as a takeover, which would hold back the next turn.
    if (isCurrent) this._clearControlIntervention(session);
    const reason = textOf(given.reason) || 'control-ended';
    const event = isCurrent ? this._emitControlState(stopped, { reason, visualReady: false }) : null;
    return this._controlSnapshotFromState(stopped, {
      ended: true,
      idempotent: false,
      stale: false,
      forced,
      eventId: event?.id ?? null,
    });
  },

  /** For turns that nobody is left to end. */
  async endAllControl(reason: string): Promise<void> {
    const active = [...this._controlStates.values()].filter((state) => state.active);
    // Forced, since no control id is at hand. A failed reconcile is caught within each call, so it
    // doesn't cut short the wait for the others.
    await Promise.all(active.map(({ sessionId }) => this.endControl(sessionId, { force: true, reason })));
  },

  controlState(id: string): ControlSnapshot {
    const session = this._controlSessionId(id);
    const state = this._controlStates.get(session);
    return state ? this._controlSnapshotFromState(state) : this._emptyControlSnapshot(session);
  },

  _isControlActive(id: string): boolean {
    return this._controlStates.get(this._controlSessionId(id))?.active ?? false;
  },

  /** The control id of the agent's present turn. */
  activeTurn(id: string): string | null {
    const state = this._controlStates.get(this._controlSessionId(id));
    return state?.active ? state.controlId : null;
  },

  /** Moves an active turn to the tab that the session's actions now go to. */
  _refreshControlActiveTab(id: string, reason = 'active-tab-changed'): ControlSnapshot {
    const session = this._controlSessionId(id);
    const state = this._controlStates.get(session);
    if (!state?.active) return this.controlState(session);
    const activeTabId = this._activeTabId(session) || session;
    // Nothing in the record changes, so the revision stays, but the visuals are still reconciled.
    if (activeTabId === state.activeTabId) {
      this._queueOperatingReconcile(session).catch(ignoreFailure);
      return this._controlSnapshotFromState(state);
    }
    const moved: ControlState = {
      ...state,
      activeTabId,
      revision: this._nextControlRevision(session),
      updatedAt: Date.now(),
    };
    this._controlStates.set(session, moved);
    // Not awaited, because callers need the answer synchronously. It therefore says visualReady
    // false, and the event follows once the new tab shows the turn.
    this._queueOperatingReconcile(session).then(
      (visualReady) => {
        if (visualReady && this._controlStates.get(session) === moved) {
          this._emitControlState(moved, { reason, visualReady });
        }
      },
      (error) => this.log(`control visual tab switch failed for ${session}: ${errorText(error)}`),
    );
    return this._controlSnapshotFromState(moved, { eventId: null, visualReady: false });
  },

  /** The session is gone. Gives its last record, as it was. */
  _deleteControlState(id: string, reason = 'session-deleted'): ControlSnapshot | null {
    const session = this._controlSessionId(id);
    // Taken even when there is no record, so the number rises with every deletion. With a record
    // at 7, the event carries 8 while the returned snapshot still says 7.
    const revision = this._nextControlRevision(session);
    const state = this._controlStates.get(session);
    this._controlStates.delete(session);
    this._notifyOperatingState(session, state?.activeTabId);
    this._clearControlIntervention(session);
    if (state?.active) this._emitControlState(stoppedCopy(state, revision), { reason });
    this._queueOperatingReconcile(session).catch(ignoreFailure);
    return state ? this._controlSnapshotFromState(state) : null;
  },

  /** Ends a takeover: the session's latch and the flags of its tabs. */
  _clearControlIntervention(id: string): void {
    const session = this._controlSessionId(id);
    this._interventions.delete(session);
    for (const entry of this.workbenches.values()) {
      if (this._sessionIdForEntry(entry) === session) entry.interventionPending = false;
    }
  },

  _emitControlState(state: ControlState, extra: Record<string, unknown> = {}): RuntimeEvent<'control.state'> {
    return this.eventBus.emit(EVENT_TYPES.CONTROL_STATE, this._controlSnapshotFromState(state, extra));
  },

  /** A tab id names its session. */
  _controlSessionId(id: string): string {
    return sessionKey(id);
  },

  _controlRevision(id: string): number {
    return this._controlRevisions.get(this._controlSessionId(id)) ?? 0;
  },

  /** Revisions go on rising when a session is removed and comes again. */
  _nextControlRevision(id: string): number {
    const revision = this._controlRevision(id) + 1;
    this._controlRevisions.set(this._controlSessionId(id), revision);
    return revision;
  },

  _controlCurrentUrl(session: string, tabId: string): string {
    const page = this.workbenches.get(tabId)?.webContents;
    // Electron throws when a destroyed page is asked for its URL. Without a live page or a URL,
    // the shell's metadata for the tab serves instead.
    const url = page && !page.isDestroyed() ? page.getURL() : '';
    return url || this.sessionTabs.get(session)?.tabMeta?.[tabId]?.url || '';
  },

  _controlSnapshotFromState(state: ControlState, extra: Record<string, unknown> = {}): ControlSnapshot {
    // The extras come last, so they win over fields of the record with the same name.
    return { id: state.sessionId, ...state, ...extra };
  },

  _emptyControlSnapshot(session: string, extra: Record<string, unknown> = {}): ControlSnapshot {
    return {
      id: session,
      sessionId: session,
      workbenchId: session,
      controlId: null,
      revision: this._controlRevision(session),
      active: false,
      toolName: null,
      toolCallId: null,
      targetUrl: null,
      initialUrl: null,
      activeTabId: this._activeTabId(session) || null,
      startedAt: null,
      updatedAt: null,
      stoppedAt: null,
      ...extra,
    };
  },
} satisfies Record<string, unknown> & ThisType<ElectronBrowserRuntime>;

function stoppedCopy(state: ControlState, revision: number): ControlState {
  const now = Date.now();
  return { ...state, revision, active: false, updatedAt: now, stoppedAt: now };
}

function requiredControlId(value: unknown, message: string): string {
  // Trimmed, so " a " and "a" name the same turn; blanks alone are refused.
  const controlId = textOf(value)?.trim();
  if (!controlId) throw new BrowserRuntimeError('CONTROL_ID_REQUIRED', message);
  return controlId;
}

function recordOf(value: unknown): Record<string, unknown> {
  // Anything but a plain object counts as empty, so that bad parameters end in the control id
  // check and not in a TypeError.
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {};
}

function textOf(value: unknown): string | null {
  // An empty string stays one. With ?? it thus overrides an inherited tool name, whereas the
  // reasons use || and fall back to their default.
  return value === undefined || value === null ? null : String(value);
}

/** The next reconcile tries again what this one could not do. */
function ignoreFailure(): void {}
