import { isIPv6 } from 'node:net';
import { domainToASCII } from 'node:url';

/** The published instance-metadata endpoints of cloud providers outside the link-local range. */
const METADATA_HOSTS = new Set([
  'metadata.google.internal',
  'metadata.goog',
  '100.100.100.200',
  '::ffff:6464:64c8', // The same address, mapped into IPv6.
  'fd00:ec2::254',
]);

/** One spelling for each host: without brackets and trailing dots, in lower case, as ASCII. */
export function normalizeMetadataHost(host: string): string {
  const bare = host.trim().replace(/^\[/, '').replace(/\]$/, '').replace(/\.+$/, '').toLowerCase();
  return domainToASCII(bare) || bare;
}

/** One spelling for each IPv6 address, the one that URLs use: shortened, and with a mapped IPv4 address in hex. */
export function canonicalAddress(host: string): string {
  if (!isIPv6(host)) return host;
  const withoutZone = host.replace(/%.*$/, '');
  return new URL(`http://[${withoutZone}]/`).hostname.slice(1, -1);
}

/**
 * Whether a host hands out a cloud machine's credentials. No policy can allow these hosts. Names that merely resolve
 * to one are a matter for whoever resolves them.
 */
export function isAlwaysBlockedMetadataHost(host: string): boolean {
  const address = canonicalAddress(normalizeMetadataHost(host));
  return METADATA_HOSTS.has(address) || /^(169\.254\.\d+\.\d+|::ffff:a9fe:[0-9a-f]+)$/.test(address);
}
