/*
 * Starts a stage's run, links the caller's signal to the run's current attempt, waits for that
 * attempt to end and returns a copy of the outcome. Runs of a reviewed agent are first checked
 * against the definition the caller holds, and anything that departs from it throws before a
 * start. Restoring goes through the same start, then gives the parked run a new attempt built from
 * what was bound to its slot. The slot must therefore have its tools and recovery binding before a
 * restoration begins.
 */
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunSnapshot, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { sameRecord } from '../../records/digests.ts';
import { parseLocalAgentDefinition, type RunRequest } from '../../records/local-agent.ts';
import type { Ground } from '../access/ground.ts';
import type { Dispatcher } from '../execution/dispatch.ts';
import type { RunRecords } from '../records/run-records.ts';
import { abortWith, type NativeRun, type NativeRunRequest, newAttempt, ownerOf } from '../run/run.ts';
import type { Capacity } from '../tasks/capacity.ts';
import { endSlotWithRun, type SlotToken, type WorkflowSlots } from '../tasks/slots.ts';
import type { RunAdmission } from '../tasks/starting/admission.ts';
import type { TaskStarter } from '../tasks/starting/start-task.ts';
import type { RunStatuses } from '../tasks/status.ts';
import type { SavedStages } from './saved-stages.ts';

export interface StageRunParts {
  ground: Ground;
  records: RunRecords;
  workflowSlots: WorkflowSlots;
  capacity: Capacity;
  admission: RunAdmission;
  starter: TaskStarter;
  statuses: RunStatuses;
  dispatcher: Dispatcher;
  savedStages: SavedStages;
}

/** Runs a workflow's stage in the slot that was kept for it, and waits for its end. The signal stops the run. */
export class StageRuns {
  readonly #parts: StageRunParts;

  constructor(parts: StageRunParts) {
    this.#parts = parts;
  }

  async runAndWait(request: NativeRunRequest, signal: AbortSignal, slotToken?: SlotToken): Promise<RunSnapshot> {
    const { runId } = await this.#parts.admission.start(request, { signal, slotToken });
    return this.#waitFor(runId, request.cwd, signal);
  }

  async runModelAndWait(
    request: NativeRunRequest,
    agent: LocalAgentDefinition,
    signal: AbortSignal,
    slotToken?: SlotToken,
  ): Promise<RunStatus> {
    // The snapshot from the wait is dropped, because the status is asked for only once the run has
    // ended.
    const runId = await this.#startReviewed(request, agent, signal, slotToken);
    await this.#waitFor(runId, request.cwd, signal);
    return this.#parts.statuses.status(runId, request.cwd);
  }

  async runLocalAndWait(
    request: RunRequest,
    agent: LocalAgentDefinition,
    signal: AbortSignal,
    slotToken?: SlotToken,
  ): Promise<RunSnapshot> {
    if (signal.aborted) throw new Error('The workflow was cancelled before admission');
    const reviewedAgent = parseLocalAgentDefinition(agent);
    const { execution } = reviewedAgent;
    // A stage may not continue another run or change the agent's model or effort. The effort is
    // compared with undefined, so even an empty value counts as an override.
    const departs = request.continueFromRunId || request.modelOverride || request.reasoningEffortOverride !== undefined;
    // An override that only repeats the agent's own settings is let through: for an agent with
    // effort high, the same model with high passes and with low throws.
    const isOwnModel =
      !request.cliOverride || sameRecord(request.cliOverride, { model: execution?.model, effort: execution?.effort });
    if (!execution || reviewedAgent.id !== request.agentId || departs || !isOwnModel)
      throw new Error('Invalid local workflow agent');
    const { runId } = await this.#parts.starter.startLocal(request, { reviewedAgent, signal, slotToken });
    return this.#waitFor(runId, request.cwd, signal);
  }

