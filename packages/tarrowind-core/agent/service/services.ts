import type { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { EngineCore } from '../../engine/core.ts';
import { worktreesFolder } from '../coding/worktrees-folder.ts';
import type { AgentServiceOptions, NativeAgentService } from './native-agent-service.ts';
import { agentMethods } from './requests/request-names.ts';
import { agentSocket } from './socket.ts';

export type LocalAgentServices = ReturnType<typeof buildAgentServices>;

/** When the app has come up, and its user perhaps has begun to work. */
const REPORTS_RESUMED_AFTER_MS = 30_000;

/**
 * The local agent. Its service is loaded at its first request. Until then nothing runs that would have to be counted or
 * stopped. Only what earlier tasks used, and Vextal has not heard of yet, loads it unasked.
 */
export function buildAgentServices(core: EngineCore, settings: Partial<AgentServiceOptions> = {}) {
  const directory = userConfigPath('native-agent');
  const worktrees = worktreesFolder(directory);
  let service: NativeAgentService | undefined;
  let loading: Promise<NativeAgentService> | undefined;
  let stopped = false;
  const load = async () => {
    if (stopped && !loading) throw new Error('Native agent service stopped');
    loading ??= import('./load-in-steps.ts').then(async ({ loadServiceCode }) => {
      const { serviceOnEngine } = await loadServiceCode();
      const { takeBackPackages } = await import('../coding/lent-packages.ts');
      // They would change a folder under the next task.
      await orphansEnded;
      await takeBackPackages(worktrees);
      service = serviceOnEngine(core, directory, settings);
      return service;
    });
    return loading;
  };

  const orphansEnded = import('@tarrowind/shared/processes/process-notes.ts')
    .then(({ endOrphanedProcesses }) => endOrphanedProcesses(worktrees))
    .catch((error) =>
      core.log.warn(`agent: agents and commands left by an earlier start could not be ended: ${errorMessage(error)}`),
    );

  const resumeReports = async () => {
    const { owesUsage } = await import('./records/owed-usage.ts');
    if (await owesUsage(directory)) await load().catch(() => {});
  };
  setTimeout(resumeReports, REPORTS_RESUMED_AFTER_MS).unref();

  const requests = Object.fromEntries(
    agentMethods.map((name) => [name, async (body: unknown) => (await load()).handlers[name](body)]),
  );
  return {
    /** The whole service, for the paired devices and the workflow roles. */
    load,
    /** The "agent." requests, for the windows and paired devices. */
    requests,
    ...agentSocket(requests),
    readiness: async (cwd: string) => (await load()).readiness(cwd),
    createLocalIntent: async (cwd: string) => (await load()).approvals.createLocalIntent(cwd),
    prepareCliLogin: async (cwd: string, provider: CliProvider, intentId: string) =>
      (await load()).catalogues.prepareCliLogin(cwd, provider, intentId),
    activitySummary: () => service?.lifecycle.activitySummary() ?? { running: 0, waiting: 0 },
    invalidateLocalSession: () => service?.lifecycle.invalidateLocalSession(),
    suspendForPrivateMode: (accountId: string) => service?.lifecycle.suspendForPrivateMode(accountId),
    suspendForLoginPrivateMode: (accountId: string) => service?.lifecycle.suspendForLoginPrivateMode(accountId),
    async stop() {
      stopped = true;
      await Promise.all([loading?.then(({ lifecycle }) => lifecycle.stop()), orphansEnded]);
    },
  };
}
