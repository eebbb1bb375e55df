import { readdirSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test, vi } from 'vitest';
import * as tenant from '../engine/account/tenant.ts';
import { fillDisk } from '../engine/account/testing/full-disk.ts';
import { madeUpSignIn } from '../engine/account/testing/made-up-sign-in.ts';
import { readTokenFile, type TokenRecord, writeTokenFile } from '../engine/account/token-file.ts';
import { getAccessToken } from '../engine/account/token-store.ts';
import { ControlSocketServer } from '../engine/control-socket/server.ts';
import { callSocket } from '../engine/testing/call-socket.ts';
import { recordingModules } from './testing/recording-modules.ts';
import { startEngine } from './testing/start-engine.ts';

const EVERYTHING = { enableNativeAgent: true, enableEncryptedDevices: true, remoteControlSecrets: {} as SecretVault };

const status = () => callSocket<DaemonStatus>('status.get');
/**
 * Retired names are left out, so that they do not count as files of a running engine.
 */
const instanceFiles = () => readdirSync(dirname(tarrowindSocketPath())).filter((name) => !name.includes('.retired-'));
/**
 * A function, so that each use gets its own rejection at the time of the call. A rejected promise
 * made up front would be reported as unhandled.
 */
const fail = () => Promise.reject(new Error('broken'));

