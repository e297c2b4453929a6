/*
 * Describes the object that the UI page calls, as types alone. Where a member's arguments equal
 * those of its channel, the signature is taken from the channel tables through the helper types,
 * so the two cannot drift apart. Where the page has a handier form, such as a bare id instead of a
 * record, the parameters are written out and only the reply is taken from the channel. The preload
 * script declares its object with this interface, so a member added here must be added there
 * before it compiles.
 */
import type { EventChannel, Events, RequestChannel, Requests } from './channels.js';
import type { OverviewTile, Rect, StoredTabs, UserNavigation, UserNavigationResult } from './records.js';

/**
 * Adds the promise that the channel tables leave out: `quor:zoom:get` is listed with `ZoomState`,
 * and the page gets a promise of it.
 */
type Reply<Channel extends RequestChannel> = Promise<ReturnType<Requests[Channel]>>;
/** Passes its arguments on as they are. */
type Ask<Channel extends RequestChannel> = (...args: Parameters<Requests[Channel]>) => Reply<Channel>;
/** Answers the function that ends exactly this subscription. */
type Subscribe<Channel extends EventChannel> = (callback: (...payload: Events[Channel]) => void) => () => void;
/**
 * The id only selects the channel and is not given to the callback. A page that follows several
 * terminals with one function must keep the id itself, for instance in a closure.
 */
type SubscribeTo<Channel extends EventChannel> = (
  id: string,
  callback: (...payload: Events[Channel]) => void,
) => () => void;
/**
 * For channels whose request is a record around the session's id. The page passes the id alone and
 * the bridge wraps it, which is why `Ask` would not fit.
 */
type OfSession<Channel extends RequestChannel> = (id: string) => Reply<Channel>;

/** `window.quorDesktop`: all that the UI page gets from the desktop. */
export interface QuorDesktop {
  getConnection: Ask<'quor:connection'>;
  getGatewayWsUrl: Ask<'quor:gateway:ws-url'>;
  /**
   * The reply is typed as unknown, so the page has to check its form before use.
   */
  api: Ask<'quor:api'>;
  onBackendExit: Subscribe<'quor:backend-exit'>;
  resetBootstrap: Ask<'quor:bootstrap:reset'>;
  cancelBootstrap: Ask<'quor:bootstrap:cancel'>;
  getBootProgress: Ask<'quor:boot-progress:get'>;
  onBootProgress: Subscribe<'quor:boot-progress'>;
  getBootstrapState: Ask<'quor:bootstrap:get'>;
  onBootstrapEvent: Subscribe<'quor:bootstrap:event'>;
  getLaunchAttribution: Ask<'quor:launch-attribution'>;
  onLaunchAttribution: Subscribe<'quor:launch-attribution-updated'>;
  /**
   * The event carries nothing, so the callback takes no parameters.
   */
  onPowerResume: Subscribe<'quor:power-resume'>;
  sanitizeWorkspaceCwd: Ask<'quor:workspace:sanitize'>;
  getVersion: Ask<'quor:version'>;
  revealLogs: Ask<'quor:logs:reveal'>;
  getRecentLogs: Ask<'quor:logs:recent'>;
  lifecycle: {
    /** The page has `timeoutMs` to save before the application ends. */
    onBeforeQuit: Subscribe<'quor:lifecycle:before-quit'>;
    /**
     * Answers `onBeforeQuit` once the page has saved. It is a message, so there is nothing to wait
     * for afterwards.
     */
    completeQuitFlush(): void;
  };
  updates: {
    check: Ask<'quor:updates:check'>;
    apply: Ask<'quor:updates:apply'>;
    onProgress: Subscribe<'quor:updates:progress'>;
  };

