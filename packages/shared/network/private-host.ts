/**
 * Whether the host of a parsed address is localhost or a literal private address, never another name. Plain HTTP may go
 * there, and no proxy leads there.
 */
export function isPrivateNetworkHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  if (host === 'localhost' || host === '::1') return true;
  // A whole first group: "fd::1" is 00fd::1, which is no private address.
  if (host.includes(':')) return /^f[cd][0-9a-f]{2}:/.test(host);
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host)) return false;
  const [first, second = 0] = host.split('.').map(Number);
  return (
    first === 127 ||
    first === 10 ||
    (first === 172 && second >= 16 && second <= 31) ||
    (first === 192 && second === 168) ||
    (first === 100 && second >= 64 && second <= 127)
  );
}
