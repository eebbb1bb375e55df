import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { type AgentSetup, startAgent } from '../../../testing/start-agent.ts';

/** The service with one saved agent, whose CLI is a stand-in. */
export async function startCliAgent(
  provider: CodingCliId,
  members: Partial<LocalAgentDefinition> = {},
  setup: AgentSetup = {},
) {
  const { codex, claude, cursorAgent } = standInAgents();
  const cli = { codex, 'claude-code': claude, cursor: cursorAgent }[provider];
  const started = await startAgent(setup);
  const agent = await started.saveCliAgent(provider, members);
  const start = (...steps: string[]) => started.startTask(agent, steps.join('\n'));
  /** The processes that were given a task, unlike those that were only probed. */
  const taskPids = () => [
    ...new Set(cli.log().flatMap((line) => (JSON.stringify(line.detail).includes('User task:') ? line.pid : []))),
  ];
  return {
    ...started,
    cli,
    agent,
    start,
    taskPids,
    perform: async (...steps: string[]) => started.ended(await start(...steps)),
    /** Resolves when the task has said its first word, and gone on to the given steps. */
    async atWork(...steps: string[]) {
      const runId = await start('say: Begun.', ...steps);
      await started.statusWhen(runId, ({ text }) => text);
      return runId;
    },
  };
}
