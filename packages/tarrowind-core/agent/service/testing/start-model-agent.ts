/*
 * Adds a model server to a started agent, with helpers that save the connection, preference and
 * agent a test needs in one call. A play is chosen by name and used as the model; its protocol is
 * connected on first use and shared by later choices. Requests go through the engine's
 * nativeAgentRequest instead of straight to the handlers.
 */
import { randomUUID } from 'node:crypto';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelEndpoint, ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { ModelServerOptions } from '@tarrowind/stand-ins/models/server.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { git } from '../../coding/testing/repository.ts';
import type { NativeRunRequest } from '../run/run.ts';
import { type AgentSetup, startAgent } from './start-agent.ts';

export const AMPLE_BUDGET: RunBudget = { maxTurns: 20, maxTokens: 1_000_000, maxCostUsd: 10 };

export interface ModelChoice {
  protocol?: WireProtocol;
  model?: Partial<ModelSpec>;
  budget?: Partial<RunBudget>;
  agent?: Partial<LocalAgentDefinition>;
}

/**
 * `startAgent` with a model server, to which a connection is approved for each protocol as it is needed.
 *
 * @example
 * const { agentPlaying, startTask, ended } = await startModelAgent();
 * const status = await ended(await startTask(await agentPlaying('follows-the-task'), 'say: done'));
 */
export async function startModelAgent({ server, ...setup }: AgentSetup & { server?: ModelServerOptions } = {}) {
  const agent = await startAgent(setup);
  const models = await startModels(server);
  const { cwd, engine, intent } = agent;
  // The body comes last and can name another folder than the started one.
  const request = <Reply>(name: string, body: object) =>
    engine.nativeAgent.nativeAgentRequest(name, { cwd, ...body }) as Promise<Reply>;

  /** Approves it under a new id, and gives that. */
  async function connect(endpoint: ModelEndpoint, key?: string): Promise<string> {
    const id = randomUUID();
    await request('agent.endpoint.approve', { endpoint: { ...endpoint, id }, localIntentId: await intent() });
    // Takes an intent of its own besides the one for the approval.
    if (key) await request('agent.key.set', { endpointId: id, key, localIntentId: await intent() });
    return id;
  }

  // Holds the promise, not the id, so two choices of one protocol made at the same time wait for a
  // single approval.
  const connected = new Map<WireProtocol, Promise<string>>();
  async function selection(play: string, { protocol = 'openai-chat', model }: ModelChoice = {}) {
    if (!connected.has(protocol)) connected.set(protocol, connect(models.endpoint(protocol), server?.key));
    const endpointId = await connected.get(protocol)!;
    return { endpointId, model: models.model(play, protocol, { endpointId, ...model }) };
  }

  return {
    ...agent,
    models,
    request,
    connect,
    selection,
    async agentPlaying(play = 'follows-the-task', choice: ModelChoice = {}) {
      const { endpointId, model } = await selection(play, choice);
      // A choice can change single limits: a maxTurns of 3 leaves the tokens at 1,000,000 and the
      // cost at 10.
      const budget = { ...AMPLE_BUDGET, ...choice.budget };
      // The preference is saved as well as the agent, whose default model holds no budget; a start
      // looks the budget up there.
      await request('agent.preferences.set', { preference: { endpointId, model, budget, localOnly: false } });
      return agent.saveAgent({ defaultModel: { endpointId, model: play }, ...choice.agent });
    },
    /** A run of no saved agent. */
    async startRun(members: Partial<NativeRunRequest> & Pick<NativeRunRequest, 'models'>) {
      return (await request<{ runId: string }>('agent.start', { task: 'Go.', budget: AMPLE_BUDGET, ...members })).runId;
    },
    /** Makes the folder a repository with these files in its one commit. */
    commit(files: FolderContents) {
      // Besides those given, files already in the folder go into the commit too, unless git
      // ignores them.
      writeFiles(cwd, files);
      git(cwd, 'init');
      git(cwd, 'add', '--all');
      git(cwd, 'commit', '-m', 'Begin');
    },
  };
}
