import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { Traffic } from '@tarrowind/stand-ins/service/control/traffic.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { generate } from 'selfsigned';
import { expect, onTestFinished, test, vi } from 'vitest';
import { probeApiReachable } from '../account/account-clients.ts';
import { sessionPrivateMode } from '../account/session-mode.ts';
import { ApiClient } from './client.ts';
import { offersNoStream } from './errors.ts';

async function signedIn() {
  const standIn = await startStandIn();
  const { config, token } = await standIn.signIn();
  const accountId = config.account_id;
  const api = new ApiClient({ baseUrl: config.api_url, accountId, getAccessToken: () => token.access_token });
  const statuses = async (method: string) => (await standIn.requests({ method })).map(({ status }) => status);
  return { standIn, api, accountId, statuses };
}

test('through two 503s a GET succeeds on its third try, while a POST arrives once', async () => {
  const { standIn, api, statuses } = await signedIn();
  await standIn.fault({ method: 'GET', path: '/projects', status: 503, times: 2 });
  // Two faults are set though one is expected to be used: a repeated POST would show up below as a
  // second 503.
  await standIn.fault({ method: 'POST', path: '/projects', status: 503, times: 2 });

  expect(await api.listProjects()).toContainEqual(expect.objectContaining({ name: expect.any(String) }));
  await expect(api.createProject({ name: 'Once' })).rejects.toMatchObject({ status: 503 });

  expect(await statuses('GET')).toEqual([503, 503, 200]);
  expect(await statuses('POST')).toEqual([503]);
  expect([api.backoffMs(1), api.backoffMs(2)]).toEqual([250, 500]);
});

test.each([
  [200, {}],
  [403, {}],
  [404, {}],
  [404, { 'content-type': 'text/plain; charset=utf-8' }],
  [302, { location: buildSettings.onboardingUrl }],
])('a web page with status %i is an outage, and no word of the service', async (status, more) => {
  const { standIn, api, statuses } = await signedIn();
  // The row's own headers are spread last, so the fourth row replaces the HTML type: a 404 in
  // plain text must count as an outage too.
  const page = { path: '/api/*', status, headers: { 'content-type': 'text/html; charset=utf-8', ...more } };
  // Three faults are just enough: the POST uses one, as it is not repeated, and listProjects meets
  // the other two before its third try gets through.
  await standIn.fault({ ...page, times: 3 });
  const failure = await api.createProject({ name: 'Once' }).catch((error) => error);
  expect([failure.sentence, offersNoStream(failure)]).toEqual([appFailures.outage, status === 404]);
  expect(await api.listProjects()).not.toEqual([]);
  expect(await statuses('POST')).toEqual([status]);

  await standIn.fault(page);
  await expect(api.ferylStatus()).rejects.toMatchObject({ sentence: appFailures.outage });
});

/** They come a moment after the headers, without a length. An error breaks the connection. */
async function* inPieces(pieces: (string | Error)[]): AsyncGenerator<string> {
  // Without the wait the first piece could arrive together with the headers, and the client would
  // not have to wait for the body to learn whether it is empty.
  await sleep(20);
  for (const piece of pieces) {
    if (piece instanceof Error) throw piece;
    yield piece;
  }
}

test.each([
  ['an empty refusal', 401, undefined, { status: 401 }],
  ['an empty refusal without a length', 404, [], { status: 404 }],
  ['an empty confirmation', 200, [], null],
  ['a confirmation that holds nothing by its status', 204, [], null],
  ['a page that comes late', 404, ['<title>', 'Gone'], { sentence: appFailures.outage, pageStatus: 404 }],
  ['a reply that breaks off before it has begun', 404, [new Error('broken')], { sentence: appFailures.outage }],
])('%s is taken for what it is, though it is called a web page', async (_, status, pieces, expected) => {
  const { api } = await signedIn();
  const headers = { 'content-type': 'text/html' };
  // Each call makes a new generator, since one can be read only once. Undefined pieces give an
  // empty string as body, while an empty list gives a stream that ends without a piece.
  const reply = async () => ({ status, headers, body: pieces ? inPieces(pieces) : '' });
  vi.spyOn(Traffic.prototype, 'pass').mockImplementation(reply);
  const outcome = await api.createProject({ name: 'Once' }).catch((failure) => failure);
  // An expected null stays null here and is compared with the resolved value; the other rows match
  // the failure that the catch has turned into a value.
  expect(outcome).toEqual(expected && expect.objectContaining(expected));
});

