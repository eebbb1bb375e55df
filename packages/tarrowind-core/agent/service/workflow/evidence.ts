/** What a finished run used and what its tools gave, for a workflow's receipt. */
import { invocationUuid } from '../../records/digests.ts';
import { ToolRecord } from '../../records/journal-records.ts';
import type { JournalEntry } from '../../store/operation-journal.ts';
import type { RunRecords } from '../records/run-records.ts';
import { turnReport } from '../records/turn-reports.ts';
import { cliReceiptKey, isReceiptOf, modelReceiptKey, type UsageReceiptRecord } from '../records/usage-receipt.ts';
import { artifactsNamed, type NativeRun } from '../run/run.ts';

/**
 * Null counts or a null cost mean that no figure is known, which is different from zero.
 */
export interface UsageObservation {
  invocationId: string;
  runId: string;
  kind: 'native' | 'cli';
  scope: 'task' | 'main-agent-turn' | 'unknown';
  reporting: 'confirmed' | 'local-only' | 'unconfirmed';
  inputTokens: number | null;
  outputTokens: number | null;
  costUsd: number | null;
}

/**
 * The invocationIds follow the order of usage: first the model calls, then the CLI call if there
 * was one.
 */
export interface RunEvidence {
  invocationIds: string[];
  evidence: { id: string; kind: 'tool'; value: { operationId: string; output: string } }[];
  usage: UsageObservation[];
}

export async function readEvidence(records: RunRecords, runId: string, cwd: string): Promise<RunEvidence> {
  const run = await records.authorizedRun(runId, cwd);
  // The run's pending writes have to land first, or its latest calls and tool results could be
  // absent from what is read below.
  await run.persistence;
  const usage: UsageObservation[] = [];
  for (const key of artifactsNamed(run, 'invocation:')) usage.push(await callUsage(run, key));
  // An attempted launch is enough, even without reported usage: the receipt then shows a CLI call
  // with null counts instead of hiding it.
  if (run.cli?.launchAttempted || run.cli?.dispatched) usage.push(await cliUsage(run));

  const evidence: RunEvidence['evidence'] = [];
  for (const key of artifactsNamed(run, 'journal:')) {
    const entry = await run.store.read<JournalEntry>(key);
    // Falsy for an entry that is absent, not completed, not a tool's, or whose result does not
    // parse. Such entries are skipped, whereas a missing usage report fails the whole reading.
    const result =
      entry?.state === 'completed' && entry.operation.kind === 'tool' && ToolRecord.safeParse(entry.result).data;
    if (!entry || !result) continue;
    const operationId = entry.operation.id;
    evidence.push({ id: invocationUuid(operationId), kind: 'tool', value: { operationId, output: result.content } });
  }
  // Access is checked again after all the reads, because it may have ended while they were under
  // way. The evidence is returned only if it still holds.
  await records.authorizedRun(runId, cwd);
  return { invocationIds: usage.map(({ invocationId }) => invocationId), evidence, usage };
}

async function callUsage(run: NativeRun, key: string): Promise<UsageObservation> {
  const report = await turnReport(run, key);
  if (!report) throw new Error('Original usage evidence unavailable');
  const invocationId = invocationUuid(report.id);
  const receipt = await run.store.read<UsageReceiptRecord>(modelReceiptKey(invocationId));
  // A local call counts as local-only just while it has no receipt. If one exists but is not
  // confirmed or does not match the report, the call is unconfirmed.
  const isLocal = !receipt && report.context.source === 'local';
  const reporting =
    receipt?.confirmed && isReceiptOf(receipt, report) ? 'confirmed' : isLocal ? 'local-only' : 'unconfirmed';
  const { inputTokens, outputTokens } = report.usage;
  return {
    invocationId,
    runId: report.runId,
    kind: 'native',
    scope: 'task',
    reporting,
    inputTokens,
    outputTokens,
    costUsd: report.costUsd,
  };
}

async function cliUsage({ store, snapshot }: NativeRun): Promise<UsageObservation> {
  // Derived from the run's id alone, so repeated readings give the same invocation id, and a run
  // has one CLI invocation at most.
  const invocationId = invocationUuid(`${snapshot.id}:cli`);
  const { scope = 'unknown', inputTokens = null, outputTokens = null } = snapshot.cliUsage ?? {};
  const receipt = await store.read<UsageReceiptRecord>(cliReceiptKey(snapshot.id));
  const body = receipt?.confirmed ? receipt.body : undefined;
  // The receipt must repeat the snapshot exactly, nulls included. With 1200 input and 300 output
  // tokens saved, a receipt for 1200 and 299 leaves the call unconfirmed, as does one that states
  // a cost.
  const isConfirmed =
    body?.invocation_id === invocationId &&
    body.input_tokens === inputTokens &&
    body.output_tokens === outputTokens &&
    body.cost_usd === null;
  return {
    invocationId,
    runId: snapshot.id,
    kind: 'cli',
    scope,
    reporting: isConfirmed ? 'confirmed' : 'unconfirmed',
    inputTokens,
    outputTokens,
    costUsd: null,
  };
}
