import { memoized } from '@tarrowind/shared/agent/request-memo.ts';
import type { LocalTaskView, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { displayText, taskLabel, unwrapWorkflowTask } from '../../records/run-display.ts';
import type { Ground } from '../access/ground.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import { budgetProgress } from '../records/budget-progress.ts';
import type { RunCredit } from '../records/run-credit.ts';
import type { RunRecords } from '../records/run-records.ts';
import { waitingApproval } from '../records/task-approvals.ts';
import { conversationFacts, type TaskSummaries } from '../records/task-summaries.ts';
import type { UsageReceipts } from '../records/usage-receipts.ts';
import { artifactsNamed, isUnderWay, type LocalAgentRecord, type NativeRun } from '../run/run.ts';
import type { Recoveries } from './recovery.ts';

export interface RunStatusParts {
  ground: Ground;
  authority: LiveAuthority;
  records: RunRecords;
  receipts: UsageReceipts;
  summaries: TaskSummaries;
  recoveries: Recoveries;
  creditEnabled: boolean;
  credit: RunCredit;
}

/** Answers the polls of a run. Looking at one that has ended also sends the usage that is still unconfirmed. */
export class RunStatuses {
  readonly #parts: RunStatusParts;

  constructor(parts: RunStatusParts) {
    this.#parts = parts;
  }

  async status(runId: unknown, cwd?: unknown): Promise<RunStatus> {
    const { authority, creditEnabled } = this.#parts;
    const run = await this.#authorized(runId, cwd);
    if (!isUnderWay(run.snapshot)) await this.#settle(run);

    const asked = waitingApproval(run);
    // The text is to hold the words that led to it.
    if (asked) await run.attempt.sessionHeard?.();
    const { creditFunding, ...snapshot } = structuredClone(run.snapshot);
    const status: RunStatus = {
      ...snapshot,
      text: displayText(snapshot),
      ...(creditEnabled && creditFunding && { creditFunding }),
    };
    // A task that never reached its agent has used nothing. If it had no session, no report would ever be confirmed.
    if (!run.cli?.dispatched || run.cli.leftAs === 'unasked') delete status.cliUsage;
    await run.persistence;
    if (!run.cli) status.budgetProgress = await budgetProgress(run);
    if (run.localAgent) {
      status.localTask = await this.#localTask(run, run.localAgent);
      const way =
        !run.attempt.execution &&
        (status.state === 'error' || status.state === 'needs_attention') &&
        (await this.#parts.recoveries.of(run));
      if (way) status.recovery = way;
    }
    await this.#authorized(runId, cwd);

    if (!asked) return status;
    const stillAsks = () => waitingApproval(run)?.id === asked.id;
    // A run that the user has just stopped fails this check; its status is still to be told, without the question.
    await memoized(`run-is-live:${run.snapshot.id}`, () => authority.check(run)).catch((failure) => {
      if (stillAsks()) throw failure;
    });
    return stillAsks() ? { ...status, approval: asked } : status;
  }

  /** An execution watches its own authority, so its polls need not all go to the disk for that. */
  #authorized(runId: unknown, cwd: unknown): Promise<NativeRun> {
    const authorize = () => this.#parts.records.authorizedRun(runId, cwd);
    const isExecuting = typeof runId === 'string' && this.#parts.ground.runs.isExecuting(runId);
    return isExecuting ? memoized(JSON.stringify(['run-access', runId, cwd]), authorize) : authorize();
  }

  async #settle(run: NativeRun): Promise<void> {
    const { receipts, credit } = this.#parts;
    await run.attempt.execution;
    // What fails stays unconfirmed, shows as that, and is tried again at a later look.
    await receipts.reportCliUsage(run).catch(() => {});
    for (const key of artifactsNamed(run, 'native-usage:')) await receipts.reportUsageReceipt(run, key).catch(() => {});
    await credit.reconcileCredit(run).catch(() => {});
  }

  async #localTask(
    { snapshot, request, cwd, projectId, store }: NativeRun,
    localAgent: LocalAgentRecord,
  ): Promise<LocalTaskView> {
    const { task, featureId } = request;
    return {
      agentId: localAgent.definition.id,
      agentName: localAgent.definition.name,
      task,
      label: taskLabel(task),
      displayTask: unwrapWorkflowTask(task),
      ...conversationFacts(localAgent, snapshot.id),
      canContinue: (await this.#parts.summaries.of(store, snapshot.id))?.summary.canContinue ?? false,
      cwd,
      projectId,
      ...(featureId && { featureId }),
      ...localAgent.displayContext,
      executionDevice: 'This computer',
    };
  }
}
