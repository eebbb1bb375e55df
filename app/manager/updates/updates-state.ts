import { batch, signal } from '@preact/signals';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { AppUpdateState, BetaUpgradeProgress } from '../../windows/bridge/records/app-updates.ts';
import { action } from '../../windows/kit/action.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { bridge } from '../frame/bridge.ts';
import { appUpdateSnapshot } from '../frame/page-state.ts';
import type { UpdateAction } from './presentation.ts';
import { betaProgress, type ShownProgress, STARTING } from './progress-texts.ts';
import { betaSavedText } from './trust-texts.ts';

/** The latest state, except that it stands still during a Beta upgrade. */
export const shownState = signal<AppUpdateState | undefined>();
/** A request that failed. It takes the place of the state's own words until the next state. */
export const requestFailure = errorPlace();
/** For what goes wrong while the state stays true. */
export const updateAlert = errorPlace();

export const isUpgrading = signal(false);
export const isRestarting = signal(false);
/** How far the Beta's installer has come, and what to say once it is saved. */
export const upgrade = signal<{ progress: ShownProgress; sentence?: string } | undefined>();

export function renderAppUpdate(state: AppUpdateState): void {
  if (!isRecord(state)) {
    requestFailure.say('Couldn’t check for updates. Try again.');
    return;
  }
  batch(() => {
    appUpdateSnapshot.value = state;
    if (isUpgrading.value) return;
    shownState.value = state;
    upgrade.value = undefined;
    requestFailure.clear();
    updateAlert.clear();
  });
}

export function showUpgradeProgress(progress: BetaUpgradeProgress): void {
  if (isUpgrading.value) upgrade.value = { progress: betaProgress(progress) };
}

export function loadAppUpdate(): Promise<void> {
  return bridge.getAppUpdateState().then(renderAppUpdate, requestFailure.show);
}

const requests = { show: requestFailure.show, clear: updateAlert.clear };

export const checkForUpdate = action(async () => renderAppUpdate(await bridge.checkForAppUpdate()), requests);

export const setAutomaticDownload = action(
  async (enabled: boolean) => renderAppUpdate(await bridge.setAppAutoDownload(enabled)),
  requests,
);

const PRIMARY_ACTIONS: Record<UpdateAction, () => Promise<unknown>> = {
  download: async () => renderAppUpdate(await bridge.downloadAppUpdate()),
  'open-download': () => bridge.openTarrowindDownloadPage(),
  'upgrade-beta': upgradeBeta,
  restart,
};

export const primaryAction = action((name: UpdateAction) => PRIMARY_ACTIONS[name](), requests);

/** Refusals of a restart after which the update is as ready as before. */
const STILL_READY: readonly string[] = [updateFailures.restartCalledOff, updateFailures.cannotReplaceItself];

/** After a success the window only waits for its end. */
async function restart(): Promise<void> {
  isRestarting.value = true;
  try {
    await bridge.restartAndInstallAppUpdate();
  } catch (failure) {
    isRestarting.value = false;
    const refusal = errorMessage(failure);
    if (STILL_READY.includes(refusal)) updateAlert.say(refusal);
    // A file that was changed has been reported as a state already, in plainer words than a failed request has.
    else if (appUpdateSnapshot.value?.phase !== 'verification-failed') throw failure;
  }
}

async function upgradeBeta(): Promise<void> {
  isUpgrading.value = true;
  upgrade.value = { progress: STARTING };
  const result = await bridge.upgradeBeta().finally(() => {
    isUpgrading.value = false;
    upgrade.value = undefined;
  });
  if (result.status === 'opened') {
    const sentence = betaSavedText(result.version, appUpdateSnapshot.value?.platform ?? 'linux');
    upgrade.value = { progress: { percent: 100, line: 'Opening installer…' }, sentence };
  } else if (result.status === 'hash-mismatch') {
    updateAlert.say('Tarrowind couldn’t verify the installer and deleted the download. Try again.');
  } else {
    updateAlert.show(result.reason, { fallback: 'Tarrowind couldn’t download the Beta installer. Try again.' });
  }
}
