/*
 * Joins the four groups of answers into one object and puts the same two checks around each of
 * them. What the page sent is checked against `agentTable` before an answer runs, and the answer's
 * result is checked before it goes back.
 */
import { checkPageRequest, checkReply, type Told } from '@tarrowind/shared/agent/exchange.ts';
import { agentAnswers } from './agents.ts';
import { folderAnswers } from './folders.ts';
import type { AgentAnswers, AgentChannelHooks, AgentRequest } from './hooks.ts';
import { modelAnswers } from './models.ts';
import { type AgentTable, agentTable, INVALID } from './table.ts';
import { taskAnswers } from './tasks.ts';

/** The answers to the agent panels, by the names of the bridge's members. Each takes whatever the page sent. */
export type AgentChannels = { [Name in AgentRequest]: (request?: unknown) => Promise<Told<AgentTable[Name]>> };

export function createAgentChannels(hooks: AgentChannelHooks): AgentChannels {
  // The annotation makes a request without an answer a compile error.
  const answers: AgentAnswers = {
    ...folderAnswers(hooks),
    ...agentAnswers(hooks),
    ...taskAnswers(hooks),
    ...modelAnswers(hooks),
  };
  const channel = <Name extends AgentRequest>(name: Name) => [
    name,
    async (request: unknown) => {
      // A wrong request throws here, inside the async function, so the caller sees a rejected
      // promise.
      const taken = checkPageRequest(agentTable[name], request, INVALID);
      return checkReply(agentTable[name], await answers[name](taken), INVALID);
    },
  ];
  return Object.fromEntries((Object.keys(answers) as AgentRequest[]).map(channel));
}
