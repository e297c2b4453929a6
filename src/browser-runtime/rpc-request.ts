/** One request of the agent backend. Every field comes from outside and may hold anything. */
export interface RpcRequest {
  action?: unknown;
  /** A browser session, or a tab of it (`SESSION#TAB`). */
  id?: unknown;
  workbenchId?: unknown;
  params?: unknown;
  /** Two requests with the same action id are one action. */
  actionId?: unknown;
  action_id?: unknown;
}

/** The first value with a text, as text. */
export function firstText(...values: unknown[]): string {
  for (const value of values) {
    const text = String(value ?? '');
    if (text) return text;
  }
  return '';
}

/** The browser session that a request or a tab id belongs to: requests queue and are recorded by it. */
export function sessionKey(...ids: unknown[]): string {
  return firstText(...ids).split('#', 1)[0] || 'main';
}
