/*
 * Runs the registry against an in-memory store and three roles that live on one device, with a
 * phone as their controller and a laptop as a stranger to them. Tests swap single ports to play an
 * outage, a missing peer or a lack of capacity, and move the clock to reach expiry. `approve` goes
 * through prepare, approval and a sync, so most later steps start from a policy that is stored
 * and, unless publishing was made to fail, published.
 */
import { randomUUID } from 'node:crypto';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type {
  PolicyPublication,
  RecipientPolicyAction,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { digest, id, idOf, peer } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test, vi } from 'vitest';
import type { RoleApproval } from '../../role-approval.ts';
import type { RecipientPorts, RoleEntry } from './ports.ts';
import { rolePeer } from './recipient-roles.ts';
import { RecipientPolicyRegistry } from './registry.ts';

const CHANGED = 'The receiving policy changed or is unavailable.';
const deviceOf = (number: number) => ({ accountId: id, deviceId: idOf(number), epoch: 1, publicKey: 'key' });
/**
 * `here` runs the roles, `phone` is the `inputSender` of each role, and `laptop` is paired but
 * approved none of them.
 */
const [here, phone, laptop] = [deviceOf(1), deviceOf(2), deviceOf(3)];
/**
 * The usual parent: an agent on another paired device, so the local rules about capacity and
 * coding agents stay out of the way.
 */
const ON_LAPTOP = { ...peer, node_id: laptop.deviceId };

/**
 * A `cli` role has an execution and no routes, a `model` role exactly one route, because the
 * binding refuses none or several.
 */
function roleOf(kind: 'cli' | 'model'): RoleEntry {
  const agent = { id: randomUUID(), name: 'Helper' };
  const runtime =
    kind === 'cli'
      ? { cliAgent: { ...agent, execution: { provider: 'codex' } }, routes: [] }
      : {
          modelAgent: agent,
          routes: [{ endpointId: id, model: { protocol: 'openai-chat', model: 'm', maxOutputTokens: 500 } }],
        };
  const persona = { id: 'developer', revision: 1, name: 'Developer', capabilities: [] };
  const approval = {
    id: randomUUID(),
    accountId: id,
    projectId: id,
    nodeId: here.deviceId,
    inputSender: phone,
    persona,
    ...runtime,
  };
  // The cast admits a partial approval. A field that the code starts to read must be added above,
  // or it is undefined here.
  return { approval: approval as unknown as RoleApproval, executorId: randomUUID(), approvalHash: digest };
}

/**
 * The role objects are shared, not copied: a test that changes `model` changes what `ports.role`
 * returns next.
 */
function startRegistry() {
  const [model, cli, otherCli] = [roleOf('model'), roleOf('cli'), roleOf('cli')];
  const roles = [model, cli, otherCli];
  const [values, sections] = [new Map<string, string>(), new KeyedQueue()];
  const published: PolicyPublication[] = [];
  const ports: RecipientPorts = {
    identity: here,
    projectId: id,
    scope: 'folder',
    store: {
      // Values pass through JSON, so the registry gets a new object at each read and cannot change
      // the store by altering one. A missing key reads as null.
      read: async (key) => JSON.parse(values.get(key) ?? 'null'),
      write: async (key, value) => void values.set(key, JSON.stringify(value)),
      // Real queueing by section matters, since `approve` and `sync` below rely on the order of
      // exclusive work.
      exclusive: (section, work) => sections.run(section, work),
    },
    current: async () => {},
    // Knows just the two paired devices. Any other id fails with a plain error without a code,
    // unlike the outage that a later test plays.
    peer: async (deviceId) =>
      [phone, laptop].find((device) => device.deviceId === deviceId) ?? Promise.reject(new Error()),
    capacity: async () => 3,
    withdrew: vi.fn(),
    role: async (approvalId) => roles.find(({ approval }) => approval.id === approvalId),
    roles: async () => roles,
    publish: async (_, publication) => published.push(publication),
  };
  const registry = new RecipientPolicyRegistry();
  const ask = (action: RecipientPolicyAction, sender?: typeof phone) => registry.handle(ports, action, sender);
  // Takes a review and turns it into the action that approves it. The defaults allow 30 minutes,
  // on which the later clock steps are built.
  const prepare = async (role = model, parent = ON_LAPTOP, sender?: typeof phone) => {
    const limits = { purpose: 'Help', maxTaskBytes: 100, maxResultBytes: 100, minutes: 30 };
    const { review } = await ask({ action: 'prepare', approvalId: role.approval.id, parent, ...limits }, sender);
    return { action: 'approve' as const, id: review!.id, actionHash: review!.actionHash };
  };
  const sync = () => registry.sync(ports, model.approval.id);
  // Approving starts a sync that nobody awaits. The explicit `sync` queues behind it in the same
  // section, so both are finished on return. Its failure is swallowed for the tests in which
  // publishing is down.
  const approve = async () => {
    const approval = await prepare();
    await ask(approval);
    await sync().catch(() => {});
    return approval;
  };
  const revoke = (policyId: string, sender?: typeof phone) =>
    ask({ action: 'revoke', approvalId: model.approval.id, id: policyId }, sender);
  return { model, cli, otherCli, ports, registry, published, ask, prepare, approve, revoke, sync };
}

