/** Saved agents, and the coding CLIs that they run on. */

import { plainText } from '@tarrowind/shared/agent/fields.ts';
import type { CliRuntime, LocalAgentDefinition, LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import { closed, list, open, Uuid, unique } from '@tarrowind/shared/contracts/fields.ts';
import { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { z } from 'zod';
import { AgentList, AgentToSave, checked, Folder, FolderRequest, SavedAgent } from './checks.ts';
import { withCreditConsent } from './credit.ts';
import type { AgentChannelHooks } from './hooks.ts';

/**
 * The panels' own requests are closed records, checked before anything reaches a hook, so a
 * request with an unknown key fails before a dialog opens or the service is called.
 */
const CliRequest = closed({ cwd: Folder, provider: CliProvider });
const RuntimesRequest = closed({ cwd: Folder, recheck: CliProvider.exactOptional() });
const SaveRequest = closed({ cwd: Folder, agent: AgentToSave });

const Features = open({ features: list(open({ id: Uuid, title: plainText(1000) }), 0, 100) });
const Models = open({
  models: list(open({ id: plainText(200), label: plainText(200), efforts: list(plainText(30), 0, 20) }), 0, 500),
});
const CliStatus = open({
  provider: CliProvider,
  state: z.enum(['ready', 'missing', 'sign-in-required', 'unavailable']),
  message: plainText(500),
});
/**
 * One entry for each provider at most: a second status for the same provider fails the whole
 * answer instead of leaving the panel to choose between them.
 */
const Runtimes = open({ runtimes: unique(list(CliStatus, 0, 3), ({ provider }) => provider, 'must be distinct') });
const Saved = open({ saved: z.literal(true), agent: SavedAgent });

/**
 * A platform that is absent here, such as linux, gets 'limited' from the fallback in
 * localRuntimes.
 */
const SUPPORT: Partial<Record<NodeJS.Platform, CliRuntime['support']>> = { darwin: 'supported', win32: 'unsupported' };

export function agentChannels(hooks: AgentChannelHooks) {
  return {
    localAgents: async (request: unknown) => listAgents(hooks, checked(FolderRequest, request).cwd),
    localFeatures: async (request: unknown) =>
      checked(Features, await hooks.call('agent.local.features', checked(FolderRequest, request))),
    localModels: async (request: unknown) =>
      checked(Models, await hooks.call('agent.local.models', checked(CliRequest, request))),
    async localRuntimes(request: unknown) {
      const answer = await hooks.call('agent.local.runtimes', checked(RuntimesRequest, request));
      const support = SUPPORT[hooks.platform] ?? 'limited';
      // The service does not know the desktop's platform rating, so it is added here. CliStatus
      // has no support member, so the later spread has nothing to replace it with.
      return { runtimes: checked(Runtimes, answer).runtimes.map((status) => ({ support, ...status })) };
    },
    async signInLocalRuntime(request: unknown) {
      const cli = checked(CliRequest, request);
      // The intent is captured before signInCli is called, because its id is part of that call's
      // argument.
      return { opened: await hooks.signInCli({ ...cli, intentId: await hooks.captureIntent(cli.cwd) }) };
    },
    async saveLocalAgent(request: unknown) {
      const { cwd, agent } = checked(SaveRequest, request);
      return saveAgent(hooks, cwd, agent);
    },
  };
}

export async function listAgents({ call }: Pick<AgentChannelHooks, 'call'>, cwd: string): Promise<LocalAgentList> {
  return checked(AgentList, await call('agent.local.list', { cwd }));
}

async function saveAgent(hooks: AgentChannelHooks, cwd: string, agent: LocalAgentDefinition) {
  // The intentId member is left out entirely when there is no intent, so the service never
  // receives it as undefined.
  const save = async (intentId: string | undefined) =>
    checked(Saved, await hooks.call('agent.local.save', { cwd, agent, ...(intentId && { intentId }) }));
  const memoryIntent = async () => (agent.memoryMode === 'read-write' ? hooks.captureIntent(cwd) : undefined);

  // An agent without a CLI runs on a model, so this save can fail for want of credit consent, and
  // withCreditConsent may then run it a second time.
  if (!agent.execution) {
    const intentId = await memoryIntent();
    return withCreditConsent(hooks, cwd, () => save(intentId));
  }

  const { provider } = agent.execution;
  // A new agent is not in the list, so before is undefined and the save goes straight to the
  // approval dialog, as does a change of provider.
  const before = (await listAgents(hooks, cwd)).agents.find(({ id }) => id === agent.id);
  if (before?.execution?.provider === provider) {
    // An intent also renews a consent that has gone stale, unasked: so one goes along only when the memory needs it.
    const intentId = before.memoryMode === 'read-write' ? undefined : await memoryIntent();
    try {
      return await save(intentId);
    } catch (error) {
      // Only a missing CLI approval leads on to the dialog below. Any other failure reaches the
      // caller, and the user is asked nothing.
      if (errorCode(error) !== 'NATIVE_CLI_APPROVAL') throw error;
    }
  }
  // The intent is captured before the dialog opens and goes with the save that follows it. When
  // the user declines, no save is sent and the answer is saved: false.
  const intentId = await hooks.captureIntent(cwd);
  return (await hooks.approveCli({ cwd, provider })) ? save(intentId) : { saved: false as const };
}
