/** What a coding run costs the event loop that also answers the user's prompts. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { CodingActionTool } from '@tarrowind/core/agent/coding/coding-action.ts';
import type { CodingWorkspaceRecord } from '@tarrowind/core/agent/coding/isolated-worktree.ts';
import { repositoryWith, runtimeIn } from '@tarrowind/core/agent/coding/testing/repository.ts';
import { snapshotWorktree } from '@tarrowind/core/agent/coding/worktree-changes.ts';
import { AgentStore } from '@tarrowind/core/agent/store/agent-store.ts';
import { memoryVault } from '@tarrowind/core/agent/testing/memory-vault.ts';
import { ApiClient } from '@tarrowind/core/engine/api/client.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns } from '../measuring/samples.ts';
import { longestStall } from '../measuring/stalls.ts';
import { withStandIn } from '../with-stand-in.ts';

/**
 * One tool and one prepared worktree serve all the figures. The order matters: the edit and the
 * command are measured while the worktree is still small, and the search and the comparison after
 * it has been filled.
 */
export function measure(): Promise<Figure[]> {
  return withStandIn(async (standIn) => {
    const act = await codingTool(standIn);
    const { root } = (await act({ action: 'prepare' })) as CodingWorkspaceRecord;
    // The longest stall in half a second of doing nothing, which shows how much of a figure is the
    // loop's own unrest.
    const reference = { name: 'at rest', value: await longestStall(() => sleep(500)) };
    const stallOf = async (name: string, work: () => Promise<unknown>): Promise<Figure> => ({
      name: `longest stall of ${name}`,
      runsMs: await fiveRuns(() => longestStall(work)),
      reference,
      aim: { ms: 25 },
    });

    // Gives each edit a path of its own (0.js, 1.js and so on), so that none meets a file that an
    // earlier run wrote.
    let edits = 0;
    const changes = [
      await stallOf('an edit', () => act({ action: 'edit', path: `${edits++}.js`, expectedHash: null, content: '' })),
      await stallOf('a command', () => act({ action: 'command', args: ['--version'], files: [] })),
    ];
    // 19 folders of 1000 files make the 19,000 of the last figure. The 40 letters in each name are
    // there for the glob below, which finds plenty of places for its stars.
    for (let folder = 0; folder < 19; folder++) {
      mkdirSync(join(root, `${folder}`));
      for (let file = 0; file < 1000; file++) writeFileSync(join(root, `${folder}`, `${'a'.repeat(40)}${file}`), '');
    }
    // The glob asks for twenty times an "a" and then a "b", which none of the names just written
    // contains. A matcher that backtracks would try a vast number of ways to share out the 40
    // letters before it gave up. In the comparison, taking the snapshot and calling the function
    // it returns both fall within the watched work.
    return [
      ...changes,
      await stallOf('a search with a hostile glob', () => act({ action: 'search', glob: `${'*a'.repeat(20)}*b` })),
      await stallOf('comparing 19,000 files', async () => (await snapshotWorktree(root))!()),
    ];
  });
}

/**
 * Builds the tool on a real store and a repository in the home folder, with an approval that is
 * always given and hooks that do nothing, so no stall comes from waiting for a person.
 */
async function codingTool(standIn: StandInControl) {
  const { access_token } = await standIn.grant();
  const { id: projectId, account_id: accountId } = await standIn.seed('projects', { name: 'Kiosk' });
  const api = new ApiClient({ baseUrl: buildSettings.apiBaseUrl, getAccessToken: () => access_token });
  const runtime = runtimeIn(homedir());
  const { tool } = new CodingActionTool({
    repository: repositoryWith(homedir(), {}),
    parentDirectory: join(homedir(), 'coding-worktrees'),
    runId: 'run',
    store: new AgentStore(join(homedir(), 'store'), memoryVault(), 'scope'),
    commandRuntime: async () => runtime,
    current: async () => ({ accountId, projectId, subject: 'sam', captureMode: 'normal', api }),
    approve: async () => true,
    beforeEffect: async () => {},
    workspace: () => {},
  });
  // Numbers the operations from 0, so that no two calls share an operationId within the one run.
  let calls = 0;
  const { signal } = new AbortController();
  return async (action: Parameters<typeof tool.execute>[0]) =>
    tool.execute(action, { runId: 'run', operationId: `${calls++}`, signal });
}