/**
 * Steps add up, as each starts from the time already set: 20 and then 10 minutes make 30.
 */
function minutesPass(minutes: number): void {
  vi.setSystemTime(Date.now() + minutes * 60_000);
}

test('an impossible parent is refused before there is a review', async () => {
  const { prepare, ports, model, cli, otherCli } = startRegistry();
  // A CLI parent on the same device is fine for a model role; the refusals below depend on the
  // pair, not on the parent alone.
  await prepare(model, rolePeer(ports, cli));
  // In turn: the role as its own parent, two coding agents on one device, a laptop with the wrong
  // epoch, and the bare fixture peer.
  const parents = [
    [rolePeer(ports, cli), 'NATIVE_RECEIVING_SAME_AGENT'],
    [rolePeer(ports, otherCli), 'NATIVE_RECEIVING_CODING_AGENTS'],
    [{ ...ON_LAPTOP, node_epoch: 2 }, 'NATIVE_RECEIVING_CHANGED'],
    [peer, 'NATIVE_RECEIVING_CHANGED'],
  ] as const;
  for (const [parent, code] of parents) await expect(prepare(cli, parent)).rejects.toHaveProperty('code', code);
  // Parent and child on one device run at the same time, so a capacity of one cannot hold both.
  ports.capacity = async () => 1;
  await expect(prepare(model, rolePeer(ports, cli))).rejects.toThrow('need capacity for at least two agents');
});

test('only the one who saw a review approves it, within five minutes, and only its controller sees or revokes it', async () => {
  const { prepare, ask, revoke, model } = startRegistry();
  // The laptop is paired but does not control the role, so it gets no review at all.
  await expect(prepare(model, ON_LAPTOP, laptop)).rejects.toThrow(CHANGED);
  const [approval, late] = [await prepare(model, ON_LAPTOP, phone), await prepare()];
  // The phone asked for this review, so even the computer's own window cannot approve it. A wrong
  // hash and a phone with another key fail as well, and none of these attempts uses the review up.
  await expect(ask(approval)).rejects.toThrow(CHANGED);
  await expect(ask({ ...approval, actionHash: digest }, phone)).rejects.toThrow(CHANGED);
  await expect(ask(approval, { ...phone, publicKey: 'other' })).rejects.toThrow(CHANGED);
  expect((await ask(approval, phone)).policies).toMatchObject([{ available: true }]);
  expect(await ask({ action: 'list' }, laptop)).toMatchObject({ roles: [], policies: [] });
  await expect(revoke(approval.id, laptop)).rejects.toThrow(CHANGED);
  // `late` was prepared before the step, and six minutes exceed the five that a review lasts.
  minutesPass(6);
  await expect(ask(late)).rejects.toThrow(CHANGED);
});