  /** Goes on with a run that a restart found parked on a delegated child. */
  async restoreModelAndWait(
    request: NativeRunRequest,
    agent: LocalAgentDefinition,
    signal: AbortSignal,
    slotToken: SlotToken,
  ): Promise<RunStatus> {
    const { ground, records, statuses } = this.#parts;
    // The start has to lead to the saved run, still parked: the restoration below refuses a run
    // that has no saved wait or is already executing.
    const runId = await this.#startReviewed(request, agent, signal, slotToken);
    const run = await records.authorizedRun(runId, request.cwd);
    await ground.queue.admitted(() => this.#restore(run, request, agent, signal, slotToken));
    await this.#waitFor(runId, request.cwd, signal);
    return statuses.status(runId, request.cwd);
  }

  async #startReviewed(
    request: NativeRunRequest,
    agent: LocalAgentDefinition,
    signal: AbortSignal,
    slotToken: SlotToken | undefined,
  ): Promise<string> {
    const reviewedAgent = parseLocalAgentDefinition(agent);
    // Cloned before anything is awaited, so that later changes to the caller's object do not reach
    // the start.
    const reviewedModel = structuredClone(request);
    const { cwd, task, clientRequestId, featureId, routingMode } = reviewedModel;
    if (!reviewedAgent.defaultModel || !clientRequestId || routingMode === 'compare')
      throw new Error('Invalid named model workflow');
    // Only the fields that name the task go in here; the full request travels beside them as
    // reviewedModel.
    const start = { cwd, agentId: reviewedAgent.id, task, clientRequestId, featureId };
    return (await this.#parts.starter.startLocal(start, { reviewedAgent, reviewedModel, signal, slotToken })).runId;
  }

  /**
   * Makes all its comparisons before it creates an attempt, so a refusal here leaves the run's
   * parked state as it was.
   */
  async #restore(
    run: NativeRun,
    request: NativeRunRequest,
    agent: LocalAgentDefinition,
    signal: AbortSignal,
    slotToken: SlotToken,
  ): Promise<void> {
    const { ground, workflowSlots, capacity, dispatcher, savedStages } = this.#parts;
    const { snapshot, workflowWait, localAgent, cwd } = run;
    const slot = workflowSlots.get(slotToken, snapshot.id);
    const needsReview = () => new Error('Original parked workflow requires review');
    if (!slot?.recovery || !slot.tools || !workflowWait || run.attempt.execution || signal.aborted) throw needsReview();
    const { binding, guard } = slot.recovery;
    // Compares four pairs at once: the saved request with the caller's, the slot's agent and the
    // run's agent with the reviewed one, and the run's binding with the slot's. One difference is
    // enough to refuse.
    const isUnchanged = sameRecord(
      [run.request, slot.agent, localAgent?.definition, run.workflowBinding],
      [request, agent, agent, binding],
    );
    if (!isUnchanged || !(await savedStages.canRestoreWorkflowWait(cwd, snapshot.id, binding))) throw needsReview();

    // Awaited after the comparisons and before the attempt exists; if the guard rejects, nothing
    // is dispatched.
    await guard();
    const { authorizeLiveStop } = await ground.folders.sameIdentity(run, cwd);
    capacity.checkCapacity({ ...ownerOf(run), scope: localAgent?.scope, agent }, slotToken);
    // Tools and guard come from the new slot, since functions do not survive a restart in a saved
    // record. The operation to take up again comes from the saved wait.
    const attempt = newAttempt({
      authorizeLiveStop,
      isStage: true,
      workflowGuard: guard,
      workflowTools: slot.tools,
      workflowRestoreOperation: workflowWait.operation,
    });
    endSlotWithRun(slot, attempt);
    // Only while it executes: a later abort would keep its unconfirmed usage from being reported.
    const unlink = abortWith(signal, attempt.controller);
    // The callback returns nothing, so finally does not wait for the execution, and the signal
    // stays linked until that settles. If dispatching failed before an execution was set,
    // Promise.resolve turns undefined into a settled promise and the link is removed at once.
    await dispatcher.dispatchAgain(run, attempt).finally(() => void Promise.resolve(attempt.execution).then(unlink));
  }

  /**
   * Reads the run twice: first for the attempt to wait on, then again for the record as it stands
   * after the end. The copy keeps callers from changing the live snapshot.
   */
  async #waitFor(runId: string, cwd: string, signal: AbortSignal): Promise<RunSnapshot> {
    const { records } = this.#parts;
    const { attempt } = await records.authorizedRun(runId, cwd);
    const unlink = abortWith(signal, attempt.controller);
    await attempt.execution;
    unlink();
    return structuredClone((await records.authorizedRun(runId, cwd)).snapshot);
  }
}
