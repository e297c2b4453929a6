import type { BrowserWorkbench } from './workbench.js';

export interface OperatingRecord {
  active: boolean;
  revision: number;
}

export interface OperatingState extends OperatingRecord {
  id: string;
  workbenchId: string;
}

/** Tells the UI when the agent starts and stops working in a session; a repeated value sends nothing. */
export function _publishBrowserOperatingState(
  host: BrowserWorkbench,
  sessionId: string,
  active: boolean,
): OperatingState | null {
  if (!sessionId) return null;
  const last = host.operatingStateBySession.get(sessionId);
  const isNews = last?.active !== active;
  const record = last && !isNews ? last : { active, revision: (last?.revision ?? 0) + 1 };
  const state = { id: sessionId, workbenchId: sessionId, ...record };
  if (isNews) {
    host.operatingStateBySession.set(sessionId, record);
    host._sendBrowserEvent('operating.state', state);
  }
  return state;
}

/** Never a stale answer: a change found here is published first. */
export function _browserOperatingSnapshot(host: BrowserWorkbench, sessionId: string): OperatingState | null {
  return _publishBrowserOperatingState(host, sessionId, host.isSessionOperating(sessionId));
}
