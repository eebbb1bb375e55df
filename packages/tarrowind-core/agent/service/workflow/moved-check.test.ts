/*
 * Runs real tasks through a started service and asks it where a workflow's check command should
 * run. One task that changes nothing shows the command coming back as it was, and a second that
 * writes a file shows it moved into the coding folder. The refusals follow, each made from the
 * valid command with one part altered. The steps share one run, so their order matters.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { git, runtimeIn } from '../../coding/testing/repository.ts';
import { startModelAgent } from '../testing/start-model-agent.ts';

/**
 * The digests are made from short words and not from real files. That suffices because the command
 * is only compared here, never run.
 */
function testOf(cwd: string, path: string): CheckCommand {
  return {
    id: '5b0c7c0e-3f0a-4c57-9d3e-0a1b2c3d4e5f',
    check: 'The tests pass.',
    cwd,
    executable: process.execPath,
    executableSha256: sha256Hex('node'),
    args: ['--test', path],
    files: [{ path, sha256: sha256Hex('test') }],
    timeoutMs: 1000,
    maxOutputBytes: 100,
  };
}

test.skipIf(process.platform === 'win32')(
  'a check follows a completed task into its coding folder, and only as one reviewed test file',
  async () => {
    const runtime = runtimeIn(temporaryFolder());
    const host = await startModelAgent({ settings: { commandRuntime: async () => runtime } });
    const { service, cwd, startTask, ended, answer } = host;
    host.commit({ 'a.md': 'a' });
    const agent = await host.agentPlaying();
    const command = testOf(cwd, join(cwd, 'tests', 'sum.test.js'));

    const talk = await ended(await startTask(agent, 'say: done'));
    // A task that only talks has no coding folder, so the command must come back unchanged.
    expect(await service.workflowCheckCommand(talk.id, cwd, agent.id, command)).toEqual(command);

    const runId = await startTask(agent, 'write: b.md = b');
    const moved = (given = command, agentId = agent.id) => service.workflowCheckCommand(runId, cwd, agentId, given);
    await answer(runId, 'allow');
    // After the first approval the task is still waiting for another, so it is not completed and
    // its check is refused.
    await expect(moved()).rejects.toThrow('check task requires review');
    await answer(runId, 'allow');
    const { root } = (await ended(runId)).codingWorkspace!;
    expect(await moved()).toEqual(testOf(root, join(root, 'tests', 'sum.test.js')));

    await expect(moved(command, randomUUID())).rejects.toThrow('check task requires review');
    // Each row overrides only the members that it names. The last three pass the command's shape
    // and fail on the path: the folder itself, a climb out of it, and a sibling whose name merely
    // begins with the same text.
    const other = testOf(cwd, join(cwd, 'other.js'));
    const refused: [Partial<CheckCommand>, string][] = [
      [{ cwd: root }, 'check task requires review'],
      [{ args: [...command.args, '--watch'] }, 'cannot move'],
      [{ args: command.args.with(0, '--eval') }, 'cannot move'],
      [{ args: other.args }, 'cannot move'],
      [{ files: [...command.files, ...other.files] }, 'cannot move'],
      [testOf(cwd, cwd), 'check file requires review'],
      [testOf(cwd, `${cwd}/../sum.test.js`), 'check file requires review'],
      [testOf(cwd, `${cwd}2/sum.test.js`), 'check file requires review'],
    ];
    for (const [changes, why] of refused) await expect(moved({ ...command, ...changes })).rejects.toThrow(why);

    // This comes last because it leaves the worktree on another branch, after which every move for
    // this run would be refused.
    git(root, 'switch', '--create', 'elsewhere');
    await expect(moved()).rejects.toThrow('Previous coding folder changed');
  },
);
