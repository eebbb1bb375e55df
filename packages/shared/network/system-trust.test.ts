/*
 * Checks that `askWithNewTrust` asks a second time when a reading of the system's certificates was
 * under way as the first request failed.
 */
import { expect, test, vi } from 'vitest';
import { askWithNewTrust, learnIssuer } from './system-trust.ts';

test('a person is answered though the first request has ended before it is known whom the system trusts', async () => {
  void learnIssuer({ code: 'SELF_SIGNED_CERT_IN_CHAIN' });
  const ask = vi.fn().mockRejectedValueOnce(new Error('timeout')).mockResolvedValue('a code');
  expect(await askWithNewTrust(ask)).toBe('a code');
});
