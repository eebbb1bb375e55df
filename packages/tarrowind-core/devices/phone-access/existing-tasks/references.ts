/** The service knows a conversation by a keyed hash of its id, and so never learns the id. */
import { createHmac, randomBytes } from 'node:crypto';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';

const TAGS: Record<CodingCliId, string> = { codex: 'codex', 'claude-code': 'claude', cursor: 'cursor' };

export function hmacTag(key: Buffer, provider: CodingCliId, id: string): string {
  return createHmac('sha256', key).update(`${TAGS[provider]}:${id}`).digest('base64url');
}

/** The host's key, which is made at its first use and when what is stored is no key. */
export async function existingTaskKey(secrets: SecretVault, hostId: string): Promise<Buffer> {
  const name = `${hostId}:existing-task-key`;
  const stored = await secrets.get(name);
  if (stored && /^[\w-]{43}$/.test(stored)) return Buffer.from(stored, 'base64url');
  const key = randomBytes(32);
  await secrets.set(name, key.toString('base64url'));
  return key;
}
