/** A stage is a run with its one handoff, the executor that it is for, and that executor's device. */
import { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import type { Store } from '../data/store.ts';
import type { NewRow, Row } from '../data/tables.ts';
import { type Call, found } from '../http/route.ts';
import type { Service } from '../service.ts';
import { isAhead, need } from './rules.ts';

export interface Stage {
  handoff: Row<'handoffs'>;
  run: Row<'runs'>;
  executor: Row<'executors'>;
  device: Row<'devices'>;
}

export interface ExecutorCall extends Call, Service {
  credential: Row<'credentials'>;
}

/** About a stage that is the caller's own. */
export interface StageCall extends ExecutorCall {
  stage: Stage;
}

export function stageOf(store: Store, handoffId: string): Stage {
  const handoff = found(store.get('handoffs', handoffId), 'handoff');
  const executor = found(store.get('executors', handoff.executor_id), 'executor');
  const run = found(store.get('runs', handoff.run_id), 'run');
  return { handoff, run, executor, device: found(store.get('devices', executor.node_id), 'device') };
}

export function stagesWhere(store: Store, where: Partial<Row<'handoffs'>>): Stage[] {
  return store.list('handoffs', where).map(({ id }) => stageOf(store, id));
}

export function startStage(store: Store, handoff: NewRow<'handoffs'>): Row<'handoffs'> {
  const { account_id, project_id } = found(store.get('executors', handoff.executor_id), 'executor');
  need(
    !store.get('runs', handoff.run_id) && !store.get('handoffs', handoff.id ?? ''),
    'this stage was started already',
  );
  return store.transaction(() => {
    store.put('runs', { id: handoff.run_id, account_id, project_id });
    return store.put('handoffs', handoff);
  });
}

/** Its children end with it. One that has ended stays as it is. */
export function endRun(store: Store, runId: string, status: 'completed' | 'failed' | 'cancelled'): Row<'runs'> {
  const run = found(store.get('runs', runId), 'run');
  if (run.status !== 'running') return run;
  for (const { id: parent_handoff_id } of store.list('handoffs', { run_id: runId })) {
    for (const table of ['grantedChildren', 'reviewedChildren'] as const) {
      for (const { handoff_id } of store.list(table, { parent_handoff_id })) {
        if (handoff_id) endRun(store, stageOf(store, handoff_id).run.id, 'cancelled');
      }
    }
  }
  return store.put('runs', { ...run, status });
}

/** Whether it waits for its result. A granted child does so only while its permission lasts. */
export function isOpen(store: Store, { handoff, run }: Stage): boolean {
  if (run.status !== 'running' || handoff.input === null) return false;
  const claim = handoff.native_grant_child;
  if (!claim) return true;
  return isLive(store.get('childGrants', claim.grant_id)) && !store.get('childPolicies', claim.policy.id)?.revoked_at;
}

export function isLive(grant: Row<'childGrants'> | undefined): boolean {
  return grant?.revoked_at === null && isAhead(grant.expires_at);
}

export function isLeased(store: Store, stage: Stage): boolean {
  return isOpen(store, stage) && isAhead(stage.handoff.lease_until);
}

export function needLease({ store, stage }: StageCall, leaseId: string): void {
  need(stage.handoff.lease_id === leaseId, 'that is not the lease of this handoff');
  need(isLeased(store, stage), 'the lease or its run has ended');
}

/** Its sender is the device that asked for the stage, and that reviews its children. */
export function inputEnvelopeOf({ input }: Row<'handoffs'>): DeviceEnvelope {
  return DeviceEnvelope.parse(input?.native_envelope);
}
