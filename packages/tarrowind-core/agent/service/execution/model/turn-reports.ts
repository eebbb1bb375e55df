/** What each model call used: kept with the run, and told to the service exactly once. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { CreditAdapter } from '../../../credit/adapter.ts';
import { type CreditRecord, isOpenCreditState } from '../../../credit/call-state.ts';
import { invocationUuid } from '../../../records/digests.ts';
import { recordGuardNotice } from '../../../records/run-display.ts';
import { LONGEST_STEP_MS } from '../../../run-loop/options.ts';
import type { TurnReport } from '../../../run-loop/outcomes.ts';
import { assertCaptureWritable } from '../../access/capture-policy.ts';
import { assertReportable } from '../../access/live-authority.ts';
import { noteTurnReport } from '../../records/turn-reports.ts';
import { modelReceiptKey, type UsageReport } from '../../records/usage-receipt.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import type { ModelRun } from './model-run.ts';

/**
 * With a limit of 10 turns the seventh call stands at 70 percent and stays quiet; the eighth
 * reaches 80 and warns.
 */
const WARNING_PERCENT = 80;
/**
 * Bounds the list of report times in the snapshot: a 65th entry pushes out the oldest.
 */
const KEPT_DURATIONS = 64;

type TimedReport = TurnReport & { durationMs?: number };

/** Adds up the calls of all of a task's models, and warns when a limit comes near. */
export class BudgetWarnings {
  readonly #run: NativeRun;
  readonly #used = { turns: 0, tokens: 0, cost: 0 };

  constructor(run: NativeRun) {
    this.#run = run;
  }

  /**
   * A token count or cost that is missing adds nothing here, whereas usageBody passes an unknown
   * token count on as null.
   */
  count({ usage, costUsd }: TurnReport): void {
    const { maxTurns, maxTokens, maxCostUsd } = this.#run.request.budget;
    this.#add('turns', 1, maxTurns);
    this.#add('tokens', (usage.inputTokens ?? 0) + (usage.outputTokens ?? 0), maxTokens);
    this.#add('cost', costUsd ?? 0, maxCostUsd);
  }

