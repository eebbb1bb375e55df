/** An agent's tasks: drafts, start, progress, approvals, and the files that they saved. */
import { checkSavedFiles, locateSavedFile } from '../../project-files/saved-files.ts';
import { listActiveTasks } from './active-tasks.ts';
import { withCreditConsent } from './credit-consent.ts';
import type { AgentAnswers, AgentChannelHooks } from './hooks.ts';
import { INVALID } from './table.ts';

/**
 * The handlers pass the page's requests on through `call`. Most return its answer as it is; a few
 * check it first, or combine it with work that only this side can do.
 */
export function taskAnswers(hooks: AgentChannelHooks) {
  const { call } = hooks;
  return {
    getLocalView: (request) => call('agent.local.view.get', request),
    saveLocalView: (request) => call('agent.local.view.set', request),
    async localHistory(request) {
      const page = await call('agent.local.history', request);
      // Without a limit the page is measured against its own length and passes. With a limit of
      // 20, a page of 21 is refused whole, not cut.
      if (page.tasks.length > (request.limit ?? page.tasks.length)) throw new Error(INVALID);
      return page;
    },
    // The start is handed over as a function, so nothing is sent until `withCreditConsent` calls
    // it.
    startLocalAgent: (request) => withCreditConsent(hooks, request.cwd, () => call('agent.local.start', request)),
    async resumeLocalAgent(request) {
      const run = await call('agent.local.resume', request);
      if (run.runId !== request.runId) throw new Error(INVALID);
      return run;
    },
    activeTasks: async () => ({ tasks: await listActiveTasks(hooks) }),
    status: (request) => call('agent.status', request),
    answerApproval: (request) => call('agent.approval.answer', request),
    cancel: (request) => call('agent.cancel', request),
    // Whatever remains of the request besides the name identifies the run. A failure in fetching
    // its status or in locating the file rejects before `revealFile` is called.
    async revealSavedFile({ name, ...run }) {
      // The page gives only a name: the path comes from the run's own record.
      await hooks.revealFile(await locateSavedFile(await call('agent.status', run), name));
      return { revealed: true };
    },
    checkSavedFiles: async (run) => ({ files: await checkSavedFiles(await call('agent.status', run)) }),
  } satisfies Partial<AgentAnswers>;
}
