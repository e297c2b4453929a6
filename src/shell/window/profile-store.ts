import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder, writeFileAtomic } from '../../base/files.js';
import type { WindowProfile } from '../../bridge/index.js';
import type { Rectangle } from '../../engine/contract.js';
import { parseWorkspaceWindowState, type WorkspaceWindowState } from './geometry.js';

const PROFILE_FILE = 'desktop-window-profile.json';
const GEOMETRY_FILE = 'desktop-workspace-window.json';
const LOGIN_FILE = 'auth.json';
const LOGIN_SOURCE = 'manual:quor-login';

/** What the window was at last, in small files of the Quor home. A lost write costs one change of size at the next start. */
export class ProfileStore {
  readonly #home: string;

  constructor(home: string) {
    this.#home = home;
  }

  /** Whether somebody has signed in here. The token is only tested and never kept. */
  hasAuthTrace(): boolean {
    const credentials = (this.#read(LOGIN_FILE) as LoginFile)?.credential_pool?.quor;
    return (
      Array.isArray(credentials) &&
      credentials.some(
        (entry) =>
          entry?.source === LOGIN_SOURCE && typeof entry.access_token === 'string' && entry.access_token.trim() !== '',
      )
    );
  }

  /** A stored "login" wins over a sign-in; without a file the sign-in decides. */
  readPersistedWindowProfile(): WindowProfile {
    const stored = this.#read(PROFILE_FILE);
    const mayBeWorkspace = stored === undefined || (stored as { profile?: unknown } | null)?.profile === 'workspace';
    return mayBeWorkspace && this.hasAuthTrace() ? 'workspace' : 'login';
  }

  persistWindowProfile(profile: WindowProfile): void {
    this.#write(PROFILE_FILE, JSON.stringify({ profile }), writeFileSync);
  }

  readWorkspaceWindowState(): WorkspaceWindowState | null {
    return parseWorkspaceWindowState(this.#read(GEOMETRY_FILE));
  }

  writeWorkspaceWindowState({ x, y, width, height }: Rectangle, isMaximized: boolean): void {
    this.#write(GEOMETRY_FILE, JSON.stringify({ x, y, width, height, isMaximized }, null, 2), writeFileAtomic);
  }

  /** Undefined for a file that is missing or can't be read. */
  #read(name: string): unknown {
    try {
      return JSON.parse(readFileSync(join(this.#home, name), 'utf8'));
    } catch {
      // As good as no file: there is always a default.
      return undefined;
    }
  }

  #write(name: string, text: string, write: (path: string, text: string) => void): void {
    const path = join(this.#home, name);
    try {
      makeFolder(dirname(path));
      write(path, text);
    } catch {
      // The next start falls back to a default.
    }
  }
}

type LoginFile =
  | { credential_pool?: { quor?: ({ source?: unknown; access_token?: unknown } | null)[] | null } | null }
  | null
  | undefined;
