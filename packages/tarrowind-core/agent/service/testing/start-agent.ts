/*
 * Starts a real engine with the agent service for a test and wraps its handlers in short helpers.
 * The exported start function readies the sign-in and a linked folder, then agentOnEngine starts
 * the engine and ties the helpers to it, its folder and its key vault. Models and agents are saved
 * before a task is started, and the waiting helpers poll the task's status until it fits. After a
 * restart, go on with the helpers it returns, since the old handlers belong to the stopped engine.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import type { Models } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { vi } from 'vitest';
import { buildWorkspaceServices } from '../../../context/services.ts';
import type { EngineModules } from '../../../control-room/modules.ts';
import { startEngine } from '../../../control-room/testing/start-engine.ts';
import type { EngineStartOptions } from '../../../engine/start-options.ts';
import { AgentStore } from '../../store/agent-store.ts';
import { memoryVault } from '../../testing/memory-vault.ts';
import type { AgentServiceOptions } from '../native-agent-service.ts';
import { isUnderWay } from '../run/run.ts';
import { buildAgentServices } from '../services.ts';

/**
 * Up to two minutes, with a look every 20 ms.
 */
const WAIT = { timeout: 120_000, interval: 20 };

export interface AgentSetup {
  settings?: Partial<AgentServiceOptions>;
  /**
   * Laid over the defaults last, so it can replace even the vault or the switch for the native
   * agent.
   */
  engine?: EngineStartOptions;
  /** What else runs on the engine. */
  modules?: Partial<EngineModules>;
  /** Makes it a second computer on that one's project, in a new home. */
  beside?: { standIn: StandIn; cwd: string; projectId: string };
}

export type StartedAgent = Awaited<ReturnType<typeof agentOnEngine>>;

/**
 * The real engine with the agent on it, signed in at a fresh stand-in, and a folder that is linked to a project.
 *
 * @example
 * const { saveCliAgent, startTask, ended } = await startAgent();
 * const status = await ended(await startTask(await saveCliAgent('codex'), 'say: done'));
 */
export async function startAgent(setup: AgentSetup = {}): Promise<StartedAgent> {
  if (setup.beside) {
    const { standIn, cwd, projectId } = setup.beside;
    // From now on the first one reads its sign-in here too.
    const home = temporaryFolder();
    await standIn.signIn({ home });
    // Has to be set before the engine starts, because the agent's records are found through
    // homedir(), which follows HOME on POSIX systems.
    process.env.HOME = home;
    return agentOnEngine(standIn, memoryVault(), { cwd, projectId }, setup);
  }
  const standIn = await startStandIn();
  await standIn.signIn();
  return agentOnEngine(standIn, memoryVault(), await linkFolder(standIn, 'shop'), setup);
}

/** A new folder in the home, linked to a new project of the demo account. */
export async function linkFolder(standIn: StandIn, name: string): Promise<{ cwd: string; projectId: string }> {
  await mkdir(join(homedir(), name), { recursive: true });
  // Symbolic links in the path are resolved, so the project, the binding and the handlers get the
  // same spelling of the folder.
  const cwd = await realpath(join(homedir(), name));
  const project = await standIn.seed('projects', { name, local_paths: [cwd] });
  await writeWorkspaceBinding(cwd, { account_id: standIn.demo.accountId, project_id: project.id });
  return { cwd, projectId: project.id };
}

