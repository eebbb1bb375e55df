import { ChildProcess, execFile } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { inspect, promisify } from 'node:util';
import type { ChannelStatus } from '@tarrowind/platform/realtime/protocol.ts';
import { RealtimeClient } from '@tarrowind/platform/realtime/realtime-client.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { closeIdleConnections, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { apiCaller } from '@tarrowind/stand-ins/service/testing/api-caller.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { generate } from 'selfsigned';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { startKeeper } from './engine/account/testing/start-keeper.ts';

const ME = `${buildSettings.apiBaseUrl}/me`;

/**
 * The service is reached only through two proxies, one of them by HTTPS. They lead Anna there whatever host she names.
 * Others get the status that they are called by, or no answer.
 */
async function enterCompany() {
  const standIn = await startStandIn({ ownKeys: true });
  const { body: feed } = await (await apiCaller(standIn)).api('GET /realtime/config');
  delete process.env.VEXTAL_STAND_IN;
  const answer = ({ headers }: IncomingMessage, socket: Socket) => {
    onTestFinished(() => void socket.destroy());
    const user = Buffer.from(`${headers['proxy-authorization']}`.slice('Basic '.length), 'base64').toString();
    if (user === 'anna:100%p@ss') {
      const service = connect(standIn.address.port, '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'));
      service.pipe(socket).pipe(service);
    } else if (user !== 'silent:') {
      socket.write(`HTTP/1.1 ${user.slice(0, -1)} No\r\n\r\n`, () => setImmediate(() => socket.resetAndDestroy()));
    }
  };
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'Proxy' }], {
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 7, ip: '127.0.0.1' }] }],
  });
  const portOf = async (proxy: ReturnType<typeof createServer | typeof createSecureServer>) => {
    await once(proxy.on('connect', answer).listen(0, '127.0.0.1'), 'listening');
    onTestFinished(() => void proxy.close());
    return (proxy.address() as AddressInfo).port;
  };
  const [http, https] = [await portOf(createServer()), await portOf(createSecureServer({ key, cert }))];
  const certificates = { ofProxy: cert, ofService: readFileSync(standIn.address.ca, 'utf8') };
  return { standIn, feed, http, https, certificates };
}

/** Only there does a variable say whom the system trusts. */
describe.runIf(process.platform === 'linux')('a company with certificates of its own', () => {
  const installed = () => (process.env.SSL_CERT_FILE = join(temporaryFolder(), 'installed.pem'));

  test('lets people sign in and hear of changes through its proxy, and nothing is sent twice', async () => {
    const { standIn, feed, http, https, certificates } = await enterCompany();
    writeFileSync(installed(), Object.values(certificates).join('\n'));
    process.env.HTTPS_PROXY = `anna:100%p%40ss@127.0.0.1:${http}`;
    const started = vi.spyOn(ChildProcess.prototype, 'spawn' as never);

    const { access_token } = await standIn.grant();
    const client = new RealtimeClient(feed.supabase_url, feed.supabase_anon_key);
    onTestFinished(() => client.disconnect());
    client.setAuth(access_token);
    const plans = { event: '*', schema: 'public', table: 'plans' } as const;
    const join = () =>
      new Promise<ChannelStatus>((heard) => {
        client
          .channel('plans')
          .onChange(plans, () => {})
          .subscribe(heard);
      });
    const create = (name: string) =>
      serviceFetch(`${buildSettings.apiBaseUrl}/projects`, {
        method: 'POST',
        headers: { authorization: `Bearer ${access_token}`, 'content-type': 'application/json' },
        body: JSON.stringify({ name }),
      });
    await expect.poll(join).toBe('SUBSCRIBED');
    expect(await Promise.all([create('One'), create('Two')])).toMatchObject([{ ok: true }, { ok: true }]);
    expect(await standIn.requests({ method: 'POST', path: '/projects' })).toHaveLength(2);
    expect(started).toHaveBeenCalledTimes(1);

    closeIdleConnections();
    process.env.HTTPS_PROXY = `https://anna:100%25p%40ss@127.0.0.1:${https}`;
    const { keeper } = await startKeeper();
    await standIn.approve((await keeper.loginStart()).user_code);
    await expect.poll(() => keeper.state).toBe('ok');
  });

  test('is trusted once its certificate is installed, but only for the names in it', async () => {
    const { http, certificates } = await enterCompany();
    const file = installed();
    writeFileSync(file, certificates.ofProxy);
    process.env.https_proxy = `http://anna:100%p%40ss@127.0.0.1:${http}`;
    vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
    onTestFinished(() => void vi.unstubAllEnvs());
    const ask = (address: string) => serviceFetch(address).then(({ status }) => status, errorMessage);
    const started = vi.spyOn(ChildProcess.prototype, 'spawn' as never);
    expect([await ask(ME), await ask(ME)]).toEqual(Array(2).fill(expect.stringMatching(/_(CERT|SIGNATURE)\)$/)));
    expect(started, 'the system is not asked each time').toHaveBeenCalledTimes(1);
    writeFileSync(file, certificates.ofService);
    expect((await (await startKeeper()).keeper.loginStart()).user_code).toBeTruthy();
    expect(await ask('https://shop.example')).toBe('fetch failed (ERR_TLS_CERT_ALTNAME_INVALID)');
  });

  test('is soon trusted without a sign-in, too', async () => {
    const { http, certificates } = await enterCompany();
    const file = installed();
    writeFileSync(file, certificates.ofProxy);
    process.env.https_proxy = `http://anna:100%p%40ss@127.0.0.1:${http}`;
    await expect(serviceFetch(ME)).rejects.toThrow('fetch failed');
    writeFileSync(file, certificates.ofService);
    const now = performance.now.bind(performance);
    vi.spyOn(performance, 'now').mockImplementation(() => now() + 31_000);
    expect(await serviceFetch(ME)).toMatchObject({ status: 401 });
  });
});

