import { listActiveTasks } from './active-tasks.ts';
import { agentChannels } from './agents.ts';
import { folderChannels } from './folders.ts';
import type { AgentChannelHooks } from './hooks.ts';
import { modelChannels } from './models.ts';
import { taskChannels } from './tasks.ts';

/** The answers to the agent panels, by the names of the bridge's members. Each takes whatever the page sent. */
export function createAgentChannels(hooks: AgentChannelHooks) {
  return {
    ...folderChannels(hooks),
    ...agentChannels(hooks),
    ...taskChannels(hooks),
    ...modelChannels(hooks),
    activeTasks: async () => ({ tasks: await listActiveTasks(hooks) }),
  };
}
