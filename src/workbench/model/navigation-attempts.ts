interface NavigationAttempt {
  epoch: number;
  /** Without fragments: the start URL and every redirect target. A failure may be reported under any of them. */
  aliases: Set<string>;
}

const DEFAULT_LIMIT = 16;

/**
 * The main-frame navigations of one native view that have started and not ended, oldest first. A load failure is
 * reported by URL only; this says which navigation it belongs to, also when two of them load the same URL.
 */
export class PendingNavigationAttempts {
  private readonly limit: number;
  private readonly attempts: NavigationAttempt[] = [];

  constructor({ limit = DEFAULT_LIMIT }: { limit?: number } = {}) {
    this.limit = Math.min(64, Math.max(2, Math.trunc(limit) || DEFAULT_LIMIT));
  }

  get size(): number {
    return this.attempts.length;
  }

  has(epoch: number): boolean {
    return this.find(epoch) !== undefined;
  }

  /** The oldest attempts make room, so those whose failure never arrives cost nothing. */
  begin({ epoch, url }: { epoch: number; url: string }): { epoch: number; url: string } | null {
    if (!isNavigationEpoch(epoch)) return null;
    const alias = normalizedUrl(url);
    if (!this.has(epoch)) {
      this.attempts.push({ epoch, aliases: new Set() });
      if (this.attempts.length > this.limit) this.attempts.shift();
    }
    this.addAlias(epoch, alias);
    return { epoch, url: alias };
  }

  addAlias(epoch: number, url: string): boolean {
    const alias = normalizedUrl(url);
    const attempt = this.find(epoch);
    if (!attempt || !alias) return false;
    attempt.aliases.add(alias);
    return true;
  }

  /**
   * Removes the attempt that a failure belongs to. With `currentEpoch`, the tab's navigation, an abort is charged to
   * the attempt that was superseded, and a real failure only to the current one.
   */
  consumeFailure(
    url: string,
    { aborted = false, currentEpoch }: { aborted?: boolean; currentEpoch?: number } = {},
  ): { epoch: number; url: string } | null {
    const failedUrl = normalizedUrl(url);
    const matches = failedUrl ? this.attempts.filter(({ aliases }) => aliases.has(failedUrl)) : this.attempts;
    let attempt: NavigationAttempt | undefined;
    if (isNavigationEpoch(currentEpoch)) {
      if (aborted) attempt = matches.find(({ epoch }) => epoch !== currentEpoch);
      attempt ??= matches.find(({ epoch }) => epoch === currentEpoch);
    } else if (failedUrl || matches.length === 1) {
      attempt = matches[0];
    }
    return attempt ? { ...this.remove(attempt), url: failedUrl } : null;
  }

  consumeEpoch(epoch: number): { epoch: number } | null {
    const attempt = this.find(epoch);
    return attempt ? this.remove(attempt) : null;
  }

  consumeOldest(): { epoch: number } | null {
    const attempt = this.attempts[0];
    return attempt ? this.remove(attempt) : null;
  }

  private find(epoch: number): NavigationAttempt | undefined {
    return this.attempts.find((attempt) => attempt.epoch === epoch);
  }

  private remove(attempt: NavigationAttempt): { epoch: number } {
    this.attempts.splice(this.attempts.indexOf(attempt), 1);
    return { epoch: attempt.epoch };
  }
}

/** An abort is the normal end of a navigation that a newer one replaced. Takes an error record or a bare code. */
export function isAbortedNavigationFailure(failure: unknown): boolean {
  if (typeof failure !== 'object' || failure === null) return Number(failure) === -3;
  const { errno, errorCode, code, message, description } = failure as Record<string, unknown>;
  if (Number(errno ?? errorCode ?? code) === -3) return true;
  return [code, message, description].some((text) => String(text).toUpperCase().includes('ERR_ABORTED'));
}

/** Whether two URLs name the same document, fragments aside. */
export function sameNavigationUrl(left: string, right: string): boolean {
  const url = normalizedUrl(left);
  return url !== '' && url === normalizedUrl(right);
}

function isNavigationEpoch(epoch: number | undefined): epoch is number {
  return Number.isSafeInteger(epoch) && epoch! >= 1;
}

/** Without the fragment; a text that is no URL stays as it is. */
function normalizedUrl(text: string): string {
  const trimmed = text.trim();
  if (!URL.canParse(trimmed)) return trimmed;
  const url = new URL(trimmed);
  url.hash = '';
  return url.href;
}
