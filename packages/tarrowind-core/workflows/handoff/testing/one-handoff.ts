/** One handoff between a real phone's keys and a real store, with a service that a test can make stumble at any call. */
import { randomUUID } from 'node:crypto';
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { vi } from 'vitest';
import { AgentStore } from '../../../agent/store/agent-store.ts';
import { memoryVault } from '../../../agent/testing/memory-vault.ts';
import { createDeviceIdentity, publicDeviceIdentity, type RegistryRecord } from '../../../devices/sealed/identity.ts';
import { loadSodium } from '../../../devices/sealed/sodium.ts';
import { readWorkflowResult, sealWorkflowInput } from '../../../devices/sealed/workflow-records.ts';
import { executionOf, persona } from '../../results/testing/executions.ts';
import type { HandoffRunnerOptions } from '../options.ts';
import { readHandoff } from '../record.ts';
import { HandoffRunner } from '../runner.ts';

type Client = HandoffRunnerOptions['client'];

/**
 * Makes new ids, keys and stores on each call, so tests share nothing. A test steers the handoff
 * through what comes back: it replaces a mock's answer, moves the clock or revokes the phone, then
 * calls run and reads the record, the activities or the result.
 */
export async function oneHandoff({ input = { task: 'Build it' } as object, leaseMs = 600_000 } = {}) {
  const sodium = await loadSodium();
  const [accountId, projectId, runId, handoffId, leaseId] = [
    randomUUID(),
    randomUUID(),
    randomUUID(),
    randomUUID(),
    randomUUID(),
  ];
  const devices = new Map<string, RegistryRecord>();
  // Milliseconds that now adds on each call. Raising it moves both devices and the next lease's
  // end at once, with no real waiting.
  const clock = { ahead: 0 };
  const now = () => Date.now() + clock.ahead;
  // Each device has a store in a folder of its own, but both enter themselves in the one map, and
  // so each can resolve the other by its id.
  const device = () => {
    const identity = createDeviceIdentity(sodium, accountId, randomUUID());
    devices.set(identity.deviceId, { ...identity, revoked: false });
    const registry = { resolve: async (_: string, id: string) => devices.get(id) };
    const persistence = new AgentStore(temporaryFolder(), memoryVault(), 'scope');
    return { identity, sodium, persistence, registry, now, authorize: async () => {} };
  };
  const [phone, computer] = [device(), device()];
  const stage = { projectId, runId, handoffId, stepId: 'build', peer: computer.identity };
  const sealed = await sealWorkflowInput(phone, stage, input);
  // Reckoned anew on each call: with the default of 600,000 ms, a renewal made after the clock
  // went ahead by 60,000 ends a minute later than one made before.
  const lease = () => ({ id: handoffId, lease_id: leaseId, lease_until: new Date(now() + leaseMs).toISOString() });
  // A repeated claim carries the same ids, step and sealed input, and only its lease's end moves.
  // The runner claims again while it works and refuses a claim whose digest has changed.
  const claimed = (): ClaimedHandoff => ({
    ...lease(),
    run_id: runId,
    project_id: projectId,
    persona_id: persona.id,
    persona_revision: persona.revision,
    step: WorkflowStep.parse({ id: 'build', kind: 'task', title: 'Build it' }),
    input: sealed,
  });

  const activities: WorkflowActivity[] = [];
  const peer = publicDeviceIdentity(phone.identity);
  // These succeed unless a test replaces one, for one call or for good.
  const client = {
    claim: vi.fn<Client['claim']>(async () => claimed()),
    renew: vi.fn<Client['renew']>(async () => lease()),
    complete: vi.fn<Client['complete']>(async () => ({ id: handoffId, status: 'completed' })),
  };
  const execute = vi.fn<HandoffRunnerOptions['execute']>(async () => executionOf('Built.'));
  const options: HandoffRunnerOptions = {
    crypto: computer,
    projectId,
    hostEvidence: { approvalId: randomUUID(), approvalDigest: 'a'.repeat(64) },
    client,
    namedAgentId: randomUUID(),
    // The phone is both sender and recipient, which is why result can open what was posted with
    // the phone's keys.
    authorize: async () => ({ persona, inputSender: peer, resultRecipient: peer }),
    revalidate: async () => {},
    revalidateGranted: async () => {},
    // Capacity is granted at once, and giving it back does nothing.
    acquireCapacity: async () => () => {},
    execute,
    checks: new Map(),
    onProgress: (activity) => activities.push(activity),
    waitRetry: { delaysMs: [1, 1], totalMs: 60_000 },
  };
  return {
    options,
    client,
    execute,
    clock,
    activities,
    claimed,
    // Replaces the entry in the shared map, so the next resolve on either device sees the
    // revocation, even in the middle of a run.
    revokePhone: () => devices.set(peer.deviceId, { ...peer, revoked: true }),
    /** Each with a runner of its own, as after a restart. */
    run: (stop = new AbortController().signal) => new HandoffRunner(options).run(handoffId, stop),
    record: () => readHandoff(options, handoffId),
    /** The last result that was posted, as the phone opens it. */
    result: () => readWorkflowResult(phone, stage, client.complete.mock.lastCall![2].output.protected_result as never),
  };
}
export type OneHandoff = Awaited<ReturnType<typeof oneHandoff>>;
