/** The sharing of the owner's chats without a worker: the stand-in agents, a clock, and a service that only listens. */
import { mkdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { onTestFinished } from 'vitest';
import { memoryVault } from '../../../../agent/testing/memory-vault.ts';
import type { TaskDetail } from '../../recent-activity/detail.ts';
import type { ExistingTask, TaskWorkspace } from '../existing-task.ts';
import { ExistingTasks } from '../publish.ts';

export function folderInHome(name: string): string {
  mkdirSync(join(homedir(), name), { recursive: true });
  return realpathSync(join(homedir(), name));
}

export function ownChats() {
  const { codex, claude, cursorAgent } = standInAgents();
  const [log, secrets] = [recordingLogger(), memoryVault()];
  const world = {
    now: Date.now(),
    workspaces: [] as TaskWorkspace[],
    owned: new Set<string>(),
    cursorOffered: true,
    claudeSignedIn: true,
    isPrivate: async () => false,
    /** The service's answer, by the last word of the path. It may throw. */
    answer: (_to: string): Record<string, unknown> | Promise<Record<string, unknown>> => ({ ok: true }),
  };
  const snapshots: ExistingTask[][] = [];
  const details: (TaskDetail & { local_ref: string })[][] = [];
  const tasks = new ExistingTasks({
    log,
    secrets,
    now: () => world.now,
    hostId: () => 'host',
    ownedIds: () => world.owned,
    isPrivate: () => world.isPrivate(),
    cursorOffered: () => world.cursorOffered,
    executable: async () => codex.program,
    claude: async () => ({ executable: claude.program, signedIn: world.claudeSignedIn }),
    cursor: async () => ({ executable: cursorAgent.program, signedIn: true }),
    async post(path, body) {
      const sent = JSON.parse(JSON.stringify(body));
      if (sent.tasks) snapshots.push(sent.tasks);
      else details.push(sent.details);
      return world.answer(path.split('/').at(-1) ?? '');
    },
  });
  onTestFinished(() => tasks.stop());

  const allow = (name: string) => {
    const root = folderInHome(name);
    world.workspaces = [...world.workspaces, { id: name, projectId: `project of ${name}`, root }];
    return root;
  };
  const schedule = () => tasks.schedule(world.workspaces, codex.program);
  /** Lets time go by, and gives the snapshot that was then sent, if one was. */
  const pass = async (afterMs = 30_000) => {
    const before = snapshots.length;
    world.now += afterMs;
    schedule();
    await tasks.settled();
    return snapshots[before];
  };
  const agents = { codex, 'claude-code': claude, cursor: cursorAgent };
  return { tasks, world, agents, log, secrets, snapshots, details, cwd: allow('shop'), allow, schedule, pass };
}
