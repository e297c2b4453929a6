export interface WorkbenchLimits {
  /** For tabs that pages open and for restored strips; the user and the agent are not bound by it. */
  maxTabsPerSession: number;
  /** Live pages of all sessions, those that are still closing included. */
  maxTotalViews: number;
  /** A narrower pane shows its page scaled down to this layout width. */
  fitViewportWidth: number;
}

export function readWorkbenchLimits(env: NodeJS.ProcessEnv = process.env): WorkbenchLimits {
  return {
    maxTabsPerSession: Math.max(1, Number(env.ELECTRON_BROWSER_MAX_TABS) || 20),
    maxTotalViews: Math.max(1, Number(env.ELECTRON_BROWSER_MAX_VIEWS) || 40),
    fitViewportWidth: Math.max(600, Number(env.ELECTRON_BROWSER_FIT_WIDTH) || 1280),
  };
}
