/** One turn of the agent on a session. Never changed in place: whoever holds the stored record holds a lease on the turn. */
export interface ControlState {
  readonly sessionId: string;
  readonly workbenchId: string;
  /** Chosen by the agent. */
  readonly controlId: string;
  /** Rises with every record of the session, also across its removal. */
  readonly revision: number;
  readonly active: boolean;
  readonly toolName: string | null;
  readonly toolCallId: string | null;
  readonly targetUrl: string | null;
  readonly initialUrl: string | null;
  readonly activeTabId: string;
  /** Milliseconds since the epoch, as those that follow. */
  readonly startedAt: number;
  readonly updatedAt: number;
  readonly stoppedAt: number | null;
}

/** What callers and the UI see of a turn; everything of a session without one is empty. */
export type ControlSnapshot = {
  id: string;
  sessionId: string;
  workbenchId: string;
  revision: number;
  active: boolean;
} & {
  [Field in Exclude<keyof ControlState, 'sessionId' | 'workbenchId' | 'revision' | 'active'>]:
    | ControlState[Field]
    | null;
} & Record<string, unknown>;
