/** Saved agents, and the coding CLIs that they run on. */
import { checkReply } from '@tarrowind/shared/agent/exchange.ts';
import type { CliRuntime, LocalAgentDefinition, LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { withCreditConsent } from './credit-consent.ts';
import type { AgentAnswers, AgentChannelHooks } from './hooks.ts';
import { agentTable, INVALID } from './table.ts';

/**
 * Platforms not named here count as "limited".
 */
const SUPPORT: Partial<Record<NodeJS.Platform, CliRuntime['support']>> = { darwin: 'supported', win32: 'unsupported' };

export function agentAnswers(hooks: AgentChannelHooks) {
  return {
    localAgents: (request) => hooks.call('agent.local.list', request),
    localFeatures: (request) => hooks.call('agent.local.features', request),
    localModels: (request) => hooks.call('agent.local.models', request),
    async localRuntimes(request) {
      const { runtimes } = await hooks.call('agent.local.runtimes', request);
      const support = SUPPORT[hooks.platform] ?? 'limited';
      // A support value in the reply itself wins, because the status is spread last.
      return { runtimes: runtimes.map((status) => ({ support, ...status })) };
    },
    async signInLocalRuntime(cli) {
      return { opened: await hooks.signInCli({ ...cli, intentId: await hooks.captureIntent(cli.cwd) }) };
    },
    saveLocalAgent: ({ cwd, agent }) => saveAgent(hooks, cwd, agent),
  } satisfies Partial<AgentAnswers>;
}

/**
 * The reply is checked against the table before use, so callers can rely on its shape; a mismatch
 * fails with INVALID.
 */
export async function listAgents({ call }: Pick<AgentChannelHooks, 'call'>, cwd: string): Promise<LocalAgentList> {
  return checkReply(agentTable.localAgents, await call('agent.local.list', { cwd }), INVALID);
}

/**
 * An agent without a CLI needs credit consent, and one with a CLI needs the user's approval of
 * that provider, unless the saved agent already runs on it.
 */
async function saveAgent(hooks: AgentChannelHooks, cwd: string, agent: LocalAgentDefinition) {
  const save = (approval: object) => hooks.call('agent.local.save', { cwd, agent, ...approval });
  // A function, so that an intent is captured only on the paths that need one.
  const memoryApproval = async () =>
    agent.memoryMode === 'read-write' ? { intentId: await hooks.captureIntent(cwd), onlyMemory: true } : {};

  if (!agent.execution) {
    // Captured outside the callback, so the save uses an intent taken before credit consent is
    // handled.
    const approval = await memoryApproval();
    return withCreditConsent(hooks, cwd, () => save(approval));
  }

  const { provider } = agent.execution;
  const before = (await listAgents(hooks, cwd)).agents.find(({ id }) => id === agent.id);
  if (before?.execution?.provider === provider) {
    try {
      // Memory needs approval only when it is new: an agent saved as "read-write" sends none,
      // while one that now becomes "read-write" sends an intent for memory alone.
      return await save(before.memoryMode === 'read-write' ? {} : await memoryApproval());
    } catch (error) {
      // Only this code leads on to the full approval below; any other failure is the caller's.
      if (errorCode(error) !== 'NATIVE_CLI_APPROVAL') throw error;
    }
  }
  // This intent lacks onlyMemory, unlike the one above. If the user declines the CLI, nothing is
  // saved and the answer says so without an error.
  const intentId = await hooks.captureIntent(cwd);
  return (await hooks.approveCli({ cwd, provider })) ? save({ intentId }) : { saved: false as const };
}
