/*
 * Gathers running tasks across folders by asking each for its agents, all at once, and flattens
 * their active tasks into one capped list. A failing folder adds nothing, but a failure to list
 * the folders themselves reaches the caller.
 */
import { isAbsolute } from 'node:path';
import type { ActiveTaskEntry } from '@tarrowind/shared/agent/views/agents.ts';
import type { AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { listAgents } from './agents.ts';
import type { AgentChannelHooks } from './hooks.ts';

const MAX_FOLDERS = 24;
const MAX_TASKS = 32;

type Hooks = Pick<AgentChannelHooks, 'workspaces' | 'call'>;

/** The tasks that run in any linked folder, those that wait for the user first. A folder that fails is left out. */
export async function listActiveTasks(hooks: Hooks): Promise<ActiveTaskEntry[]> {
  // Filtered before the cut, so unusable folders take none of the 24 places.
  const folders = (await hooks.workspaces())
    .filter(({ root, project_id, root_exists }) => project_id && root_exists && isAbsolute(root))
    .slice(0, MAX_FOLDERS);
  const tasks = await Promise.all(folders.map((folder) => tasksIn(hooks, folder).catch(() => [])));
  // The sort is stable, so ties keep their folder order. Cutting afterwards means running tasks
  // are dropped before waiting ones.
  return tasks
    .flat()
    .sort((a, b) => Number(b.awaitingApproval) - Number(a.awaitingApproval))
    .slice(0, MAX_TASKS);
}

async function tasksIn(hooks: Hooks, { root, project_name }: AgentWorkspace): Promise<ActiveTaskEntry[]> {
  const { agents } = await listAgents(hooks, root);
  // A missing awaitingApproval becomes false here, as undefined would turn the sort's subtraction
  // into NaN.
  return agents.flatMap((agent) =>
    agent.activeTasks.map(({ runId, label, awaitingApproval = false }) => ({
      cwd: root,
      ...(project_name?.trim() && { projectName: firstUnits(project_name, 200) }),
      agentId: agent.id,
      agentName: agent.name,
      runId,
      ...(label && { label }),
      awaitingApproval,
      cli: agent.execution !== undefined,
    })),
  );
}