  #add(limit: 'turns' | 'tokens' | 'cost', amount: number, most: number): void {
    this.#used[limit] += amount;
    // Rounded down, so 159,999 of 200,000 tokens give 79 and no warning, while 160,000 give 80.
    // Use beyond the limit is shown as 100. A limit of zero makes the division meaningless, which
    // is why the next line also asks for a positive one.
    const percent = Math.min(100, Math.floor((this.#used[limit] * 100) / most));
    if (most > 0 && percent >= WARNING_PERCENT) {
      recordGuardNotice(this.#run.snapshot, { kind: 'budget_warning', limit, percent });
    }
  }
}

/**
 * Settles the charge first, then keeps and sends the report, and only then fails on a charge that
 * is still open, so the usage is on record before the run stops. Failures are explained on the
 * model and thrown on to the loop.
 */
export async function reportTurn(model: ModelRun, credit: CreditAdapter | undefined, turn: TurnReport): Promise<void> {
  if (model.wasNeverBegun(turn.id)) return;
  const { run, services } = model;
  const began = performance.now();
  try {
    // The two empty answers differ: undefined means that no credit adapter is in use and the turn
    // keeps its own cost, null means that the turn is struck. A record replaces the turn's cost
    // with what was charged.
    const charge = await credit?.charge({ invocationId: turn.id });
    // Never sent, or refused: there is no usage.
    if (charge === null) return await model.strike(turn.id);
    const charged = charge ? { ...turn, costUsd: charge.chargedUsd } : turn;
    // This step can be repeated, because keepAndSend looks for what an earlier pass has kept and
    // builds on it.
    await services.authority.throughOutage(run, () => keepAndSend(model, charged, charge));
    // The throw below passes through this function's own catch, so the credit stop is explained
    // before the general usage failure is.
    if (credit && charge?.admitted && isOpenCreditState(charge.state)) {
      const stop = { kind: 'unconfirmed', invocationId: charge.invocationId, text: credit.unconfirmed() } as const;
      model.explainCreditStop(stop, { reason: 'usage_unconfirmed' });
      throw new Failure(UNEXPLAINED, 'Credit charge unconfirmed');
    }
  } catch (failure) {
    model.explainServiceFailure('usage', failure);
    throw failure;
  } finally {
    // Covers the charge as well as the report, and is also noted for a struck turn or a failed
    // report.
    const tookMs = Math.round(performance.now() - began);
    run.snapshot.timing ??= {};
    run.snapshot.timing.reportMs = [...(run.snapshot.timing.reportMs ?? []), tookMs].slice(-KEPT_DURATIONS);
    // By then the loop has given up waiting, and the run's last save is over.
    if (tookMs >= LONGEST_STEP_MS) await services.records.save(run).catch(() => {});
  }
}

/**
 * Works in two halves: the report is kept on the device, then a receipt made from it goes to the
 * service. Both keys come from the turn's id, so a second pass for the same turn finds the first
 * one's artifacts.
 */
async function keepAndSend(model: ModelRun, turn: TurnReport, charge: CreditRecord | undefined): Promise<void> {
  const { run, route } = model;
  const { records, receipts } = model.services;
  const { sessionId } = model.frozen;
  const reportKey = `invocation:${turn.id}`;
  const receiptKey = modelReceiptKey(invocationUuid(turn.id));
  // Without a session the report stays on the device. With a credit charge, only an admitted one
  // is told to the service.
  const isForService = sessionId !== null && (!charge || charge.admitted);

  const earlier = run.artifacts.includes(reportKey) ? await run.store.read<TimedReport>(reportKey) : null;
  // Being listed is not enough: the key is listed further down before the receipt is written, so
  // only a value read back proves that there is one.
  const hadReceipt = run.artifacts.includes(receiptKey) && (await run.store.read(receiptKey)) !== null;
  const startedAt = model.startedAt.get(turn.id);
  // An earlier pass's duration wins; measured again, it would include the time spent waiting to
  // report.
  const durationMs = earlier?.durationMs ?? (startedAt && Math.round(performance.now() - startedAt));
  const report: TimedReport = { ...turn, ...(durationMs !== undefined && { durationMs }) };

  // Needs no service: what is kept here is reported, however long the service is away and whoever stops the task.
  if (!isStopped(run)) {
    // Listed before it is written, so an interruption in between leaves a name without content,
    // which the null checks above provide for, and not content that no list names.
    await records.listArtifacts(run, reportKey, ...(isForService ? [receiptKey] : []));
    await run.store.write(reportKey, report, async () => assertCaptureWritable(run));
    noteTurnReport(run, reportKey, report);
  }
  assertReportable(run);
  if (!isForService) return;
  // Usage of an invocation that was admitted before the stop may still go out, with the status
  // 'aborted'.
  if (isStopped(run) && !model.wasAdmitted(turn.id))
    throw new Failure(UNEXPLAINED, 'A stopped run cannot admit another invocation');

  // A receipt that exists is sent as it is. Built again after a stop, its status could change from
  // 'ok' to 'aborted' for the same invocation.
  if (!hadReceipt) {
    const body = usageBody(report, isStopped(run), charge);
    await receipts.usageReceipt(run, receiptKey, {
      sessionId,
      endpointId: route.endpointId,
      destination: route.destination,
      body,
    });
  }
  await receipts.reportUsageReceipt(run, receiptKey, earlier !== null);
}

/**
 * The provider's token counts come before those of the charge, and null says that neither is
 * known. The cost already is the charged one, since reportTurn has put it into the report.
 */
function usageBody(report: TimedReport, stopped: boolean, charge: CreditRecord | undefined): UsageReport {
  const { usage, context, status, durationMs } = report;
  return {
    invocation_id: invocationUuid(report.id),
    context_manifest_hash: context.manifestHash,
    context_bundle_id: context.bundleId,
    response_status: stopped ? 'aborted' : status === 'complete' ? 'ok' : status,
    input_tokens: usage.inputTokens ?? charge?.inputTokens ?? null,
    output_tokens: usage.outputTokens ?? charge?.outputTokens ?? null,
    cached_input_tokens: usage.cachedInputTokens ?? null,
    reasoning_tokens: usage.reasoningTokens ?? null,
    cost_usd: report.costUsd,
    ...(durationMs !== undefined && { duration_ms: durationMs }),
  };
}
