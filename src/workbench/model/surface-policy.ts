/** Reasons that may take the browser off the screen while the agent works in it. */
const ALWAYS_ALLOWED: readonly string[] = ['lifecycle', 'overlay'];

/**
 * Whether a request to hide a session's browser surface may proceed. A mere change of layout never hides a page that the
 * agent is working in. Teardown and full-window overlays always may: refused, the native page would stay above them.
 */
export function canHideBrowserSurface(request: { operating?: boolean; reason?: string } = {}): boolean {
  return !request.operating || ALWAYS_ALLOWED.includes(request.reason ?? 'layout');
}
