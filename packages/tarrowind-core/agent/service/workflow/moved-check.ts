/*
 * Decides in which folder a stage's check runs, and rewrites the command to match. The run must be
 * completed, belong to the given agent and have used no CLI. If it has a coding workspace, that is
 * revalidated, and the single test file is mapped to the same relative place inside it.
 */
import { isAbsolute, join, relative, sep } from 'node:path';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { revalidateWorktree } from '../../coding/isolated-worktree.ts';
import type { RunRecords } from '../records/run-records.ts';

/** A stage's check, moved into the worktree where the model made its changes: in the user's checkout it would prove nothing. */
export async function workflowCheckCommand(
  records: RunRecords,
  runId: string,
  cwd: string,
  agentId: string,
  given: CheckCommand,
): Promise<CheckCommand> {
  // Copied before the first await, so that a caller who changes the command meanwhile cannot alter
  // what was checked.
  const command = structuredClone(given);
  const run = await records.authorizedRun(runId, cwd);
  await run.persistence;
  if (
    run.snapshot.state !== 'completed' ||
    run.localAgent?.definition.id !== agentId ||
    run.cli ||
    command.cwd !== run.cwd
  ) {
    throw new Error('Workflow check task requires review');
  }
  const workspace = run.snapshot.codingWorkspace;
  if (!workspace) return command;

  const [modelRunId, ...otherRuns] = run.childIds;
  if (workspace.repository !== run.cwd || !modelRunId || otherRuns.length > 0)
    throw new Error('Workflow check folder requires review');
  const { root } = await revalidateWorktree({ ...workspace, runId: modelRunId });

  const [file, ...otherFiles] = command.files;
  const [option, path, ...otherArgs] = command.args;
  if (!file || option !== '--test' || file.path !== path || otherFiles.length + otherArgs.length > 0) {
    throw new Error('Workflow check command cannot move to the coding folder');
  }
  // For a run in /a, the file /a/tests/x.js gives tests/x.js and passes, while /a2/x.js gives
  // ../a2/x.js and is refused. Another drive on Windows gives an absolute path.
  const inside = relative(run.cwd, file.path);
  if (inside === '' || inside.split(sep)[0] === '..' || isAbsolute(inside))
    throw new Error('Workflow check file requires review');
  await records.authorizedRun(runId, cwd);
  const moved = join(root, inside);
  return { ...command, cwd: root, args: ['--test', moved], files: [{ ...file, path: moved }] };
}
