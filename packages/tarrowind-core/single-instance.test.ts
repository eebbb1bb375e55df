/*
 * Starts real engine processes and checks that one at a time holds the control socket, whether
 * they start together or one after another with different versions.
 */
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { expect, onTestFinished, test } from 'vitest';
import { callSocket } from './engine/testing/call-socket.ts';
import { spawnEngine } from './testing/spawn-engine.ts';

async function start(version?: string) {
  const engine = await spawnEngine(version);
  // Also when an expectation fails, so no engine lives on into the next test.
  onTestFinished(() => engine.kill('SIGKILL'));
  return engine;
}

const status = () => callSocket<DaemonStatus>('status.get');

test('of two engines started together one runs, each time over the remains of the killed last', async () => {
  for (let round = 0; round < 20; round++) {
    const both = await Promise.all([start(), start()]);
    // Either may win, so the outcomes are sorted before they are compared.
    expect(both.map(({ outcome }) => outcome).sort()).toEqual(['already-running', 'running']);
    const winner = both.find(({ outcome }) => outcome === 'running')!;
    expect((await status()).pid).toBe(winner.pid);
    // SIGKILL leaves the engine no chance to clean up, so the next round meets whatever it left.
    await winner.kill('SIGKILL');
  }
});

test('a newer version takes over, and an older one only has its window opened', async () => {
  const old = await start('0.3.109');
  const current = await start('0.3.110');
  await old.exited;
  expect(await status()).toMatchObject({ daemon_version: '0.3.110', pid: current.pid });

  expect((await start('0.3.109')).outcome).toBe('already-running');
  // Polled, because the line comes from another process and may arrive after the older engine's
  // answer.
  await expect.poll(() => current.lines).toEqual(['running', 'open']);
  expect((await status()).pid).toBe(current.pid);
});