describe('start and stop', () => {
  test('go through the services in order, and a failure holds up no later step', async () => {
    const { modules, calls } = recordingModules({ 'agent.stop': fail, 'resolver.stop': fail });
    const { engine, log } = await startEngine(modules, EVERYTHING);
    // Reading with splice empties the list, which leaves just the calls of the stop for the
    // comparison further down.
    expect(calls.splice(0).join(' ')).toBe(
      'registry.start sync.start sources.start autoUpdates.start watcher.start remoteControl.start memorySync.start',
    );

    // Both failures are gathered and thrown at the end, after the remaining steps have run.
    await expect(engine.stop()).rejects.toMatchObject({
      message: 'Tarrowind stopped with cleanup failures',
      errors: [{ message: 'broken' }, { message: 'broken' }],
    });
    // A second stop resolves and repeats nothing: the list below covers both stops and has each
    // step once.
    await engine.stop();
    expect(calls.join(' ')).toBe(
      'paired.shutdown agent.stop remoteControl.stop registry.stop sources.stop autoUpdates.stop watcher.stop ' +
        'memorySync.stop resolver.stop manager.stop sync.stop',
    );
    expect(log.lines).toContain('error tarrowind stop native agent failed: broken');
    expect(instanceFiles()).toEqual([]);
  });

  test('leave out what is switched off, an option before the environment', async () => {
    Object.assign(process.env, {
      VEXTAL_NATIVE_AGENT_LOCAL: '1',
      VEXTAL_NATIVE_ENCRYPTED_DEVICES: '1',
      VEXTAL_FERYL_SYNC: '0',
    });
    const { modules, calls } = recordingModules();
    // For the agent, the option false beats the '1' in the environment, so agent.status is not
    // served and gets 404. Encrypted devices have no option here, so their '1' counts and the
    // capability is listed.
    await startEngine(modules, {
      enableNativeAgent: false,
      disableBackgroundUpdates: true,
      remoteControlSecrets: EVERYTHING.remoteControlSecrets,
    });
    expect(calls).toEqual(['registry.start', 'sync.start', 'sources.start', 'watcher.start']);
    // The first seventeen capabilities are passed over. One added among them would push another
    // into this list and fail the test.
    expect((await status()).capabilities.slice(17)).toEqual([
      'host-update-ownership',
      'native-agent-encrypted-devices',
    ]);
    await expect(callSocket('agent.status')).rejects.toThrow('404');
  });

  test('a start that fails cleans up and passes on its own failure', async () => {
    // The cleanup fails as well, with 'broken', but the caller must get 'first', the failure that
    // stopped the start.
    const { modules } = recordingModules({ 'sync.start': () => Promise.reject(new Error('first')), 'sync.stop': fail });
    await expect(startEngine(modules)).rejects.toThrow('first');
    expect(instanceFiles()).toEqual([]);
  });

  test('nothing starts behind a shutdown that was asked for during the start', async () => {
    const slowStart = Promise.withResolvers<void>();
    const { modules, calls } = recordingModules({ 'registry.start': () => slowStart.promise });
    const log = recordingLogger();
    const onShutdownRequest = vi.fn();
    const starting = startEngine(modules, { logger: log, onShutdownRequest });
    await expect.poll(() => calls).toEqual(['registry.start']);
    expect(await callSocket('shutdown', { reason: 'upgrade' })).toEqual({ ok: true });
    // The stop must have begun before the first service is let go. Otherwise the start could reach
    // sync.start before the shutdown takes hold, and the test would depend on timing.
    await expect.poll(() => log.lines).toContain('info tarrowind stopping');
    slowStart.resolve();
    await starting;

    await expect.poll(() => onShutdownRequest).toHaveBeenCalledWith('upgrade');
    expect(calls.filter((call) => call.endsWith('.start'))).toEqual(['registry.start']);
    expect(instanceFiles()).toEqual([]);
  });

  test('pid file and lock stay until a hung call is cut off', async () => {
    // This promise does not settle, so the call can end only by being cut off.
    const { modules, calls } = recordingModules({ 'resolver.take': () => new Promise(() => {}) });
    const { engine } = await startEngine(modules);
    // The socket is left out because it goes when the server closes. What remains is the pid file
    // and the lock, hence the length of two below.
    const before = instanceFiles().filter((name) => !name.endsWith('.sock'));
    // The catch is attached at once, as the rejection arrives while the test is still waiting for
    // the stop.
    const hung = callSocket('resolve.take').catch(() => 'cut off');
    await expect.poll(() => calls).toContain('resolver.take');
    const close = ControlSocketServer.prototype.close;
    let whenClosed: string[] = [];
    // Lists the files right after the real close has ended and before the stop goes on, which
    // shows that pid file and lock outlast the socket. It has to be a function and not an arrow,
    // because the real close needs the server as `this`.
    vi.spyOn(ControlSocketServer.prototype, 'close').mockImplementation(async function (this: ControlSocketServer) {
      await close.call(this);
      whenClosed = instanceFiles();
    });

    await engine.stop();
    expect(await hung).toBe('cut off');
    expect(before).toHaveLength(2);
    expect(whenClosed).toEqual(before);
    expect(instanceFiles()).toEqual([]);
  });

  describe('with a refresh of the token under way', () => {
    const { token } = madeUpSignIn('ada');

    // Brings an engine to the point where its stop meets an unfinished refresh. The token expired
    // at 0, so getAccessToken asks the tenant, and the test holds the answer. The stop begins once
    // that request is seen, with timers already faked, so its time limit passes only when a test
    // runs it.
    async function stopDuringRefresh() {
      const { engine } = await startEngine();
      const answer = Promise.withResolvers<TokenRecord>();
      const asked = vi.spyOn(tenant, 'refreshWithTenant').mockReturnValue(answer.promise);
      await writeTokenFile({ access_token: 'old', refresh_token: 'spent', expires_at: 0 });
      const refreshed = getAccessToken();
      await expect.poll(() => asked).toHaveBeenCalled();
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
      // The promise is wrapped in an object because an async function that returned it directly
      // would wait for the stop. It reads the token file as soon as the stop ends, so it tells
      // what was saved by then.
      return { savedAtStop: engine.stop().then(readTokenFile), answer, refreshed };
    }

    test('the stop waits until the new one is saved', async () => {
      const { savedAtStop, answer } = await stopDuringRefresh();
      // Long enough for a stop that does not wait to have ended.
      for (let turn = 0; turn < 200; turn++) await readTokenFile();
      answer.resolve(token);
      expect(await savedAtStop).toEqual(token);
    });

    test('a silent tenant does not hold the stop', async () => {
      const { savedAtStop, answer, refreshed } = await stopDuringRefresh();
      // runOnlyPendingTimers returns a truthy value, so the poll goes on to the files. It fires
      // the timers anew on each try, since the stop may set its timer after the first.
      await expect.poll(() => vi.runOnlyPendingTimers() && instanceFiles()).toEqual([]);
      expect(await savedAtStop).toMatchObject({ access_token: 'old' });
      // Lets the refresh finish within this test, so that it does not write a token during a later
      // one.
      answer.resolve(token);
      await refreshed;
    });
  });

  describe('with a renewed token that a full disk kept from being saved', () => {
    // Leaves a renewed token in memory and the old one on disk. The disk is filled after the start
    // and before the check, so that it is the renewal's save that fails. Only Date is faked, which
    // lets requests and timers run as usual.
    async function afterFailedSave() {
      const standIn = await startStandIn();
      const { token } = await standIn.signIn();
      vi.useFakeTimers({ toFake: ['Date'] });
      const started = await startEngine();
      const freeDisk = fillDisk();
      vi.setSystemTime(token.expires_at);
      await started.engine.tokens.checkNow('expired');
      expect(await readTokenFile()).toEqual(token);
      return { ...started, freeDisk };
    }

    test('the stop saves it, so that the next start is signed in', async () => {
      const { engine, freeDisk } = await afterFailedSave();
      freeDisk();
      await engine.stop();
      // The clock still stands at the old token's expiry, so the old token would give equal
      // numbers and fail here. Only a renewed one is greater.
      expect((await readTokenFile())?.expires_at).toBeGreaterThan(Date.now());
      const { tokens } = (await startEngine()).engine;
      await expect.poll(() => tokens.state).toBe('ok');
    });

    test('the stop does not undo a sign-out by another program', async () => {
      const { engine, freeDisk } = await afterFailedSave();
      // Signing out elsewhere shows here as a missing token file. The disk has room again, so the
      // save would succeed if the stop tried it.
      rmSync(userConfigPath('token.json'));
      freeDisk();
      await engine.stop();
      expect(await readTokenFile()).toBeNull();
    });

    test('a disk that is still full is logged, and does not hold the stop', async () => {
      const { engine, log } = await afterFailedSave();
      await engine.stop();
      expect(log.lines).toContainEqual(expect.stringMatching(/^error .*sign in again.*ENOSPC/));
      expect(instanceFiles()).toEqual([]);
    });
  });

  test('ownership is kept when the socket does not close', async () => {
    const { engine, log } = await startEngine();
    const before = instanceFiles();
    // Fails once only, so the close at the end of the test reaches the real method.
    const close = vi.spyOn(ControlSocketServer.prototype, 'close').mockImplementationOnce(fail);
    await expect(engine.stop()).rejects.toThrow('cleanup failures');
    // While the socket may still answer, the files must stay, or another engine could take the
    // place of one that is still there.
    expect(instanceFiles()).toEqual(before);
    expect(log.lines).toContain('error tarrowind singleton ownership retained because IPC did not close');
    // The spy's context is the way to the server that the stop left open. Closing it keeps the
    // socket from outliving the test.
    await (close.mock.contexts[0] as ControlSocketServer).close();
  });
});

