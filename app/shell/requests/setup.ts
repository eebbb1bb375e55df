/*
 * Answers the requests about setup: reading and advancing the saved progress, and moving between
 * the onboarding, setup and manager windows. Progress is stored under an identity taken from the
 * engine. Reads and updates therefore follow one order: take the identity, load what is saved,
 * check it against the computer, confirm the identity, and only then write.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import { setup } from '../../windows/bridge/areas/setup.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import type { SetupProgress } from '../../windows/bridge/records/setup.ts';
import { requireObject } from '../gate/argument-checks.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { confirmSetupIdentity, setupIdentity } from '../setup/identity.ts';
import { linkedFolderProblem } from '../setup/linked-folder.ts';
import { hasUnresolvedAgent, needsRevalidation } from '../setup/progress.ts';
import { requireEngine, type Shell } from '../shell.ts';
import { openManagerWindow, openOnboardingWindow, openSetupWindow } from '../surfaces/open-surface.ts';

export function answerSetup(shell: Shell): Route[] {
  return routes(setup, {
    getSetupProgress: { from: 'setupOrManager', run: () => currentProgress(shell) },
    updateSetupProgress: {
      from: 'setupOrManager',
      takes: 1,
      run: ([action]) => updateProgress(shell, requireObject(action, 'Invalid setup action.')),
    },
    reviewAccount: { from: 'setup', run: () => openOnboardingWindow(shell) },
    finishSetup: {
      from: 'setup',
      async run() {
        // The step comes from the saved progress and not from the page, so the manager window
        // opens only once completion has been stored.
        const { step } = await shell.setupProgress.read(await setupIdentity(requireEngine(shell)));
        if (step !== 'complete') throw new Failure(setupFailures.notSaved);
        await openManagerWindow(shell);
      },
    },
    resumeSetup: {
      from: 'manager',
      run: async () => ((await isSignedIn(shell)) ? openSetupWindow(shell) : openOnboardingWindow(shell)),
    },
    openSetup: {
      from: 'manager',
      async run() {
        if (await isSignedIn(shell)) {
          // Progress is restarted only for a signed-in account; the onboarding window opens either
          // way.
          await shell.setupProgress.update(await setupIdentity(requireEngine(shell)), { action: 'restart' });
        }
        await openOnboardingWindow(shell);
        return DONE;
      },
    },
  });
}

async function isSignedIn(shell: Shell): Promise<boolean> {
  return isAccountReady(await requireEngine(shell).status.buildStatus());
}

async function currentProgress(shell: Shell): Promise<SetupProgress> {
  const engine = requireEngine(shell);
  const identity = await setupIdentity(engine);
  const saved = await shell.setupProgress.read(identity);
  // Progress that needs no new check is returned as it was saved, without inspecting agents or the
  // folder.
  if (!needsRevalidation(saved)) return saved;
  const [agents, problem] = await Promise.all([
    engine.integrations.inspectIntegrationsLocal({ quietly: true }),
    linkedFolderProblem(engine, saved.linkedRoot),
  ]);
  // The checks above take time, so the identity is confirmed once more before the result is stored
  // under it.
  await confirmSetupIdentity(engine, identity);
  // A folder problem is not thrown here, as it is in `updateProgress`: it becomes
  // `linkedRootValid: false`, and the page still gets its progress.
  return shell.setupProgress.revalidate(identity, { agents, linkedRootValid: !problem });
}

/** The page is not believed that a step is done: each is checked against the computer and the service. */
async function updateProgress(shell: Shell, request: Record<string, unknown>): Promise<SetupProgress> {
  const engine = requireEngine(shell);
  const identity = await setupIdentity(engine);
  const saved = await shell.setupProgress.read(identity);
  const { action } = request;

  // Agents are checked before the folder, so when both are wrong the user hears about the agents
  // first. Actions that match neither condition go straight to the identity check and the update.
  const needsAgents = action === 'agents-done' || action === 'complete';
  if (needsAgents && hasUnresolvedAgent(saved, await engine.integrations.inspectIntegrationsLocal({ quietly: true }))) {
    throw new Failure(setupFailures.agentsLeft);
  }
  if (action === 'project-linked' || (action === 'complete' && !saved.projectDeferred)) {
    // "project-linked" tests the folder that the page sends, while "complete" tests the one
    // already saved. With `projectDeferred` set, "complete" skips the folder, but "project-linked"
    // is still checked.
    const problem = await linkedFolderProblem(engine, action === 'complete' ? saved.linkedRoot : request.root);
    if (problem) throw new Failure(problem);
  }
  await confirmSetupIdentity(engine, identity);
  return shell.setupProgress.update(identity, request);
}
