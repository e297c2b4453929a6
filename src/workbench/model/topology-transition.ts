import type { SessionSnapshot } from './types.js';

/** What every mutation of the session controller answers: `Done` when carried out, `Refused` with a reason when not. */
type Outcome<Operation extends string, Done extends object, Refused extends { reason: string } = never> =
  Transition<Operation, true, Done> | ([Refused] extends [never] ? never : Transition<Operation, false, Refused>);

export type Transition<Operation extends string, Ok extends boolean, Details extends object> = {
  operation: Operation;
  sessionId: string;
  ok: Ok;
  changed: Ok extends true ? boolean : false;
} & Details & {
    /** After the operation; both are null when the session does not exist then. */
    activeTabId: string | null;
    snapshot: SessionSnapshot | null;
  };

/** The refused tab id as it was given; null when none or an empty one was. */
type RefusedTab<Reason extends string> = { reason: 'missing-session' | 'unknown-tab' | Reason; tabId: string | null };

export type EnsureSessionTransition = Outcome<'ensure-session', { created: boolean; tabId: string }>;

export type RestoreSessionTransition = Outcome<
  'restore-session',
  { restored: boolean },
  { reason: 'empty-tabs'; restored: false }
>;

export type AppendTabTransition = Outcome<
  'append-tab',
  { previousActiveTabId: string; tabId: string },
  { reason: 'missing-session'; tabId: null } | { reason: 'duplicate-tab'; tabId: string }
>;

export type ActivateTabTransition = Outcome<
  'activate-tab',
  { previousActiveTabId: string; tabId: string },
  RefusedTab<never>
>;

export type RemoveTabTransition = Outcome<
  'remove-tab',
  { previousActiveTabId: string; removed: true; removedTabId: string },
  { reason: 'missing-session' | 'unknown-tab' | 'last-tab'; removed: false; removedTabId: string | null }
>;

export type ReorderTabTransition = Outcome<
  'reorder-tab',
  { fromIndex: number; tabId: string; toIndex: number },
  RefusedTab<'invalid-index'> & { fromIndex?: number }
>;

export type PatchTabMetaTransition = Outcome<'patch-tab-meta', { tabId: string }, RefusedTab<never>>;

export type DeleteSessionTransition = Outcome<
  'delete-session',
  { deleted: true; deletedTabIds: string[]; previousActiveTabId: string; previousSnapshot: SessionSnapshot },
  { reason: 'missing-session'; deleted: false }
>;

export type TopologyTransition =
  | EnsureSessionTransition
  | RestoreSessionTransition
  | AppendTabTransition
  | ActivateTabTransition
  | RemoveTabTransition
  | ReorderTabTransition
  | PatchTabMetaTransition
  | DeleteSessionTransition;
