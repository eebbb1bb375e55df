/** What the user is shown before a folder is made, a file is changed or a command is run. */
import { inReadingOrder } from '../../reading-order.ts';
import type { CodingWorkspaceRecord } from '../isolated-worktree.ts';
import type { FileEdit } from '../ownership/edit-lease.ts';
import type { ReviewedCommand } from '../ownership/reviewed-command.ts';

export interface CodingApprovalRequest {
  operationId: string;
  kind: 'prepare' | 'command' | 'edit';
  summary: string;
  detail: string;
}

/**
 * Both wordings turn on the same test of previous, so summary and detail agree on whether a folder
 * is continued or made. prepareWorkspace shows this after its own checks and before it writes a
 * receipt, so a "no" leaves nothing to undo.
 */
export function prepareApproval(
  operationId: string,
  repository: string,
  baseCommit: string,
  previous: CodingWorkspaceRecord | undefined,
): CodingApprovalRequest {
  const changes = previous
    ? `Continue in ${previous.root}, preserving the previous task’s changes.`
    : 'Uncommitted changes will not be copied.';
  return {
    operationId,
    kind: 'prepare',
    summary: previous
      ? 'Continue editing this conversation’s separate folder'
      : 'Create a separate folder for this task’s file edits',
    detail: `Repository: ${repository}\nStarting commit: ${baseCommit}\n${changes} Original files remain in place. Each edit requires a separate approval.`,
  };
}

export function editApproval(operationId: string, root: string, edit: FileEdit): CodingApprovalRequest {
  return {
    operationId,
    kind: 'edit',
    summary: inReadingOrder(`Edit ${edit.path} in the separate task folder`),
    detail: inReadingOrder(JSON.stringify({ root, ...edit }, null, 2)),
  };
}

export function commandApproval(operationId: string, command: ReviewedCommand): CodingApprovalRequest {
  const warning =
    'This command runs with this computer’s normal file permissions and can access files outside this folder. It is not an OS sandbox. Provider keys and your shell profile are not inherited. It stops after two minutes; this limit applies to this command, not the whole task.';
  // The blank line parts the warning from the command. JSON.stringify writes line breaks within
  // strings as \n, so splitting the detail at the first blank line yields the whole command as
  // JSON, provided that the warning itself gets no blank line.
  return {
    operationId,
    kind: 'command',
    summary: 'Run this Node command in the separate task folder',
    detail: `${warning}\n\n${inReadingOrder(JSON.stringify(command, null, 2))}`,
  };
}
