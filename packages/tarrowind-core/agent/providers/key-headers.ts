import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';

/** How each protocol carries a key. An empty key is not sent. */
export function keyHeaders(protocol: WireProtocol, key: string): Record<string, string> {
  if (protocol === 'anthropic-messages') return { ...(key && { 'x-api-key': key }), 'anthropic-version': '2023-06-01' };
  if (!key) return {};
  return protocol === 'google-gemini' ? { 'x-goog-api-key': key } : { authorization: `Bearer ${key}` };
}
