/*
 * Takes a task from its saved routes to an end state. The routes are narrowed to one in fallback
 * mode, the context is frozen once for all models, and then the models work one after another on a
 * shared, shrinking budget. The first model that does not complete ends the sequence, and its
 * status becomes the state of the run unless the run was stopped. The run is saved at each stage,
 * so its record follows the work.
 */
import type { RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { recordGuardNotice } from '../../../records/run-display.ts';
import type { FrozenContext } from '../../context/frozen-context.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import { settleHostStop } from '../../run/stop-causes.ts';
import { openCredit } from './checked-provider.ts';
import { selectFallback, showNoRoute } from './fallback-route.ts';
import { ModelRun } from './model-run.ts';
import type { ModelRunServices } from './model-run-services.ts';
import { checkRoute, type ModelRoute, routesOf } from './route.ts';
import { BudgetWarnings } from './turn-reports.ts';
import { workOnTask } from './work-on-task.ts';

/** Executes the tasks that run on model connections, at their start and again when they are resumed. */
export class ModelRuns {
  readonly #services: ModelRunServices;

  constructor(services: ModelRunServices) {
    this.#services = services;
  }

  /** Brings the run to its end state. What fails outside a model's own work is thrown. */
  async execute(run: NativeRun): Promise<void> {
    const { records, context } = this.#services;
    let routes = routesOf(run);
    if (run.request.routingMode === 'fallback') {
      const chosen = await selectFallback(this.#services, run);
      if (chosen === null) {
        showNoRoute(run);
        // Without a usable route no context is frozen and no model starts.
        return records.save(run);
      }
      // Keeps a list of one, so the rest works as in the other modes: with `chosen` 1 of three
      // routes, `slice(1, 2)` leaves the second.
      routes = routes.slice(chosen, chosen + 1);
    }

    const frozen = await context.freeze(run);
    // Clears what an earlier attempt left, as a resumed run comes through here too.
    Object.assign(run.snapshot, { state: 'running', results: [], text: '' });
    await records.save(run);

    const state = await this.#runInTurn(run, routes, frozen);
    // A stop outranks the status of the models, even if the last one completed.
    run.snapshot.state = isStopped(run) ? 'aborted' : state;
    settleHostStop(run);
    await context.finishMemories(run);
    await records.save(run);
  }

  /** Each model gets what the ones before it have left of the budget. */
  async #runInTurn(run: NativeRun, routes: ModelRoute[], frozen: FrozenContext): Promise<RunResult['status']> {
    const { snapshot } = run;
    const warnings = new BudgetWarnings(run);
    let budget = run.request.budget;
    for (const route of routes) {
      if (isStopped(run)) return 'aborted';
      // With less than one turn or token left the next model is not begun. If both are spent,
      // turns are named.
      if (budget.maxTurns < 1 || budget.maxTokens < 1) {
        const limit = budget.maxTurns < 1 ? 'turns' : 'tokens';
        snapshot.stopCause ??= { reason: 'guard_limit', limit };
        recordGuardNotice(snapshot, { kind: 'limit_reached', limit });
        return 'limited';
      }

      const refusal = 'Endpoint approval changed since this run started';
      // Checked anew for each model, as an approval may change while the ones before it work. A
      // mismatch is thrown out of `execute`.
      const { endpoint } = await checkRoute(this.#services, run, route, refusal);
      const model = new ModelRun(this.#services, run, route, endpoint, frozen);
      const credit = endpoint.funding === 'credits' ? await openCredit(model, budget.maxCostUsd) : undefined;
      // A string is the reason why credit could not be opened, and is shown as the error of the
      // run.
      if (typeof credit === 'string') {
        snapshot.error = credit;
        return 'needs_attention';
      }

      const result = await workOnTask(model, credit, budget, warnings);
      // Saved before the status is looked at, so that the outcome of a model that did not complete
      // is kept too.
      await this.#services.records.save(run);
      if (result.status !== 'completed') return result.status;
      budget = leftAfter(budget, result);
    }
    return 'completed';
  }
}

/** A run completes only if every call reported its usage. */
function leftAfter(budget: RunBudget, { turns, inputTokens, outputTokens, costUsd }: RunResult): RunBudget {
  // From 10 turns, 50,000 tokens and $1, a result of 4 turns, 12,000 input and 3,000 output tokens
  // and $1.20 leaves 6 turns, 35,000 tokens and $0. Turns and tokens may fall below zero, which
  // the check before the next model catches.
  return {
    maxTurns: budget.maxTurns - turns,
    maxTokens: budget.maxTokens - (inputTokens ?? 0) - (outputTokens ?? 0),
    maxCostUsd: Math.max(0, budget.maxCostUsd - (costUsd ?? 0)),
  };
}
