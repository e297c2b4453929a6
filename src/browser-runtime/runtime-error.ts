export interface RuntimeErrorFacts {
  /** What the caller needs to act on the failure; only the fields that the RPC server lists leave the process. */
  details?: Record<string, unknown>;
  /** The URL policy's decision, for a refused address. */
  decision?: object;
  /** The HTTP status of the RPC reply, 500 when absent. */
  statusCode?: number;
  /** The failure behind this one. */
  cause?: unknown;
}

/** A failure that its caller can tell by `code`. */
export class BrowserRuntimeError extends Error {
  override readonly name = 'BrowserRuntimeError';
  readonly code: string;
  readonly details: Record<string, unknown> | undefined;
  readonly decision: object | undefined;
  readonly statusCode: number | undefined;

  constructor(code: string, message: string, facts: RuntimeErrorFacts = {}) {
    super(message, 'cause' in facts ? { cause: facts.cause } : {});
    this.code = code;
    this.details = facts.details;
    this.decision = facts.decision;
    this.statusCode = facts.statusCode;
  }
}
