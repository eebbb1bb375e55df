/** Which finished tasks may be followed by another turn of their conversation. */

import type { RunState } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { jsonBytes } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { invocationUuid, sameRecord } from '../../records/digests.ts';
import { displayText, isClipped } from '../../records/run-display.ts';
import { ENDINGS } from '../../run-loop/endings.ts';
import type { TurnReport } from '../../run-loop/outcomes.ts';
import type { AgentStore } from '../../store/agent-store.ts';
import { type JournalEntry, journalKey } from '../../store/operation-journal.ts';
import type { Folder } from '../access/folders.ts';
import {
  artifactsNamed,
  type ConversationTurn,
  isSameOwner,
  isUnderWay,
  type NativeRun,
  runKey,
  type SavedRun,
} from '../run/run.ts';
import { readRetiredIds } from './run-index.ts';
import { isReceiptOf, modelReceiptKey, type UsageReceiptRecord } from './usage-receipt.ts';

const MAX_TURNS = 19;
const MAX_HISTORY_BYTES = 120_000;
/** For the model that reads the turn later. */
const NOTES: Partial<Record<RunState, string>> = {
  limited: '[This previous answer stopped at its output limit. It is partial and is not accepted as completed work.]',
  aborted: '[This turn was stopped here. What it had begun may be unfinished.]',
};

/** Whether a saved run is a task of this agent, in this folder, of this user. */
export function ownedSaved(
  run: SavedRun | null,
  folder: Pick<Folder, 'identity' | 'cwd' | 'scope'>,
  agentId: string,
): run is SavedRun {
  const agent = run?.localAgent;
  return (
    !!run &&
    isSameOwner(run, folder.identity) &&
    run.cwd === folder.cwd &&
    agent?.scope === folder.scope &&
    agent.definition.id === agentId
  );
}

/** What a coding agent opens to go on. A task that never reached it leaves the conversation that was to be continued. */
export function sessionOf({ cli, localAgent }: SavedRun): string | undefined {
  // Earlier versions noted a first task's before the agent had taken that.
  if (cli?.leftAs === 'unasked' && !localAgent?.conversation) return undefined;
  return cli?.sessionId ?? localAgent?.conversation?.sessionId;
}

function completedForContinuation({ snapshot, pendingMemories = [] }: SavedRun): boolean {
  const { state, error, results } = snapshot;
  return (
    state === 'completed' &&
    !error &&
    pendingMemories.every((note) => note.state === 'saved') &&
    results.length === 1 &&
    results.every(
      ({ status, inputTokens, outputTokens, costUsd }) =>
        status === 'completed' && ![inputTokens, outputTokens, costUsd].includes(null),
    )
  );
}

/**
 * A coding agent takes its conversation up again however the last turn ended, unless it no longer has that. A model's
 * turn has to be completed or stopped; or only its output limit cut the answer short, with every call accounted for.
 */
export async function continuationAllowed(run: SavedRun, store: AgentStore): Promise<boolean> {
  const { state, error } = run.snapshot;
  if (run.workflowControlled || isUnderWay(run.snapshot)) return false;
  if (run.cli) return sessionOf(run) !== undefined && error !== nativeCodeMessages.NATIVE_CONTINUATION_UNAVAILABLE;
  // Private mode leaves its reason as the error.
  if ((state === 'aborted' && !error) || completedForContinuation(run)) return true;
  const result = cutAnswerOf(run);
  return (
    result !== undefined &&
    (await isJournalComplete(run, result, store)) &&
    (await isUsageAccounted(run, result, store))
  );
}

/** Of a run that is not executing. */
export async function canContinue(run: SavedRun, store: AgentStore): Promise<boolean> {
  if (!run.localAgent || !(await continuationAllowed(run, store)) || !fitsHistory(turnsThrough(run))) return false;
  return (await followUpOf(run.snapshot.id, store)) === undefined;
}

/** The conversation up to and with this task. */
export function turnsThrough({ localAgent, request, snapshot }: SavedRun): ConversationTurn[] {
  const text = [displayText(snapshot), NOTES[snapshot.state]].filter(Boolean).join('\n\n');
  return [...(localAgent?.conversation?.turns ?? []), { runId: snapshot.id, task: request.task, text }];
}

