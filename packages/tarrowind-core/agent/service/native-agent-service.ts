/** The one file that knows all parts of the service, and does nothing but join them. Each gets only what it uses. */

import { ReadingMemo, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import type { AgentCliLocator } from '../cli/locator/locator.ts';
import { type GroundOptions, openGround } from './access/ground.ts';
import { LiveAuthority } from './access/live-authority.ts';
import { LocalApprovals } from './access/local-approvals.ts';
import { readiness } from './access/readiness.ts';
import { AgentList } from './agents/agent-list.ts';
import { Catalogues } from './agents/catalogues.ts';
import { CliStatuses } from './agents/cli-status.ts';
import { AgentSaver } from './agents/save-agent.ts';
import { WorkflowAgents } from './agents/workflow-agents.ts';
import { ModelConnections } from './connections/model-connections.ts';
import { createRunContext } from './context/create-run-context.ts';
import { CliRuns } from './execution/cli/run-cli.ts';
import { Dispatcher } from './execution/dispatch.ts';
import { ModelRuns } from './execution/model/run-models.ts';
import { WorkingTreeReservations } from './execution/working-tree-reservations.ts';
import { agentHandlers } from './handlers.ts';
import { Lifecycle } from './lifecycle.ts';
import { RunCredit } from './records/run-credit.ts';
import { RunRecords } from './records/run-records.ts';
import { TaskApprovals } from './records/task-approvals.ts';
import { TaskSummaries } from './records/task-summaries.ts';
import { UsageReceipts } from './records/usage-receipts.ts';
import type { NativeRun } from './run/run.ts';
import { Capacity } from './tasks/capacity.ts';
import { Drafts } from './tasks/drafts.ts';
import { Recoveries } from './tasks/recovery.ts';
import { RunResumer } from './tasks/resume.ts';
import { WorkflowSlots } from './tasks/slots.ts';
import { RunAdmission } from './tasks/starting/admission.ts';
import { Retirement } from './tasks/starting/retirement.ts';
import { TaskStarter } from './tasks/starting/start-task.ts';
import { RunStatuses } from './tasks/status.ts';
import { readEvidence } from './workflow/evidence.ts';
import { workflowCheckCommand } from './workflow/moved-check.ts';
import { SavedStages } from './workflow/saved-stages.ts';
import { SlotReservations } from './workflow/slot-reservations.ts';
import { StageRuns } from './workflow/stage-runs.ts';

/**
 * The whole object also goes to openGround and ModelConnections, so an option added here reaches
 * them without further wiring.
 */
export interface AgentServiceOptions extends GroundOptions {
  /** Fails unless this process is still the app's one instance. */
  assertProcessOwnership(): Promise<void>;
  /** The program with which a model's commands are run. */
  commandRuntime(): Promise<string>;
  /**
   * One locator serves the CLI statuses, the catalogues and the CLI runs.
   */
  cli: AgentCliLocator;
  /** How many tasks and workflow slots the device holds at once: 3 unless given. */
  maxConcurrentRuns?: number;
  /** How long a run relies on the service's word that it may go on: 3 seconds unless less is given. */
  checkFreshMs?: number;
  /**
   * Not read in this function: it travels to ModelConnections inside the options, and the parts
   * below go by connections.credit.enabled.
   */
  creditFundingEnabled?: boolean;
}

/**
 * Derived from the returned object, so a member added to or removed from it changes the type for
 * all who use it.
 */
export type NativeAgentService = ReturnType<typeof createAgentService>;

/**
 * The order of the constants is the order of dependence: each part is built after those it is
 * given. Parts that hold state are built once and shared, because two copies would each know only
 * half of what goes on.
 */
export function createAgentService(options: AgentServiceOptions) {
  const ground = openGround(options);
  // Shared by the handlers, the readiness check, the lifecycle and onEnd. With a second memo,
  // forgetting in one place would leave old answers in the other.
  const recent = new ReadingMemo();
  // Admission, the slot reservations and the stage runs must work on the same slots that capacity
  // counts and that the lifecycle releases.
  const workflowSlots = new WorkflowSlots();
  // Takes the live runs and the slots together, since one limit covers both. An option left out
  // arrives as undefined, which leaves the default to Capacity.
  const capacity = new Capacity(ground.runs, workflowSlots, options.maxConcurrentRuns);
  const approvals = new LocalApprovals(ground.folders);
  const authority = new LiveAuthority(ground, options.checkFreshMs);
  const connections = new ModelConnections(ground, approvals, options);
  const cliStatuses = new CliStatuses(options.cli, ground.folders);

  const summaries = new TaskSummaries(ground);
  const records = new RunRecords(ground, authority, summaries);
  const receipts = new UsageReceipts(ground, records, authority, summaries, connections);
  const taskApprovals = new TaskApprovals(records, authority);
  // Needs the connections to exist already, because whether credit is enabled is read from them at
  // this point.
  const credit = new RunCredit(records, authority, connections.credit.enabled);

  // Must remain a single instance: which runs are still executing is kept in its memory, and a
  // second one would take a tree as free while its CLI has not been noted yet. Without a vault it
  // can still be built, but taking a tree then fails.
  const reservations = new WorkingTreeReservations(options.directory, options.vault);
  const context = createRunContext(ground.log, records, authority);
  // The ground's members are laid out next to the other parts here, while ModelRuns gets the
  // ground as one member.
  const cliRuns = new CliRuns({ ...ground, locator: options.cli, authority, records, receipts, context, reservations });
  const modelRuns = new ModelRuns({
    ground,
    authority,
    records,
    receipts,
    taskApprovals,
    connections,
    credit,
    context,
    commandRuntime: options.commandRuntime,
  });

  // Runs through the dispatcher, which is given it below. It drops the finished task's summary and
  // the recent answers, so the next poll reads both anew.
  const onEnd = (run: NativeRun) => {
    summaries.forget(run.store, run.snapshot.id);
    // The task may have shown that a CLI is signed out, or that access is lost.
    recent.forget();
  };
  // Built before admission, the resumer and the stage runs, which all hand their work to this one
  // dispatcher.
  const dispatcher = new Dispatcher({
    ground,
    authority,
    records,
    reservations,
    cliRuns,
    modelRuns,
    context,
    onEnd,
  });

  const retirement = new Retirement(ground, summaries);
  const admission = new RunAdmission({
    ground,
    authority,
    records,
    connections,
    capacity,
    workflowSlots,
    retirement,
    reservations,
    dispatcher,
  });
  // Comes after admission because it is given it: a local start goes through the same admission as
  // 'agent.start'.
  const starter = new TaskStarter({ ground, connections, statuses: cliStatuses, summaries, admission });
  // The statuses and the resumer share this instance, so both work from the same recoveries.
  const recoveries = new Recoveries(ground.folders, connections);
  const statuses = new RunStatuses({
    ground,
    authority,
    records,
    receipts,
    summaries,
    recoveries,
    creditEnabled: connections.credit.enabled,
    credit,
  });
  const catalogues = new Catalogues(ground.folders, approvals, options.cli);
  // Given to the stage runs and also returned, so that both use the same saved stages.
  const savedStages = new SavedStages(ground, workflowSlots, summaries, options.assertProcessOwnership);

  // Only what is listed here can be reached from outside; the records, the dispatcher, admission
  // and the credit part stay inside and are used through the members below.
  return {
    directory: options.directory,
    handlers: agentHandlers({
      ground,
      recent,
      connections,
      cliStatuses,
      catalogues,
      summaries,
      records,
      admission,
      starter,
      statuses,
      taskApprovals,
      list: new AgentList(ground, summaries, connections, cliStatuses, capacity.concurrency),
      saver: new AgentSaver(ground, approvals, connections),
      drafts: new Drafts(ground, summaries, connections),
      resumer: new RunResumer(ground, records, capacity, dispatcher, recoveries),
    }),
    // One memo serves all checks of a single call. Afterwards the recent answers are dropped, also
    // when the check failed, so later polls show nothing older than it.
    readiness: (cwd: string) => withRequestMemo(() => readiness(ground, cwd)).finally(() => recent.forget()),
    /** Gives the test of whether, since this call, no agent was changed here and no access is known to be lost. */
    watchChanges: () => recent.watch(),
    lifecycle: new Lifecycle(ground, workflowSlots, recent, connections.images),
    approvals,
    catalogues,
    connections,
    workflowAgents: new WorkflowAgents(ground, connections, cliStatuses),
    slots: new SlotReservations(ground, workflowSlots, capacity, records),
    savedStages,
    stageRuns: new StageRuns({
      ground,
      records,
      workflowSlots,
      capacity,
      admission,
      starter,
      statuses,
      dispatcher,
      savedStages,
    }),
    // Binds the records, so a workflow can read a run's evidence by run and folder without being
    // given the records themselves.
    readEvidence: (runId: string, cwd: string) => readEvidence(records, runId, cwd),
    // Bound in the same way; the agent and the command are passed on as they came, and judging
    // them is left to the function called.
    workflowCheckCommand: (runId: string, cwd: string, agentId: string, command: CheckCommand) =>
      workflowCheckCommand(records, runId, cwd, agentId, command),
  };
}
