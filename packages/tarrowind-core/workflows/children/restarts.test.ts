/** A parent that is waiting when the app ends. */
import { join } from 'node:path';
import type { PhoneStage } from '@tarrowind/stand-ins/phone/stages.ts';
import { expect, test, vi } from 'vitest';
import { spawnEngine } from '../../agent/testing/spawn-engine.ts';
import { askedChildOf, childOn, parentOn, startComputer, startFamily, WAIT } from './testing/family.ts';

test('a stage that waits for its permission goes on waiting after a quit, and runs once it is granted', async () => {
  // The stage must already be waiting when the app quits. Otherwise the test would pass for a
  // stage that was first taken up after the restart, and would prove nothing about a resumed wait.
  const before = await startFamily();
  const { phone, standIn, parent } = before;
  const input = {
    task: 'delegate: developer = say: marzipan',
    native_grant_setup: { version: 1, wait_for_permission: true },
  };
  const stage = await phone.startStage(parent.role, input);
  // Counts the looks recorded so far. The number can only tell that somebody is asking, so a
  // resumed wait shows as growth over an earlier count.
  const looks = async () => (await standIn.requests({ path: '/workflow-handoffs/*/granted-native-children' })).length;
  await expect.poll(looks, WAIT).toBeGreaterThan(0);

  let looksBefore = 0;
  await before.restart(async () => (looksBefore = await looks()));
  // Two further looks are needed: with 5 before, the count must reach 7. A single straggling
  // request is not enough.
  await expect.poll(looks, WAIT).toBeGreaterThan(looksBefore + 1);
  await standIn.workflows.grantChildren(stage.handoffId);

  const { text, execution } = await stage.result(WAIT.timeout);
  expect(execution.status).toBe('completed');
  expect(text).toContain('developer (consumed): marzipan');
  // One granted child in the end means that the wait taken up again did not start the work a
  // second time.
  expect(await standIn.read('grantedChildren')).toHaveLength(1);
});

test('a model that was killed while it waited for a review takes up that very request', async () => {
  const before = await startComputer();
  const { phone, standIn, vault } = before;
  const parent = await parentOn(before, { sameHostChildren: true });
  const child = await childOn(before, 'helper');
  // The killed app's vault dies with it, so all keys are made beforehand.
  await (await phone.startStage(parent.role, { task: 'say: Hello.' })).result(WAIT.timeout);
  await before.roleStatusWhen(parent.role.approvalId, ({ state }) => state === 'ready');
  const looks = async () => (await standIn.requests({ path: '/workflow-handoffs/*/native-children' })).length;

  let stage!: PhoneStage;
  let looksBefore = 0;
  // The stage starts inside the callback, so that the engine spawned there is the one that takes
  // it up and is killed over it.
  await before.restart(async () => {
    stage = await phone.startStage(parent.role, { task: 'delegate: helper = say: marzipan' });
    const program = join(import.meta.dirname, '../testing/roles-program.ts');
    const doomed = await spawnEngine({ secrets: [...vault.secrets] }, program);
    // The wait is written down after its first observation, which looks nine times at most.
    await vi.waitUntil(async () => (await looks()) > 13, WAIT).finally(doomed.kill);
    // Counted after the kill, which `finally` performs even when the wait times out. The doomed
    // engine's own looks are thereby part of the starting count.
    looksBefore = await looks();
  });
  await expect.poll(looks, WAIT).toBeGreaterThan(looksBefore + 1);

  const approved = await (await askedChildOf(stage)).approve(child.role);
  await approved.stage.result(WAIT.timeout);
  await approved.relay();
  expect((await stage.result(WAIT.timeout)).text).toContain('helper (consumed): marzipan');
  // `toMatchObject` also compares the array's length, so a replacement request beside the first
  // would fail here.
  expect(await standIn.read('reviewedChildren')).toMatchObject([{ status: 'consumed' }]);
});

test('after a restart the service hears at once that a role may take granted children', async () => {
  const before = await startFamily();
  const { standIn, child } = before;
  const id = child.role.executorId!;
  // Emptying the capabilities during the restart makes sure that what is read later was reported
  // by the app that came back.
  await before.restart(() => standIn.update('executors', id, { capabilities: [] }));

  const capabilities = async () => (await standIn.read('executors', { id }))[0]?.capabilities;
  // Without this, it would hear when the registration is renewed: after three minutes.
  await expect.poll(capabilities, { ...WAIT, timeout: 90_000 }).toContain('native_grant_child_v1');
});
