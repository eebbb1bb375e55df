/** Whether an interrupted run may be resumed: only if its records prove that nothing uncertain would happen again. */

import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { RecoveryView } from '@tarrowind/shared/agent/views/run-status.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import { sameRecord } from '../../records/digests.ts';
import { isLasting } from '../../run-loop/endings.ts';
import { type JournalEntry, journalKey } from '../../store/operation-journal.ts';
import type { Folders } from '../access/folders.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import type { ModelConnections } from '../connections/model-connections.ts';
import { type FrozenContext, frozenContextKey } from '../context/frozen-context.ts';
import { isRecentEnough } from '../context/offline-context.ts';
import { turnReport } from '../records/turn-reports.ts';
import { artifactsNamed, type CliRun, type LocalAgentRecord, type NativeRun } from '../run/run.ts';

type Obstacle = Extract<RecoveryView, { state: 'review_required' }>['reason'];

/** The ends whose own sentence tells of the obstacle already. */
const TOLD_BY_END: Partial<Record<Obstacle, readonly (string | undefined)[]>> = {
  unsaved_notes: [taskFailures.notesUnsaved, taskFailures.notesUnreleased],
  connection_changed: [nativeCodeMessages.NATIVE_CONNECTION_CHANGED],
};

/** The offer to resume a task and the resumption both ask here. */
export class Recoveries {
  readonly #folders: Folders;
  readonly #connections: Pick<ModelConnections, 'endpoint'>;

  constructor(folders: Folders, connections: Pick<ModelConnections, 'endpoint'>) {
    this.#folders = folders;
    this.#connections = connections;
  }

  /** Undefined where the task's end leaves nothing to add, and for a run that only its workflow may restore. Never fails. */
  async of(run: NativeRun): Promise<RecoveryView | undefined> {
    const { workflowBinding, workflowControlled, cli, localAgent, snapshot } = run;
    if (workflowBinding || workflowControlled) return undefined;
    if (snapshot.error === nativeCodeMessages.NATIVE_CONTINUATION_UNAVAILABLE) return undefined;
    if (cli) return cliRecovery(cli);
    if (!localAgent || !isAsStarted(run, localAgent) || snapshot.results.some(isLasting)) return undefined;
    const reason = await this.#obstacleTo(run, localAgent).catch(() => 'uncertain_operation' as const);
    if (!reason) return { state: 'available', reason: 'interrupted' };
    return TOLD_BY_END[reason]?.includes(snapshot.error) ? undefined : { state: 'review_required', reason };
  }

  async #obstacleTo(run: NativeRun, { definition, scope }: LocalAgentRecord): Promise<Obstacle | undefined> {
    const agent = await savedAgent({ store: run.store, scope }, definition.id);
    return (
      (await doubtAbout(run)) ??
      notesObstacle(run, agent) ??
      ((await this.#hasItsConnection(run)) ? undefined : 'connection_changed')
    );
  }

  async #hasItsConnection({ cwd, request, destinations }: NativeRun): Promise<boolean> {
    const identity = await this.#folders.identity(cwd);
    const ask = ({ endpointId }: { endpointId: string }) => this.#connections.endpoint(identity, endpointId);
    const now = await Promise.all(request.models.map(ask)).catch(() => []);
    return sameRecord(
      now.map(({ endpoint }) => endpointFingerprint(endpoint)),
      destinations,
    );
  }
}

/** Whether the run is a saved agent's task just as its user started it. */
function isAsStarted({ request, cwd }: NativeRun, { preference }: LocalAgentRecord): boolean {
  if (!preference || request.routingMode || request.cwd !== cwd) return false;
  const { endpointId, model, budget, localOnly } = preference;
  const { models } = request;
  return sameRecord([models, request.budget, request.localOnly], [[{ endpointId, model }], budget, localOnly]);
}

/** What the run's notes put in the way of executing it again. `agent` is the saved one as it is now. */
export function notesObstacle(
  { pendingMemories, request }: NativeRun,
  agent: LocalAgentDefinition | undefined,
): 'unsaved_notes' | 'notes_not_allowed' | undefined {
  if (pendingMemories?.length) return 'unsaved_notes';
  return agent && request.allowMemoryWrites && agent.memoryMode !== 'read-write' ? 'notes_not_allowed' : undefined;
}

/** A CLI's task is never replayed. What it did is in doubt if it was given the task and then cut off. */
function cliRecovery({ launchAttempted, dispatched, sessionId, leftAs }: CliRun): RecoveryView | undefined {
  if (leftAs === 'ended') return undefined;
  const wasStarted = leftAs !== 'unasked' && (launchAttempted || dispatched || sessionId !== undefined);
  return { state: 'review_required', reason: wasStarted ? 'uncertain_operation' : 'cli_not_started' };
}

async function doubtAbout(run: NativeRun): Promise<Obstacle | undefined> {
  const { store, snapshot } = run;
  let isUsageKnown = true;
  const journalledCalls = new Set<string>();
  for (const key of artifactsNamed(run, 'journal:')) {
    const entry = await store.read<JournalEntry>(key);
    if (entry?.state === 'waiting') continue;
    if (entry?.state !== 'completed' || !isRecord(entry.result)) return 'uncertain_operation';
    const { id, kind, digest } = entry.operation;
    const { result } = entry;
    const isOwn =
      run.childIds.some((childId) => key === journalKey(childId, id)) && (kind === 'invocation' || kind === 'tool');
    if (!isOwn || !digest || result.version !== 1 || result.kind !== kind || result.digest !== digest)
      return 'uncertain_operation';
    if (kind !== 'invocation') continue;
    journalledCalls.add(`invocation:${id}`);
    isUsageKnown &&= hasCounts(result.usage);
  }
  for (const key of artifactsNamed(run, 'invocation:')) {
    const report = await turnReport(run, key);
    if (report) isUsageKnown &&= hasCounts(report.usage) && report.costUsd !== null && report.costUsd >= 0;
    else if (!journalledCalls.has(key) || (await store.has(key))) return 'uncertain_operation';
  }
  if (!isUsageKnown) return 'unknown_usage';
  const isOutdated = snapshot.stopCause?.reason === 'context_changed' || (await isContextExpired(run));
  return isOutdated ? 'context_expired' : undefined;
}

function hasCounts(usage: unknown): boolean {
  return (
    isRecord(usage) &&
    [usage.inputTokens, usage.outputTokens].every((count) => Number.isSafeInteger(count) && Number(count) >= 0)
  );
}

/** With a session, the service says at the next turn whether the context still holds. Without one, only its age can. */
async function isContextExpired({ store, snapshot }: NativeRun): Promise<boolean> {
  const frozen = await store.read<FrozenContext>(frozenContextKey(snapshot.id));
  return frozen !== null && !frozen.sessionId && !isRecentEnough(frozen.context.bundle.resolved_at);
}
