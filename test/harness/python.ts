import { execFileSync } from 'node:child_process';

/**
 * The real program. What the search path holds may be a script that starts others before it becomes Python, and a shell
 * on a busy machine would give up on it.
 */
export const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], { encoding: 'utf8' }).trim();
