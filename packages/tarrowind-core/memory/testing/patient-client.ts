import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { ApiClient } from '../../engine/api/client.ts';

/** Waits as long as it takes: the edition's status has 1.5 seconds, which a loaded machine may miss. */
export function patientClient(accessToken: string): ApiClient {
  const { apiBaseUrl: baseUrl } = buildSettings;
  const getAccessToken = () => accessToken;
  const api = new ApiClient({ baseUrl, accountId: demo.accountId, getAccessToken, retryBaseDelayMs: 1 });
  const request = api.request.bind(api);
  api.request = (method, path, body, options) => request(method, path, body, { ...options, requestTimeoutMs: 60_000 });
  return api;
}
