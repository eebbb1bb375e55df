/** Which base addresses a model connection may have. */
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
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
