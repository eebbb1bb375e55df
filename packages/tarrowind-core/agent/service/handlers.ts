/*
 * Builds the table that leads each agent request by its name to the part of the service that
 * answers it. The entries written out here are wrapped in one of three ways, which decide how old
 * the answers behind them may be: reading shares the recent memo across polls, acting asks anew
 * with a memo of its own, and refreshing also empties the recent memo afterwards, even if the
 * operation failed. The same memo is handed in from outside, where sign-out, Private mode and the
 * end of a task empty it too. Bodies arrive unchecked, and each operation parses its own.
 */
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import { type ReadingMemo, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { Ground } from './access/ground.ts';
import type { AgentList } from './agents/agent-list.ts';
import type { Catalogues } from './agents/catalogues.ts';
import type { CliStatuses } from './agents/cli-status.ts';
import type { AgentSaver } from './agents/save-agent.ts';
import type { ModelConnections } from './connections/model-connections.ts';
import type { RunRecords } from './records/run-records.ts';
import type { TaskApprovals } from './records/task-approvals.ts';
import type { TaskSummaries } from './records/task-summaries.ts';
import type { AgentMethod } from './requests/request-names.ts';
import { agentTable, anyFolder } from './requests/table.ts';
import { cancel } from './tasks/cancel.ts';
import type { Drafts } from './tasks/drafts.ts';
import { history } from './tasks/history.ts';
import type { RunResumer } from './tasks/resume.ts';
import type { RunAdmission } from './tasks/starting/admission.ts';
import type { TaskStarter } from './tasks/starting/start-task.ts';
import type { RunStatuses } from './tasks/status.ts';

const ResumeRequest = agentTable.resumeLocalAgent.takes.extend(anyFolder);

export interface AgentHandlerParts {
  ground: Ground;
  recent: ReadingMemo;
  connections: ModelConnections;
  cliStatuses: CliStatuses;
  catalogues: Catalogues;
  list: AgentList;
  saver: AgentSaver;
  drafts: Drafts;
  summaries: TaskSummaries;
  records: RunRecords;
  admission: RunAdmission;
  starter: TaskStarter;
  statuses: RunStatuses;
  resumer: RunResumer;
  taskApprovals: TaskApprovals;
}

/** Each entry takes a request as it arrived, and refuses by itself what it cannot use. */
export function agentHandlers(parts: AgentHandlerParts) {
  const { ground, recent, connections, cliStatuses, catalogues, drafts, records, resumer } = parts;
  // The wrappers below take an operation and return one of the same shape, so refreshing can be
  // built on acting and the table need not know which was used.
  type Operation<Reply> = (body: unknown) => Promise<Reply>;
  /** Polled, and only looks: it may rely on what the service and the CLIs said in the last 15 seconds. */
  const reading =
    <Reply>(operation: Operation<Reply>): Operation<Reply> =>
    (body) =>
      recent.run(() => operation(body));
  /** Asks the service anew, but once for all its checks. */
  const acting =
    <Reply>(operation: Operation<Reply>): Operation<Reply> =>
    (body) =>
      withRequestMemo(() => operation(body));
  /** The same, and the lists that follow must not show anything older. */
  const refreshing =
    <Reply>(operation: Operation<Reply>): Operation<Reply> =>
    (body) =>
      acting(operation)(body).finally(() => recent.forget());

  // The satisfies clause makes the compiler demand an entry for each AgentMethod while the reply
  // types stay exact. The connections' requests are spread in as they come, without a wrapper from
  // here. The runtimes entry picks its wrapper per request: with a truthy recheck it asks anew and
  // empties the memo, otherwise it may answer from it.
  return {
    ...connections.requests,
    'agent.local.features': reading((body) => catalogues.features(body)),
    'agent.local.models': acting((body) => catalogues.models(body)),
    'agent.local.runtimes': (body: unknown) =>
      (member(body, 'recheck') ? refreshing : reading)(() => cliStatuses.cliRuntimes(body))(body),
    'agent.local.list': reading((body) => parts.list.listLocal(body)),
    'agent.local.history': reading((body) => history(ground, parts.summaries, body)),
    'agent.local.view.get': reading((body) => drafts.read(body)),
    'agent.local.view.set': acting((body) => drafts.write(body)),
    'agent.local.save': refreshing((body) => parts.saver.saveLocal(body)),
    'agent.local.start': acting((body) => parts.starter.startLocal(body)),
    'agent.local.resume': acting((body) => {
      // Parsed here as a whole, because this request also names an agent; 'agent.resume' passes
      // its run and folder on unparsed and gives no agent.
      const { runId, cwd, agentId } = parseOrRefuse(ResumeRequest, body, 'Invalid local agent request');
      return resumer.resume(runId, cwd, agentId);
    }),
    'agent.start': acting((body) => parts.admission.start(body)),
    'agent.approval.answer': acting((body) => parts.taskApprovals.answerApproval(body)),
    'agent.status': reading((body) => parts.statuses.status(member(body, 'runId'), member(body, 'cwd'))),
    'agent.resume': acting((body) => resumer.resume(member(body, 'runId'), member(body, 'cwd'))),
    'agent.cancel': acting((body) => cancel(ground, records, member(body, 'runId'))),
  } satisfies Record<AgentMethod, Operation<unknown>>;
}

/**
 * Picks one field without judging it: a body that is no record gives undefined, like a missing
 * field, and the operation that receives the value has to refuse it.
 */
function member(body: unknown, name: string): unknown {
  return isRecord(body) ? body[name] : undefined;
}
