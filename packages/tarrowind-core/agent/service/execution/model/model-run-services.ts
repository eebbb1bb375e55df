import type { Ground } from '../../access/ground.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import type { ModelConnections } from '../../connections/model-connections.ts';
import type { RunContext } from '../../context/create-run-context.ts';
import type { RunCredit } from '../../records/run-credit.ts';
import type { RunRecords } from '../../records/run-records.ts';
import type { TaskApprovals } from '../../records/task-approvals.ts';
import type { UsageReceipts } from '../../records/usage-receipts.ts';

/** What running a model takes from the rest of the service. */
export interface ModelRunServices {
  ground: Pick<Ground, 'log' | 'directory'>;
  authority: LiveAuthority;
  records: RunRecords;
  receipts: UsageReceipts;
  taskApprovals: TaskApprovals;
  connections: Pick<ModelConnections, 'endpoint' | 'keys'>;
  credit: RunCredit;
  context: RunContext;
  /** The program of the included runtime. While it fails, a model can edit but run nothing. */
  commandRuntime(): Promise<string>;
}
