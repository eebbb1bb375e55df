/** Binds the runner of one handoff to its role, the local agent and the service. */
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import type { HandoffRunnerOptions, Restoring } from '../../handoff/options.ts';
import { agentOf } from '../../role-approval.ts';
import { modelStepRequest } from '../../stage/run-requests.ts';
import type { ActiveHandoff } from '../active-handoff.ts';
import { canBeRestored, restorerOf } from '../inbox.ts';
import { checkRunners } from './checks.ts';
import { bindClaim, checkGrantedChild, endpointsOf } from './claim-binding.ts';
import { executeStage } from './execute.ts';
import { waitForGrant } from './permission-wait.ts';

export function runnerOptions(
  active: ActiveHandoff,
  onProgress: (activity: WorkflowActivity) => void,
): HandoffRunnerOptions {
  const { standing } = active;
  const { approval, client } = active.host;
  const { crypto } = standing.onDevice;
  return {
    ...standing.onDevice,
    // The registry asks the service too, also between a stage's work and its sealing.
    crypto: { ...crypto, registry: { resolve: (...ids) => active.retried(() => crypto.registry.resolve(...ids)) } },
    // One lost reply must not hold the role while its lease runs out: the same key and the same receipt are safe to repeat.
    client: {
      claim: (...call) => active.retried(() => client.claim(...call)),
      complete: (...call) => active.retried(() => client.complete(...call)),
      renew: (...call) => client.renew(...call),
    },
    namedAgentId: agentOf(approval).id,
    authorize: (claim) => bindClaim(active, claim),
    revalidate: () => between(() => active.recheck())(() => active.retried(() => standing.register())),
    revalidateGranted: ({ claim }) => checkGrantedChild(active, claim),
    acquireCapacity: (runId) => reserveCapacity(active, runId),
    execute: (stage) => executeStage(active, stage),
    checks: checkRunners(active),
    onProgress,
    restoring: canBeRestored(approval) ? restoringOf(active) : undefined,
  };
}

async function reserveCapacity(active: ActiveHandoff, runId: string): Promise<(() => void) | undefined> {
  const { approval, service } = active.host;
  await active.recheck();
  const slot = await service.slots.reserveWorkflowCapacity(approval.cwd, agentOf(approval), runId);
  if (!slot) return undefined;
  const unlink = active.endWith(slot.signal);
  active.slotToken = slot.token;
  return () => {
    unlink();
    slot.release();
    active.slotToken = undefined;
  };
}

function restoringOf(active: ActiveHandoff): Restoring {
  const { approval, service } = active.host;
  const handoffId = active.entry.id;
  const canRestore = restorerOf(active.host, active.standing.onDevice, handoffId);
  return {
    acquireOwnership: () => service.savedStages.acquireWorkflowOwnership(approval.cwd, handoffId),
    async canRestore(...run) {
      await active.recheck();
      return canRestore(...run);
    },
    async waitForPermission(stage, deadline) {
      // Nobody should be asked to grant children to a stage that could not run.
      modelStepRequest(approval, stage, await endpointsOf(active));
      await waitForGrant(active, stage, deadline);
    },
  };
}