async function agentOnEngine(
  standIn: StandIn,
  vault: ReturnType<typeof memoryVault>,
  folder: { cwd: string; projectId: string },
  setup: AgentSetup,
) {
  const { cwd } = folder;
  const { engine, log } = await startEngine(
    { workspaces: buildWorkspaceServices, agent: (core) => buildAgentServices(core, setup.settings), ...setup.modules },
    { enableNativeAgent: true, remoteControlSecrets: vault, ...setup.engine },
  );
  const service = await engine.services.agent!.load();
  const { handlers } = service;
  const status = (runId: string) => handlers['agent.status']({ runId, cwd });
  // Asked for anew at each save or approval, not kept for the next.
  const intent = () => service.approvals.createLocalIntent(cwd);
  // The condition may give any truthy value. A miss throws, which makes waitFor look again; when
  // the time is up, the last error tells the state and the error or text the task was stuck at.
  const statusWhen = (runId: string, isReached: (status: RunStatus) => unknown) =>
    vi.waitFor(async () => {
      const now = await status(runId);
      if (!isReached(now)) throw new Error(`The task is ${now.state}: ${now.error ?? now.text}`);
      return now;
    }, WAIT);
  const saveAgent = async (members: Partial<LocalAgentDefinition>) => {
    // The given members come last. Passing a saved agent back with paused set to true keeps its id
    // and updates it, while without an id a new agent is made.
    const agent = { id: randomUUID(), name: 'Helper', paused: false, maxConcurrentRuns: 1, ...members };
    return (await handlers['agent.local.save']({ cwd, agent, intentId: await intent() })).agent;
  };
  // Opens the same records on disk with the keys it is given. With the engine's vault they can be
  // read and changed; with a new one, what is written cannot be opened by the engine.
  const storeUnder = async (keys: SecretVault) => {
    const { accountId, subject } = await engine.nativeAgent.nativeIdentity(cwd);
    return new AgentStore(join(homedir(), '.config', 'vextal', 'native-agent'), keys, `${accountId}:${subject}`);
  };
  /** Approves the server and saves one of its plays as a model. */
  const saveModel = async (models: Models, play: string, changes: Partial<ModelPreference> = {}) => {
    // A model in the changes also decides the protocol of the endpoint that is approved.
    const model = changes.model ?? models.model(play);
    const { models: _, ...endpoint } = models.endpoint(model.protocol);
    await handlers['agent.endpoint.approve']({ cwd, endpoint, localIntentId: await intent() });
    const preference = {
      endpointId: endpoint.id,
      model,
      budget: { maxTurns: 20, maxTokens: 2_000_000, maxCostUsd: 10 },
      localOnly: false,
      ...changes,
    };
    await handlers['agent.preferences.set']({ cwd, preference });
    return preference;
  };

  return {
    ...folder,
    saveModel,
    async saveModelAgent(models: Models, play: string, members: Partial<LocalAgentDefinition> = {}) {
      // The agent names only endpoint and model; the budget stays in the preference that is saved
      // here.
      const { endpointId } = await saveModel(models, play);
      return saveAgent({ defaultModel: { endpointId, model: play }, ...members });
    },
    standIn,
    vault,
    engine,
    log,
    service,
    handlers,
    status,
    statusWhen,
    intent,
    saveAgent,
    saveCliAgent: (provider: CodingCliId, members: Partial<LocalAgentDefinition> = {}) =>
      saveAgent({ execution: { kind: 'cli', provider }, ...members }),
    // The extra members come last, so a test can add overrides or give its own clientRequestId to
    // repeat a start.
    startTask: async ({ id }: { id: string }, task: string, more: object = {}) =>
      (await handlers['agent.local.start']({ cwd, agentId: id, task, clientRequestId: randomUUID(), ...more })).runId,
    // A state that is not under way ends the wait, needs_attention as well as completed.
    ended: (runId: string) => statusWhen(runId, (now) => !isUnderWay(now)),
    /** Waits for the task's next question, and answers it. */
    async answer(runId: string, decision: 'allow' | 'deny') {
      const approval = (await statusWhen(runId, (now) => now.approval)).approval!;
      await handlers['agent.approval.answer']({
        cwd,
        runId,
        approvalId: approval.id,
        turnId: approval.turnId,
        decision,
      });
      return approval;
    },
    /** A second view of the signed-in user's records. */
    store: () => storeUnder(vault),
    /** Leaves a record that no longer opens. */
    damage: async (key: string) => (await storeUnder(memoryVault())).write(key, null),
    /** Quits, does `meanwhile`, and starts again in the same home. */
    async restart(meanwhile?: () => Promise<unknown>) {
      // Fully stopped first, so that the work in between has the records to itself.
      await engine.stop();
      await meanwhile?.();
      // The same vault and folder are used again; with new keys the earlier records could not be
      // opened.
      return agentOnEngine(standIn, vault, folder, setup);
    },
  };
}
