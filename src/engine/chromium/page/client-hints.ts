import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from '../protocol/connection.js';
import { evaluate } from '../protocol/page-script.js';

type Metadata = Protocol.Emulation.UserAgentMetadata;

/**
 * What a plain page tells sites of the browser beside its user agent. Views would name their kind of frame as well, and
 * tell nothing once they have a user agent of their own.
 */
export async function readClientHints(host: ProtocolSession, version: string): Promise<Metadata> {
  const told = await evaluate(host, 'navigator.userAgentData.toJSON()');
  const { brands, mobile, platform } = told as Required<Pick<Metadata, 'brands' | 'mobile' | 'platform'>>;
  const fullVersionList = brands.map(({ brand, version: short }) => ({
    brand,
    version: version.startsWith(`${short}.`) ? version : `${short}.0.0.0`,
  }));
  return {
    brands,
    fullVersionList,
    mobile,
    platform,
    platformVersion: '',
    architecture: process.arch.startsWith('arm') ? 'arm' : 'x86',
    bitness: '64',
    model: '',
    wow64: false,
    formFactors: ['Desktop'],
  };
}

export function overrideUserAgent(session: ProtocolSession, userAgent: string, hints: Metadata): void {
  // Other browsers have none.
  const isChromium = userAgent.includes('Chrome/');
  session.post('Emulation.setUserAgentOverride', {
    userAgent,
    ...(isChromium ? { userAgentMetadata: hints } : {}),
  });
}
