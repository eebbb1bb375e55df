/**
 * A run that only waits for a delegated request may go on after a restart, although that tool call is still pending:
 * if its journal proves that nothing happened but completed turns and this one observation.
 */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { canonicalDigest, sameRecord } from '../records/digests.ts';
import { CompletionRecord, InvocationRecord, ToolRecord } from '../records/journal-records.ts';
import type { AgentStore } from '../store/agent-store.ts';
import { type JournalEntry, type JournalOperation, journalKey } from '../store/operation-journal.ts';
import type { TurnReport } from './outcomes.ts';

/**
 * The name that the parked call must carry: `onlyObserves` compares it with the call in the saved
 * reply, so a pending call to another tool is refused.
 */
export const DELEGATION_TOOL = 'delegate_native_task';

/**
 * The claims made about a parked run. They prove nothing by themselves: the functions below hold
 * them against the run, its stored context and its journal.
 */
export interface ObservationCheckpoint {
  version: 1;
  binding: unknown;
  runId: string;
  modelRunId: string;
  requestDigest: string;
  contextDigest: string;
  destination: string;
  /** The tool call that is parked. */
  operation: JournalOperation;
  childRequestId: string;
}

/** What is asked of a task's run. */
export interface CheckpointedRun {
  snapshot: { id: string };
  accountId: string;
  projectId: string;
  subject: string;
  cwd: string;
  request: unknown;
  childIds: readonly string[];
  destinations: readonly string[];
  artifacts: readonly string[];
  cli?: unknown;
  pendingMemories?: readonly unknown[] | undefined;
  workflowBinding?: unknown;
}

/**
 * Reading is all the check may do, so a refused checkpoint leaves the store as it was.
 */
type Reader = Pick<AgentStore, 'read'>;

export async function verifyDelegatedCheckpoint(
  store: Reader,
  run: CheckpointedRun,
  checkpoint: ObservationCheckpoint,
): Promise<boolean> {
  // The check of plain values comes first and needs no store. The reads start only once it has
  // passed, and the journal is walked last.
  try {
    return (
      belongsToRun(checkpoint, run) &&
      (await hasSameContext(store, run, checkpoint)) &&
      (await journalAgrees(store, run, checkpoint))
    );
  } catch {
    // A failed read, a missing entry and a record that does not parse all count as no proof, so
    // the helpers may simply throw.
    return false;
  }
}

/**
 * The run must have exactly one child and one destination, both named by the checkpoint. An empty
 * list of pending memories passes, but a single pending one refuses the run.
 */
function belongsToRun(checkpoint: ObservationCheckpoint, run: CheckpointedRun): boolean {
  return (
    checkpoint.version === 1 &&
    !run.cli &&
    !run.pendingMemories?.length &&
    sameRecord(run.workflowBinding, checkpoint.binding) &&
    run.snapshot.id === checkpoint.runId &&
    sameRecord(run.childIds, [checkpoint.modelRunId]) &&
    canonicalDigest(run.request) === checkpoint.requestDigest &&
    sameRecord(run.destinations, [checkpoint.destination]) &&
    run.artifacts.length <= 1024 &&
    areDistinct(run.artifacts) &&
    checkpoint.operation.kind === 'tool' &&
    /^[0-9a-f-]{36}$/i.test(checkpoint.childRequestId)
  );
}

/**
 * The four members are compared with the run itself, because the digest alone only shows that the
 * context is the one the checkpoint saw.
 */
async function hasSameContext(store: Reader, run: CheckpointedRun, checkpoint: ObservationCheckpoint) {
  const context = await store.read<Record<string, unknown>>(`context-run:${run.snapshot.id}`);
  return (
    context !== null &&
    (['accountId', 'projectId', 'subject', 'cwd'] as const).every((member) => context[member] === run[member]) &&
    canonicalDigest(context) === checkpoint.contextDigest
  );
}

