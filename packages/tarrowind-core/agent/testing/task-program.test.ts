import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { FILES_TO_FIX } from '@tarrowind/stand-ins/models/plays/fixes-a-file.ts';
import { PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test } from 'vitest';
import { repositoryWith, runtimeIn } from '../coding/testing/repository.ts';
import type { TaskLine, TaskOrder } from './task-program.ts';

/** All that a new worktree may add to the user's repository. */
const OF_THE_WORKTREE = /^\.git\/(worktrees|(logs\/)?refs\/heads\/codex)/;

async function codingTask(play: string, protocol: WireProtocol, task = 'Mend the sum.') {
  const [standIn, models] = [await startStandIn(), await startModels()];
  const folder = temporaryFolder();
  const project = await standIn.seed('projects', { name: 'Kiosk' });
  const order: TaskOrder = {
    runId: 'run',
    task,
    repository: repositoryWith(folder, FILES_TO_FIX),
    directory: join(folder, 'agent'),
    storeKey: randomBytes(32).toString('base64'),
    model: models.model(play, protocol),
    baseUrl: models.endpoint(protocol).baseUrl,
    runtime: runtimeIn(folder),
    allowed: ['prepare', 'edit', 'command'],
    login: { accountId: project.account_id, projectId: project.id, accessToken: (await standIn.grant()).access_token },
  };

  function start() {
    const program = join(import.meta.dirname, 'task-program.ts');
    const child = spawn(process.execPath, [program, JSON.stringify(order)], { stdio: ['ignore', 'pipe', 'inherit'] });
    const lines: TaskLine[] = [];
    createInterface(child.stdout).on('line', (line) => lines.push(JSON.parse(line)));
    const closed = once(child, 'close');
    const kill = async () => void (child.kill('SIGKILL') && (await closed));
    onTestFinished(kill);
    return { lines, kill, result: () => closed.then(() => lines.find((line) => 'result' in line)?.result) };
  }
  const inWorktree = (name: string) => globSync(join(order.directory, 'coding-worktrees', '*', name))[0];
  return { ...order, standIn, models, start, inWorktree };
}

describe.skipIf(process.platform === 'win32')('a coding task', () => {
  test.each(PROTOCOLS)('mends a file over %s, and does nothing twice when it is run again', async (protocol) => {
    const { standIn, models, repository, start, inWorktree } = await codingTask('fixes-a-file', protocol);
    const checkout = pictureOf(repository, OF_THE_WORKTREE);
    const result = await start().result();

    expect(result).toMatchObject({ status: 'completed', text: 'Fixed; the test passes.', turns: 5 });
    expect(readFileSync(inWorktree('sum.js')!, 'utf8')).toBe('exports.sum = (a, b) => a + b;\n');
    expect(pictureOf(repository, OF_THE_WORKTREE)).toEqual(checkout);
    const completed = { result_hash: expect.any(String), released: true };
    expect(await standIn.read('editLeases')).toMatchObject([
      { path: 'sum.js', ...completed },
      { path: '**', ...completed },
    ]);

    await standIn.clearRequests();
    expect(await start().result()).toEqual(result);
    // No command runs without its lease.
    expect([models.requests.length, await standIn.requests()]).toEqual([5, []]);
  });

  test('killed while text streams, it does not pay for that turn again', async () => {
    const { models, start } = await codingTask('follows-the-task', 'anthropic-messages', 'say: Begun\nwait: 600');
    const doomed = start();
    await expect.poll(() => doomed.lines).toEqual([{ text: 'Begun' }]);
    await doomed.kill();

    expect(await start().result()).toMatchObject({
      status: 'needs_attention',
      reason: 'A previous invocation is unconfirmed. Reconcile it before resuming this run.',
    });
    expect(models.requests).toHaveLength(1);
  });

  test('killed during a command, it ends that command and does not run it again', async () => {
    const code = "fs.appendFileSync('starts', process.pid + ' '); setInterval(() => {}, 1000)";
    const task = await codingTask('follows-the-task', 'openai-responses', `run: node -e "${code}"`);
    const starts = () => (task.inWorktree('starts') ? readFileSync(task.inWorktree('starts')!, 'utf8') : '');
    const doomed = task.start();
    await expect.poll(starts).toMatch(/^\d+ $/);
    const pid = Number(starts());
    await expect.poll(() => globSync(join(task.directory, 'coding-worktrees', `process-${pid}.json`))).toHaveLength(1);
    await doomed.kill();

    expect(await task.start().result()).toMatchObject({
      status: 'needs_attention',
      reason: 'A previous tool operation is unconfirmed. It will not be replayed.',
    });
    expect([starts(), task.models.requests.length]).toEqual([`${pid} `, 2]);
    await expect.poll(() => processStart(pid)).toBeUndefined();
  });
});
