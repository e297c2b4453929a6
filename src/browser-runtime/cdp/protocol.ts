import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;

export type CdpMethod = keyof Commands;
export type CdpParams<Method extends CdpMethod> = Commands[Method]['paramsType'][0];
export type CdpResult<Method extends CdpMethod> = Commands[Method]['returnType'];

type Addressing = [sessionId?: string | undefined, timeoutOverrideMs?: number | undefined];

/** What follows the method's name: its parameters, which only some commands do without, the session, the time limit. */
export type CdpArguments<Method extends CdpMethod> =
  undefined extends CdpParams<Method>
    ? [params?: CdpParams<Method>, ...Addressing]
    : [params: CdpParams<Method>, ...Addressing];
