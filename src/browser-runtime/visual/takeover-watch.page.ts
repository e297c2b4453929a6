type WatchedWindow = Window & {
  __quorInterventionArmed?: true;
  /** Set by the runtime before each of its own presses, which the page can't tell from the user's. */
  __quorAgentActingUntil?: number;
  __quorUserReportedAt?: number;
  __quorUserIntervened?: (report: string) => void;
};

/** Reports presses of the user, as long as the page shows that the agent has it. */
export function watchForUser(): void {
  const page = window as WatchedWindow;
  if (page.__quorInterventionArmed) return;
  page.__quorInterventionArmed = true;
  document.addEventListener(
    'pointerdown',
    (event) => {
      try {
        // Pages and actions make presses of their own.
        if (!event.isTrusted) return;
        const now = Date.now();
        if (!document.getElementById('__quor_operating_frame')) return;
        if (page.__quorAgentActingUntil && now < page.__quorAgentActingUntil) return;
        if (page.__quorUserReportedAt && now - page.__quorUserReportedAt < 1500) return;
        page.__quorUserReportedAt = now;
        if (typeof page.__quorUserIntervened === 'function') {
          page.__quorUserIntervened(JSON.stringify({ kind: event.type }));
        }
      } catch {
        // The press is the page's; the watch must not disturb it.
      }
    },
    true,
  );
}

export function openActingWindow(ms: number): void {
  Object.assign(window, { __quorAgentActingUntil: Date.now() + ms });
}