// Unlike the 404 in plain text above, these two keep their status and do not become an outage.
test.each([401, 403])("a refusal with status %i is the service's, also in plain words", async (status) => {
  const { standIn, api } = await signedIn();
  await standIn.fault({ path: '/me', status, headers: { 'content-type': 'text/plain' }, body: 'No entry' });
  await expect(api.me()).rejects.toMatchObject({ status });
});

// The probe judges differently from a call: an empty HTML reply and a plain 404 both count as
// reached, and only the page with content does not.
test.each([
  [200, 'text/html', '<title>Sign in to this network</title>', false],
  [200, 'text/html', '', true],
  [404, 'text/plain', '404 page not found', true],
])('a probe that is answered with %i, as %s, by %j tells that the service is reached: %s', async (...answer) => {
  const [status, type, body, isReached] = answer;
  const { standIn } = await signedIn();
  await standIn.fault({ path: '/me', status, headers: { 'content-type': type }, body });
  expect(await probeApiReachable()).toBe(isReached);
});

// One certificate has expired and the other is not valid yet, so both directions of a wrong clock
// are covered.
test.each([2001, 2081])('a certificate that is good in %i only is told as a wrong clock', async (year) => {
  const files = temporaryFolder();
  const made = await generate([{ name: 'commonName', value: 'Another time' }], {
    notBeforeDate: new Date(`${year}-01-01`),
    notAfterDate: new Date(`${year}-12-31`),
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 2, value: serviceHosts.api }] }],
  });
  const server = createServer({ key: made.private, cert: made.cert }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // The port is chosen by the system, and address() gives it only once the server listens.
  await once(server, 'listening');
  writeFiles(files, {
    ca: made.cert,
    'stand-in.json': JSON.stringify({ port: (server.address() as AddressInfo).port, ca: join(files, 'ca') }),
  });
  process.env.VEXTAL_STAND_IN = join(files, 'stand-in.json');
  const api = new ApiClient({ baseUrl: buildSettings.apiBaseUrl, getAccessToken: () => 'token' });
  await expect(api.me()).rejects.toMatchObject({ sentence: appFailures.wrongClock });
});

test("the service's read-only mode is known here while it lasts", async () => {
  const { standIn, api, accountId } = await signedIn();
  const mode = () => sessionPrivateMode(null, Date.now(), accountId);

  await standIn.fault({ path: '/projects', delayMs: 200, status: 200, body: { projects: [] } });
  // Deliberately not awaited: this request starts before the mode is set and its reply is held
  // back for 200 ms, so that it ends afterwards. Such a late success must not clear the mode.
  const answeredBefore = api.listProjects();
  await api.setPrivateMode('infinity', { level: 'read_only' });
  await answeredBefore;
  expect(await mode()).toBe('read_only');
  await expect(api.rememberMemory({ text: 'x' })).rejects.toMatchObject({ status: 423, code: 'read_only_mode' });
  expect(await mode()).toBe('read_only');
  await api.setPrivateMode(null);
  expect(await mode()).toBeNull();
});

test('a resolution whose connection breaks is replayed to its large full phase', async () => {
  const { standIn, api, statuses } = await signedIn();
  await standIn.switches({ breakAfterHot: true, fullDelayMs: 100, payloadBytes: 1_500_000 });
  const events = await Array.fromAsync(
    api.resolveV2({
      resolve_id: 'resolution',
      turn_id: 'turn',
      task: 'How do we deploy?',
      host: 'codex',
      project_id: null,
      deadline_at: new Date(Date.now() + 60_000).toISOString(),
      workspace_signals: {},
      max_tokens: 2200,
    }),
  );
  // The hot phase must appear once, although the connection breaks right after it.
  expect(events.map(({ type }) => type)).toEqual(['hot', 'full']);
  expect(JSON.stringify(events[1]).length).toBeGreaterThan(1_500_000);
  // A single POST shows that the replay does not start the resolution a second time.
  expect(await statuses('POST')).toEqual([200]);
});
