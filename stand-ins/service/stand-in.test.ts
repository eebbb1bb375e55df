import { execFile } from 'node:child_process';
import { readdir, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { browserAddress, refuseStandIn } from '@tarrowind/shared/network/address-map.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { apiCaller } from './testing/api-caller.ts';
import { spawnStandIn } from './testing/spawn-stand-in.ts';
import { connectStandIn } from './testing/stand-in-control.ts';
import { startStandIn } from './testing/start-stand-in.ts';

describe('the program', () => {
  test('keeps its data and keys, for its owner alone, across a restart', async () => {
    const folder = temporaryFolder();
    const first = await spawnStandIn(folder);
    // The test also closes this instance itself further down, so `close` has to bear being called
    // twice; the hook covers a failure before that point.
    onTestFinished(first.close);
    const { api } = await apiCaller(first.standIn);
    await api('POST /projects', { name: 'Third' });
    await first.close();
    // The mask drops the file type bits, so a mode of 0o100600 compares as 0o600: read and write
    // for the owner, nothing for others.
    for (const name of await readdir(folder)) expect((await stat(join(folder, name))).mode & 0o777, name).toBe(0o600);

    onTestFinished((await spawnStandIn(folder)).close);
    // Only "Third" was added by this test. The caller made for the first run is used again here,
    // so its access has to outlive the restart too.
    const names = ['Harbor Shop', 'Tide Tables', 'Third'];
    expect((await api('GET /projects')).body.projects).toMatchObject(names.map((name) => ({ name })));
  });

  test('answers bad input with one sentence and exit code 1', async () => {
    const { address, file } = await startStandIn();
    // In turn: an unknown option, a port above 65535, a port that the instance started above
    // already holds, and a data folder placed beneath a file.
    const cases: [string[], RegExp][] = [
      [['--colour'], /^Unknown option '--colour'\. Usage: .+\n$/],
      [['--port', '70000'], /^"70000" is no port number.+\n$/],
      [['--data', temporaryFolder(), '--port', `${address.port}`], /^Port \d+ is taken.+\n$/],
      [['--data', join(file, 'below')], /^The data folder .+ cannot be used.+\n$/],
    ];
    const checks = cases.map(async ([options, sentence]) => {
      // The promisified `execFile` rejects on a non-zero exit code, with the code and both outputs
      // on the error, which is why a rejection is expected.
      const run = promisify(execFile)(process.execPath, [join(import.meta.dirname, 'main.ts'), ...options]);
      await expect(run).rejects.toMatchObject({ code: 1, stdout: '', stderr: expect.stringMatching(sentence) });
    });
    await Promise.all(checks);
  });
});

describe('reaching it', () => {
  const me = `${buildSettings.apiBaseUrl}/me`;

  test('its certificate is checked, and trusted for the mapped hosts only', async () => {
    // The second instance is the one that `serviceFetch` reaches; the first only lends its
    // different certificate further down.
    const [other, standIn] = [await startStandIn({ ownKeys: true }), await startStandIn()];
    const untrusted = { cause: { code: expect.stringMatching(/SELF_SIGNED|SIGNATURE/) } };
    // A 401 is enough here: it can only arrive once the TLS handshake has succeeded.
    expect((await serviceFetch(me, { method: 'HEAD' })).status).toBe(401);
    await expect(serviceFetch(`https://127.0.0.1:${standIn.address.port}/`)).rejects.toMatchObject(untrusted);

    // The right port with the wrong certificate authority: the host is mapped, yet the connection
    // must fail.
    await connectStandIn({ ...standIn.address, ca: other.address.ca }, temporaryFolder());
    await expect(serviceFetch(me)).rejects.toMatchObject(untrusted);

    // This variable normally switches Node's certificate check off; the failure has to stay the
    // same in spite of it.
    vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
    onTestFinished(() => void vi.unstubAllEnvs());
    await expect(serviceFetch(me)).rejects.toMatchObject(untrusted);
  });

  test('a browser gets pages but no API, and other addresses are left alone', async () => {
    await startStandIn();
    // The plain `fetch` knows nothing of the certificate, so it works only because pages are also
    // served over HTTP on the same port. The token endpoint is not among them, hence the 404
    // below.
    expect(await (await fetch(browserAddress(buildSettings.onboardingUrl))).text()).toContain('This is the stand-in');
    expect((await fetch(browserAddress(`https://${serviceHosts.tenant}/oauth/token`), { method: 'POST' })).status).toBe(
      404,
    );
    // A host that merely begins alike, another port and another scheme must all come back
    // unchanged.
    for (const address of ['https://vextal.example.org/', 'https://vextal.example:8443/', 'mailto:a@vextal.example']) {
      expect(browserAddress(address)).toBe(address);
    }
    // Stays last: after the refusal even the service's own address is no longer mapped.
    expect(refuseStandIn()).toBe(true);
    expect(browserAddress(me)).toBe(me);
  });

  test('a file that describes no stand-in is named in the failure', async () => {
    process.env.VEXTAL_STAND_IN = join(temporaryFolder(), 'wrong.json');
    // Valid JSON without the needed members, so the failure comes from the contents and not from a
    // missing file.
    await writeFile(process.env.VEXTAL_STAND_IN, '{}');
    await expect(serviceFetch(me)).rejects.toThrow(/VEXTAL_STAND_IN names .+wrong\.json/);
  });

  test('the release manifest is missing until it is published', async () => {
    const standIn = await startStandIn();
    const manifest = `https://${serviceHosts.updateFeed}/downloads/tarrowind/updates/tarrowind-update.json`;
    // The path begins with `/downloads/`, so a missing file gives a 404 where other paths would
    // give the general page.
    expect((await serviceFetch(manifest)).status).toBe(404);
    await standIn.publishRelease({ version: '1.0.0' });
    expect(await (await serviceFetch(manifest)).json()).toEqual({ version: '1.0.0' });
  });
});

describe('the control interface', () => {
  test('plays faults in order and logs what arrived without its token', async () => {
    const standIn = await startStandIn();
    const { api } = await apiCaller(standIn);
    // The two faults are used up in turn: two GETs get 503, the third is cut off, the fourth gets
    // through. The POST matches neither and uses up nothing. One path is written without the
    // `/api/v1` prefix, the other in full with a wildcard, and both match.
    await standIn.fault({ method: 'GET', path: '/projects', status: 503, times: 2 });
    await standIn.fault({ method: 'GET', path: '/api/v1/proj*', drop: true, times: 1 });
    await api('POST /projects', { name: 'Untouched' });
    await api('GET /projects');
    await api('GET /projects');
    await expect(api('GET /projects')).rejects.toThrow('fetch failed');
    await api('GET /projects?x=1');

    const gets = await standIn.requests({ method: 'GET', path: '/projects' });
    // A dropped request is logged as well, with null for the status it never got.
    expect(gets.map(({ status }) => status)).toEqual([503, 503, null, 200]);
    expect(gets[3]).toMatchObject({ path: '/api/v1/projects', query: { x: '1' } });
    expect(JSON.stringify(gets)).not.toContain('Bearer');
    await standIn.fault({ status: 429, everyOther: true });
    const paths = ['/projects', '/me', '/projects', '/projects'];
    const replies = [];
    for (const path of paths) replies.push((await api(`GET ${path}`)).status);
    // Every other request is counted per path: `/projects` gets 429, 200, 429, while `/me` starts
    // its own count with a 429.
    expect(replies).toEqual([429, 429, 200, 429]);
    expect(await standIn.requests({ method: 'POST' })).toMatchObject([{ body: { name: 'Untouched' }, status: 201 }]);
  });

  test('stops, starts and resets the service', async () => {
    const standIn = await startStandIn();
    const { api } = await apiCaller(standIn);
    // Ten minutes, far longer than the test, so only stopping the service can end the request.
    await standIn.fault({ path: '/feeds', delayMs: 600_000 });
    // The expectation is attached now and awaited after the stop, so the rejection never goes
    // unhandled.
    const held = expect(api('GET /feeds')).rejects.toThrow('fetch failed');
    // Without this wait the stop could come before the request has arrived, and no held request
    // would be tested.
    await expect.poll(() => standIn.requests()).toHaveLength(1);
    await standIn.stop();
    await held;
    await expect(api('GET /me')).rejects.toMatchObject({ cause: { code: 'ECONNREFUSED' } });

    // The control interface has a port of its own and still takes orders while the service is
    // stopped.
    await standIn.seed('feeds', { unread: 3 });
    await standIn.start();
    // Starting again does not rely on the delay being gone; it is cleared here so that the next
    // request is answered at once.
    await standIn.clearFaults();
    expect((await api('GET /feeds')).body.feeds).toMatchObject([{ unread: 3 }]);

    await standIn.fault({ status: 500 });
    await standIn.reset();
    // The log is read before the next call, which would itself be logged. That call then shows
    // that the fault of status 500 and the seeded feed are gone too.
    expect(await standIn.requests()).toEqual([]);
    expect((await api('GET /feeds')).body.feeds).toEqual([]);
  });

  test('refuses web pages and senseless orders', async () => {
    const standIn = await startStandIn();
    // Browsers add an `Origin` header to cross-site POSTs, and that header alone brings the 403.
    const fromPage = { method: 'POST', headers: { origin: 'https://elsewhere.example' } };
    expect((await serviceFetch(`${standIn.address.control}/tokens`, fromPage)).status).toBe(403);
    // This fault names a path but no effect, such as a status, a drop or a delay.
    await expect(standIn.fault({ path: '/me' })).rejects.toThrow('delayMs');
    await expect(standIn.approve('NONE-SUCH')).rejects.toThrow('not found');
  });
});
