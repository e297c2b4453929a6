/*
 * Creates one workbench host per call and closes over it, so that free functions which take a host
 * as their first argument reach the caller already bound to it. Message handlers, window hooks and
 * runtime calls therefore all work on the same instance, and a second call would build a separate
 * one.
 */
import type { ContentView } from '../../engine/contract.js';
import { browserHandlers } from './channels.js';
import { overlayMessageHandlers } from './overlay/overlay-messages.js';
import { hideBrowserScrim } from './overlay/scrim.js';
import { reapOrphanDraftPartitions } from './partitions.js';
import { hideAllBrowserViews, releaseBrowserViewsForClosedWindow } from './primary-surface.js';
import { closeBrowserRuntime, endAgentTurns, ensureBrowserRuntimeServer } from './runtime.js';
import { syncAllSessionBackgroundThrottling } from './throttling.js';
import { BrowserWorkbench, type WorkbenchOptions } from './workbench.js';

/**
 * Inferred from the returned object, so a member added there shows up in this type without a
 * second edit.
 */
export type BrowserServices = ReturnType<typeof setUpBrowser>;

/** The browser workbench, as the rest of the shell sees it. */
export function setUpBrowser(options: WorkbenchOptions) {
  const host = new BrowserWorkbench(options);
  return {
    host,
    handlers: browserHandlers(host),
    messageHandlers: overlayMessageHandlers(host),
    governor: host.browserResourceGovernor,
    /** For the main window, whose pages these are. */
    windowHooks: {
      // Narrows the reason to 'lifecycle', so window code can pass no other through this hook.
      hideAllBrowserViews: (reason: 'lifecycle') => hideAllBrowserViews(host, reason),
      hideBrowserScrim: () => hideBrowserScrim(host),
      syncAllSessionBackgroundThrottling: () => syncAllSessionBackgroundThrottling(host),
      // Wrapped in an arrow function to keep the receiver, which a bare method reference would
      // lose.
      hasOperatingBrowserSessions: () => host.hasOperatingBrowserSessions(),
      releaseBrowserViewsForClosedWindow: (contentView: ContentView) =>
        releaseBrowserViewsForClosedWindow(host, contentView),
      releaseHost: (contentView: ContentView) => host.browserViewLifecycle.releaseHost(contentView),
    },
    reapOrphanDraftPartitions: () => reapOrphanDraftPartitions(host),
    ensureBrowserRuntimeServer: () => ensureBrowserRuntimeServer(host),
    endAgentTurns: (reason: string) => endAgentTurns(host, reason),
    closeBrowserRuntime: () => closeBrowserRuntime(host),
  };
}
