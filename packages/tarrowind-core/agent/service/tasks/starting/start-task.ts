/*
 * Turns a request for a saved agent into an admitted run and gives back its id. The request is
 * parsed and its folder opened first; the rest runs inside the ground's queue, where the agent is
 * read and held against what a workflow reviewed, and a request seen before is answered from its
 * saved run. A new run gets a record with either a CLI execution or a model preference, and that
 * choice later fills the run's models and budget. The caller's clientRequestId serves as run id,
 * which is how a repeated start is recognised.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { CliExecution, LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { sameRecord, stableJson } from '../../../records/digests.ts';
import { parseRunRequest, type RunRequest } from '../../../records/local-agent.ts';
import type { Folder } from '../../access/folders.ts';
import type { Ground } from '../../access/ground.ts';
import type { CliStatuses } from '../../agents/cli-status.ts';
import { hasCliConsent, savedAgent } from '../../agents/saved-agents.ts';
import type { ModelConnections } from '../../connections/model-connections.ts';
import { followUpKey, ownedSaved } from '../../records/continuable.ts';
import type { TaskSummaries } from '../../records/task-summaries.ts';
import { type LocalAgentRecord, type NativeRunRequest, runKey, type SavedRun } from '../../run/run.ts';
import { KEY_REUSED, type RunAdmission, type StartOptions } from './admission.ts';
import { prepareContinuation } from './continuation.ts';
import { fitsSavedModel } from './reviewed-model.ts';

/** Only the size of the context is taken from it: a CLI keeps its own accounts. */
const CLI_BUDGET = { maxTokens: 16_000, maxCostUsd: 0, maxTurns: 1 };

/** A workflow says what the user reviewed, and the task starts only if that is still what is saved. */
export interface TaskOptions extends StartOptions {
  reviewedAgent?: LocalAgentDefinition;
  /**
   * Must still fit the preference saved for the reviewed agent's default model, and then becomes
   * the run request itself.
   */
  reviewedModel?: NativeRunRequest;
}

export interface TaskStarterParts {
  ground: Ground;
  connections: ModelConnections;
  statuses: CliStatuses;
  summaries: TaskSummaries;
  admission: RunAdmission;
}

/** Gives a saved agent a task. */
export class TaskStarter {
  readonly #parts: TaskStarterParts;

  constructor(parts: TaskStarterParts) {
    this.#parts = parts;
  }

  async startLocal(given: unknown, options: TaskOptions = {}): Promise<{ runId: string }> {
    const request = parseRunRequest(given);
    const { cwd, clientRequestId: runId, ...asked } = request;
    const folder = await this.#parts.ground.folders.open(cwd);
    // Covers all that was asked but the folder and the id, together with the reviewed model. Under
    // one id, a first task of "say: one" and a second of "say: two" give different hashes, so the
    // second is refused and not taken for a retry.
    const startHash = sha256Hex(stableJson({ ...asked, reviewedModel: options.reviewedModel }));

    return this.#parts.ground.queue.admitted(async () => {
      await folder.check();
      // Asked inside the queue, so a cancel that came while the folder was being opened still
      // counts, and nothing has been saved yet.
      if (options.signal?.aborted) throw new Error('The workflow was cancelled before admission');
      const agent = await savedAgent(folder, request.agentId);
      await this.#assertAsReviewed(folder, agent, options);

      // Looked up before the agent is tested for being there or paused, so repeating a start that
      // went through still gives its id after the user has paused the agent.
      const earlier = await folder.store.read<SavedRun>(runKey(runId));
      if (earlier) {
        if (!ownedSaved(earlier, folder, request.agentId) || earlier.localAgent?.startHash !== startHash)
          throw new Error(KEY_REUSED);
        await folder.check();
        return { runId };
      }

      if (!agent) throw new Error('Local agent unavailable in this workspace');
      if (agent.paused) throw new Error('This local agent is paused');
      const { projectName, projectAccountName } = folder.identity.context;
      const record = {
        scope: folder.scope,
        startHash,
        createdAt: new Date().toISOString(),
        displayContext: { projectName, projectAccountName },
      };
      const localAgent: LocalAgentRecord = agent.execution
        ? {
            ...record,
            definition: { ...agent, execution: await this.#cliSelection(folder, agent, agent.execution, request) },
          }
        : { ...record, definition: agent, preference: await this.#preference(folder, agent, request, options) };
      return this.#admit(folder, request, localAgent, options);
    });
  }

