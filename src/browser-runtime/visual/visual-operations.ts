/*
 * Joins six groups of operations into one type and installs the same groups on a class, so that
 * their methods can reach one another through `this`.
 */
import { installOperations } from '../install-operations.js';
import { agentCursorOperations } from './agent-cursor.js';
import { controlOperations } from './control-operations.js';
import { highlightOperations } from './highlight.js';
import { operatingFrameOperations } from './operating-frame.js';
import { pointerTrajectoryOperations } from './pointer-trajectory.js';
import { takeoverWatchOperations } from './takeover-watch.js';

/** The agent's turn on a session, and what the user sees of it in the page. */
export type VisualOperations = typeof controlOperations &
  typeof operatingFrameOperations &
  typeof agentCursorOperations &
  typeof highlightOperations &
  typeof pointerTrajectoryOperations &
  typeof takeoverWatchOperations;

/**
 * Takes anything with a prototype, so the compiler doesn't notice a group that is in
 * `VisualOperations` but not installed here: a new group has to be added in both places.
 */
export function installVisualOperations(host: { readonly prototype: object }): void {
  installOperations(host, controlOperations);
  installOperations(host, operatingFrameOperations);
  installOperations(host, agentCursorOperations);
  installOperations(host, highlightOperations);
  installOperations(host, pointerTrajectoryOperations);
  installOperations(host, takeoverWatchOperations);
}
