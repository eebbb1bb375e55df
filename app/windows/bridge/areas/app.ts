/*
 * Declares what windows can ask about app updates and uninstalling, and what is pushed to them
 * unasked. Checking, downloading and the automatic-download setting answer with the same full
 * `AppUpdateState` that the push carries, so a page can draw from either.
 */
import { area, ask, type Done, push } from '../define.ts';
import type { AppUpdateState, BetaUpgradeProgress, BetaUpgradeResult } from '../records/app-updates.ts';
import type { UninstallMode, UninstallPlanPreview, UninstallResult } from '../records/removal.ts';

export const appUpdates = area('app-update', {
  getAppUpdateState: ask<[], AppUpdateState>(),
  checkForAppUpdate: ask<[], AppUpdateState>(),
  setAppAutoDownload: ask<[enabled: boolean], AppUpdateState>(),
  downloadAppUpdate: ask<[], AppUpdateState>(),
  restartAndInstallAppUpdate: ask<[], Done>(),
  openTarrowindDownloadPage: ask<[], Done>(),
  upgradeBeta: ask<[], BetaUpgradeResult>(),
  /** Also sent once right after the window is ready. */
  onAppUpdateState: push<[state: AppUpdateState]>(),
  /** Sent only to the window that asked for `upgradeBeta`. */
  onAppUpgradeProgress: push<[progress: BetaUpgradeProgress]>(),
});

/**
 * The mode is given only when preparing; applying and discarding name the plan by its id.
 */
export const removal = area('uninstall', {
  prepareTarrowindUninstall: ask<[mode: UninstallMode], UninstallPlanPreview>(),
  applyTarrowindUninstall: ask<[planId: string], UninstallResult>(),
  discardTarrowindUninstall: ask<[planId: string], Done>(),
});
