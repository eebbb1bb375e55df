/** Hands one of a task's models to the run loop, and puts what came of it into the snapshot. */
import type { RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { CreditAdapter } from '../../../credit/adapter.ts';
import { stableJson } from '../../../records/digests.ts';
import { clipForDisplay, DisplayedText, recordGuardNotice } from '../../../records/run-display.ts';
import { LONGEST_STEP_MS } from '../../../run-loop/options.ts';
import type { RunGuardEvent } from '../../../run-loop/outcomes.ts';
import { runAgentLoop } from '../../../run-loop/run-agent-loop.ts';
import { messagesOf } from '../../records/continuable.ts';
import type { NativeRun } from '../../run/run.ts';
import { checkedProvider } from './checked-provider.ts';
import type { ModelRun } from './model-run.ts';
import { runJournal } from './run-journal.ts';
import { renderLocalBundle, systemText } from './system-text.ts';
import { toolsOf } from './tools.ts';
import { type BudgetWarnings, reportTurn } from './turn-reports.ts';
import { type Explanation, explainResult } from './why-it-stopped.ts';

/**
 * Runs the loop with callbacks that write into the run's snapshot while it works, then adds this
 * model's result to those of the models before it. The caller gets the full result; the snapshot
 * keeps a clipped copy.
 */
export async function workOnTask(
  model: ModelRun,
  credit: CreditAdapter | undefined,
  budget: RunBudget,
  warnings: BudgetWarnings,
): Promise<RunResult> {
  const { run, route, frozen, services } = model;
  const { snapshot, request } = run;
  const mayRemember = request.allowMemoryWrites === true;
  // Starts from the text already shown, so this model's pieces follow that of earlier models
  // instead of replacing it.
  const shown = new DisplayedText();
  shown.append(snapshot.text);
  // Set by the guard callback during the loop and read after it, when the ending is explained.
  let lastGuard: RunGuardEvent['kind'] | undefined;

  const result = await runAgentLoop({
    runId: route.modelRunId,
    parentRunId: snapshot.id,
    task: request.task,
    priorMessages: messagesOf(run.localAgent?.conversation?.turns ?? []),
    model: route.model,
    budget,
    provider: checkedProvider(model, credit),
    tools: toolsOf(model),
    journal: runJournal(model, credit),
    reportTimeoutMs: LONGEST_STEP_MS,
    journalTimeoutMs: LONGEST_STEP_MS,
    signal: run.attempt.controller.signal,
    // The check comes first and may refuse, but the context handed out is the frozen one each
    // time.
    resolve: () => model.current().then(() => frozen.context),
    render: ({ bundle }) => systemText(renderLocalBundle(bundle, frozen.documents), mayRemember),
    // A failed check refuses the tool, whichever it is. After it, only write_memory depends on the
    // request, which must have allowed memory writes explicitly.
    permission: (tool) => model.current().then(() => mayRemember || tool.name !== 'write_memory'),
    report(turn) {
      // Counted before reporting, so the budget includes a call whose report fails.
      warnings.count(turn);
      return reportTurn(model, credit, turn);
    },
    guard(event) {
      lastGuard = event.kind;
      // Only repeated steps get their notice here, with their count. The other limits get theirs
      // in showStop, once they have ended the run.
      if (event.kind === 'repeated_tools') {
        recordGuardNotice(snapshot, { kind: 'repeated_steps', limit: 'repeated_steps', count: event.count ?? 0 });
      }
      // The digest in the key keeps different events of one model apart, while an identical event
      // gets the same key again.
      return services.records.artifact(run, `guard:${route.modelRunId}:${sha256Hex(stableJson(event))}`, event);
    },
    onText(piece) {
      shown.append(piece);
      snapshot.text = shown.text;
    },
  });

  snapshot.results.push({ ...result, text: clipForDisplay(result.text) });
  // Replaces the streamed text with the results joined by blank lines: 'A' and 'B' become two
  // paragraphs. If this model returned no text, what was streamed stays.
  if (result.text) snapshot.text = clipForDisplay(snapshot.results.map(({ text }) => text).join('\n\n'));
  if (result.status !== 'completed' && result.status !== 'aborted') {
    services.ground.log.warn(`agent: a model of task ${snapshot.id.slice(0, 8)} stopped: ${result.reason}`);
    // A stop that was explained while the loop ran comes before anything derived from the result.
    showStop(run, model.firstStop ?? explainResult(result, lastGuard));
  }
  return result;
}

/** What a tool has already put into the snapshot is nearer to the cause, and stays. */
function showStop({ snapshot, attempt }: NativeRun, { text, cause }: Explanation): void {
  // Must be read before the next line sets the error; afterwards every stop would look explained
  // and no cause would be stored.
  const isExplained = snapshot.error !== undefined || snapshot.stopCause !== undefined;
  snapshot.error ??= text;
  // A turn that was not saved because access was lost is told as that loss.
  if (isExplained || !cause || (cause.reason === 'turn_not_saved' && attempt.accessCause)) return;
  snapshot.stopCause = cause;
  // Repeated steps are left out because the guard callback has already recorded their notice.
  if (cause.limit && cause.limit !== 'repeated_steps') {
    recordGuardNotice(snapshot, { kind: 'limit_reached', limit: cause.limit });
  }
}
