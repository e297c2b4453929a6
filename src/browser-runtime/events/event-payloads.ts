import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type ProtocolEvents = ProtocolMapping.Events;

/** One protocol event of a tab; its method tells the type of its parameters. */
export type CdpMessage = {
  [Method in keyof ProtocolEvents]: {
    /** The tab's id. */
    id: string;
    method: Method;
    params: ProtocolEvents[Method][0];
    /** The child session that sent it; absent for the tab's own page. */
    sessionId?: string;
  };
}[keyof ProtocolEvents];

/** Payloads by event type; those of other types are records that only their publisher and listeners know. */
export interface EventPayloads {
  'cdp.attached': { id: string };
  'cdp.detached': { id: string; reason: string };
  'cdp.message': CdpMessage;
}

export type EventPayload<Type extends string> = Type extends keyof EventPayloads
  ? EventPayloads[Type]
  : Record<string, unknown>;
