/*
 * Carries out a plan step by step and turns what the commands returned into the result that the
 * app records. `runSteps` leaves the work itself to the `perform` it is given and collects a
 * result for each step tried, the failing one included. Both of its endings go through
 * `applyResultOf`, where the presence of a failure decides between success and the rest.
 */
import type {
  IntegrationApplyResult,
  IntegrationPlan,
  IntegrationPlanStep,
  StepResult,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { failureOf, toldOf } from '../failures.ts';
import { type CommandResult, succeeded } from '../runtime/command-runner.ts';

export function stepResultOf(step: IntegrationPlanStep, result: CommandResult): StepResult {
  return { step, success: succeeded(result), ...result };
}

/** A plan succeeded exactly when there is no `failure`. */
export function applyResultOf(
  plan: IntegrationPlan,
  stepResults: StepResult[],
  failure?: Failure,
): IntegrationApplyResult {
  const outcome = { planId: plan.id, hostId: plan.hostId, action: plan.action, stepResults };
  if (!failure) return { ...outcome, ok: true, status: 'succeeded' };
  // A plan that was blocked from the start keeps that status, so it can be told from one that
  // failed on the way.
  const status = plan.status === 'blocked' ? 'blocked' : 'failed';
  return { ...outcome, ok: false, status, error: failure.message, sentence: toldOf(failure) };
}

/** Performs the steps in order, up to and including the first that fails. */
export async function runSteps(
  plan: IntegrationPlan,
  perform: (step: IntegrationPlanStep) => Promise<CommandResult>,
): Promise<IntegrationApplyResult> {
  const stepResults: StepResult[] = [];
  for (const step of plan.steps) {
    const result = await perform(step);
    stepResults.push(stepResultOf(step, result));
    if (succeeded(result)) continue;
    // `||` also skips empty text: with a blank stderr, no error code and exit code 2, the detail
    // reads "exit code 2".
    const detail = result.stderr.trim() || result.errorCode || `exit code ${result.exitCode}`;
    return applyResultOf(plan, stepResults, failureOf(plan.hostId, result, `${step.description} failed: ${detail}`));
  }
  return applyResultOf(plan, stepResults);
}

/** Tells where the copy of a removed plugin lies, wherever the user will be looking. */
export function appendArchiveNote(result: CommandResult, archive: string): CommandResult {
  const noted = (text: string) => [text.trim(), `Reversible archive: ${archive}`].filter(Boolean).join('\n');
  // A failed step is explained from its stderr, so the note has to be there too or the message
  // would lack it.
  return { ...result, stdout: noted(result.stdout), stderr: succeeded(result) ? result.stderr : noted(result.stderr) };
}
