/*
 * Answers the manager's requests to preview the app's removal, carry it out or give it up, joined
 * by the plan id that a ready preview holds. Before a removal the windows must agree, the app must
 * be the one that was approved and no update may run; then `shell.uninstalling` goes up and bars a
 * second removal. The planner's part is done first and the app itself goes to the trash last. A
 * failure on the way lowers the flag and restarts the updater, while a success leaves it up and
 * ends the app once the answer has left.
 */
import { readNativeMemoryManaged } from '@tarrowind/core/memory/takeover/claude-switch.ts';
import type { Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { releaseChannel } from '@tarrowind/shared/build-settings.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import { removal } from '../../windows/bridge/areas/app.ts';
import type { UninstallMode, UninstallPlanPreview, UninstallResult } from '../../windows/bridge/records/removal.ts';
import { requireUninstallMode, requireUninstallPlanId } from '../gate/argument-checks.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { refuse } from '../gate/refusal.ts';
import {
  type AppInstallContext,
  inspectAppRemoval,
  type ReadyCheck,
  requireUnchanged,
} from '../removal/inspect-app-removal.ts';
import { MEMORY_STAYS_OFF, previewOfBlockedApp } from '../removal/previews.ts';
import { removeApp } from '../removal/remove-app.ts';
import type { UninstallPlanner } from '../removal/uninstall-planner.ts';
import { requireEngine, type Shell } from '../shell.ts';

/** The app removes itself, alone or with its plugins: first a preview, then that very removal. */
export function answerRemoval(shell: Shell, endApp: () => void): Route[] {
  return routes(removal, {
    prepareTarrowindUninstall: {
      from: 'manager',
      takes: 1,
      run: ([mode], sender) => preview(shell, requirePlanner(shell), requireUninstallMode(mode), sender),
    },
    applyTarrowindUninstall: {
      from: 'manager',
      takes: 1,
      async run([planId]) {
        const result = await uninstall(shell, requirePlanner(shell), requireUninstallPlanId(planId));
        // After this turn of the event loop, in which the answer leaves for the window.
        if (result.appRemovalStarted) setImmediate(endApp);
        return result;
      },
    },
    discardTarrowindUninstall: {
      from: 'manager',
      takes: 1,
      // Does without `requirePlanner`, so giving up a preview is answered with `DONE` even when
      // there is no planner to hold one.
      async run([value]) {
        const planId = requireUninstallPlanId(value);
        await shell.removalPlanner?.discard(planId);
        return DONE;
      },
    },
  });
}

/**
 * Called when a request comes in and again after the waits in `uninstall`, since the flag may have
 * gone up in between.
 */
function requirePlanner({ uninstalling, removalPlanner }: Shell): UninstallPlanner {
  if (uninstalling) throw new Failure(removalFailures.running);
  return removalPlanner ?? refuse('Tarrowind uninstall is not initialized.');
}

/**
 * Built anew for each look, because the comparison before a removal needs the environment and
 * paths of that moment and not those of the preview.
 */
function appInstallContext({ desktop: { application }, log }: Shell): AppInstallContext {
  return {
    platform: process.platform,
    isPackaged: application.packaged,
    channel: releaseChannel,
    execPath: application.executable,
    resourcesPath: application.resources,
    env: process.env,
    log,
  };
}

/** No ready preview outlives the window that asked for it. */
async function preview(
  shell: Shell,
  planner: UninstallPlanner,
  mode: UninstallMode,
  sender: Sender,
): Promise<UninstallPlanPreview> {
  const app = await inspectAppRemoval(appInstallContext(shell));
  if (app.status !== 'ready') return previewOfBlockedApp(mode, app);
  // Reached only with an app that can be removed; the plan and the memory setting don't depend on
  // each other, so both are read at once.
  const [planned, { managed }] = await Promise.all([planner.prepare(mode, app), readNativeMemoryManaged()]);
  const staysOff = managed && planned.status === 'ready';
  const prepared = staysOff ? { ...planned, warning: `${planned.warning} ${MEMORY_STAYS_OFF}` } : planned;
  if (prepared.blockedReason) shell.log.warn(`uninstall is blocked: ${prepared.blockedReason}`);
  // A blocked preview has no plan id and holds nothing to discard. The window is checked after the
  // waits, as it may have closed during them.
  if (!prepared.planId || shell.slots.isStillMain(sender)) return prepared;
  await planner.discard(prepared.planId);
  return refuse('The management window closed while preparing Tarrowind uninstall.');
}

async function uninstall(shell: Shell, planner: UninstallPlanner, planId: string): Promise<UninstallResult> {
  const app = planner.approvedApp(planId);
  // The app will end without asking, and a draft can be saved only until the removal begins.
  if (!(await shell.quitApproval.windowsAgree())) throw new Failure(removalFailures.draftUnsaved);
  // An app that changed makes the plan useless, so it is dropped. Refusals for a draft or an
  // update keep it, and the same preview can be tried again.
  await requireUnchanged(app, appInstallContext(shell)).catch(async (error) => {
    await planner.discard(planId);
    throw error;
  });
  // Another removal may have begun during that look, and this one's failure would lower its flag.
  requirePlanner(shell);
  // From the check above to the raised flag nothing is awaited, so neither a second removal nor an
  // update can slip in between.
  if (isUpdating(shell)) throw new Failure(removalFailures.updating);

  shell.uninstalling = true;
  shell.appUpdater?.stop();
  try {
    const result = await planner.apply(planId);
    // The planner can also report a failure as a result instead of throwing, and the app has to
    // come back to work in both cases.
    if (!result.ok) {
      resume(shell);
      return result;
    }
    await removeAppItself(shell, app, result.mode);
    return { ...result, appRemovalStarted: true };
  } catch (error) {
    resume(shell);
    throw error;
  }
}

/**
 * Without an updater the phase is undefined and bars nothing. A phase of `ready` doesn't either:
 * that update is waiting, not working.
 */
function isUpdating({ installingUpdate, downloadingBeta, appUpdater }: Shell): boolean {
  const phase = appUpdater?.getState().phase;
  return installingUpdate || downloadingBeta || phase === 'checking' || phase === 'downloading';
}

async function removeAppItself(shell: Shell, app: ReadyCheck, mode: UninstallMode): Promise<void> {
  const { runtime, startAtLogin, desktop, log } = shell;
  // Runs after the plan was applied, so the integrations read here are those that remain, and what
  // they still refer to in the runtime is kept.
  if (mode === 'tarrowind-and-integrations') {
    await runtime.removeUnreferenced(await requireEngine(shell).integrations.inspectIntegrationsLocal());
  }
  await startAtLogin.setStartAtLogin(false);
  // Read back instead of taken for granted, because an entry that stayed would try to start an app
  // that is gone. Throwing here leaves the app in place.
  if (await startAtLogin.isStartAtLoginEnabled()) throw new Failure(removalFailures.startsAtLogin);
  await removeApp(app, appInstallContext(shell), (path) => desktop.opener.moveToTrash(path));
  log.info(`uninstall started: ${app.kind}, ${mode}`);
}

/** The app stays, perhaps with fewer plugins than before. */
function resume(shell: Shell): void {
  shell.uninstalling = false;
  // A shutdown that has begun in the meantime must not get a running updater again.
  if (!shell.shutdown) shell.appUpdater?.start();
  void shell.tray?.refreshIntegrations();
}