export function fitsHistory(turns: ConversationTurn[]): boolean {
  return turns.length <= MAX_TURNS && jsonBytes(messagesOf(turns)) <= MAX_HISTORY_BYTES;
}

export function messagesOf(turns: ConversationTurn[]): { role: 'user' | 'assistant'; content: string }[] {
  return turns.flatMap(({ task, text }) => [
    { role: 'user' as const, content: task },
    { role: 'assistant' as const, content: text },
  ]);
}

export function followUpKey(parentRunId: string): string {
  return `conversation-child:${parentRunId}`;
}

/** The run that continues a task. The marker is written first, so a crash can leave one whose run never came to be. */
export async function followUpOf(parentRunId: string, store: AgentStore): Promise<string | undefined> {
  const marker = await store.read<{ childId: string }>(followUpKey(parentRunId));
  if (!marker) return undefined;
  const exists = (await store.has(runKey(marker.childId))) || (await readRetiredIds(store)).includes(marker.childId);
  return exists ? marker.childId : undefined;
}

/** For what Private mode stopped. After a restart it looks like any interrupted task, so it becomes its own follow-up. */
export function closeConversation({ snapshot: { id }, store }: NativeRun): Promise<void> {
  return store.write(followUpKey(id), { childId: id });
}

function cutAnswerOf(run: SavedRun): RunResult | undefined {
  const { state, error, results } = run.snapshot;
  const [result] = results;
  const isPlain = !run.request.allowMemoryWrites && !run.pendingMemories?.length && !run.usageStopRequested;
  if (!isPlain || state !== 'limited' || error !== taskFailures.didNotComplete || !result || results.length > 1)
    return undefined;
  const isCut = result.status === 'limited' && result.reason === ENDINGS.outputLimit.reason && result.turns >= 1;
  return isCut && result.text !== '' && !isClipped(result.text) && run.childIds.includes(result.runId)
    ? result
    : undefined;
}

async function isJournalComplete(run: SavedRun, result: RunResult, store: AgentStore): Promise<boolean> {
  for (const key of artifactsNamed(run, 'journal:')) {
    const entry = await store.read<JournalEntry>(key);
    if (entry?.state !== 'completed' || key !== journalKey(result.runId, entry.operation.id)) return false;
    if (entry.operation.kind !== 'invocation' && entry.operation.kind !== 'tool') return false;
  }
  return true;
}

async function isUsageAccounted(run: SavedRun, result: RunResult, store: AgentStore): Promise<boolean> {
  const keys = artifactsNamed(run, 'invocation:');
  if (!areDistinct(keys) || keys.length !== result.turns) return false;
  const sums = { inputTokens: 0, outputTokens: 0, costUsd: 0 };
  for (const key of keys) {
    const report = await store.read<TurnReport>(key);
    if (
      !report ||
      key !== `invocation:${report.id}` ||
      report.runId !== result.runId ||
      report.parentRunId !== run.snapshot.id
    )
      return false;
    const { status, context, usage, costUsd } = report;
    const hasContext = (['source', 'auditId', 'bundleId', 'manifestHash'] as const).every(
      (member) => context[member] === result.context[member],
    );
    if ((status !== 'complete' && status !== 'limited') || !hasContext) return false;
    if (usage.inputTokens === null || usage.outputTokens === null || costUsd === null) return false;

    const receipt = await store.read<UsageReceiptRecord>(modelReceiptKey(invocationUuid(report.id)));
    if (receipt ? !confirmsCall(receipt, report, run) : context.source !== 'local') return false;
    sums.inputTokens += usage.inputTokens;
    sums.outputTokens += usage.outputTokens;
    sums.costUsd += costUsd;
  }
  return sameRecord(sums, {
    inputTokens: result.inputTokens,
    outputTokens: result.outputTokens,
    costUsd: result.costUsd,
  });
}

function confirmsCall(receipt: UsageReceiptRecord, report: TurnReport, run: SavedRun): boolean {
  const { confirmed, sessionId, endpointId, destination, body } = receipt;
  const isThere = endpointId === run.localAgent?.preference?.endpointId && destination === run.destinations[0];
  const hasContext =
    body.context_manifest_hash === report.context.manifestHash && body.context_bundle_id === report.context.bundleId;
  return confirmed === true && isUuid(sessionId) && isThere && hasContext && isReceiptOf(receipt, report);
}
