/** The requests of the agent panels. While the preview is off they are answered here, and no more is loaded. */

import type { AgentChannels } from '@tarrowind/core/agent/service/requests/channels.ts';
import { agentRequests } from '@tarrowind/core/agent/service/requests/request-names.ts';
import { agentCodeOf } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { Passing } from '@tarrowind/shared/agent/exchange.ts';
import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { withoutRepeats } from '@tarrowind/shared/logging/without-repeats.ts';
import { agent } from '../../../windows/bridge/areas/agent.ts';
import type { Answers } from '../../../windows/bridge/define.ts';
import type { Route } from '../../gate/handler.ts';
import { refuse } from '../../gate/refusal.ts';
import type { Shell } from '../../shell.ts';
import { isValidProjectFolder } from '../../stores/workspace-preferences.ts';
import { agentWorkspaces } from './workspaces.ts';

type Name = keyof typeof agent;
type AnswersWhileOff = { [N in Name]?: (request: unknown) => Promise<Answers<typeof agent>[N]> };

export function answerAgents(shell: Shell): Route[] {
  const log = withoutRepeats(shell.log);
  const isOn = () => shell.engine?.services.agent !== undefined;
  const always = { available: async () => ({ available: isOn() }), workspaces: () => agentWorkspaces(shell) };
  const whileOff: AnswersWhileOff = { ...always, readiness: readinessWhileOff };
  let whileOn: ReturnType<typeof loadChannels> | undefined;

  async function answer(name: Name, request: unknown): Promise<unknown> {
    if (!isOn())
      return whileOff[name]?.(request) ?? Promise.reject(new Failure(UNEXPLAINED, 'The agent preview is off.'));
    if (name === 'available' || name === 'workspaces') return always[name]();
    whileOn ??= loadChannels(shell);
    return (await whileOn)[name](request);
  }

  return (Object.keys(agent) as Name[]).map((name) => [
    agent[name].channel,
    {
      from: 'manager',
      takes: (agentRequests[name] as Passing).values?.length ?? 1,
      run: ([request]) =>
        answer(name, request).catch((error) => {
          // The router logs only the sentence that replaces it.
          log.warn(`agent request ${name} was refused: ${redactForLog(error)}`);
          refuse(sentenceFor(error));
        }),
    },
  ]);
}

/** The service's code first: the channels share much of it, and it is loaded with rests. */
async function loadChannels(shell: Shell): Promise<AgentChannels> {
  const { loadServiceCode } = await import('@tarrowind/core/agent/service/load-in-steps.ts');
  await loadServiceCode();
  return (await import('./channels.ts')).agentChannels(shell);
}

async function readinessWhileOff(request: unknown): Promise<AgentReadiness> {
  if (!isRecord(request) || !isValidProjectFolder(request.cwd)) refuse('Invalid local agent metadata');
  return { state: 'unavailable', message: 'Enable Vextal Agent preview in Settings first.' };
}

/** A page never gets a failure's own words: only the sentence of a code that it can act on, or the general one. */
function sentenceFor(error: unknown): string {
  const code = agentCodeOf(error);
  return code
    ? `${agentCodeMessages[code]} [${code}]`
    : 'Agent request unavailable. Check your workspace, model settings and limits.';
}
