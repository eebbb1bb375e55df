/** One model turn: reserved, journalled, asked or replayed, booked and reported. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { InvocationRecord } from '../../records/journal-records.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';
import { ENDINGS, orEnd, RunEnded, turnFailed } from '../endings.ts';
import type { TurnReport } from '../outcomes.ts';
import { type Answer, askModel } from './model-reply.ts';
import type { Running, Turn } from './running.ts';
import { untilCancelled } from './until-cancelled.ts';

/**
 * Failures of the call are held back in `answer` until the turn is settled and reported, and only
 * then end the run. A replayed turn goes through the same steps as a fresh one.
 */
export async function takeTurn(run: Running): Promise<Turn> {
  const { options, settings, signal, context, conversation, ledger, progress } = run;
  // Serialising the last messages and digesting all of them both take long for a large context.
  await restWhenDue();
  signal.throwIfAborted();
  // Comes before the journal, so a turn that the budget cannot cover leaves no entry. The output
  // limit found here is part of the digest, so a resumed run must arrive at the same limit to
  // match its saved reply.
  const reservation = ledger.reserve(conversation.size);
  const sequence = progress.turns + 1;
  const operation: JournalOperation = {
    id: `${settings.runId}:invocation:${sequence}`,
    kind: 'invocation',
    digest: conversation.digest(settings.model, context, reservation.outputLimit),
  };

  const known = await orEnd(signal, ENDINGS.invocationUnknown, () =>
    untilCancelled(signal, () => options.journal.prepare(operation)),
  );
  // The call was begun earlier and its reply never recorded. The model is not asked again, and the
  // turn is not counted in `progress`.
  if (known.state === 'pending') throw new RunEnded(ENDINGS.invocationPending);
  progress.turns = sequence;
  if (known.state !== 'new' && known.state !== 'completed') throw new RunEnded(ENDINGS.invocationState);
  const answer =
    known.state === 'completed'
      ? replay(known.result, operation)
      : await askAndRecord(run, operation, reservation.outputLimit);

  // Replayed turns are settled too. The ledger then holds the same spending and token calibration
  // as in the first run, and the next reservation comes out the same.
  const { costUsd, overrun } = ledger.settle(reservation, answer.usage);
  // A deep copy, so whatever the receiver does to the report cannot reach the model settings or
  // context that later turns digest.
  const report: TurnReport = structuredClone({
    id: operation.id,
    runId: settings.runId,
    ...(settings.parentRunId && { parentRunId: settings.parentRunId }),
    sequence,
    model: settings.model,
    context,
    usage: answer.usage,
    costUsd,
    status: turnStatus(answer, overrun !== undefined, signal.aborted),
  });
  // Not cut short by a cancellation: what a stopped call used has to be reported too.
  await orEnd(signal, ENDINGS.reportUnconfirmed, () => within(settings.reportTimeoutMs, options.report(report)));

  // Set before the checks below, so the text survives even when this turn ends the run, for
  // instance by overrunning the budget.
  if (answer.reply) progress.text = answer.reply.text;
  signal.throwIfAborted();
  if (!answer.reply) throw new RunEnded(turnFailed(answer.failure));
  if (answer.failure) throw new RunEnded(turnFailed(answer.failure));
  // The cost is null when either token count is missing. What is left of the budget is then
  // unknown, and no further turn could be reserved.
  if (costUsd === null) throw new RunEnded(ENDINGS.usageIncomplete);
  if (overrun) throw new RunEnded(overrun);
  return { sequence, reply: answer.reply };
}

/**
 * Accepts a saved reply only if it was made for the very same request. A continuation that lacks
 * its value is looked for before parsing, so that it gets an ending of its own instead of the
 * general mismatch.
 */
function replay(saved: unknown, operation: JournalOperation): Answer {
  if (isRecord(saved) && saved.digest === operation.digest) {
    if (isRecord(saved.continuation) && !('value' in saved.continuation)) {
      throw new RunEnded(ENDINGS.continuationIncomplete);
    }
    // `safeParse` returns no data for a malformed record, which then falls through to the mismatch
    // below instead of throwing a parse error.
    const reply = InvocationRecord.safeParse(saved).data;
    if (reply) return { usage: reply.usage, reply };
  }
  throw new RunEnded(ENDINGS.invocationMismatch);
}

async function askAndRecord(run: Running, operation: JournalOperation, outputLimit: number): Promise<Answer> {
  const answer = await askModel(run, operation, outputLimit);
  const { usage, reply } = answer;
  // Without a reply there is nothing to record. The answer goes back with its failure and whatever
  // usage was told.
  if (!reply) return answer;
  try {
    await within(run.settings.journalTimeoutMs, run.options.journal.complete(operation, reply));
    return answer;
  } catch {
    // The reply and usage are kept beside the failure, so the caller can still book and report a
    // call that was made, before it ends the run.
    return { usage, reply, failure: 'receipt' };
  }
}

/**
 * The first match wins. A refused reply that also overran is "error", a reply cut at its length is
 * "limited" even within budget, and a whole reply stays "complete" although the run was cancelled
 * meanwhile. Cancellation matters only when there is no reply.
 */
function turnStatus({ reply }: Answer, overran: boolean, cancelled: boolean): TurnReport['status'] {
  if (reply?.stop === 'refused') return 'error';
  if (overran || reply?.stop === 'length') return 'limited';
  if (reply) return 'complete';
  return cancelled ? 'aborted' : 'error';
}