test.each([
  ['refuses', 'http://407:@HTTP', 'ERR_PROXY_TUNNEL, HTTP 407'],
  ['does not reach the service', 'http://503:@HTTP', 'EHOSTUNREACH, HTTP 503'],
  ['is down', 'anna:secret@127.0.0.1:1', 'ERR_PROXY_TUNNEL, ECONNREFUSED'],
  ['has an unreadable address', 'http://anna:s#cret@HTTP', 'ERR_PROXY_TUNNEL, ERR_INVALID_URL'],
  ['is a stranger', 'https://anna:secret@HTTPS', 'ERR_PROXY_TUNNEL, DEPTH_ZERO_SELF_SIGNED_CERT'],
])('a proxy that %s is told by its codes, without the password', async (_, address, codes) => {
  const { http, https } = await enterCompany();
  process.env.HTTPS_PROXY = address.replace('HTTPS', `127.0.0.1:${https}`).replace('HTTP', `127.0.0.1:${http}`);
  const failure = await serviceFetch(ME).catch((error) => error);
  expect(failure.message).toBe(`fetch failed (${codes})`);
  expect(inspect(failure)).not.toContain('cret');
});

test('a proxy that says nothing is not waited for longer than was asked', async () => {
  process.env.HTTPS_PROXY = `http://silent:@127.0.0.1:${(await enterCompany()).http}`;
  await expect(serviceFetch(ME, { signal: AbortSignal.timeout(50) })).rejects.toThrow('timeout');
});

test('no request is lost behind a proxy that answers before our next step', async () => {
  const { standIn, http } = await enterCompany();
  // In a process of its own, which sleeps before each request gets its connection: else nobody could be that quick.
  const program = `
    const { ClientRequest } = process.getBuiltinModule('node:http');
    const { onSocket } = ClientRequest.prototype;
    ClientRequest.prototype.onSocket = function (...connection) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);
      onSocket.apply(this, connection);
    };
    const { serviceFetch } = await import('@tarrowind/shared/network/service-fetch.ts');
    console.log((await serviceFetch('${ME}')).status);`;
  const HTTPS_PROXY = `anna:100%25p%40ss@127.0.0.1:${http}`;
  const env = { ...process.env, HTTPS_PROXY, NODE_EXTRA_CA_CERTS: standIn.address.ca };
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', program], { env });
  expect(stdout).toBe('401\n');
});
