import type { ContextProvenance, RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { ENDINGS, type Ending, RunEnded } from './endings.ts';
import { type AgentLoopOptions, checkSettings } from './options.ts';
import { checkCompletion } from './steps/completion-check.ts';
import { ModelConversation } from './steps/conversation.ts';
import { takeTurn } from './steps/model-turn.ts';
import { openRun } from './steps/opening.ts';
import { BudgetLedger } from './steps/reservation.ts';
import type { Running } from './steps/running.ts';
import { ToolRounds } from './steps/tool-round.ts';

const GUARD_TIMEOUT_MS = 5_000;

/**
 * Lets a model work on a task, turn by turn, until it answers or has to stop. Each model call and tool call is
 * journalled before and after, so the same run started again replays what is recorded, and stops at what is not.
 *
 * Throws an `AgentRunError` before the first turn, and nothing after it: the result says why the run ended.
 */
export async function runAgentLoop<Context extends ContextProvenance>(
  options: AgentLoopOptions<Context>,
): Promise<RunResult> {
  const settings = checkSettings(options);
  const ended = new AbortController();
  const signal = options.signal ? AbortSignal.any([options.signal, ended.signal]) : ended.signal;
  const { context, messages } = await openRun(options, signal);
  const run: Running = {
    options,
    settings,
    signal,
    context,
    conversation: new ModelConversation(messages, settings.tools),
    ledger: new BudgetLedger(settings.model, settings.budget),
    progress: { turns: 0, text: '', invalidToolCalls: 0 },
  };

  try {
    await takeTurns(run);
    return resultOf(run, { status: 'completed' });
  } catch (error) {
    const { guard, ...ending } = endingOf(error, signal);
    if (guard) await within(GUARD_TIMEOUT_MS, options.guard({ ...guard, runId: settings.runId })).catch(() => {});
    return resultOf(run, ending);
  } finally {
    ended.abort();
  }
}

/** Returns with the final answer in the run's progress. Every other end is a `RunEnded`. */
async function takeTurns(run: Running): Promise<void> {
  const toolRounds = new ToolRounds(run);
  while (run.progress.turns < run.settings.budget.maxTurns) {
    const turn = await takeTurn(run);
    const { stop, calls } = turn.reply;
    if (stop === 'length') throw new RunEnded(ENDINGS.outputLimit);
    if (stop === 'refused') throw new RunEnded(ENDINGS.refused);
    if (stop === 'tool_calls') {
      if (calls.length === 0) throw new RunEnded(ENDINGS.missingCalls);
      await toolRounds.answer(turn);
    } else {
      if (calls.length > 0) throw new RunEnded(ENDINGS.unexpectedCalls);
      if (await checkCompletion(run, turn)) return;
    }
  }
  throw new RunEnded(ENDINGS.turnLimit);
}

function endingOf(error: unknown, signal: AbortSignal): Ending {
  if (error instanceof RunEnded) return error.ending;
  return signal.aborted ? ENDINGS.cancelled : ENDINGS.internal;
}

function resultOf(
  { settings, context, ledger, progress }: Running,
  ending: Pick<RunResult, 'status' | 'reason' | 'turnFailure' | 'toolFailure'>,
): RunResult {
  const { text, turns, invalidToolCalls } = progress;
  return {
    runId: settings.runId,
    text,
    context,
    turns,
    ...ledger.totals,
    ...ending,
    ...(invalidToolCalls > 0 && { invalidToolCalls }),
  };
}
