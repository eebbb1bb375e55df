import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { replacePrivateFile } from './private-file.ts';

/** Who is signed in, and for which account. The file is shared with the service's command line and plugins. */
export interface AccountConfig {
  api_url: string;
  account_id: string;
  user_id: string;
  /** The subject of the signed-in identity: the `sub` of every token that belongs to this configuration. */
  auth0_sub: string;
  project_id: string | null;
}

export function accountConfigPath(): string {
  return process.env.VEXTAL_CONFIG_FILE || userConfigPath('config.json');
}

/** The account configuration, or null when it is missing, malformed or names nobody. */
export async function readAccountConfig(): Promise<AccountConfig | null> {
  const stored = await readJsonFile(accountConfigPath());
  if (!isRecord(stored)) return null;
  const { api_url, account_id, user_id, auth0_sub, project_id } = stored;
  if (!isFilled(account_id) || !isFilled(user_id) || !isFilled(auth0_sub)) return null;
  return {
    api_url: isFilled(api_url) ? api_url : buildSettings.apiBaseUrl,
    account_id,
    user_id,
    auth0_sub,
    project_id: typeof project_id === 'string' ? project_id : null,
  };
}

export function writeAccountConfig(config: AccountConfig): Promise<void> {
  return replacePrivateFile(accountConfigPath(), JSON.stringify(config, null, 2));
}

/** The base address of the service's API: the environment's, else the configuration's, else the built-in one. */
export function apiBaseUrl(config: Pick<AccountConfig, 'api_url'> | null, env = process.env): string {
  return env.VEXTAL_API_URL?.trim() || config?.api_url.trim() || buildSettings.apiBaseUrl;
}

/** The base address for a new sign-in, which owes nothing to the previous configuration. */
export function envApiBaseUrl(): string {
  return apiBaseUrl(null);
}
