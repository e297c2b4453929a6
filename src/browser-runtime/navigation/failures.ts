import { textOf } from '../../base/text.js';
import { BrowserRuntimeError } from '../runtime-error.js';
import type { NavigationFailure, WorkbenchEntry } from '../workbench-entry.js';

const ABORTED = -3;
const ERROR_PAGE = 'chrome-error://';
/** In the descriptions of failures that a user can mend by getting back on the network. */
const CONNECTIVITY =
  /TIMED_OUT|CONNECTION|NETWORK|PROXY|TUNNEL|NAME_NOT_RESOLVED|INTERNET_DISCONNECTED|ADDRESS_UNREACHABLE/i;

type FailureCode = 'NAVIGATION_FAILED' | 'NAVIGATION_TIMEOUT';

/** Whatever describes a failure: the tab's record of it, the engine's error, or facts of the caller's own. */
export interface FailureFacts {
  readonly networkErrorCode?: unknown;
  readonly errorCode?: unknown;
  readonly errno?: unknown;
  readonly errorDescription?: unknown;
  readonly code?: unknown;
  readonly message?: unknown;
  readonly validatedUrl?: unknown;
  readonly validatedURL?: unknown;
  readonly url?: unknown;
}

/** What the agent is told of a failed navigation. */
export interface NavigationFailureDetails {
  networkErrorCode?: number;
  errorDescription: string;
  requestedUrl: string;
  /** What the engine was loading when it failed. */
  validatedUrl: string;
  /** Whether the agent may try again by itself. It never may: it would look, wait and reload for ever. */
  retryable: boolean;
  /** Whether a user who gets back on the network may. */
  userRetryable: boolean;
  replanRequired: false;
}

export interface FailureOptions {
  code?: FailureCode;
  requestedUrl?: string;
  /** For a failure that names no address of its own. */
  validatedUrl?: string;
  retryable?: boolean;
  userRetryable?: boolean;
}

function networkErrorCode({ networkErrorCode, errorCode, errno }: FailureFacts): number | undefined {
  const code = Number(networkErrorCode ?? errorCode ?? errno ?? Number.NaN);
  return Number.isFinite(code) ? code : undefined;
}

/** Another navigation took its place, which is no failure. */
export function isAbortedNavigationFailure(failure: FailureFacts | null | undefined): boolean {
  if (!failure) return false;
  const description = textOf(failure.errorDescription || failure.code || failure.message);
  return networkErrorCode(failure) === ABORTED || /\bERR_ABORTED\b/i.test(description);
}

function isRetryableNavigationFailure(code: number | undefined, description: string): boolean {
  return code !== ABORTED && CONNECTIVITY.test(description);
}

export function isChromiumErrorPage(url: string): boolean {
  return url.trim().toLowerCase().startsWith(ERROR_PAGE);
}

export function navigationFailureError(failure: FailureFacts, options: FailureOptions = {}): BrowserRuntimeError {
  const { code = 'NAVIGATION_FAILED', requestedUrl = '', retryable = false } = options;
  const networkCode = networkErrorCode(failure);
  const ownCode = typeof failure.code === 'string' && failure.code !== code ? failure.code : '';
  const unnamed = code === 'NAVIGATION_TIMEOUT' ? 'Navigation timed out' : 'Navigation failed';
  const errorDescription = textOf(failure.errorDescription || ownCode || failure.message || unnamed);
  const ownUrl = failure.validatedUrl || failure.validatedURL || failure.url;
  const validatedUrl = textOf(ownUrl || options.validatedUrl || requestedUrl);
  const details: NavigationFailureDetails = {
    ...(networkCode !== undefined && { networkErrorCode: networkCode }),
    errorDescription,
    requestedUrl,
    validatedUrl,
    retryable,
    userRetryable: options.userRetryable ?? isRetryableNavigationFailure(networkCode, errorDescription),
    replanRequired: false,
  };
  const number = networkCode === undefined ? '' : ` (${networkCode})`;
  const place = validatedUrl && ` while loading ${validatedUrl}`;
  const error = new BrowserRuntimeError(code, `${errorDescription}${number}${place}`, { details: { ...details } });
  const { replanRequired: _, ...facts } = details;
  return Object.assign(error, facts, {
    ...(networkCode !== undefined && { errorCode: networkCode }),
    ...(failure instanceof Error && { cause: failure }),
  });
}

/** What the events of a failed navigation say, whatever stopped it. */
export function navigationFailureEventPayload(error: unknown, requestedUrl: unknown) {
  const thrown = (error ?? {}) as FailureFacts & { details?: Partial<NavigationFailureDetails> };
  const details = thrown.details ?? {};
  const message = textOf(thrown.message || error);
  const code = Number(details.networkErrorCode ?? Number.NaN);
  return {
    code: textOf(thrown.code || 'NAVIGATION_FAILED'),
    error: message,
    ...(Number.isFinite(code) && { errorCode: code }),
    errorDescription: textOf(details.errorDescription || thrown.errorDescription || message),
    requestedUrl: textOf(details.requestedUrl || requestedUrl),
    validatedUrl: textOf(details.validatedUrl || thrown.validatedUrl || requestedUrl),
    retryable: details.retryable ?? false,
    userRetryable: details.userRetryable ?? false,
    replanRequired: false,
  };
}

/** The failure belongs to one navigation; the next one must not find it. */
export function clearMainFrameNavigationFailure(entry: WorkbenchEntry): void {
  entry.mainFrameNavigationFailure = null;
}

export function mainFrameNavigationFailure(
  entry: Pick<WorkbenchEntry, 'mainFrameNavigationFailure'>,
): NavigationFailure | null {
  const failure = entry.mainFrameNavigationFailure;
  return isAbortedNavigationFailure(failure) ? null : failure;
}
