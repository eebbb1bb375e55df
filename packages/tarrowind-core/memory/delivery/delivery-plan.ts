/** What a delivery is going to do, and what must hold of that before any of it is done. */
import type { DeliveryTarget, HostDeliveryStatus } from '@tarrowind/shared/app-records/memory-sync.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';

export interface WriteOp {
  op: 'upsert_section' | 'write_owned';
  target: DeliveryTarget;
  content: string;
  serves: SyncedHost[];
}

export interface RemoveOp {
  op: 'remove_section' | 'remove_owned';
  target: DeliveryTarget;
}

export type DeliveryOp = WriteOp | RemoveOp;

export interface DeliveryPlan {
  ferylRoot: string;
  paid: boolean;
  agentsMdDelivery: boolean;
  overridePresent: boolean;
  hosts: HostDeliveryStatus[];
  /** The writes come first, so that no agent is without an index in between. */
  ops: DeliveryOp[];
  /** What the plan writes and Git is to ignore: AGENTS.md only while that is ours alone. */
  excludePaths: string[];
}

export class FerylDeliveryInvariantError extends Failure {
  override readonly name = 'FerylDeliveryInvariantError';

  constructor(detail: string) {
    super(UNEXPLAINED, `Feryl delivery invariant violated: ${detail}`);
  }
}

export const isWrite = (op: DeliveryOp): op is WriteOp => 'content' in op;

/** Above all: no agent is given the index twice, and none is said to have it without a file that carries it. */
export function checkDeliveryInvariants(plan: DeliveryPlan, detectedHosts: readonly SyncedHost[]): void {
  const paths = plan.ops.map(({ target }) => target.path);
  const twice = paths.find((path, at) => paths.indexOf(path) !== at);
  if (twice) throw new FerylDeliveryInvariantError(`${twice} is planned twice`);

  for (const host of detectedHosts) {
    const rows = plan.hosts.filter((row) => row.host === host).length;
    if (rows !== 1) throw new FerylDeliveryInvariantError(`${host} has ${rows} status rows`);
  }
  const writes = plan.ops.filter(isWrite);
  for (const { host, status, index } of plan.hosts) {
    const serving = writes.filter(({ serves }) => serves.includes(host));
    if (status !== 'delivered') {
      if (serving.length > 0 || index)
        throw new FerylDeliveryInvariantError(`${host} is ${status} but still has an index`);
    } else if (serving.length !== 1 || serving[0]?.target.path !== index?.path) {
      throw new FerylDeliveryInvariantError(`${host} resolves to ${serving.length} indexes`);
    }
  }
  if (plan.paid && writes.length > 0) throw new FerylDeliveryInvariantError('paid plan writes a Feryl index');
}
