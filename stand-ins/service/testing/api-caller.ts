import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { StandInControl } from './stand-in-control.ts';

const MODE_HEADERS = ['vextal-private-until', 'vextal-private-level'];

/**
 * Calls the API as the demo user without the app's client, for the tests of the stand-in itself.
 *
 * @example const { status, body } = await api('POST /plans', { title, body });
 */
export async function apiCaller(standIn: StandInControl) {
  const { access_token } = await standIn.grant();
  const open = (request: string, body?: unknown, headers: Record<string, string> = {}) => {
    const [method, path] = request.split(' ') as [string, string];
    return serviceFetch(buildSettings.apiBaseUrl + path, {
      method,
      headers: { authorization: `Bearer ${access_token}`, 'content-type': 'application/json', ...headers },
      body: body === undefined ? null : JSON.stringify(body),
    });
  };
  const api = async (...request: Parameters<typeof open>) => {
    const reply = await open(...request);
    // biome-ignore lint/suspicious/noExplicitAny: the tests' expectations say what a reply holds
    const body: any = parseJson(await reply.text());
    const headers = MODE_HEADERS.map((name) => [name, reply.headers.get(name)]).filter(([, value]) => value !== null);
    return { status: reply.status, headers: Object.fromEntries(headers), body };
  };
  return { api, open };
}
