/*
 * Lists a folder's agents with their availability, their running and recent tasks, and how full
 * the device is. `listLocal` first probes the agents side by side, then reads the task history and
 * the active runs, and merges the results into one answer. An agent that uses a CLI is judged by
 * consent, capture mode and CLI status, any other by its saved model and key. `savedModelOf` does
 * that second lookup and is exported, so other code can resolve a model in the same way.
 */
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type {
  CliStatus,
  ListedAgent,
  LocalAgentDefinition,
  LocalAgentList,
} from '@tarrowind/shared/agent/views/agents.ts';
import { nativeCodeMessages } from '@tarrowind/shared/failures/tasks.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import type { ModelConnections } from '../connections/model-connections.ts';
import type { TaskSummaries } from '../records/task-summaries.ts';
import { agentTable, anyFolder } from '../requests/table.ts';
import type { CliStatuses } from './cli-status.ts';
import { hasCliConsent, localDefinitions } from './saved-agents.ts';

const RECENT_TASKS = 5;
const NEEDS_CONSENT = 'Edit and save this CLI agent to approve it in the current Tarrowind profile.';
/**
 * Keyed by capture mode; `cliAvailability` looks up any mode but 'normal' here.
 */
const MODE_MESSAGES = {
  private: nativeCodeMessages.NATIVE_PRIVATE_MODE,
  read_only: nativeCodeMessages.NATIVE_CLI_READ_ONLY,
};

const ListRequest = agentTable.localAgents.takes.extend(anyFolder);

type Availability = Pick<ListedAgent, 'availability' | 'readinessMessage'>;

/** A folder's agents, each with whether it could take a task now, and the tasks that it has. */
export class AgentList {
  readonly #ground: Ground;
  readonly #summaries: TaskSummaries;
  readonly #connections: ModelConnections;
  readonly #statuses: CliStatuses;
  readonly #concurrency: number;

  constructor(
    ground: Ground,
    summaries: TaskSummaries,
    connections: ModelConnections,
    statuses: CliStatuses,
    concurrency: number,
  ) {
    this.#ground = ground;
    this.#summaries = summaries;
    this.#connections = connections;
    this.#statuses = statuses;
    this.#concurrency = concurrency;
  }

  async listLocal(request: unknown): Promise<LocalAgentList> {
    const folder = await this.#ground.folders.open(
      parseOrRefuse(ListRequest, request, 'Invalid local agent request').cwd,
    );
    // A probe that fails marks only its own agent as needing setup, so one broken connection does
    // not cost the user the whole list. A failure to read the definitions themselves does fail it.
    const found = await Promise.all(
      (await localDefinitions(folder)).map(async (agent) => ({
        agent,
        ...(await this.#availability(folder, agent).catch((): Availability => ({ availability: 'needs_setup' }))),
      })),
    );
    // After the probes, which may take seconds.
    const tasks = await this.#summaries.ofFolder(folder, 'Local task history unavailable');
    // Counted once, so that the agents in one answer are measured against the same number.
    const deviceConcurrency = { active: this.#ground.runs.active().length, limit: this.#concurrency };

    const agents = found.map(({ agent, availability, ...message }): ListedAgent => {
      const own = tasks.filter(({ agentId }) => agentId === agent.id);
      const activeTasks = own.filter(({ executing }) => executing).map(({ summary }) => summary);
      // Running tasks are taken out before the cut, so they use up none of the five places. The
      // order is the one that `ofFolder` gives.
      const recentTasks = own
        .filter(({ executing }) => !executing)
        .slice(0, RECENT_TASKS)
        .map(({ summary }) => summary);
      // Either limit is enough: with `maxConcurrentRuns` at 1 and one task executing, the agent is
      // full even if the device runs 1 of 4.
      const isFull =
        activeTasks.length >= agent.maxConcurrentRuns || deviceConcurrency.active >= deviceConcurrency.limit;
      // Only 'ready' turns into 'busy'. A paused agent, or one that needs setup, keeps that state
      // however many tasks run, since waiting would not make it available.
      return {
        ...agent,
        availability: availability === 'ready' && isFull ? 'busy' : availability,
        ...message,
        activeTasks,
        recentTasks,
      };
    });
    // Comes after all the waiting, so that a failed check keeps the gathered list from being
    // returned.
    await folder.check();
    return { agents, deviceConcurrency };
  }

  async #availability(folder: Folder, agent: LocalAgentDefinition): Promise<Availability> {
    // Tested first, so that for a paused agent neither the CLI nor the saved connection is looked
    // at.
    if (agent.paused) return { availability: 'paused' };
    if (agent.execution)
      return cliAvailability(folder, agent, await this.#statuses.recentCliStatus(agent.execution.provider));
    const { hasKey } = await savedModelOf(agent, folder, this.#connections);
    return { availability: hasKey ? 'ready' : 'needs_setup' };
  }
}

/** A model agent's saved model and its endpoint. `hasKey` is true too where none is needed. */
export async function savedModelOf(
  { defaultModel }: LocalAgentDefinition,
  { identity }: Folder,
  connections: ModelConnections,
) {
  // For a list this throw ends as 'needs_setup', by way of the catch in `listLocal`.
  if (!defaultModel) throw new Error('The saved model needs configuration or renewed endpoint approval');
  const preference = await connections.savedPreference(identity, defaultModel);
  const { endpoint } = await connections.endpoint(identity, preference.endpointId);
  return {
    preference,
    endpoint,
    hasKey: endpoint.auth === 'none' || Boolean(await connections.keys.read(identity, endpoint)),
  };
}

/**
 * The first obstacle gives the message: an agent without consent in Read-only mode is told of the
 * consent, not of the mode. The caller has fetched the status by then, so the earlier tests do not
 * spare the CLI a question.
 */
async function cliAvailability(folder: Folder, agent: LocalAgentDefinition, status: CliStatus): Promise<Availability> {
  const { loginAccountId, captureMode } = folder.identity;
  if (!(await hasCliConsent(folder, agent, loginAccountId)))
    return { availability: 'needs_setup', readinessMessage: NEEDS_CONSENT };
  if (captureMode !== 'normal') return { availability: 'needs_setup', readinessMessage: MODE_MESSAGES[captureMode] };
  return { availability: status.state === 'ready' ? 'ready' : 'needs_setup', readinessMessage: status.message };
}
