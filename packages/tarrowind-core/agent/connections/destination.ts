/** Which base addresses a model connection may have. */
import { isIPv4, isIPv6 } from 'node:net';
import { baseAddress, isBareWebAddress } from '../providers/base-address.ts';

/** A cloud machine's own credentials, and the addresses that mean "any". */
const FORBIDDEN_HOSTS = ['169.254.169.254', '0.0.0.0', '[::]'];

/** The one way to write this destination; fails for one to which no key may go. */
export function normalizeEndpointUrl(url: string, approvedPrivate: boolean): string {
  const parsed = URL.parse(url);
  if (!parsed) throw new Error('Invalid endpoint destination');
  if (!isBareWebAddress(parsed)) {
    throw new Error('Endpoint destination must not contain credentials, queries or fragments');
  }
  if (parsed.protocol === 'http:' && !(approvedPrivate && isPrivateNetworkHost(parsed.hostname))) {
    throw new Error('HTTPS required; private HTTP requires an approved private IP address');
  }
  if (FORBIDDEN_HOSTS.includes(parsed.hostname)) throw new Error('Invalid endpoint destination');
  return baseAddress(parsed);
}

export function isPrivateNetworkHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  if (host === 'localhost' || host === '::1') return true;
  // A whole first group: "fd::1" is 00fd::1, which is no private address.
  if (isIPv6(host)) return /^f[cd][0-9a-f]{2}:/.test(host);
  if (!isIPv4(host)) return false;
  const [first, second = 0] = host.split('.').map(Number);
  return (
    first === 127 ||
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 100 && second >= 64 && second <= 127)
  );
}
