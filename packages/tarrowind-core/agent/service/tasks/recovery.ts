/** Whether an interrupted run may be resumed: only if its records prove that nothing uncertain would happen again. */

import type { RecoveryView } from '@tarrowind/shared/agent/views/run-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { type JournalEntry, journalKey } from '../../store/operation-journal.ts';
import { type FrozenContext, frozenContextKey } from '../context/frozen-context.ts';
import { isRecentEnough } from '../context/offline-context.ts';
import { turnReport } from '../records/turn-reports.ts';
import { artifactsNamed, type NativeRun } from '../run/run.ts';

type Obstacle = Extract<RecoveryView, { state: 'review_required' }>['reason'];

/** Undefined for a workflow's run, which only its workflow may restore. Never fails. */
export async function recovery(run: NativeRun): Promise<RecoveryView | undefined> {
  if (run.workflowBinding || run.workflowControlled) return undefined;
  const reason = await obstacleOf(run).catch(() => 'uncertain_operation' as const);
  return reason ? { state: 'review_required', reason } : { state: 'available', reason: 'interrupted' };
}

async function obstacleOf(run: NativeRun): Promise<Obstacle | undefined> {
  const { cli, store } = run;
  if (cli) return cli.launchAttempted || cli.dispatched || cli.sessionId ? 'uncertain_operation' : 'cli_not_started';
  if (run.pendingMemories?.length) return 'uncertain_operation';

  let isUsageKnown = true;
  const journalledCalls = new Set<string>();
  for (const key of artifactsNamed(run, 'journal:')) {
    const entry = await store.read<JournalEntry>(key);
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
  return (await isContextExpired(run)) ? 'context_expired' : undefined;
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
