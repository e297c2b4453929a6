/** Read at each use, so that a value changed on the host counts from then on. Times are in milliseconds. */
export interface RuntimeTuning {
  typingBaseDelayMs: number;
  /** The base pause varies by up to this share either way. */
  typingJitterPct: number;
  typingWordPauseMs: number;
  /** From 0 to 1. */
  typingWordPauseProb: number;
  /** Once the pauses of a text have taken this long, the rest follows without any. */
  typingMaxTotalMs: number;
  /** Chinese, Japanese and Korean characters come in bursts, as an input method sends them. */
  cjkBurstSize: number;
  cjkIntraBurstMs: number;
  cjkBurstGapMs: number;
  /** How often a click looks again whether its point is still covered. */
  clickActionableRetries: number;
  clickActionableRetryMs: number;
  /** The longest wait for an element to stand still; 0 skips it. */
  clickStabilityMaxMs: number;
  postClickNavProbeMs: number;
  /** Once the click has asked for a new tab. */
  postClickTabProbeMs: number;
  /** So long after a click its page may think of printing. */
  clickPrintWatchMs: number;
  /** For a move of at most a pixel. */
  cursorGlideMs: number;
  cursorGlideMaxMs: number;
  cursorFadeMs: number;
  cursorFocusPulseMs: number;
  /** A CSS timing function. */
  cursorEasing: string;
  /** Whether the pointer travels to its target, so that the page sees it arrive. */
  mouseTrajectory: boolean;
  mouseTrajectoryMinSteps: number;
  mouseTrajectoryMaxSteps: number;
  /** Where the pointer starts when nothing is known of it. */
  mouseTrajectoryDefaultX: number;
  mouseTrajectoryDefaultY: number;
}

export const DEFAULT_TUNING: Readonly<RuntimeTuning> = {
  typingBaseDelayMs: 45,
  typingJitterPct: 0.35,
  typingWordPauseMs: 90,
  typingWordPauseProb: 0.2,
  typingMaxTotalMs: 4000,
  cjkBurstSize: 3,
  cjkIntraBurstMs: 25,
  cjkBurstGapMs: 110,
  clickActionableRetries: 3,
  clickActionableRetryMs: 150,
  clickStabilityMaxMs: 600,
  postClickNavProbeMs: 350,
  postClickTabProbeMs: 1500,
  clickPrintWatchMs: 10_000,
  cursorGlideMs: 220,
  cursorGlideMaxMs: 600,
  cursorFadeMs: 160,
  cursorFocusPulseMs: 600,
  cursorEasing: 'cubic-bezier(0.22, 1, 0.36, 1)',
  mouseTrajectory: true,
  mouseTrajectoryMinSteps: 4,
  mouseTrajectoryMaxSteps: 20,
  mouseTrajectoryDefaultX: 640,
  mouseTrajectoryDefaultY: 360,
};
