import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { ApiClient } from '../api/client.ts';
import type { ApiClientConfig } from '../api/requests.ts';
import { apiBaseUrl, readAccountConfig } from './account-config.ts';
import { accessTokenForConfig } from './token-store.ts';

const PROBE_TIMEOUT_MS = 15_000;

/** A client for the calls about an account as a whole. Each request goes out as whoever is signed in by then. */
export async function createAccountApiClient(
  accountId: string,
  more: Partial<ApiClientConfig> = {},
): Promise<ApiClient> {
  return new ApiClient({ baseUrl: await resolveApiBaseUrl(), accountId, getAccessToken: signedInAccessToken, ...more });
}

export async function resolveApiBaseUrl(): Promise<string> {
  return apiBaseUrl(await readAccountConfig());
}

/** Whether the service answers at all; a refusal is an answer too. */
export async function probeApiReachable(): Promise<boolean> {
  const url = `${(await resolveApiBaseUrl()).replace(/\/+$/, '')}/me`;
  return serviceFetch(url, { method: 'HEAD', signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) }).then(
    ({ status }) => status < 500,
    () => false,
  );
}

async function signedInAccessToken(rejected?: string): Promise<string> {
  const config = await readAccountConfig();
  if (!config) throw new Failure(appFailures.signInEnded, 'Vextal account identity is not configured.');
  return accessTokenForConfig(config, rejected);
}
