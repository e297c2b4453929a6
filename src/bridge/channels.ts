/*
 * Names each channel between the UI page and the shell together with the types of what travels on
 * it, and holds no run-time code. Traffic is split by direction and by whether an answer is due: a
 * request is a function type whose return type is the reply, a message is one that returns
 * nothing, and an event is a tuple of payload values. The page's bridge object and the handler
 * tables both derive their signatures from these entries, so a changed entry is noticed by the
 * compiler on both sides. Replies stand here without `Promise`, which those two sides add
 * themselves.
 */
import type * as data from './records.js';

/** Calls of the UI page that the shell answers: what is sent, and the reply. */
export interface Requests {
  'quor:connection': () => data.BackendConnection;
  'quor:gateway:ws-url': () => string;
  'quor:api': (request: data.ApiRequest) => unknown;
  'quor:bootstrap:reset': () => { ok: true };
  'quor:bootstrap:cancel': () => { ok: false; cancelled: false };
  'quor:bootstrap:get': () => data.BootstrapState;
  'quor:boot-progress:get': () => data.BootProgressState;
  'quor:launch-attribution': () => data.LaunchAttribution;
  'quor:workspace:sanitize': (cwd: string) => { cwd: string; sanitized: boolean };
  'quor:version': () => data.VersionInfo;
  'quor:updates:check': () => data.UpdateStatus;
  'quor:updates:apply': (options?: unknown) => data.UpdateApplyResult;
  'quor:logs:reveal': () => { ok: boolean; path: string; error?: string };
  'quor:logs:recent': () => { path: string; lines: string[] };

  'quor:window:minimize': () => void;
  'quor:window:toggle-maximize': () => boolean;
  'quor:window:close': () => void;
  'quor:window:is-maximized': () => boolean;
  'quor:window:set-profile': (profile: data.WindowProfile) => data.ProfileResult;
  'quor:zoom:get': () => data.ZoomState;
  'quor:requestMicrophoneAccess': () => boolean;

  'quor:readFileDataUrl': (path: string) => string;
  'quor:readFileText': (path: string) => data.TextPreview;
  'quor:selectPaths': (choice?: data.PathChoice) => string[];
  'quor:normalizePreviewTarget': (target: string, baseDir?: string) => data.PreviewTarget | null;
  'quor:watchPreviewFile': (url: string) => { id: string; path: string };
  'quor:stopPreviewFileWatch': (id: string) => boolean;
  'quor:writeClipboard': (text: string) => true;
  'quor:saveImageFromUrl': (url: string) => boolean;
  'quor:saveImageBuffer': (image: { data: Uint8Array; ext: string }) => string;
  'quor:saveClipboardImage': () => string;
  'quor:fetchLinkTitle': (url: string) => string;
  'quor:fs:readDir': (path: string) => data.FolderListing;
  'quor:fs:gitRoot': (path: string) => string | null;
  'quor:terminal:start': (options?: data.TerminalOptions) => data.TerminalStart;
  'quor:terminal:write': (id: string, text: string) => boolean;
  'quor:terminal:resize': (id: string, size: { cols: number; rows: number }) => boolean;
  'quor:terminal:dispose': (id: string) => boolean;
  'quor:vault:get': (query: { names: string[] }) => Record<string, string>;
  'quor:vault:set': (change: { entries: Record<string, string> }) => boolean;
  'quor:notify': (notice: { title?: string; body?: string; silent?: boolean }) => boolean;
  'quor:openExternal': (url: string) => void;
  'quor:setting:defaultProjectDir:get': () => { dir: string | null; defaultLabel: string };
  'quor:setting:defaultProjectDir:set': (dir: string | null) => { dir: string | null };
  'quor:setting:defaultProjectDir:pick': () => { canceled: boolean; dir: string | null };

