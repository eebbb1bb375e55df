import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { accountIdsChanged, clearAllAuthRefusals } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { replacePrivateFile } from './private-file.ts';
import { tokenClaim } from './token-claims.ts';

/** The sign-in, in the file that every local program of the service shares. */
export interface TokenRecord {
  access_token: string;
  refresh_token?: string;
  /** When the access token expires, in milliseconds since the epoch. */
  expires_at: number;
}

export function tokenFilePath(): string {
  return process.env.VEXTAL_TOKEN_FILE || userConfigPath('token.json');
}

/** The saved token, or null when there is none to read. One without a readable expiry counts as expired. */
export async function readTokenFile(): Promise<TokenRecord | null> {
  const stored = await readJsonFile(tokenFilePath());
  if (!isRecord(stored) || typeof stored.access_token !== 'string') return null;
  const { access_token, refresh_token, expires_at } = stored;
  return {
    access_token,
    ...(typeof refresh_token === 'string' && { refresh_token }),
    expires_at: typeof expires_at === 'number' ? expires_at : 0,
  };
}

/** Replaces the saved token. The caller holds the token lock. */
export async function writeTokenFile(record: TokenRecord): Promise<void> {
  const previous = await readTokenFile();
  await replacePrivateFile(tokenFilePath(), JSON.stringify(record, null, 2));
  // A user who has joined an account must not wait for its earlier refusal to expire.
  if (accountIdsChanged(accountIds(previous), accountIds(record))) await clearAllAuthRefusals();
}

export function isValidBeyond(token: { expires_at: number }, marginMs: number): boolean {
  return Date.now() < token.expires_at - marginMs;
}

function accountIds(record: TokenRecord | null): unknown {
  return record && tokenClaim(record.access_token, 'vextal_account_ids');
}