  async #assertAsReviewed(
    folder: Folder,
    agent: LocalAgentDefinition | undefined,
    { reviewedAgent, reviewedModel }: TaskOptions,
  ): Promise<void> {
    if (reviewedAgent && !sameRecord(agent, reviewedAgent))
      throw new Error('The local workflow agent approval changed');
    if (!reviewedModel) return;
    // Stays undefined without a reviewed agent or its default model, so a reviewed model alone
    // does not pass.
    const saved =
      reviewedAgent?.defaultModel &&
      (await this.#parts.connections.savedPreference(folder.identity, reviewedAgent.defaultModel));
    if (!saved || !fitsSavedModel(reviewedModel, reviewedAgent, saved))
      throw new Error('The reviewed workflow model policy changed');
  }

  async #cliSelection(
    folder: Folder,
    agent: LocalAgentDefinition,
    own: CliExecution,
    request: RunRequest,
  ): Promise<CliExecution> {
    // An effort override of null is refused as well, because it is still a request to change the
    // model's settings.
    if (request.modelOverride || request.reasoningEffortOverride !== undefined) {
      throw new AgentRefusal(
        'NATIVE_CLI_MODEL',
        'CLI tasks use the model selected in the CLI profile; a model override is not supported.',
      );
    }
    this.#parts.ground.policy.assertCliPolicy(await folder.check());
    if (!(await hasCliConsent(folder, agent, folder.identity.loginAccountId))) {
      throw new AgentRefusal('NATIVE_CLI_APPROVAL', 'Approve use of this CLI in the current profile before starting.');
    }
    const { state, message } = await this.#parts.statuses.cliStatus(own.provider);
    if (state !== 'ready') throw new AgentRefusal('NATIVE_CLI_UNAVAILABLE', message);
    // An override replaces the agent's own CLI settings instead of being merged with them: what it
    // leaves out does not fall back to the saved value.
    return request.cliOverride ? { kind: 'cli', provider: own.provider, ...request.cliOverride } : own;
  }

  async #preference(
    { identity }: Folder,
    agent: LocalAgentDefinition,
    request: RunRequest,
    options: TaskOptions,
  ): Promise<ModelPreference> {
    const wanted = request.modelOverride ?? agent.defaultModel;
    if (request.cliOverride || !wanted) throw new Error('A CLI model override needs a CLI agent');
    const preference = await this.#parts.connections.savedPreference(identity, wanted);
    const effort = request.reasoningEffortOverride;
    // Undefined keeps the saved effort, null takes it out and another value replaces it: with
    // "low" saved, null gives a model without reasoningEffort.
    if (effort === undefined) return preference;
    if (options.reviewedAgent || options.reviewedModel)
      throw new Error('Workflow effort must match its reviewed model policy');
    if (!modelProtocols[preference.model.protocol].takesEffort)
      throw new Error('API reasoning effort requires an approved Responses connection');
    const { reasoningEffort, ...model } = preference.model;
    return { ...preference, model: effort === null ? model : { ...model, reasoningEffort: effort } };
  }

  async #admit(
    folder: Folder,
    request: RunRequest,
    localAgent: LocalAgentRecord,
    options: TaskOptions,
  ): Promise<{ runId: string }> {
    const { ground, connections, summaries, admission } = this.#parts;
    const { store, identity } = folder;
    const { task, clientRequestId, featureId, continueFromRunId: parentRunId } = request;
    const { definition, preference } = localAgent;
    if (parentRunId) {
      const followUp = { folder, parentRunId, request, provider: definition.execution?.provider, preference };
      localAgent.conversation = await prepareContinuation(ground, connections, followUp);
    }
    // A reviewed request is used whole; neither the task nor the models of the start request are
    // mixed in. Otherwise a CLI task, which has no preference, gets an empty list of models and
    // CLI_BUDGET.
    const runRequest: NativeRunRequest = options.reviewedModel ?? {
      cwd: folder.cwd,
      task,
      clientRequestId,
      ...(featureId && { featureId }),
      models: preference ? [{ endpointId: preference.endpointId, model: preference.model }] : [],
      budget: preference?.budget ?? CLI_BUDGET,
      localOnly: preference?.localOnly ?? false,
      allowMemoryWrites: definition.memoryMode === 'read-write',
    };
    try {
      await folder.check();
      return await admission.startAdmitted(runRequest, {
        signal: options.signal,
        slotToken: options.slotToken,
        localAgent,
        expected: identity,
      });
    } catch (failure) {
      // The follow-up key of the parent is given up only if no run was saved under the new id.
      // Once one is, the parent has its follow-up even though this call failed.
      if (parentRunId && !(await store.has(runKey(clientRequestId)))) await store.remove(followUpKey(parentRunId));
      throw failure;
    } finally {
      // Runs after success and failure alike, as both can change what a follow-up of the parent
      // finds.
      if (parentRunId) summaries.forget(store, parentRunId);
    }
  }
}