  'quor:support-diagnostics:list': () => { pending: data.PublicDiagnostic[]; accepted: data.PublicDiagnostic[] };
  'quor:support-diagnostics:capture-renderer-error': (error: data.RendererError) => data.PublicDiagnostic;
  'quor:support-diagnostics:create-manual': () => data.PublicDiagnostic;
  'quor:support-diagnostics:preview': () => unknown;
  'quor:support-diagnostics:submit': (submission: data.DiagnosticSubmission) => {
    /**
     * A submission is answered with two views of it: the diagnostic as a page may see it, and its
     * place in the queue. Of the later calls, `dismiss` answers with the first type, while
     * `status`, `retry` and `discard` answer with the second.
     */
    diagnostic: data.PublicDiagnostic;
    queue: data.QueueItem;
  };
  'quor:support-diagnostics:dismiss': (which: { id: string }) => data.PublicDiagnostic;
  'quor:support-diagnostics:status': (which: { diagnosticIds: string[] }) => { items: data.QueueItem[] };
  'quor:support-diagnostics:retry': (which: { id: string }) => data.QueueItem;
  'quor:support-diagnostics:discard': (which: { id: string }) => data.QueueItem;
  'quor:support-attachments:pick': () => {
    /**
     * One reply has room for both outcomes, so a caller has to look at both lists: some files of a
     * choice can be here while others are in `rejected`.
     */
    items: data.AttachmentMeta[];
    /**
     * A refused file is described by a name and a text alone. There is no `capabilityId` here that
     * could be handed to `preview` or `remove`.
     */
    rejected: { name: string; error: string }[];
  };
  'quor:support-attachments:preview': (which: { capabilityId: string }) => string | null;
  'quor:support-attachments:remove': (which: { capabilityId: string }) => { ok: true };
  'quor:support-attachments:enqueue': (message: data.SupportMessage) => unknown;
  'quor:support-attachments:discard-message': (which: { clientMessageId: string }) => unknown;

  'quor:browser:create': (tab: { id: string; url: string }) => { ok: boolean; browserWorkbenchId: string | null };
  'quor:browser:setBounds': (surface: { id: string; rect: data.Rect }) => data.Accepted;
  'quor:browser:setVisible': (surface: { id: string; visible: boolean; reason: string }) => data.Accepted;
  'quor:browser:present': (surface: {
    /**
     * The reply has `ok` plus a `Partial` snapshot, so a bare `{ ok: false }` fits the type too. A
     * caller must test a snapshot field before using it.
     */
    id: string;
    rect: data.Rect;
    /**
     * Goes along with `detachSurface` as well, which gives the handlers the means to compare who
     * presents a surface with who lets go of it.
     */
    ownerId: string;
  }) => { ok: boolean } & Partial<data.PresentationSnapshot>;
  'quor:browser:detachSurface': (surface: {
    /**
     * As with `present`, the fields of the snapshot are optional in the reply, and so is `stale`:
     * when it is absent, that reads as false in a plain condition.
     */
    id: string;
    reason: string;
    /**
     * Required here, unlike in `setVisible` and `hideAll`, which carry a reason but no owner.
     */
    ownerId: string;
  }) => data.Accepted & { stale?: boolean } & Partial<data.PresentationSnapshot>;
  'quor:browser:hideAll': (why: { reason: string }) => data.Accepted;
  'quor:browser:overviewTiles': (shown: { tiles: data.OverviewTile[] }) => { ok: true };
  'quor:browser:getUrl': (session: { id: string }) => { ok: true; url: string | null };
  'quor:browser:navigate': (target: { id: string; url: string } & data.UserNavigation) => data.UserNavigationResult;
  'quor:browser:nav': (move: { id: string; op: 'back' | 'forward' | 'reload' | 'stop' }) => data.NavState;
  'quor:browser:navState': (session: { id: string }) => data.NavState;
  'quor:browser:presentationState': (session: { id: string }) => data.PresentationSnapshot;
  'quor:browser:controlState': (session: { id: string }) => { ok: boolean; state?: unknown };
  'quor:browser:listTabs': (session: { id: string }) => { ok: true } & data.TabsState;
  'quor:browser:restoreTabs': (saved: { id: string; state: data.StoredTabs }) => data.Accepted;
  'quor:browser:newTab': (tab: { id: string; url: string }) => { ok: boolean; tabId: string | null; reason?: string };
  'quor:browser:switchTab': (tab: { id: string; tabId: string }) => data.Accepted;
  'quor:browser:reorderTab': (tab: { id: string; tabId: string; toIndex: number }) => data.Accepted;
  'quor:browser:closeTab': (tab: { id: string; tabId: string }) => data.Accepted;
  'quor:browser:destroy': (session: { id: string; reapPartition: boolean }) => data.Accepted;
  'quor:browser:hibernate': (session: { id: string }) => data.Accepted & { count: number };
  'quor:browser:captureThumbnail': (session: { id: string }) => { ok: true; dataUrl: string | null };
  'quor:browser:captureOverviewThumbnail': (session: { id: string }) => { ok: true; dataUrl: string | null };
  'quor:browser:scrim:show': (area: { rect: data.Rect }) => data.Accepted;
  'quor:browser:scrim:hide': () => { ok: true };
}