describe('the control socket', () => {
  test('answers a signed-out caller', async () => {
    await startEngine();
    const { auth, capabilities, ...rest } = await status();
    expect(auth).toEqual({ state: 'signed-out', account_ready: false });
    expect(capabilities.slice(17)).toEqual(['host-update-ownership']);
    expect(rest).toMatchObject({ protocol: 1, pid: process.pid, plugin_runtime: {}, workspaces: [] });
    // A known method that cannot answer gives 503, an unknown one 404.
    await expect(callSocket('token.get')).rejects.toThrow('503 not signed in');
    await expect(callSocket('resolve.guess')).rejects.toThrow('404');
    expect(await callSocket('shell.open')).toEqual({ ok: false });
  });

  test("serves a module's methods with its own failure reply, never in place of the engine's", async () => {
    const { modules, calls } = recordingModules();
    const { engine } = await startEngine(modules, EVERYTHING);
    await engine.integrations.inspectIntegrationsLocal();
    // The module is switched on, so its own 503 comes through, and not the 404 of a method that is
    // not served.
    await expect(callSocket('agent.status')).rejects.toThrow('503 withheld');
    const hook = { host: 'codex', plugin_version: '1.2.3', instance_id: 'a'.repeat(16), source: 'hook' };
    expect(await callSocket('runtime.report', { ...hook, event: 'activity' })).toEqual({ accepted: true });
    expect((await status()).plugin_runtime).toMatchObject({ codex: { state: 'hooks_only' } });

    calls.length = 0;
    await callSocket('sync.now', null);
    await callSocket('sync.now', { cwd: '/work', reason: 'hook' });
    await expect(callSocket('session.report', { cwd: 7, host: 'codex' })).rejects.toThrow('503 cwd is required');
    // Without a folder there is just a sync; with one, the session is reported first. The cwd of 7
    // is turned away before the registry hears of it, so three calls are left.
    expect(calls).toEqual(['sync.syncNow', 'registry.reportSession', 'sync.syncNow']);
  });

  test('signs the user in by code, and the services hear of it and of the sign-out', async () => {
    const standIn = await startStandIn();
    const { modules, calls } = recordingModules();
    const { engine } = await startEngine(modules, EVERYTHING);
    expect(await engine.account.getAccountSummary()).toEqual({ ready: false });
    // Takes the calls since the last look. The ticks are dropped, so that their timing cannot
    // change the lists compared below.
    const heard = () => calls.splice(0).filter((call) => call !== 'paired.tick');
    heard();

    await standIn.approve((await callSocket<LoginStart>('login.start')).user_code);
    // Approval happens at the service, and the engine learns of it on its own, hence the poll.
    await expect
      .poll(async () => (await status()).auth)
      .toMatchObject({ state: 'ok', account_ready: true, account_id: standIn.demo.accountId });
    // The mask drops the file type from the mode: 0o100600 & 0o777 is 0o600, which lets only the
    // owner read and write.
    for (const file of ['token.json', 'config.json']) expect(statSync(userConfigPath(file)).mode & 0o777).toBe(0o600);
    const { access_token } = await callSocket<{ access_token: string }>('token.get');
    const me = await serviceFetch(`${buildSettings.apiBaseUrl}/me`, {
      headers: { authorization: `Bearer ${access_token}` },
    });
    expect(await me.json()).toMatchObject({ email: standIn.demo.email });
    expect(await engine.account.getAccountSummary()).toMatchObject({ ready: true, email: standIn.demo.email });
    expect(heard()).toEqual([
      'sync.onTokenChanged',
      'sync.syncNow',
      'registry.onTokenChanged',
      'watcher.refreshSignedIn',
    ]);

    await engine.account.signOut();
    expect(heard()).toEqual([
      'agent.invalidateLocalSession',
      'paired.invalidateSession',
      'sync.onSignedOut',
      'registry.onSignedOut',
      'watcher.refreshSignedIn',
    ]);
  });

  test('thirty callers with an expired token cost one refresh', async () => {
    const standIn = await startStandIn();
    const { token } = await standIn.signIn({ expired: true });
    const allAsked = Promise.withResolvers<void>();
    // Holds the start open while the socket already takes calls, so the thirty callers ask before
    // the start is over.
    const { modules, calls } = recordingModules({ 'registry.start': () => allAsked.promise });
    const starting = startEngine(modules);
    await expect.poll(() => calls).toContain('registry.start');

    const asked = Array.from({ length: 30 }, () => callSocket<{ access_token: string }>('token.get'));
    allAsked.resolve();
    // A set keeps equal tokens once, so a size of 1 means that all thirty callers got the same.
    const tokens = new Set((await Promise.all(asked)).map(({ access_token }) => access_token));
    await starting;
    expect(tokens.size).toBe(1);
    expect(tokens).not.toContain(token.access_token);
    expect(await standIn.requests({ path: '/oauth/token' })).toHaveLength(1);
  });

  test("shows the unread updates of the signed-in account, and never another's", async () => {
    const standIn = await startStandIn();
    const team = await standIn.seed('accounts', { name: 'Team' });
    await standIn.seedMany('feeds', [
      { account_id: team.id, unread: 2 },
      { account_id: team.id, unread: 3 },
    ]);
    await standIn.signIn({ accountId: team.id });
    const { engine } = await startEngine();
    // The count is the sum over the account's feeds: 2 + 3 = 5.
    await expect.poll(async () => (await status()).updates).toMatchObject({ account_id: team.id, unread: 5 });

    await standIn.fault({ path: '/feeds', status: 500 });
    // A refresh that meets the 500 does not throw, and the last count of 5 stays.
    await engine.status.refreshUpdates();
    expect((await status()).updates?.unread).toBe(5);

    await standIn.signIn();
    await expect.poll(async () => (await status()).auth.account_id).toBe(standIn.demo.accountId);
    // After the change of account the count must be left out, as the 5 belongs to the team.
    expect(await status()).not.toHaveProperty('updates');
  });
});
