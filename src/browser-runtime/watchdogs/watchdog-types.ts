import type { Protocol } from 'devtools-protocol';
import type { WebContents } from '../../engine/contract.js';
import type { WorkbenchEntry } from '../workbench-entry.js';

/** One run of a watchdog, compared by identity: a callback that outlives its run finds another record, or none. */
export interface WatchdogLifecycle {
  readonly entry: WorkbenchEntry;
  readonly webContents: WebContents;
}

/** One request of a tab, or the latest hop of one that is redirected. Texts are empty where the protocol gives none. */
export interface RequestInfo {
  readonly requestId: string;
  readonly url: string;
  readonly method: string;
  readonly headers: Protocol.Network.Headers;
  readonly postData: string;
  readonly frameId: string;
  readonly loaderId: string;
  readonly documentURL: string;
  /** The protocol's resource type, such as "Document" or "WebSocket". */
  readonly resourceType: string;
  /** Seconds of the protocol's monotonic clock. */
  readonly timestamp: number | null;
  /** Seconds since the epoch. */
  readonly wallTime: number | null;
  /** Milliseconds since the epoch. */
  readonly receivedAt: number;
}

export interface RequestMarks {
  /** The child session that announced it; absent for the tab's own page. */
  sessionId: string | undefined;
  isAnswered: boolean;
}

export interface HarResponseInfo {
  url: string;
  status: number;
  statusText: string;
  headers: Protocol.Network.Headers;
  mimeType: string;
  /** As the response names it, such as "h2". */
  protocol: string;
  remoteIPAddress: string;
  remotePort: number | null;
  securityDetails: Protocol.Network.SecurityDetails | null;
  /** Seconds of the protocol's monotonic clock. */
  timestamp: number | null;
  resourceType: string;
}

/** One hop of a request. */
export interface HarEntryRecord {
  entryKey: string;
  request: RequestInfo;
  response: HarResponseInfo | null;
  failed: boolean;
  /** Bytes on the wire. */
  encodedDataLength: number;
  /** Bytes of the body so far, unpacked. */
  decodedDataLength: number;
  /** Milliseconds since the epoch, as is `finishedAt`. */
  startedAt: number;
  finishedAt?: number;
  /** Seconds of the protocol's monotonic clock. */
  timestampFinished?: number | null;
  errorText?: string;
  blockedReason?: string;
  canceled?: boolean;
  redirectURL?: string;
  redirected?: boolean;
  responseBodyText?: string;
  responseBodyBase64?: boolean;
  responseBodySize?: number;
  /** A body was refused because it is too large. */
  responseBodyTruncated?: boolean;
}

/** A frame, by the first document that was requested for it. */
export interface HarPageRecord {
  url: string;
  title: string;
  /** Seconds since the epoch. */
  startedDateTime: number | null;
  /** Seconds of the protocol's monotonic clock. */
  monotonicStart: number | null;
  /** Milliseconds from the start, as is `onLoad`. */
  onContentLoad: number | null;
  onLoad: number | null;
}

export interface ScreencastFrame {
  /** The child session that sent it; absent for the tab's own page. */
  sessionId?: string;
  /** The frame's number, which its acknowledgement repeats. */
  frameSessionId: number;
  metadata: Partial<Protocol.Page.ScreencastFrameMetadata>;
  /** Milliseconds since the epoch. */
  receivedAt: number;
  /** The compressed picture in base64, when pictures are kept. */
  data?: string;
}

export interface DownloadInfo {
  url: string;
  filename: string;
  savePath: string;
  receivedBytes: number;
  totalBytes: number;
  fileSize?: number;
  /** The file's ending without its dot. */
  fileType?: string | null;
  mimeType?: string;
  /** Saved by the watchdog itself, not by the engine. */
  autoDownload?: boolean;
}

export type DownloadPhase = 'started' | 'updated' | 'done';

/** Times are in milliseconds since the epoch. */
export interface DownloadRecord {
  key: string;
  startedAt: number;
  updatedAt: number;
  /** What was heard of it, in order, each with the facts as they were then. */
  states: { phase: DownloadPhase; state: string; at: number; download: DownloadInfo }[];
  phase: DownloadPhase;
  /** The last one that was told. */
  state: string;
  download: DownloadInfo;
  doneAt?: number;
}

/** A file that a page shows or was sent, and that the watchdog is to save. */
export interface DownloadCandidate {
  url: string;
  contentType: string;
  fileName: string;
  /** The address that the tab went to, when that is how it was found. */
  navigatedUrl?: string;
  /** The frame that is to fetch it, out of reach of the page's scripts. */
  frameId?: string;
}

/** A file that is to be saved once its frame shows it. */
export interface AwaitedDocument {
  candidate: DownloadCandidate;
  requestId: string;
}