/** Messages of a page that nobody answers. The last three come from the views that lie over the visited pages. */
export interface Messages {
  'quor:lifecycle:quit-flush-complete': () => void;
  'quor:titlebar-theme': (theme: { background: string; foreground: string }) => void;
  'quor:zoom:set-percent': (percent: number) => void;
  'quor:previewShortcutActive': (active: boolean) => void;
  'quor:scrim:dismiss': () => void;
  'quor:overview:tileClick': () => void;
  'quor:overview:tileWheel': (wheel: { deltaX: number; deltaY: number }) => void;
}

/** What the shell tells the UI page. */
export interface Events {
  'quor:backend-exit': [exit: data.BackendExit];
  'quor:boot-progress': [state: data.BootProgressState];
  /** Pages may listen for it; nothing sends it. */
  'quor:bootstrap:event': [event: unknown];
  'quor:launch-attribution-updated': [attribution: data.LaunchAttribution];
  'quor:lifecycle:before-quit': [request: { timeoutMs: number }];
  'quor:power-resume': [];
  'quor:updates:progress': [progress: data.UpdateProgress];
  'quor:window:maximized': [maximized: boolean];
  'quor:window-state-changed': [state: data.WindowState];
  'quor:zoom:changed': [zoom: data.ZoomState];
  'quor:close-preview-requested': [];
  'quor:open-settings': [];
  'quor:open-updates': [];
  'quor:preview-file-changed': [change: { id: string; path: string; url: string }];
  /**
   * A pattern instead of a fixed name: the id of the terminal is part of the channel. For the id
   * `7` the channel is `quor:terminal:7:data`, so a listener for one terminal is not called with
   * the output of another. The payload is one text and does not repeat the id.
   */
  [data: `quor:terminal:${string}:data`]: [text: string];
  /**
   * The end of a terminal has its own channel beside the one for output, so a page that wants both
   * needs two subscriptions with the same id, and has to end both.
   */
  [exit: `quor:terminal:${string}:exit`]: [exit: data.TerminalExit];
  'quor:scrim:dismissed': [];
  'quor:overview:open': [session: { id: string }];
  'quor:overview:wheel': [wheel: { deltaX: number; deltaY: number }];
  'quor:browser:event': [event: data.BrowserEvent];
}

/**
 * The handler table is mapped over this union without optional keys. A new entry in `Requests`
 * therefore does not compile until it has a handler.
 */
export type RequestChannel = keyof Requests;
/**
 * Kept apart from the requests because these are registered with `on` instead of `handle`, and
 * what their handlers return goes nowhere.
 */
export type MessageChannel = keyof Messages;
/**
 * Holds the two terminal patterns beside the literal names. `quor:terminal:7:exit` is accepted as
 * a channel, while a misspelt fixed name is a type error.
 */
export type EventChannel = keyof Events;

/** Sends to the main window's page while there is one. */
export type SendToPage = <C extends EventChannel>(channel: C, ...payload: Events[C]) => void;