  onWindowStateChanged: Subscribe<'quor:window-state-changed'>;
  /**
   * A message like the other members that return void: it gives no promise, and a failure in the
   * shell does not reach the page.
   */
  setTitleBarTheme(theme: { background: string; foreground: string }): void;
  /**
   * Leaving `active` out means false, so the shortcut is switched on only by passing a value that
   * counts as true.
   */
  setPreviewShortcutActive(active?: boolean): void;
  onClosePreviewRequested: Subscribe<'quor:close-preview-requested'>;
  onOpenSettingsRequested: Subscribe<'quor:open-settings'>;
  onOpenUpdatesRequested: Subscribe<'quor:open-updates'>;
  requestMicrophoneAccess: Ask<'quor:requestMicrophoneAccess'>;
  windowControls: {
    minimize: Ask<'quor:window:minimize'>;
    toggleMaximize: Ask<'quor:window:toggle-maximize'>;
    close: Ask<'quor:window:close'>;
    isMaximized: Ask<'quor:window:is-maximized'>;
    onMaximizedChange: Subscribe<'quor:window:maximized'>;
    setProfile: Ask<'quor:window:set-profile'>;
  };
  zoom: {
    get: Ask<'quor:zoom:get'>;
    /**
     * Brings no new state back. The page reads the zoom through `get` or hears of it through
     * `onChanged`.
     */
    setPercent(percent: number): void;
    onChanged: Subscribe<'quor:zoom:changed'>;
  };

  readFileDataUrl: Ask<'quor:readFileDataUrl'>;
  readFileText: Ask<'quor:readFileText'>;
  selectPaths: Ask<'quor:selectPaths'>;
  /**
   * The reply can be null, so a caller must have a way to go on without a target.
   */
  normalizePreviewTarget: Ask<'quor:normalizePreviewTarget'>;
  watchPreviewFile: Ask<'quor:watchPreviewFile'>;
  stopPreviewFileWatch: Ask<'quor:stopPreviewFileWatch'>;
  onPreviewFileChanged: Subscribe<'quor:preview-file-changed'>;
  /** The empty text for a file that has no path, and for anything else. */
  getPathForFile(file: File): string;
  writeClipboard: Ask<'quor:writeClipboard'>;
  saveImageFromUrl: Ask<'quor:saveImageFromUrl'>;
  /**
   * Takes the bytes and the extension separately, where the channel has one record for both. The
   * reply is a text, unlike the boolean of `saveImageFromUrl`.
   */
  saveImageBuffer(data: Uint8Array, ext: string): Reply<'quor:saveImageBuffer'>;
  saveClipboardImage: Ask<'quor:saveClipboardImage'>;
  fetchLinkTitle: Ask<'quor:fetchLinkTitle'>;
  readDir: Ask<'quor:fs:readDir'>;
  gitRoot: Ask<'quor:fs:gitRoot'>;
  notify: Ask<'quor:notify'>;
  openExternal: Ask<'quor:openExternal'>;
  terminal: {
    start: Ask<'quor:terminal:start'>;
    write: Ask<'quor:terminal:write'>;
    resize: Ask<'quor:terminal:resize'>;
    dispose: Ask<'quor:terminal:dispose'>;
    /**
     * `onData('7', callback)` listens on `quor:terminal:7:data`, and the callback gets each piece
     * of output as one text.
     */
    onData: SubscribeTo<`quor:terminal:${string}:data`>;
    onExit: SubscribeTo<`quor:terminal:${string}:exit`>;
  };
  vault: {
    get(names: string[]): Reply<'quor:vault:get'>;
    set(entries: Record<string, string>): Reply<'quor:vault:set'>;
  };
  settings: {
    getDefaultProjectDir: Ask<'quor:setting:defaultProjectDir:get'>;
    setDefaultProjectDir: Ask<'quor:setting:defaultProjectDir:set'>;
    pickDefaultProjectDir: Ask<'quor:setting:defaultProjectDir:pick'>;
  };

  supportDiagnostics: {
    list: Ask<'quor:support-diagnostics:list'>;
    captureRendererError: Ask<'quor:support-diagnostics:capture-renderer-error'>;
    createManual: Ask<'quor:support-diagnostics:create-manual'>;
    preview: Ask<'quor:support-diagnostics:preview'>;
    submit: Ask<'quor:support-diagnostics:submit'>;
    dismiss(id: string): Reply<'quor:support-diagnostics:dismiss'>;
    /**
     * Asks about several diagnostics in one call, while the members around it take a single id.
     */
    status(diagnosticIds: string[]): Reply<'quor:support-diagnostics:status'>;
    retry(id: string): Reply<'quor:support-diagnostics:retry'>;
    discard(id: string): Reply<'quor:support-diagnostics:discard'>;
  };
  supportAttachments: {
    pick: Ask<'quor:support-attachments:pick'>;
    /**
     * Null is a regular answer here, so the page needs something to show without a preview.
     */
    preview(capabilityId: string): Reply<'quor:support-attachments:preview'>;
    remove(capabilityId: string): Reply<'quor:support-attachments:remove'>;
    enqueue: Ask<'quor:support-attachments:enqueue'>;
    discardMessage(clientMessageId: string): Reply<'quor:support-attachments:discard-message'>;
  };

