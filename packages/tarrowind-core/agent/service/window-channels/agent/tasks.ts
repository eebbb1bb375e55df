/** An agent's tasks: drafts, start, progress, approvals, and the files that they saved. */

import { CliSelection, plainText } from '@tarrowind/shared/agent/fields.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { closed, int, list, open, Sha256Hex, text, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { checkSavedFiles, locateSavedFile } from '../../../project-files/saved-files.ts';
import { checked, Folder, ModelSelection, SavedFileName, TaskSummary, ViewState, withoutNul } from './checks.ts';
import { filterCreditUsage, withCreditConsent } from './credit.ts';
import type { AgentChannelHooks } from './hooks.ts';

/**
 * Both the largest page that may be asked for and the size that is assumed when the request names
 * no limit.
 */
const LONGEST_PAGE = 50;

/**
 * The pattern asks for one character that is not white space, so a task of blanks alone is refused
 * although its length is allowed.
 */
const StartRequest = closed({
  cwd: Folder,
  agentId: Uuid,
  task: withoutNul(text(1, 30_000).regex(/\S/)),
  clientRequestId: Uuid,
  modelOverride: ModelSelection.exactOptional(),
  cliOverride: CliSelection.exactOptional(),
  featureId: Uuid.exactOptional(),
  continueFromRunId: Uuid.exactOptional(),
});
const ResumeRequest = closed({ cwd: Folder, agentId: Uuid, runId: Uuid });
const ApprovalRequest = closed({
  cwd: Folder,
  runId: Uuid,
  approvalId: Uuid,
  turnId: plainText(200),
  decision: z.enum(['allow', 'deny']),
});
const ViewRequest = closed({ cwd: Folder, agentId: Uuid.exactOptional() });
/**
 * The change names the revision and scope key on which the page based its state. Revision 0 is
 * valid here and in View, while the answer to a save must give at least 1.
 */
const ViewChange = ViewRequest.extend({ state: ViewState, expectedRevision: int(0), expectedScopeKey: Sha256Hex });
const HistoryRequest = closed({
  cwd: Folder,
  agentId: Uuid,
  beforeRunId: Uuid.exactOptional(),
  limit: int(1, LONGEST_PAGE).exactOptional(),
});
const CancelRequest = closed({ runId: Uuid });
const RunRequest = closed({ runId: Uuid, cwd: Folder.exactOptional() });
const RevealRequest = RunRequest.extend({ name: SavedFileName });

const Run = open({ runId: Uuid });
const Accepted = open({ accepted: z.literal(true) });
const View = open({ state: ViewState.nullable(), revision: int(0), scopeKey: Sha256Hex });
const ViewSaved = open({ saved: z.literal(true), revision: int(1) });
const History = open({ tasks: list(TaskSummary), nextCursor: Uuid.nullable() });
const Cancelled = open({ cancelled: z.boolean(), state: z.enum(['requested', 'stopped']).exactOptional() });

export function taskChannels(hooks: AgentChannelHooks) {
  const { call } = hooks;
  const statusOf = (request: unknown) => call('agent.status', request) as Promise<RunStatus>;
  return {
    getLocalView: async (request: unknown) =>
      checked(View, await call('agent.local.view.get', checked(ViewRequest, request))),
    saveLocalView: async (request: unknown) =>
      checked(ViewSaved, await call('agent.local.view.set', checked(ViewChange, request))),
    async localHistory(request: unknown) {
      const page = checked(HistoryRequest, request);
      // The page size varies by request, so the rule is built for each call: with a limit of 20,
      // an answer of 21 tasks is refused, and without a limit the bound is 50.
      const Page = History.refine(({ tasks }) => tasks.length <= (page.limit ?? LONGEST_PAGE));
      return checked(Page, await call('agent.local.history', page));
    },
    async startLocalAgent(request: unknown) {
      const start = checked(StartRequest, request);
      // When consent is given after a refusal, the same start object goes out again, with the same
      // clientRequestId. The answer is checked outside the consent step, so a malformed one cannot
      // cause a second start.
      return checked(Run, await withCreditConsent(hooks, start.cwd, () => call('agent.local.start', start)));
    },
    async resumeLocalAgent(request: unknown) {
      const resume = checked(ResumeRequest, request);
      // The answer must name the very run that was asked for. One that names another run fails
      // here, so the page never follows the wrong task.
      return checked(open({ runId: z.literal(resume.runId) }), await call('agent.local.resume', resume));
    },
    // Credit figures that do not parse are dropped, and the rest of the status still reaches the
    // page.
    status: async (request: unknown) => filterCreditUsage(await statusOf(request)),
    answerApproval: async (request: unknown) =>
      checked(Accepted, await call('agent.approval.answer', checked(ApprovalRequest, request))),
    // A cancel names only the run and no folder. State is optional in the answer, so a reply of
    // cancelled: false can stand alone.
    cancel: async (request: unknown) => checked(Cancelled, await call('agent.cancel', checked(CancelRequest, request))),
    async revealSavedFile(request: unknown) {
      // The page gives only a name: the path comes from the run's own record.
      const { name, ...run } = checked(RevealRequest, request);
      // The status request gets only the run's members, without the file name. Nothing is revealed
      // unless the file is located first: a failure there ends the request.
      await hooks.revealFile(await locateSavedFile(await statusOf(run), name));
      return { revealed: true as const };
    },
    // The folder is optional in this request, but the run id must be sound before the status is
    // read.
    checkSavedFiles: async (request: unknown) => ({
      files: await checkSavedFiles(await statusOf(checked(RunRequest, request))),
    }),
  };
}
