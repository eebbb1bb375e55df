import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { FolderContents } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { onTestFinished } from 'vitest';
import { ApiClient } from '../../../engine/api/client.ts';
import { ToolRefusal } from '../../run-loop/tool.ts';
import { AgentStore } from '../../store/agent-store.ts';
import { memoryVault } from '../../testing/memory-vault.ts';
import type { CodingAction } from '../action/action-input.ts';
import type { CodingApprovalRequest } from '../action/coding-approvals.ts';
import type { CodingActionOptions } from '../action/coding-host.ts';
import { CodingActionTool } from '../coding-action.ts';
import type { CodingWorkspaceRecord } from '../isolated-worktree.ts';
import type { CodingIdentity } from '../ownership/edit-broker.ts';
import { repositoryWith } from './repository.ts';

/** A real repository, store and broker around the coding tool. Change `user`, `identity` and the files as you go. */
export async function codingRun(files: FolderContents = { 'src/a.js': 'old' }) {
  const standIn = await startStandIn();
  const folder = temporaryFolder();
  const { access_token } = await standIn.grant();
  const api = new ApiClient({ baseUrl: buildSettings.apiBaseUrl, getAccessToken: () => access_token });
  const { id: projectId, account_id: accountId } = await standIn.seed('projects', { name: 'Kiosk' });
  const identity: CodingIdentity = { accountId, projectId, subject: 'sam', captureMode: 'normal', api };
  // `answer` is looked up again at each request, so a test may replace it halfway through. The
  // default agrees to everything.
  const user = { asked: [] as CodingApprovalRequest[], answer: (): boolean => true };
  // Lighter than a copy of Node, and a file of its own that a test may change.
  const runtime = join(folder, 'node');
  // The script hands its arguments on unchanged to the Node that runs the tests, and `exec` puts
  // that Node in the place of the shell, so signals reach it directly. The mode makes it
  // executable.
  writeFileSync(runtime, `#!/bin/sh\nexec '${process.execPath}' "$@"\n`, { mode: 0o700 });
  const stop = new AbortController();
  // Calls that are still under way when the test finishes get the abort through the signal that
  // `act` passes.
  onTestFinished(() => stop.abort());

  const options: CodingActionOptions = {
    repository: repositoryWith(folder, files),
    parentDirectory: join(folder, 'coding-worktrees'),
    runId: 'run',
    store: new AgentStore(join(folder, 'store'), memoryVault(), 'scope'),
    commandRuntime: async () => runtime,
    // A fresh copy per call: a test's change to `identity` shows in the next answer, while a copy
    // given out earlier keeps its old values.
    current: async () => ({ ...identity }),
    // Noted before the answer, so requests that are then declined are in the list too.
    async approve(request) {
      user.asked.push(request);
      return user.answer();
    },
    beforeEffect: async () => {},
    workspace: () => {},
  };

  // A changed run id goes both to the tool and to the context of its calls, which keeps the two in
  // agreement. With `{ runId: 'b' }` the first operation is `b:1`.
  function toolWith(changes: Partial<CodingActionOptions> = {}) {
    const { tool } = new CodingActionTool({ ...options, ...changes });
    const { runId = options.runId } = changes;
    let calls = 0;
    // The counter moves just when no id is given: three calls, the second with the id `x`, become
    // `run:1`, `x` and `run:2`. Each toolWith starts again from 1, so two tools of one run repeat
    // ids unless the test names its own.
    const act = (action: CodingAction, operationId = `${runId}:${++calls}`) =>
      tool.execute(action, { runId, operationId, signal: stop.signal }) as Promise<unknown>;
    /** How it went for the task: "refused" goes back to the model, "failed" ends the task. */
    const outcomeOf = (action: CodingAction, operationId?: string) =>
      act(action, operationId).then(
        () => 'done',
        (error) => `${error instanceof ToolRefusal ? 'refused' : 'failed'}: ${error.message}`,
      );
    async function prepare() {
      const record = (await act({ action: 'prepare' })) as CodingWorkspaceRecord;
      // Reads from disk at each call, so it shows the worktree as the last action left it.
      const textOf = (path: string) => readFileSync(join(record.root, path), 'utf8');
      return { tool, act, outcomeOf, record, root: record.root, textOf };
    }
    return { tool, act, outcomeOf, prepare };
  }

  /** As a command of another task has it. */
  const leaseElsewhere = () =>
    standIn.seed('editLeases', {
      project_id: projectId,
      session_id: 'other',
      path: '**',
      expires_at: Date.now() + 120_000,
    });
  const brokerActions = async () =>
    (await standIn.requests({ path: '/edit-guard' })).map(({ body }) => (body as { action: string }).action);
  // `identity` and `user` are the live objects that the options read, not copies; changes have to
  // be made on them in place.
  return { ...options, standIn, identity, user, runtime, stop, toolWith, leaseElsewhere, brokerActions };
}

/**
 * `before` is the text that the file is believed to hold, and its hash becomes the expected one.
 * With the default files, `edit('src/a.js', 'old', 'new')` fits; null asks for a file that does
 * not exist yet.
 */
export function edit(path: string, before: string | null, content: string): CodingAction {
  return { action: 'edit', path, expectedHash: before === null ? null : sha256Hex(before), content };
}

/**
 * Runs the code through Node's `-e`, so no script file has to be listed with the command.
 */
export function evaluate(code: string): CodingAction {
  return { action: 'command', args: ['-e', code], files: [] };
}
