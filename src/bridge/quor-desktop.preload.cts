/**
 * Builds the object that the UI page gets as `window.quorDesktop` and hands it over through
 * `engineBridge`. Calls go out by `ask`, which brings a reply, or by `tell`, which does not;
 * events come in by `listen`, on which `subscribe` and `notice` rest. Most members only pass their
 * arguments on, and others pack them into the single record that their channel takes. The types
 * are imported inline and vanish when compiled, so the script loads no other module at run time.
 */
declare const engineBridge: import('../engine/contract.js').EngineBridge;

// Runs in the page before its own scripts. Every member names its channel and its arguments, so a page can neither
// pick a channel nor add an argument.
(() => {
  type Requests = import('./channels.js').Requests;
  type Messages = import('./channels.js').Messages;
  type Events = import('./channels.js').Events;

  // The channel decides which arguments are accepted and what the promise holds. The reply's type
  // is only asserted by the cast; nothing looks at the value that arrives.
  const ask = <Channel extends keyof Requests>(channel: Channel, ...args: Parameters<Requests[Channel]>) =>
    engineBridge.invoke(channel, ...args) as Promise<ReturnType<Requests[Channel]>>;
  // No promise of a result is offered here, so a page cannot learn from the call whether the
  // message was accepted.
  const tell = <Channel extends keyof Messages>(channel: Channel, ...args: Parameters<Messages[Channel]>) =>
    engineBridge.send(channel, ...args);

  // Each call makes a new listener, so the same callback can be subscribed twice and each returned
  // function ends just its own subscription.
  const listen = (channel: string, deliver: (payload: unknown) => void) => {
    // Drops the event object, so the page's callback sees the payload alone. One payload value is
    // passed on: that is enough while each tuple in `Events` has at most one member, and an event
    // with two would lose the second.
    const listener = (_event: object, payload: unknown) => deliver(payload);
    engineBridge.on(channel, listener);
    // Needs the very function that was given to `on`. Removing the page's callback instead would
    // find nothing, because that was never registered itself.
    return () => engineBridge.removeListener(channel, listener);
  };
  // The cast joins the typed tuple to the single unknown payload of `listen`. It is the type of
  // `channel` that keeps the callback's parameter right.
  const subscribe = <Channel extends keyof Events>(channel: Channel, callback: (...payload: Events[Channel]) => void) =>
    listen(channel, callback as (payload: unknown) => void);
  // For events with an empty tuple: the callback is called with no arguments at all, whatever
  // arrives with the event.
  const notice = (channel: keyof Events, callback: () => void) => listen(channel, () => callback());

  const desktop: import('./quor-desktop.js').QuorDesktop = {
    getConnection: () => ask('quor:connection'),
    getGatewayWsUrl: () => ask('quor:gateway:ws-url'),
    api: (request) => ask('quor:api', request),
    onBackendExit: (callback) => subscribe('quor:backend-exit', callback),
    resetBootstrap: () => ask('quor:bootstrap:reset'),
    cancelBootstrap: () => ask('quor:bootstrap:cancel'),
    getBootProgress: () => ask('quor:boot-progress:get'),
    onBootProgress: (callback) => subscribe('quor:boot-progress', callback),
    getBootstrapState: () => ask('quor:bootstrap:get'),
    onBootstrapEvent: (callback) => subscribe('quor:bootstrap:event', callback),
    getLaunchAttribution: () => ask('quor:launch-attribution'),
    onLaunchAttribution: (callback) => subscribe('quor:launch-attribution-updated', callback),
    onPowerResume: (callback) => notice('quor:power-resume', callback),
    sanitizeWorkspaceCwd: (cwd) => ask('quor:workspace:sanitize', cwd),
    getVersion: () => ask('quor:version'),
    revealLogs: () => ask('quor:logs:reveal'),
    getRecentLogs: () => ask('quor:logs:recent'),
    lifecycle: {
      // First half of the exchange at the end of the application: the page gets `{ timeoutMs }`
      // here and reports with `completeQuitFlush` when it has saved.
      onBeforeQuit: (callback) => subscribe('quor:lifecycle:before-quit', callback),
      completeQuitFlush: () => tell('quor:lifecycle:quit-flush-complete'),
    },
    updates: {
      check: () => ask('quor:updates:check'),
      apply: (options) => ask('quor:updates:apply', options),
      onProgress: (callback) => subscribe('quor:updates:progress', callback),
    },

    onWindowStateChanged: (callback) => subscribe('quor:window-state-changed', callback),
    setTitleBarTheme: (theme) => tell('quor:titlebar-theme', theme),
    // The parameter is optional for the page. A call without it sends false, so the shell gets a
    // boolean in each case.
    setPreviewShortcutActive: (active) => tell('quor:previewShortcutActive', Boolean(active)),
    onClosePreviewRequested: (callback) => notice('quor:close-preview-requested', callback),
    onOpenSettingsRequested: (callback) => notice('quor:open-settings', callback),
    onOpenUpdatesRequested: (callback) => notice('quor:open-updates', callback),
    requestMicrophoneAccess: () => ask('quor:requestMicrophoneAccess'),
    windowControls: {
      minimize: () => ask('quor:window:minimize'),
      toggleMaximize: () => ask('quor:window:toggle-maximize'),
      close: () => ask('quor:window:close'),
      isMaximized: () => ask('quor:window:is-maximized'),
      // Uses `listen` directly to convert the payload first: the callback gets true or false even
      // if the event came without a value.
      onMaximizedChange: (callback) => listen('quor:window:maximized', (maximized) => callback(Boolean(maximized))),
      setProfile: (profile) => ask('quor:window:set-profile', profile),
    },
    zoom: {
      get: () => ask('quor:zoom:get'),
      setPercent: (percent) => tell('quor:zoom:set-percent', percent),
      onChanged: (callback) => subscribe('quor:zoom:changed', callback),
    },

    readFileDataUrl: (path) => ask('quor:readFileDataUrl', path),
    readFileText: (path) => ask('quor:readFileText', path),
    selectPaths: (choice) => ask('quor:selectPaths', choice),
    normalizePreviewTarget: (target, baseDir) => ask('quor:normalizePreviewTarget', target, baseDir),
    watchPreviewFile: (url) => ask('quor:watchPreviewFile', url),
    stopPreviewFileWatch: (id) => ask('quor:stopPreviewFileWatch', id),
    onPreviewFileChanged: (callback) => subscribe('quor:preview-file-changed', callback),
    getPathForFile: (file) => {
      try {
        // An empty or missing path and a thrown error end in the same empty text, so the page has
        // one case to test. This is the one member that answers at once instead of with a promise.
        return engineBridge.getPathForFile(file) || '';
      } catch {
        // Not a file, or one without a path.
        return '';
      }
    },
    writeClipboard: (text) => ask('quor:writeClipboard', text),
    saveImageFromUrl: (url) => ask('quor:saveImageFromUrl', url),
    // Two arguments for the page, one record on the channel: `('data', 'png')` in the places of
    // `data` and `ext` becomes `{ data, ext: 'png' }`.
    saveImageBuffer: (data, ext) => ask('quor:saveImageBuffer', { data, ext }),
    saveClipboardImage: () => ask('quor:saveClipboardImage'),
    fetchLinkTitle: (url) => ask('quor:fetchLinkTitle', url),
    readDir: (path) => ask('quor:fs:readDir', path),
    gitRoot: (path) => ask('quor:fs:gitRoot', path),
    notify: (payload) => ask('quor:notify', payload),
    openExternal: (url) => ask('quor:openExternal', url),
    terminal: {
      start: (options) => ask('quor:terminal:start', options),
      write: (id, text) => ask('quor:terminal:write', id, text),
      resize: (id, size) => ask('quor:terminal:resize', id, size),
      dispose: (id) => ask('quor:terminal:dispose', id),
      // The id is built into the channel name, so it has to be the id of the terminal exactly;
      // with another one the subscription is made but stays silent.
      onData: (id, callback) => subscribe(`quor:terminal:${id}:data`, callback),
      onExit: (id, callback) => subscribe(`quor:terminal:${id}:exit`, callback),
    },
    vault: {
      // The list is wrapped in a record because the channel takes one argument with named fields.
      // The same goes for the bare ids further down.
      get: (names) => ask('quor:vault:get', { names }),
      set: (entries) => ask('quor:vault:set', { entries }),
    },
    settings: {
      getDefaultProjectDir: () => ask('quor:setting:defaultProjectDir:get'),
      setDefaultProjectDir: (dir) => ask('quor:setting:defaultProjectDir:set', dir),
      pickDefaultProjectDir: () => ask('quor:setting:defaultProjectDir:pick'),
    },

    supportDiagnostics: {
      list: () => ask('quor:support-diagnostics:list'),
      captureRendererError: (error) => ask('quor:support-diagnostics:capture-renderer-error', error),
      createManual: () => ask('quor:support-diagnostics:create-manual'),
      preview: () => ask('quor:support-diagnostics:preview'),
      submit: (submission) => ask('quor:support-diagnostics:submit', submission),
      dismiss: (id) => ask('quor:support-diagnostics:dismiss', { id }),
      status: (diagnosticIds) => ask('quor:support-diagnostics:status', { diagnosticIds }),
      retry: (id) => ask('quor:support-diagnostics:retry', { id }),
      discard: (id) => ask('quor:support-diagnostics:discard', { id }),
    },
    supportAttachments: {
      pick: () => ask('quor:support-attachments:pick'),
      preview: (capabilityId) => ask('quor:support-attachments:preview', { capabilityId }),
      remove: (capabilityId) => ask('quor:support-attachments:remove', { capabilityId }),
      enqueue: (message) => ask('quor:support-attachments:enqueue', message),
      discardMessage: (clientMessageId) => ask('quor:support-attachments:discard-message', { clientMessageId }),
    },

    browser: {
      create: (id, url) => ask('quor:browser:create', { id, url }),
      setBounds: (id, rect) => ask('quor:browser:setBounds', { id, rect }),
      setVisible: (id, visible, reason) => ask('quor:browser:setVisible', { id, visible, reason }),
      present: (id, rect, ownerId) => ask('quor:browser:present', { id, rect, ownerId }),
      detachSurface: (id, reason, ownerId) => ask('quor:browser:detachSurface', { id, reason, ownerId }),
      hideAll: (reason) => ask('quor:browser:hideAll', { reason }),
      overviewTiles: (tiles) => ask('quor:browser:overviewTiles', { tiles }),
      getUrl: (id) => ask('quor:browser:getUrl', { id }),
      navigate: (id, url, options) => {
        // Picks three known fields; anything else in the page's options stays behind. Without
        // options all three are undefined.
        const { source, clientRequestId, expectedTabId } = options ?? {};
        // A field that was not given is left out instead of being sent as undefined, so the
        // handler does not find its key. With `{ clientRequestId: 'r1' }` the request is `{ id,
        // url, clientRequestId: 'r1' }`. Null is not undefined and would be sent.
        return ask('quor:browser:navigate', {
          id,
          url,
          ...(source === undefined ? {} : { source }),
          ...(clientRequestId === undefined ? {} : { clientRequestId }),
          ...(expectedTabId === undefined ? {} : { expectedTabId }),
        });
      },
      // The four moves share one channel and differ only in `op`, so they also share the type of
      // the reply.
      back: (id) => ask('quor:browser:nav', { id, op: 'back' }),
      forward: (id) => ask('quor:browser:nav', { id, op: 'forward' }),
      reload: (id) => ask('quor:browser:nav', { id, op: 'reload' }),
      stop: (id) => ask('quor:browser:nav', { id, op: 'stop' }),
      navState: (id) => ask('quor:browser:navState', { id }),
      presentationState: (id) => ask('quor:browser:presentationState', { id }),
      controlState: async (id) => {
        const reply = await ask('quor:browser:controlState', { id });
        // The page gets the bare state instead of the reply around it. No reply, `ok: false` and
        // `ok: true` without a state all become null, so the caller cannot tell them apart.
        return reply?.ok === true ? (reply.state ?? null) : null;
      },
      listTabs: (id) => ask('quor:browser:listTabs', { id }),
      restoreTabs: (id, state) => ask('quor:browser:restoreTabs', { id, state }),
      newTab: (id, url) => ask('quor:browser:newTab', { id, url }),
      switchTab: (id, tabId) => ask('quor:browser:switchTab', { id, tabId }),
      reorderTab: (id, tabId, toIndex) => ask('quor:browser:reorderTab', { id, tabId, toIndex }),
      closeTab: (id, tabId) => ask('quor:browser:closeTab', { id, tabId }),
      // Only an explicit true asks for the partition to be reaped. Missing options, a missing
      // field or a merely truthy value such as 1 are sent as false.
      destroy: (id, options) => ask('quor:browser:destroy', { id, reapPartition: options?.reapPartition === true }),
      hibernate: (id) => ask('quor:browser:hibernate', { id }),
      captureThumbnail: (id) => ask('quor:browser:captureThumbnail', { id }),
      captureOverviewThumbnail: (id) => ask('quor:browser:captureOverviewThumbnail', { id }),
      scrimShow: (rect) => ask('quor:browser:scrim:show', { rect }),
      scrimHide: () => ask('quor:browser:scrim:hide'),
      onScrimDismissed: (callback) => notice('quor:scrim:dismissed', callback),
      onOverviewOpen: (callback) => subscribe('quor:overview:open', callback),
      onOverviewWheel: (callback) => subscribe('quor:overview:wheel', callback),
      onEvent: (callback) => subscribe('quor:browser:event', callback),
    },
  };
  // Comes last, when the object is complete. The name has to stay the one under which the page
  // looks for it on `window`.
  engineBridge.expose('quorDesktop', desktop);
})();
