/** From the updater's state to the words of the screen. */
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { type AppUpdateState, updateNeedsAttention } from '../../windows/bridge/records/app-updates.ts';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { betaUpgradeText } from './trust-texts.ts';

/**
 * 'restart' belongs to the phase 'ready'; the other three come from 'available', where the install
 * mode and the channel choose between them.
 */
export type UpdateAction = 'download' | 'open-download' | 'upgrade-beta' | 'restart';

/**
 * An action comes together with its label. Without a tone, the screen picks the banner's look from
 * whether there is an action or progress to show.
 */
export interface UpdatePresentation {
  tone?: 'ok' | 'warn' | 'bad';
  title: string;
  detail: string;
  action?: UpdateAction;
  actionLabel?: string;
  /** The updater is working, and the controls wait. */
  busy?: true;
  /**
   * Set for the phase 'downloading', and makes the screen read progress from the updater's state.
   */
  showProgress?: true;
  showAutomatic: boolean;
}

export function appUpdatePresentation(state: AppUpdateState): UpdatePresentation {
  // Added here because it does not depend on the card. An unsupported build hides the row even
  // when the state claims support for automatic downloads.
  return { ...phaseCard(state), showAutomatic: state.automaticDownloadSupported && state.phase !== 'unsupported' };
}

/**
 * A known available version wins in every phase. When the app is current, the installed version is
 * also the latest, so 1.0.0 installed shows 1.0.0. A failed check without a version falls through
 * to "Not checked".
 */
export function latestVersionText({ availableVersion, phase, currentVersion }: AppUpdateState): string {
  if (availableVersion) return availableVersion;
  if (phase === 'current') return currentVersion || 'Unknown';
  return phase === 'unpublished' ? 'Not published' : 'Not checked';
}

export function lastCheckText(checkedAt: string): string {
  const time = new Date(checkedAt);
  // A text that does not parse gives a NaN time and is shown as it came, instead of as "Invalid
  // Date".
  return `Last checked ${Number.isNaN(time.getTime()) ? checkedAt : time.toLocaleString()}`;
}

/**
 * Leaves out showAutomatic so that no phase can decide it; appUpdatePresentation adds it to each
 * card.
 */
type Card = Omit<UpdatePresentation, 'showAutomatic'>;

function phaseCard(state: AppUpdateState): Card {
  switch (state.phase) {
    case 'idle':
      return { title: 'Not checked yet', detail: 'Check for updates when you are ready.' };
    case 'checking':
      return {
        title: 'Checking for Tarrowind updates…',
        detail: 'Checking for the latest Tarrowind version…',
        busy: true,
      };
    case 'unpublished':
      return {
        title: state.channel === 'beta-test' ? 'No Beta is published yet' : 'No release is published yet',
        detail: 'There is no update to install yet. Check again later.',
      };
    case 'current':
      return {
        tone: 'ok',
        title: 'Tarrowind is up to date',
        detail: 'You have the latest version available for this app.',
      };
    case 'ahead':
      return {
        tone: 'warn',
        title: 'This build is newer than the stable channel',
        detail: 'You’re using a preview version newer than the public release.',
      };
    case 'available':
      return offerCard(state);
    case 'downloading':
      return {
        title: `Downloading Tarrowind ${state.availableVersion}…`,
        detail: 'You can keep using Tarrowind while the update downloads.',
        busy: true,
        showProgress: true,
      };
    case 'ready':
      return {
        tone: 'ok',
        title: 'Ready to install',
        detail: 'Restart Tarrowind when you’re ready to finish installing the update.',
        action: 'restart',
        actionLabel: 'Restart and install',
      };
    case 'verification-failed':
      // This phase covers two outcomes. When the state needs no attention, there is merely no
      // update for this computer, and the updater's own detail explains it.
      if (!updateNeedsAttention(state))
        return { tone: 'warn', title: 'No update for this computer', detail: state.detail };
      // One known detail, the out-of-date release, passes through unchanged; any other is replaced
      // by the general sentence about an unverified download.
      return {
        tone: 'bad',
        title: 'Update verification failed',
        detail: state.detail === updateFailures.releaseOutOfDate ? state.detail : updateFailures.downloadUnverified,
      };
    case 'unsupported':
      return {
        title: 'Updates are unavailable in this build',
        detail: 'Get the latest Tarrowind installer from the download page.',
      };
    // Every phase without a case above lands here and reads as a failure, so a new phase needs its
    // own case. `downloadFailed` picks the title, and the raw detail goes through the copy helper,
    // which has a fallback sentence.
    default:
      return {
        tone: 'bad',
        title: state.downloadFailed ? 'Could not download the update' : 'Could not check for updates',
        detail: TarrowindCopy.error(state.detail, { fallback: 'Tarrowind couldn’t check for updates. Try again.' }),
      };
  }
}

function offerCard(state: AppUpdateState): Card {
  const title = `Tarrowind ${state.availableVersion} is available`;
  const detail = 'Download the latest Tarrowind update when you’re ready.';
  // The install mode is asked before the channel, so a beta that can download in the app gets the
  // ordinary download. With manual download, the beta channel offers its upgrade and other
  // channels the installer.
  if (state.installMode !== 'manual-download')
    return { title, detail, action: 'download', actionLabel: 'Download update' };
  return state.channel === 'beta-test'
    ? { title, detail: betaUpgradeText(state), action: 'upgrade-beta', actionLabel: 'Upgrade' }
    : { title, detail, action: 'open-download', actionLabel: 'Download installer' };
}
