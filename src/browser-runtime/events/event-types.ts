/** What happens inside the runtime. A name is never part of another, so that a search for it finds nothing else. */
export const EVENT_TYPES = Object.freeze({
  RUNTIME_STARTED: 'runtime.started',
  RUNTIME_STOPPED: 'runtime.stopped',
  WORKBENCH_REGISTERED: 'workbench.registered',
  WORKBENCH_UNREGISTERED: 'workbench.unregistered',
  CDP_ATTACHED: 'cdp.attached',
  CDP_DETACHED: 'cdp.detached',
  CDP_MESSAGE: 'cdp.message',
  NAVIGATION_STARTED: 'navigation.started',
  NAVIGATION_COMPLETED: 'navigation.completed',
  NAVIGATION_FAILED: 'navigation.failed',
  NETWORK_REQUEST_STARTED: 'network.request.started',
  NETWORK_REQUEST_FINISHED: 'network.request.finished',
  NETWORK_REQUEST_FAILED: 'network.request.failed',
  SECURITY_STATE_CHANGED: 'security.state.changed',
  PERMISSION_REQUESTED: 'permission.requested',
  PERMISSION_RESOLVED: 'permission.resolved',
  CAPTCHA_DETECTED: 'captcha.detected',
  CAPTCHA_CLEARED: 'captcha.cleared',
  ABOUT_BLANK_DETECTED: 'aboutblank.detected',
  STORAGE_STATE_CAPTURED: 'storage.state.captured',
  STORAGE_STATE_APPLIED: 'storage.state.applied',
  STORAGE_STATE_SAVED: 'storage.state.saved',
  STORAGE_STATE_LOADED: 'storage.state.loaded',
  HAR_SAVED: 'har.saved',
  SCREENCAST_STARTED: 'screencast.started',
  SCREENCAST_FRAME: 'screencast.frame',
  SCREENCAST_STOPPED: 'screencast.stopped',
  DOM_OBSERVED: 'dom.observed',
  DOWNLOAD_STARTED: 'download.started',
  DOWNLOAD_UPDATED: 'download.updated',
  POPUP_REQUESTED: 'popup.requested',
  POPUP_HANDLED: 'popup.handled',
  TAB_OPEN_REQUESTED: 'tab.open_requested',
  TAB_CREATED: 'tab.created',
  TAB_CLOSED: 'tab.closed',
  TAB_ACTIVATED: 'tab.activated',
  SELECTOR_INVALIDATED: 'selector.invalidated',
  OBSERVE_REQUIRED: 'observe.required',
  BROWSER_CONTEXT_UPDATED: 'browser.context.updated',
  DIALOG_OPENED: 'dialog.opened',
  DIALOG_CLOSED: 'dialog.closed',
  RENDER_PROCESS_GONE: 'render-process.gone',
  RENDER_PROCESS_UNRESPONSIVE: 'render-process.unresponsive',
  RENDER_PROCESS_RESPONSIVE: 'render-process.responsive',
  ACTION_STARTED: 'action.started',
  ACTION_COMPLETED: 'action.completed',
  ACTION_FAILED: 'action.failed',
  CONTROL_STATE: 'control.state',
  USER_INTERVENED: 'user.intervened',
} as const);

/**
 * The union of the name strings, not of the keys: 'tab.created' fits it, 'TAB_CREATED' does not.
 * It is derived from the table, so a new entry joins it without a change here.
 */
export type EventType = (typeof EVENT_TYPES)[keyof typeof EVENT_TYPES];

/** Throws when a name repeats or is part of another one. */
export function _checkEventNamesDontOverlap(types: Readonly<Record<string, string>>): void {
  const names = Object.values(types);
  // indexOf gives the first position of a name, so a later copy differs from its own: in ['a.x',
  // 'b.y', 'a.x'] the entry at 2 gets 0 and is reported.
  const repeated = names.find((name, at) => names.indexOf(name) !== at);
  // Has to come before the loop, which passes over equal names and so would let a duplicate
  // through.
  if (repeated !== undefined) throw new Error(`Duplicate event name "${repeated}" in EVENT_TYPES`);
  for (const name of names) {
    // Every name includes itself, hence the exclusion. The match counts anywhere in the other
    // name, not just at its start: 'tab.open' would clash with 'tab.open_requested'. Looking one
    // way is enough, as the loop gives each name its turn as the contained one.
    const containing = names.find((other) => other !== name && other.includes(name));
    if (containing === undefined) continue;
    throw new Error(
      `Event name "${name}" is a substring of "${containing}"; event names must be unique to keep grep/sed refactoring safe`,
    );
  }
}

// Runs once when the module loads, after the table has its value. A clash therefore makes the
// import itself fail, also for those who get EVENT_TYPES through the runtime's index.
_checkEventNamesDontOverlap(EVENT_TYPES);