test('what the service has not heard stays pending until a later sync, and a withdrawal holds at once', async () => {
  const { ports, registry, published, approve, ask, revoke, sync, model } = startRegistry();
  const { publish } = ports;
  const down = () => Promise.reject(new Error('down'));
  ports.publish = down;
  const approval = await approve();
  // While the policy is unpublished, approving again succeeds: the stored row equals the draft, so
  // `add` changes nothing.
  expect(await ask(approval)).toMatchObject({ policies: [{ published: false }], pendingPublicationIds: [approval.id] });
  ports.publish = publish;
  await sync();
  // The sync that published the policy also dropped its review, so the same approval now finds
  // nothing to approve.
  await expect(ask(approval)).rejects.toThrow(CHANGED);

  ports.publish = down;
  // The call fails because of the service, yet the withdrawal is already stored and the role told,
  // as the next two checks show.
  await expect(revoke(approval.id)).rejects.toThrow('down');
  expect(ports.withdrew).toHaveBeenCalledWith(approval.id, model.approval.id);
  await expect(registry.read(ports, approval.id)).rejects.toThrow(CHANGED);
  ports.publish = publish;
  await sync();
  // The second sync must send nothing: the list below has to match exactly one publication and one
  // withdrawal.
  await sync();
  expect(await ask({ action: 'list' })).toMatchObject({ withdrawnIds: [approval.id], pendingPublicationIds: [] });
  expect(published).toMatchObject([
    { action: 'publish', assignment: { model_binding: { provider_model_id: 'm' } } },
    { action: 'revoke' },
  ]);
});

// Each entry alters one thing in the live role or the clock. The 30 minutes equal the policy's
// whole life, so they reach its end.
test.each<[string, (role: RoleEntry) => unknown]>([
  ['model', ({ approval }) => (approval.routes[0]!.model.model = 'other')],
  ['executor', (role) => (role.executorId = id)],
  ['approval', (role) => (role.approvalHash = 'other')],
  ['right to write memory', ({ approval }) => (approval.allowMemoryWrites = true)],
  ['time', () => minutesPass(30)],
])('a policy ends with a change of its role’s %s', async (_, change) => {
  const { approve, registry, ports, model } = startRegistry();
  const policy = await approve();
  expect(await registry.hasAvailable(ports, model.approval.id)).toBe(true);
  change(model);
  await expect(registry.read(ports, policy.id)).rejects.toThrow(CHANGED);
  expect(await registry.hasAvailable(ports, model.approval.id)).toBe(false);
});

test('a sync reads nothing once all is published, but comes back to a policy that was unavailable', async () => {
  const { approve, ports, published, sync } = startRegistry();
  const { publish, peer: paired } = ports;
  ports.publish = () => Promise.reject(new Error('down'));
  await approve();
  // Publishing works again, but the parent's device cannot be confirmed. The sync then resolves
  // without sending, and must not count the role as done.
  Object.assign(ports, { publish, peer: () => Promise.reject(new Error('away')) });
  await sync();
  expect(published).toEqual([]);
  ports.peer = paired;
  await sync();
  // Watched only from here: the earlier sync published the last policy, so this one should return
  // before it touches the store.
  const read = vi.spyOn(ports.store, 'read');
  await sync();
  expect([published.length, read.mock.calls]).toEqual([1, []]);
});

test('an outage is not taken for a changed policy', async () => {
  const { approve, registry, ports } = startRegistry();
  const policy = await approve();
  // A coded network failure must reach the caller as it is. The plain error in the test above
  // counts as an unavailable policy instead.
  ports.peer = () => Promise.reject(codedError('NATIVE_NETWORK_UNAVAILABLE', 'offline'));
  await expect(registry.read(ports, policy.id)).rejects.toThrow('offline');
});

test('a hundred live policies fill a folder, and expired ones make room', async () => {
  const { approve, revoke, ask } = startRegistry();
  const { id: first } = await approve();
  minutesPass(20);
  // The first policy plus these 99 make 100, so the next approval is refused: all are still live.
  for (let count = 1; count < 100; count++) await approve();
  await expect(approve()).rejects.toThrow(CHANGED);
  // Withdrawing works in the full folder because the id already holds a place.
  expect((await revoke(first)).withdrawnIds).toEqual([first]);
  // The first policy is now 30 minutes old and expired, the other 99 are 10 minutes old. The new
  // approval drops the first one with its withdrawal, which gives 100 available policies and no
  // withdrawn id.
  minutesPass(10);
  await approve();
  const { policies, withdrawnIds } = await ask({ action: 'list' });
  expect([policies.filter(({ available }) => available).length, withdrawnIds]).toEqual([100, []]);
});
