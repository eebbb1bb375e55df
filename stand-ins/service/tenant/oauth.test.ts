import { readFile } from 'node:fs/promises';
import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { browserAddress } from '@tarrowind/shared/network/address-map.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { decodeJwt } from 'jose';
import { expect, test } from 'vitest';
import { startStandIn } from '../testing/start-stand-in.ts';

type Fields = Record<string, string>;

async function post(path: string, fields: Fields = {}): Promise<Fields> {
  // The given fields come last, so a test can replace the client id, as the one with the unknown
  // client does.
  const body = new URLSearchParams({ client_id: buildSettings.tenantClientId, ...fields });
  return (
    await serviceFetch(`https://${serviceHosts.tenant}/oauth${path}`, { method: 'POST', body })
  ).json() as Promise<Fields>;
}
const poll = ({ device_code }: Fields) =>
  post('/token', { grant_type: 'urn:ietf:params:oauth:grant-type:device_code', device_code: device_code! });
const refresh = (refresh_token: string) => post('/token', { grant_type: 'refresh_token', refresh_token });
const profileStatus = async (token: string) =>
  (await serviceFetch(`${buildSettings.apiBaseUrl}/me`, { headers: { authorization: `Bearer ${token}` } })).status;

test('confirming the code on the page signs in, once', async () => {
  const standIn = await startStandIn();
  // With 600 seconds between polls, the second poll is surely too early and gets `slow_down`. The
  // poll after the confirmation is early too, yet gets its grant.
  await standIn.switches({ pollIntervalSeconds: 600, tokenLifetimeSeconds: 120 });
  const code = await post('/device/code');
  expect((await poll(code)).error).toBe('authorization_pending');
  expect((await poll(code)).error).toBe('slow_down');

  const page = browserAddress(code.verification_uri_complete!);
  expect(await (await fetch(page)).text()).toContain(code.user_code);
  // The same address takes the form's POST; its query is left in place, but the code is read from
  // the body.
  await fetch(page, { method: 'POST', body: new URLSearchParams({ user_code: code.user_code! }) });
  const grant = await poll(code);
  expect(grant.expires_in).toBe(120);
  expect(decodeJwt(grant.access_token!)).toMatchObject({
    sub: standIn.demo.subject,
    vextal_account_ids: [standIn.demo.accountId],
  });
  expect(await profileStatus(grant.access_token!)).toBe(200);
  // The grant was handed out once, so the device code is spent, and the page no longer knows the
  // user code either.
  expect((await poll(code)).error).toBe('invalid_grant');
  expect((await fetch(page)).status).toBe(404);
});

test('a code can be approved for another user, be denied or expire', async () => {
  const standIn = await startStandIn();
  const user = await standIn.seed('users', { email: 'sam@harbor.example' });
  const [approved, denied] = [await post('/device/code'), await post('/device/code')];
  await standIn.approve(approved.user_code!, user.id);
  await standIn.deny(denied.user_code!);
  // The seeded user belongs to no account, so the list in the token is empty, unlike the demo
  // user's.
  expect(decodeJwt((await poll(approved)).access_token!)).toMatchObject({ sub: user.subject, vextal_account_ids: [] });
  expect((await poll(denied)).error).toBe('access_denied');

  // Set only now, because codes made with a lifetime of zero expire at once and the two above had
  // to stay valid.
  await standIn.switches({ codeLifetimeSeconds: 0 });
  expect((await poll(await post('/device/code'))).error).toBe('expired_token');
  expect((await post('/device/code', { client_id: 'stranger' })).error).toBe('invalid_client');
});

test('an expired sign-in is refreshed by a token that is good once and never logged', async () => {
  const standIn = await startStandIn();
  await standIn.signIn({ expired: true });
  // The saved file is where the app keeps its sign-in; its access token has expired, but its
  // refresh token still works.
  const saved = JSON.parse(await readFile(userConfigPath('token.json'), 'utf8'));
  expect(await profileStatus(saved.access_token)).toBe(401);

  const renewed = await refresh(saved.refresh_token);
  expect(await profileStatus(renewed.access_token!)).toBe(200);
  // Each refresh brings a new refresh token and ends the old one. Trying the old one again does
  // not spoil its successor, as the next line shows.
  expect((await refresh(saved.refresh_token)).error).toBe('invalid_grant');
  expect(await refresh(renewed.refresh_token!)).toHaveProperty('access_token');
  expect(JSON.stringify(await standIn.requests())).not.toContain(saved.refresh_token);
});

test('a token that another tenant signed is refused', async () => {
  // The token is taken before the second instance starts, since from then on requests go to that
  // one, which has different keys.
  const { access_token } = await (await startStandIn({ ownKeys: true })).grant();
  await startStandIn();
  expect(await profileStatus(access_token)).toBe(401);
});