async function journalAgrees(store: Reader, run: CheckpointedRun, checkpoint: ObservationCheckpoint) {
  const { modelRunId, operation: parked } = checkpoint;
  // Counted from the end, so colons within the run id do no harm: `m:tool:3:1` gives turn 3.
  const lastTurn = Number(parked.id.split(':').at(-2));
  // Rebuilding the id refuses other spellings: `m:tool:03:1` gives 3 and no longer matches. The
  // last part must be 1, the first call of its turn.
  if (parked.id !== `${modelRunId}:tool:${lastTurn}:1`) return false;
  // Still needed after the comparison, since `m:tool:NaN:1` and `m:tool:1.5:1` rebuild to
  // themselves.
  if (!Number.isInteger(lastTurn) || lastTurn < 1 || lastTurn > 100) return false;

  // Gathers the journal keys that the walk has accounted for, to be compared with the run's
  // artifacts at the end.
  const explained: string[] = [];
  const entryOf = async (id: string, kind: string): Promise<JournalEntry> => {
    explained.push(journalKey(modelRunId, id));
    const entry = await store.read<JournalEntry>(journalKey(modelRunId, id));
    if (entry?.operation.id !== id || entry.operation.kind !== kind) throw new Error('Not in the journal');
    return entry;
  };

  for (let turn = 1; turn <= lastTurn; turn++) {
    const id = `${modelRunId}:invocation:${turn}`;
    const reply = resultOf(await entryOf(id, 'invocation'), InvocationRecord);
    const report = await store.read<TurnReport>(`invocation:${id}`);
    const isReported = report?.id === id && report.runId === modelRunId && report.parentRunId === run.snapshot.id;
    if (!isReported || !isSettled(report, reply) || !run.artifacts.includes(`invocation:${id}`)) return false;

    const completionId = `${modelRunId}:completion:${turn}`;
    // Not every turn has a completion entry. One that is listed must follow a reply without calls
    // and name pending work, which is why the run went on.
    if (run.artifacts.includes(journalKey(modelRunId, completionId))) {
      const { pending } = resultOf(await entryOf(completionId, 'tool'), CompletionRecord);
      if (reply.stop !== 'complete' || reply.calls.length > 0 || pending.length === 0) return false;
    }

    if (turn < lastTurn) {
      // Calls are indexed from 0 but their ids count from 1.
      for (const index of reply.calls.keys()) {
        resultOf(await entryOf(`${modelRunId}:tool:${turn}:${index + 1}`, 'tool'), ToolRecord);
      }
    } else {
      const entry = await entryOf(parked.id, 'tool');
      if (entry.state !== 'pending' || !sameRecord(entry.operation, parked)) return false;
      if (!onlyObserves(reply, checkpoint.childRequestId)) return false;
    }
  }

  const listed = (prefix: string) => run.artifacts.filter((key) => key.startsWith(prefix));
  // An extra, missing or doubled key refuses the run. If turn 1 made one call and turn 2 is
  // parked, four journal keys and two invocation reports must be listed.
  return sameRecord(listed('journal:').sort(), explained.sort()) && listed('invocation:').length === lastTurn;
}

/** Fails unless the entry is completed with such a record. */
function resultOf<Result extends { digest: string }>(
  entry: JournalEntry,
  record: { parse(value: unknown): Result },
): Result {
  // An entry that is not completed hands `false` to `parse` in place of a record.
  const result = record.parse(entry.state === 'completed' && entry.result);
  if (result.digest !== entry.operation.digest) throw new Error('The result of another operation');
  return result;
}

function isSettled({ status, usage, costUsd }: TurnReport, reply: InvocationRecord): boolean {
  // Unknown token counts leave the turn's spending open, so it is not settled. A cost of zero is
  // fine, an unknown one is not.
  const isCounted = reply.usage.inputTokens !== null && reply.usage.outputTokens !== null;
  return status === 'complete' && isCounted && sameRecord(usage, reply.usage) && costUsd !== null && costUsd >= 0;
}

function onlyObserves({ calls }: InvocationRecord, requestId: string): boolean {
  // Exactly one call with exactly these arguments. A second call beside it could have had an
  // effect of its own.
  return sameRecord(
    calls.map((call) => [call.name, parseJson(call.arguments)]),
    [[DELEGATION_TOOL, { action: 'observe', requestId }]],
  );
}