  /** `id` is always the browser session's. */
  browser: {
    create(id: string, url: string): Reply<'quor:browser:create'>;
    setBounds(id: string, rect: Rect): Reply<'quor:browser:setBounds'>;
    setVisible(id: string, visible: boolean, reason: string): Reply<'quor:browser:setVisible'>;
    present(id: string, rect: Rect, ownerId: string): Reply<'quor:browser:present'>;
    /**
     * The reason stands before the owner here, while `present` has the rectangle in that place.
     * Both are texts, so the compiler does not notice if they are swapped.
     */
    detachSurface(id: string, reason: string, ownerId: string): Reply<'quor:browser:detachSurface'>;
    hideAll(reason: string): Reply<'quor:browser:hideAll'>;
    /** An empty list clears the live tiles. */
    overviewTiles(tiles: OverviewTile[]): Reply<'quor:browser:overviewTiles'>;
    getUrl: OfSession<'quor:browser:getUrl'>;
    /**
     * The options are laid out flat beside `id` and `url` in the request, and those that are
     * undefined are left out.
     */
    navigate(id: string, url: string, options?: UserNavigation): Promise<UserNavigationResult>;
    /**
     * This and the next three go over the same channel and answer with the navigation state.
     */
    back: OfSession<'quor:browser:nav'>;
    forward: OfSession<'quor:browser:nav'>;
    reload: OfSession<'quor:browser:nav'>;
    stop: OfSession<'quor:browser:nav'>;
    navState: OfSession<'quor:browser:navState'>;
    presentationState: OfSession<'quor:browser:presentationState'>;
    /** Null for a session that the shell does not know. */
    controlState(id: string): Promise<unknown>;
    listTabs: OfSession<'quor:browser:listTabs'>;
    restoreTabs(id: string, state: StoredTabs): Reply<'quor:browser:restoreTabs'>;
    /**
     * A refusal is an ordinary reply: `tabId` may be null and `reason` may be there, so look at
     * `ok` before using the tab.
     */
    newTab(id: string, url: string): Reply<'quor:browser:newTab'>;
    switchTab(id: string, tabId: string): Reply<'quor:browser:switchTab'>;
    reorderTab(id: string, tabId: string, toIndex: number): Reply<'quor:browser:reorderTab'>;
    closeTab(id: string, tabId: string): Reply<'quor:browser:closeTab'>;
    /**
     * The partition is kept unless `reapPartition` is exactly true; `destroy(id)` alone sends
     * false.
     */
    destroy(id: string, options?: { reapPartition?: boolean }): Reply<'quor:browser:destroy'>;
    hibernate: OfSession<'quor:browser:hibernate'>;
    captureThumbnail: OfSession<'quor:browser:captureThumbnail'>;
    captureOverviewThumbnail: OfSession<'quor:browser:captureOverviewThumbnail'>;
    scrimShow(rect: Rect): Reply<'quor:browser:scrim:show'>;
    /**
     * Takes no id, and neither does `scrimShow`: the scrim is addressed as one thing, not for each
     * session.
     */
    scrimHide: Ask<'quor:browser:scrim:hide'>;
    onScrimDismissed: Subscribe<'quor:scrim:dismissed'>;
    /**
     * The callback gets a record with the session's id, not the bare id that the calls above take.
     */
    onOverviewOpen: Subscribe<'quor:overview:open'>;
    onOverviewWheel: Subscribe<'quor:overview:wheel'>;
    onEvent: Subscribe<'quor:browser:event'>;
  };
}
