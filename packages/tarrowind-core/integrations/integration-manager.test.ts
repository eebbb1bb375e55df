/*
 * Drives the manager through its public calls, to pin down which plans it applies, what it still
 * does once stopping, how it reports a blocked plan, and when locations reach their file. Some
 * calls are deliberately not awaited, so that the next one is made while they are still in the
 * queue or at work.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, test } from 'vitest';
import { agentsScene } from './testing/agents-scene.ts';
import { inspect, testManager } from './testing/test-manager.ts';

const NOT_ISSUED = 'Integration plan was not created by this IntegrationManager';

test('applies only the very plan that it issued, and only once', async () => {
  const { manager, changes } = await agentsScene();
  const plan = await manager.prepareInstallPlan('codex');
  expect([plan, plan.steps, plan.steps[1], plan.steps[1]?.args].every(Object.isFrozen)).toBe(true);
  // The clone is equal in content but is another object, and the manager looks plans up by
  // identity. Neither this attempt nor the one with another manager spends the plan, which is
  // applied below.
  await expect(manager.applyPlan(structuredClone(plan))).rejects.toThrow(NOT_ISSUED);
  await expect(testManager().applyPlan(plan)).rejects.toThrow(NOT_ISSUED);

  // Not awaited: the plan is spent within the call itself, so the second attempt is refused while
  // the first is under way.
  const applying = manager.applyPlan(plan);
  await expect(manager.applyPlan(plan)).rejects.toThrow(NOT_ISSUED);
  // Finds nothing left to discard, and so must not disturb the work that is running.
  await manager.discardPlan(plan);
  // Asked while the plan is under way, it sees all of it done.
  expect((await inspect(manager, 'codex')).vextalVersion).toBe('1.0.0');
  expect(await applying).toMatchObject({ planId: plan.id, ok: true, status: 'succeeded' });
  expect(changes('codex')).toHaveLength(2);
});

test('lets work finish when it stops, and then discards what it is asked to apply', async () => {
  const { manager, changes, temporaryFiles } = await agentsScene();
  const plans = await Promise.all(
    (['codex', 'claude-code', 'claude-code'] as const).map((id) => manager.prepareInstallPlan(id)),
  );
  // Becomes true only once the plan has been applied, so it would still be false below if `stop`
  // didn't wait.
  let finished = false;
  void manager.applyPlan(plans[0]!).then(({ ok }) => (finished = ok));
  await manager.stop();
  // This refusal also discards the plan, which is why no temporary file of it may remain at the
  // end.
  await expect(manager.applyPlan(plans[1]!)).rejects.toThrow(
    'IntegrationManager is stopping; no new plans can be applied',
  );
  await manager.discardPlan(plans[2]!);

  expect(finished).toBe(true);
  expect(changes('claude-code')).toEqual([]);
  expect(temporaryFiles()).toEqual([]);
});

test('a blocked plan is logged, and applies to its reason', async () => {
  const log = recordingLogger();
  const manager = testManager({ log });
  const error = 'Tarrowind repair is currently limited to Tarrowind-managed native Cursor plugins.';
  const plan = await manager.prepareRepairPlan('codex');
  expect(plan).not.toHaveProperty('blockedCode');
  // Resolves with a result where a plan that was not issued would reject.
  expect(await manager.applyPlan(plan)).toMatchObject({ ok: false, status: 'blocked', stepResults: [], error });
  expect(log.lines).toEqual([`info integration repair codex: blocked — ${error}`]);
});

test('the next manager starts with the locations that were saved, and a refusal holds nothing up', async () => {
  const first = testManager();
  // Left to fail in the queue, ahead of the valid choice that follows it.
  const refused = first.setExecutableOverride('codex', 'bin/codex');
  await first.setExecutableOverride('cursor', join(homedir(), 'cursor'));
  await expect(refused).rejects.toThrow('Agent location must be an absolute local path');
  // A choice lives in its own manager until `saveLocations`, so another one finds nothing yet.
  expect(await testManager().getExecutableOverrides()).toEqual({});
  await first.saveLocations();

  // Locations given as an option, even none, stand in for the file, which is then not read.
  expect(await testManager({ executableOverrides: {} }).getExecutableOverrides()).toEqual({});
  const second = testManager();
  expect((await inspect(second, 'cursor')).configuredExecutable).toBe(join(homedir(), 'cursor'));
  await second.setExecutableOverride('cursor', null);
  expect(await second.getExecutableOverrides()).toEqual({});
});

test('refuses to start from a relative path', () => {
  expect(() => testManager({ discoveryHome: 'home' })).toThrow(
    'Software discovery home must be an absolute local path',
  );
  expect(() => testManager({ executableOverrides: { codex: 'codex' } })).toThrow(
    'Invalid saved executable location for Codex',
  );
});
