/*
 * Checks how battery state follows from a folder of supply files, what idle time falls back to
 * when no bus can be reached, and when a sampler starts and stops measuring. The clock and the
 * uptime are faked, so nothing waits for real.
 */
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { startSystem } from '../testing/private-session.ts';
import { runsOnBattery } from './power.ts';
import { Sampler } from './sampler.ts';

const draining = { 'BAT0/type': 'Battery\n', 'BAT0/status': 'Discharging\n' };

test.each([
  ['a desktop computer', {}, false],
  ['a laptop without its charger', { ...draining, 'AC/type': 'Mains\n', 'AC/online': '0\n' }, true],
  ['a laptop with a weak charger', { ...draining, 'USB/type': 'USB\n', 'USB/online': '1\n' }, false],
  ['a wireless mouse', { ...draining, 'BAT0/scope': 'Device\n' }, false],
])('on battery: %s', async (_name, supplies, expected) => {
  const folder = temporaryFolder();
  writeFiles(folder, supplies);
  expect(await runsOnBattery(folder)).toBe(expected);
});

test.each([undefined, 'unix:path=/nowhere/bus'])(
  'with the bus address %s nobody is at the computer',
  async (address) => {
    // Assigning undefined to an environment variable would store the text "undefined", so that
    // case leaves it alone.
    if (address) process.env.DBUS_SESSION_BUS_ADDRESS = address;
    vi.spyOn(process, 'uptime').mockReturnValue(120);
    const { power } = startSystem().system;
    await expect.poll(() => power.idleSeconds()).toBe(120);
  },
);

test('samples are taken only while somebody reads them, and an old one is never given', async () => {
  vi.useFakeTimers();
  let samples = 0;
  const sampler = new Sampler(async () => ++samples);
  expect([samples, sampler.read()]).toEqual([0, undefined]);
  await vi.advanceTimersByTimeAsync(60_000);
  // One sample at the first read, then one each at 30 and 60 seconds.
  expect(sampler.read()).toBe(3);
  await vi.advanceTimersByTimeAsync(3_600_000);
  // Unread for an hour, the interval has cleared itself; the next read drops the old value.
  expect(vi.getTimerCount()).toBe(0);
  expect(sampler.read()).toBeUndefined();
});
