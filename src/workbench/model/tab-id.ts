// A session's first tab normally has the session's own id; later ones are the session id, "#t" and a number.

/** The id that a session gives its tab of that number. */
export function numberedTabId(sessionId: string, tabNumber: number): string {
  return `${sessionId}#t${tabNumber}`;
}

/** The number in an id of the form above, or null for any other id ("#t09" included). */
export function tabNumberOf(sessionId: string, tabId: string): number | null {
  const prefix = `${sessionId}#t`;
  if (!tabId.startsWith(prefix)) return null;
  const digits = tabId.slice(prefix.length);
  if (!/^(?:0|[1-9][0-9]*)$/.test(digits)) return null;
  const value = Number(digits);
  return value <= Number.MAX_SAFE_INTEGER ? value : null;
}

/**
 * The tab that an agent's free-form reference names: a position, an id, "t2" anywhere in the text, a label such as
 * "[tab 2]", or the end of an id, tried in this order. Null when none of them names a tab.
 */
export function resolveTabReference(sessionId: string, tabIds: readonly string[], reference: string): string | null {
  const text = reference.trim();
  if (!text) return null;
  const has = (tabId: string): string | null => (tabIds.includes(tabId) ? tabId : null);
  const at = (digits: string | undefined): string | null => (digits ? (tabIds[Number(digits)] ?? null) : null);

  const numbered = /t0*([0-9]+)/i.exec(text)?.[1];
  return (
    at(/^[0-9]+$/.exec(text)?.[0]) ??
    has(text) ??
    (numbered ? has(numbered === '0' ? sessionId : `${sessionId}#t${numbered}`) : null) ??
    at(/^\[?\s*(?:tab\s+)?([0-9]+)\b/i.exec(text)?.[1]) ??
    tabIds.find((tabId) => tabId.endsWith(text)) ??
    null
  );
}
