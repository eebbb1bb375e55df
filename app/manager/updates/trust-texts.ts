/** The app checks the downloaded bytes, and the system checks who signed them. Each text says which it means. */
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';

/**
 * osPublisherWarning looks its sentence up here without a fallback, so a new platform needs an
 * entry in this table.
 */
const PUBLISHER_WARNINGS = {
  win32: 'Windows may still warn that it cannot verify the publisher — Beta installers are not yet Microsoft-signed.',
  darwin: 'macOS may still warn about an unidentified developer — Beta builds are not yet Apple-notarized.',
  linux:
    'Your operating system may still warn about an unverified publisher — Beta builds are not yet publisher-signed.',
};

/**
 * The leading space parts each text from the finished sentence that appUpdateSecurityCopy joins it
 * to.
 */
const SYSTEM_CHECKS = {
  win32: ' Windows separately verifies the installer’s Microsoft publisher signature.',
  darwin: ' macOS separately verifies the Apple Developer ID signature and notarization.',
  linux: '',
};

export function betaUpgradeText({ availableVersion, platform }: AppUpdateState): string {
  return `Upgrade downloads the Tarrowind ${availableVersion} installer, checks the download, and opens it for installation. ${osPublisherWarning(platform)}`;
}

/**
 * Takes the version by itself because upgradeBeta has it from the upgrade's result, which need not
 * match the state on screen.
 */
export function betaSavedText(version: string, platform: AppUpdateState['platform']): string {
  return `Installer ${version} was saved to Downloads and has passed Vextal’s download check. Open it to finish upgrading. ${osPublisherWarning(platform)}`;
}

export function appUpdateSecurityCopy({ channel, platform }: AppUpdateState): string {
  // The channel is tested first, so beta-test gets one text on every platform and the platform's
  // entry is read only for other channels.
  const system =
    channel === 'beta-test'
      ? ' Publisher signing is separate: Beta installers are not yet signed by Microsoft or Apple, so the operating system may still warn that it cannot verify the publisher.'
      : SYSTEM_CHECKS[platform];
  return `Tarrowind checks that each download is an authentic Vextal update before installation.${system}`;
}

/**
 * Shared by both Beta texts, so the warning reads the same before the upgrade and after the
 * installer is saved.
 */
function osPublisherWarning(platform: AppUpdateState['platform']): string {
  return `${PUBLISHER_WARNINGS[platform]} That warning is about the missing publisher signature, not the integrity of this download.`;
}
