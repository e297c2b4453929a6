import type { Protocol } from 'devtools-protocol';
import type { ElectronWatchdog } from './electron-watchdog.js';
import type { RequestInfo } from './watchdog-types.js';

/** Records a tab's traffic, hop by hop. */
export const harRecorderOperations = {
  /**
   * A request is announced, or the next hop of one. Called before `network.request.started`, with the record that
   * `pendingRequests` holds already.
   */
  _recordHarRequest(_params: Protocol.Network.RequestWillBeSentEvent, _request: RequestInfo): void {},

  /** Lets go of what is kept for a request while it is in flight. Its entries stay. */
  _forgetHarRequest(requestId: string): void {
    this.activeHarEntryKeys.delete(requestId);
    this.harEntryRedirectCounts.delete(requestId);
  },

  _recordHarResponse(_params: Protocol.Network.ResponseReceivedEvent): void {},

  _appendHarData(_params: Protocol.Network.DataReceivedEvent): void {},

  /** Called before `network.request.finished`. It has to forget the request itself, after it has found its hop. */
  _finishHarRequest({ requestId }: Protocol.Network.LoadingFinishedEvent, _sessionId: string | undefined): void {
    this._forgetHarRequest(requestId);
  },

  /** Called before `network.request.failed`. It has to forget the request itself, after it has found its hop. */
  _failHarRequest({ requestId }: Protocol.Network.LoadingFailedEvent): void {
    this._forgetHarRequest(requestId);
  },

  _updateHarPageLifecycle(_params: Protocol.Page.LifecycleEventEvent): void {},

  _updateHarPageTitle(_frame: Partial<Protocol.Page.Frame>): void {},

  _reportSecurityState(_params: Protocol.Security.SecurityStateChangedEvent): void {},
} satisfies Record<string, unknown> & ThisType<ElectronWatchdog>;

export type HarRecorderOperations = typeof harRecorderOperations;
