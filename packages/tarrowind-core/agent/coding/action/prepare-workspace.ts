/** Gives a run its coding folder, once: a new one, or the conversation's earlier one. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { type ToolContext, ToolDeclined } from '../../run-loop/tool.ts';
import { isCommitId, readGitOutput } from '../git.ts';
import {
  type CodingWorkspaceRecord,
  createIsolatedWorktree,
  type IsolatedWorktree,
  planWorktree,
  revalidateWorktree,
  WHAT_HELPS,
} from '../isolated-worktree.ts';
import { prepareApproval } from './coding-approvals.ts';
import type { CodingActionOptions } from './coding-host.ts';

export interface Workspace {
  worktree: IsolatedWorktree;
  record: CodingWorkspaceRecord;
}

/**
 * "creating" is stored before the folder is made and "ready" once it is known. A run that stops in
 * between leaves "creating", which reopenWorkspace declines.
 */
type Receipt = { state: 'creating' } | ({ state: 'ready' } & CodingWorkspaceRecord);

const NEEDS_REVIEW = `A previous coding workspace needs review; it will not be recreated. ${WHAT_HELPS}`;

/**
 * The folder that this same run was given before it was interrupted, if it is still as it was left. The user has
 * allowed it already, and the journal answers the model's "prepare" without coming here.
 */
export async function reopenWorkspace(host: CodingActionOptions): Promise<Workspace | undefined> {
  const receipt = await host.store.read<Receipt>(receiptKeyOf(host));
  if (!receipt) return undefined;
  if (receipt.state !== 'ready') throw new ToolDeclined(NEEDS_REVIEW);
  // Drops the state, so that the result is a plain record like the one that prepareWorkspace
  // returns.
  const { state: _, ...record } = receipt;
  if (record.repository !== (await repositoryRoot(host.repository))) {
    throw new ToolDeclined('Previous coding project changed.');
  }
  // Whatever the check finds, the model gets one refusal that says the folder will not be
  // recreated, since the user may have work in it.
  const worktree = await revalidateWorktree({ ...record, runId: host.runId }).catch(() => {
    throw new ToolDeclined(NEEDS_REVIEW);
  });
  await host.current();
  return { worktree, record };
}

export async function prepareWorkspace(
  host: CodingActionOptions,
  { operationId, signal }: ToolContext,
): Promise<Workspace> {
  const reopened = await reopenWorkspace(host);
  if (reopened) return reopened;
  const { store, runId, previous, parentDirectory } = host;
  const receiptKey = receiptKeyOf(host);
  const repository = await repositoryRoot(host.repository);
  if (previous && previous.repository !== repository) throw new ToolDeclined('Previous coding project changed.');
  // A continued folder keeps its first starting commit even if HEAD has moved since. If Git finds
  // no commit, the empty string fails isCommitId and the call is declined.
  const baseCommit =
    previous?.baseCommit ??
    (await readGitOutput(repository, ['rev-parse', '--verify', 'HEAD^{commit}']).catch(() => ''));
  if (!isCommitId(baseCommit)) throw new ToolDeclined('Committed base unavailable.');
  // Users commit or remove an earlier task's folder, and not every repository takes a new one. Found before the receipt,
  // that leaves nothing uncertain.
  const order = { runId, repository, parentDirectory, baseRef: baseCommit };
  await (previous ? revalidateWorktree({ ...previous, runId }) : planWorktree(order)).catch((error) => {
    throw new ToolDeclined(errorMessage(error));
  });
  if (!(await host.approve(prepareApproval(operationId, repository, baseCommit, previous)))) {
    throw new ToolDeclined('Coding permission was not granted.');
  }

  await host.beforeEffect(operationId);
  await host.current();
  signal.throwIfAborted();
  // Written before the folder is made: if the next step fails, the receipt stops a later attempt
  // from making a second one.
  await store.write(receiptKey, { state: 'creating', repository, baseCommit, operationId });
  // The earlier folder is checked again, as it may have changed while the user was deciding.
  const worktree = previous ? await revalidateWorktree({ ...previous, runId }) : await createIsolatedWorktree(order);
  const record = { root: worktree.root, repository, branch: worktree.branch, baseCommit };
  await store.write(receiptKey, { state: 'ready', ...record });
  // The host gets a copy, so changing it does not alter the record returned below.
  await host.workspace({ ...record });
  // Making the folder takes time, so identity and stop signal are checked again. The receipt is
  // already "ready" by now, so a failure here loses nothing: the same run can reopen the folder.
  await host.current();
  signal.throwIfAborted();
  return { worktree, record };
}

function receiptKeyOf({ runId }: CodingActionOptions): string {
  return `coding-workspace:${runId}`;
}

async function repositoryRoot(folder: string): Promise<string> {
  const real = await realpath(folder).catch(() => undefined);
  const top = await readGitOutput(folder, ['rev-parse', '--show-toplevel']).catch(() => undefined);
  // Separates a folder without a repository from one whose .git exists but which Git will not
  // open, because the remedy differs.
  if (real && top === undefined && (await linkStatus(join(real, '.git')))) {
    throw new ToolDeclined('Git does not open this repository. Run “git status” in it to see why.');
  }
  // Both sides are resolved, so reaching the root through a symbolic link is accepted, while a
  // subfolder such as src differs from the top and is declined.
  if (!real || !top || real !== (await realpath(top))) throw new ToolDeclined('Select the repository root.');
  return real;
}
