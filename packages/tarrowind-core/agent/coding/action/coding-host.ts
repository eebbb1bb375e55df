import type { CodingWorkspaceRecord } from '../isolated-worktree.ts';
import type { LeaseHost } from '../ownership/command-lease.ts';
import type { CodingIdentity } from '../ownership/edit-broker.ts';
import type { CodingApprovalRequest } from './coding-approvals.ts';

/** What the coding tool needs of the run that it serves. */
export interface CodingActionOptions extends LeaseHost {
  /** The run's working folder, which must be the root of a repository. */
  repository: string;
  /** Where worktrees are made, and running commands are noted. */
  parentDirectory: string;
  /** The folder of the conversation's earlier run. */
  previous?: CodingWorkspaceRecord | undefined;
  /** The path of the included runtime; fails when that is not ready. Without it, no commands are offered. */
  commandRuntime?: (() => Promise<string>) | undefined;
  /** Fails when the run may not go on. */
  current(): Promise<CodingIdentity>;
  approve(request: CodingApprovalRequest): Promise<boolean>;
  /** Fails unless the operation belongs to an admitted model call of the run. */
  beforeEffect(operationId: string): Promise<unknown>;
  /** Is told the folder once it is ready. */
  workspace(record: CodingWorkspaceRecord): unknown;
}
