import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { canFly, runOnFlight } from '@tarrowind/shared/testing/flight.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { recordingModules } from '../testing/recording-modules.ts';
import { startEngine } from '../testing/start-engine.ts';

async function signedIn() {
  const standIn = await startStandIn();
  await standIn.signIn();
  const { modules, calls } = recordingModules();
  const { engine } = await startEngine(modules, { enableNativeAgent: true });
  const reads = async () => (await standIn.requests({ method: 'GET', path: '/account/private-mode' })).length;
  const suspensions = () => calls.filter((call) => call.startsWith('agent.suspend')).length;
  return { standIn, engine, privateMode: engine.privateMode, reads, suspensions };
}

test('signed out, both switches read as off and cannot be set', async () => {
  const { privateMode } = (await startEngine()).engine;
  expect(await privateMode.getPrivateMode()).toEqual({ signedIn: false, until: null, level: null, allowed: false });
  expect(await privateMode.getEnforceDoneDeployed()).toEqual({ enabled: false, canWrite: false });
  await expect(privateMode.setPrivateMode('1h')).rejects.toThrow('Sign in to use private mode.');
  await expect(privateMode.setEnforceDoneDeployed(true)).rejects.toThrow('Sign in to change workspace enforcement.');
});

test('an answer is kept for a minute, for its own account only', async () => {
  const { standIn, engine, privateMode, reads } = await signedIn();
  await privateMode.getPrivateMode();
  await privateMode.getPrivateMode();
  expect(await reads()).toBe(1);
  await privateMode.getPrivateMode({ fresh: true });
  expect(await reads()).toBe(2);
  // The age is now at least 60,000 ms, which is too old, as the facade reuses an answer below that
  // limit.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await privateMode.getPrivateMode();
  expect(await reads()).toBe(3);
  // The last answer was stored at the faked time, so it now lies 30 seconds in the future. It must
  // not count as fresh.
  vi.setSystemTime(Date.now() - 30_000);
  await privateMode.getPrivateMode();
  expect(await reads(), 'after the clock was set back').toBe(4);

  const team = await standIn.seed('accounts', { name: 'Team', private_until: 'infinity' });
  await standIn.signIn({ accountId: team.id });
  await engine.tokens.checkNow('test');
  expect(await privateMode.getPrivateMode()).toMatchObject({ until: 'infinity', level: 'private' });
});

test('the end of the day is the coming local midnight, and only the private level suspends runs', async () => {
  const { privateMode, reads, suspensions } = await signedIn();
  const today = new Date();
  const midnight = new Date(today.getFullYear(), today.getMonth(), today.getDate() + 1).toISOString();
  // The clock is fixed at the instant that `midnight` was worked out from, so the test can't
  // straddle the end of a day.
  vi.useFakeTimers({ toFake: ['Date'], now: today });
  expect(await privateMode.setPrivateMode('end_of_day', 'read_only')).toEqual({ until: midnight, level: 'read_only' });
  expect(suspensions()).toBe(0);
  await privateMode.setPrivateMode('forever');
  // Two for one switch: `#adopt` calls both `suspendForPrivateMode` and
  // `suspendForLoginPrivateMode`.
  expect(suspensions()).toBe(2);

  expect(await privateMode.setPrivateMode('off', 'read_only')).toEqual({ until: null, level: null });
  expect(await privateMode.getPrivateMode()).toEqual({ signedIn: true, until: null, level: null, allowed: true });
  // Each switch stores its own reply in the cache, so the read above needed no request.
  expect(await reads()).toBe(0);
});

/**
 * The facade gets just the tokens: `setPrivateMode` skips a missing agent and doesn't use the
 * `ended` signal.
 */
const END_OF_DAY = `
  import { PrivateModeFacade } from '${new URL('private-mode.ts', import.meta.url)}';
  land();
  const tokens = { accountStatus: async () => ({ ready: true, accountId: '${demo.accountId}' }) };
  console.log((await new PrivateModeFacade(tokens).setPrivateMode('end_of_day')).until);`;

test.runIf(canFly).each([
  ['of the new place', undefined, 'America/New_York'],
  ['of a time zone that somebody has set', 'Asia/Tokyo', 'Asia/Tokyo'],
])('after a flight the day ends at the midnight %s', async (_, TZ, timeZone) => {
  await (await startStandIn()).signIn();
  // Midnight in Tokyo, for example, is printed as 15:00 UTC of the day before, and reads as
  // 00:00:00 again in its own zone.
  expect(new Date(await runOnFlight(END_OF_DAY, TZ)).toLocaleTimeString('en-GB', { timeZone })).toBe('00:00:00');
});

test('a mode that is over by the service’s clock was not turned on', async () => {
  const { standIn, privateMode } = await signedIn();
  // Turned on first, so that the null level at the end shows that the service's reply was stored
  // although both calls failed.
  await privateMode.setPrivateMode('forever', 'read_only');
  const over = { active: false, until: null, level: null, allowed: true };
  await standIn.fault({ method: 'PUT', path: '/account/private-mode', status: 200, body: over });
  await expect(privateMode.setPrivateMode('1h')).rejects.toMatchObject({ sentence: appFailures.wrongClock });
  // `forever` has no end that a clock could have passed, so a wrong clock can't explain it.
  await expect(privateMode.setPrivateMode('forever')).rejects.toMatchObject({ sentence: UNEXPLAINED });
  expect((await privateMode.getPrivateMode()).level).toBeNull();
});

test('a slow read does not undo a switch that overtook it', async () => {
  const { standIn, privateMode, reads } = await signedIn();
  const stale = { active: true, until: 'infinity', level: 'private', allowed: true };
  await standIn.fault({ method: 'GET', path: '/account/private-mode', delayMs: 500, status: 200, body: stale });
  const slowRead = privateMode.getPrivateMode();
  // The read must be under way before the switch is made, or nothing would have been overtaken.
  await expect.poll(reads).toBe(1);
  await privateMode.setPrivateMode('off');
  await slowRead;
  expect((await privateMode.getPrivateMode()).until).toBeNull();
});

test('the done gate is kept by the service', async () => {
  const { privateMode } = await signedIn();
  expect(await privateMode.setEnforceDoneDeployed(true)).toEqual({ enabled: true });
  expect(await privateMode.getEnforceDoneDeployed()).toEqual({ enabled: true, canWrite: true });
});
