import type { LocalTaskSummary } from '@tarrowind/shared/agent/views/agents.ts';
import { taskLabel } from '../../records/run-display.ts';
import type { AgentStore } from '../../store/agent-store.ts';
import type { Folder } from '../access/folders.ts';
import type { Ground } from '../access/ground.ts';
import {
  isParked,
  isSameOwner,
  isUnderWay,
  type LocalAgentRecord,
  type Owner,
  ownerOf,
  type RunAttempt,
  runKey,
  type SavedRun,
} from '../run/run.ts';
import { canContinue } from './continuable.ts';
import { readRunIndex } from './run-index.ts';

/** The first list after a start reads every run. More at once would hold up the event loop with their decryption. */
const READ_AT_ONCE = 6;

/** As much of a run as lists need. */
export interface ListedRun extends Owner {
  cwd: string;
  scope: string | undefined;
  agentId: string | undefined;
  executing: boolean;
  /** A workflow's run that waits for a delegated child, and may yet be restored. */
  parked: boolean;
  summary: LocalTaskSummary;
}

/** Keeps the summaries of ended runs in memory: lists are asked for every other second, and a saved run can be large. */
export class TaskSummaries {
  readonly #ground: Pick<Ground, 'runs' | 'log'>;
  readonly #kept = new WeakMap<AgentStore, Map<string, Promise<ListedRun | null>>>();
  /** Those whose log has its line. */
  readonly #unreadable = new Set<string>();

  constructor(ground: Pick<Ground, 'runs' | 'log'>) {
    this.#ground = ground;
  }

  /** The tasks of a folder's agents, newest first. */
  async ofFolder({ store, identity, cwd, scope }: Folder, whenDamaged: string): Promise<ListedRun[]> {
    const ids = (await readRunIndex(store, whenDamaged)).reverse();
    const tasks: ListedRun[] = [];
    while (ids.length > 0) {
      for (const run of await Promise.all(ids.splice(0, READ_AT_ONCE).map((runId) => this.of(store, runId)))) {
        if (run && run.scope === scope && run.cwd === cwd && isSameOwner(run, identity)) tasks.push(run);
      }
    }
    return tasks;
  }

  /** Null when no such run is saved, and when its record is damaged: one bad file must not cost the user every task. */
  of(store: AgentStore, runId: string): Promise<ListedRun | null> {
    if (this.#ground.runs.isExecuting(runId)) return this.#read(store, runId);
    const kept = this.#kept.get(store) ?? new Map<string, Promise<ListedRun | null>>();
    this.#kept.set(store, kept);
    const known = kept.get(runId);
    if (known) return known;
    const read = this.#read(store, runId).catch(() => {
      kept.delete(runId);
      if (!this.#unreadable.has(runId)) this.#ground.log.warn(`agent: the record of task ${runId} cannot be read`);
      this.#unreadable.add(runId);
      return null;
    });
    kept.set(runId, read);
    return read;
  }

  /** After any change that a run's summary may show. */
  forget(store: AgentStore, runId: string): void {
    this.#kept.get(store)?.delete(runId);
  }

  async #read(store: AgentStore, runId: string): Promise<ListedRun | null> {
    const known = this.#ground.runs.get(runId);
    const live = known?.store === store ? known : undefined;
    const run = live ?? (await store.read<SavedRun>(runKey(runId)));
    if (!run) return null;
    return {
      ...ownerOf(run),
      cwd: run.cwd,
      scope: run.localAgent?.scope,
      agentId: run.localAgent?.definition.id,
      executing: live?.attempt.execution !== undefined,
      parked: isParked(run),
      summary: await taskSummary(run, store, live?.attempt),
    };
  }
}

/** `attempt` is that of a run in memory. */
async function taskSummary(run: SavedRun, store: AgentStore, attempt?: RunAttempt): Promise<LocalTaskSummary> {
  const { localAgent, snapshot } = run;
  const executing = attempt?.execution !== undefined;
  const waits = executing && (attempt.approval ?? attempt.cliSession?.pendingApproval());
  return {
    runId: snapshot.id,
    ...(waits && { awaitingApproval: true }),
    state: !executing && isUnderWay(snapshot) ? 'needs_attention' : snapshot.state,
    label: taskLabel(run.request.task),
    ...(localAgent && {
      createdAt: localAgent.createdAt,
      ...conversationFacts(localAgent, snapshot.id),
      canContinue: !executing && (await canContinue(run, store).catch(() => false)),
    }),
  };
}

/** What a task ran on, and where it stands in its conversation. */
export function conversationFacts({ preference, definition, conversation }: LocalAgentRecord, runId: string) {
  const effort = preference?.model.reasoningEffort;
  return {
    ...(preference && {
      model: {
        endpointId: preference.endpointId,
        model: preference.model.model,
        ...(effort && { reasoningEffort: effort }),
      },
    }),
    ...(definition.execution && { execution: definition.execution }),
    ...(conversation && { continueFromRunId: conversation.parentRunId }),
    conversationRootId: conversation?.rootRunId ?? runId,
  };
}
