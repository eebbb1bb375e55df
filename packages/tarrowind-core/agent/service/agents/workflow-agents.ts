/*
 * Decides whether saved agents could serve a workflow role at this moment. Both public methods
 * open the folder, load what is saved there and hand each definition to the same private check,
 * which takes the CLI path for an agent with an execution and the model path otherwise. The look
 * at many turns a failure of that check into undefined, while the look at one lets it reach the
 * caller. Both check the folder again after the awaited work, before they return anything.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { memoized, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { usableModel, type WorkflowModelRoute } from '../../records/workflow-model-route.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import type { ModelConnections } from '../connections/model-connections.ts';
import { savedModelOf } from './agent-list.ts';
import type { CliStatuses, RoleNeed } from './cli-status.ts';
import { hasCliConsent, localDefinitions, savedAgent } from './saved-agents.ts';

const MAX_OBSERVED = 16;

export interface AgentObservation {
  agent: LocalAgentDefinition;
  /** Of a model agent. What its server tells of the model changes with every look, so it is no part of this. */
  model?: Pick<WorkflowModelRoute, 'preference' | 'destinationFingerprint'>;
}

/** Looks, for the workflow roles, at whether saved agents could serve one now. Changes nothing. */
export class WorkflowAgents {
  readonly #ground: Ground;
  readonly #connections: ModelConnections;
  readonly #statuses: CliStatuses;

  constructor(ground: Ground, connections: ModelConnections, statuses: CliStatuses) {
    this.#ground = ground;
    this.#connections = connections;
    this.#statuses = statuses;
  }

  /** An agent that cannot serve has no observation. */
  async observeWorkflowAgents(cwd: string, ids: readonly string[]): Promise<Map<string, AgentObservation | undefined>> {
    // One malformed or repeated id refuses the whole request before the folder is opened. Sixteen
    // distinct ids pass, seventeen do not.
    if (ids.length > MAX_OBSERVED || !ids.every(isUuid) || !areDistinct(ids))
      throw new Error('Invalid workflow agent selection');
    const folder = await this.#ground.folders.open(cwd);
    const agents = await localDefinitions(folder);
    const observe = async (id: string) => {
      const agent = agents.find((saved) => saved.id === id);
      // The catch sits on each agent, so one failure leaves the other results whole. An id without
      // a saved agent arrives as undefined and fails the same way.
      return [id, await this.#observeWorkflowDefinition(folder, agent).catch(() => undefined)] as const;
    };
    // The memo spans the whole batch, so agents that share a provider and a need share one status
    // check. Promise.all keeps the order of the ids, which becomes the order of the Map.
    const observed = await withRequestMemo(() => Promise.all(ids.map(observe)));
    await folder.check();
    return new Map(observed);
  }

  async observeWorkflowAgent(cwd: string, id: string, need?: RoleNeed): Promise<AgentObservation> {
    if (!isUuid(id)) throw new Error('Invalid local agent identifier');
    const folder = await this.#ground.folders.open(cwd);
    const observation = await this.#observeWorkflowDefinition(folder, await savedAgent(folder, id), need);
    await folder.check();
    return observation;
  }

  async #observeWorkflowDefinition(
    folder: Folder,
    agent: LocalAgentDefinition | undefined,
    need: RoleNeed = 'working',
  ): Promise<AgentObservation> {
    if (!agent || agent.paused) throw new Error('Local agent unavailable in this workspace');
    const { identity } = folder;
    if (agent.execution) {
      this.#ground.policy.assertCliPolicy(identity);
      // Consent is settled before the status, so no CLI is asked on behalf of an agent the user
      // has not agreed to.
      if (!(await hasCliConsent(folder, agent, identity.loginAccountId))) {
        throw new AgentRefusal('NATIVE_CLI_APPROVAL', 'This CLI agent needs current local approval.');
      }
      const { provider } = agent.execution;
      // The need is part of the key, so that a status found for one need never answers for
      // another.
      const { state, message } = await memoized(`native-cli-status:${provider}:${need}`, () =>
        this.#statuses.cliStatusForRole(provider, need),
      );
      if (state === 'ready') return { agent };
      // An update takes the program away for as long as it downloads the new one: an outage, as a failed check is.
      const facts = state === 'sign-in-required' ? {} : { reason: 'cli_check_unavailable' };
      throw codedError('NATIVE_CLI_UNAVAILABLE', message, facts);
    }

    this.#ground.policy.assertCapturePolicy(identity);
    const { preference, endpoint, hasKey } = await savedModelOf(agent, folder, this.#connections);
    if (endpoint.funding === 'credits') throw new Error('Credit-funded models are not available to workflows');
    if (!hasKey) throw new Error('The saved model needs its approved provider credential');
    // The result is dropped: the call matters only for what it may throw.
    usableModel(endpoint, preference.model.model);
    return { agent, model: { preference, destinationFingerprint: endpointFingerprint(endpoint) } };
  }
}
