/*
 * Turns an update state into the title and body of a desktop notice. The phase decides first, then
 * the install mode, then the channel. A phase other than 'ready' is worded as available, so the
 * caller must pass just those two.
 */
import type { DesktopNotice } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';

/** The words of the desktop notice for an update that is available or ready. */
export function updateNotice({
  phase,
  installMode,
  channel,
  availableVersion: version,
}: AppUpdateState): DesktopNotice {
  if (phase === 'ready') {
    const body = `Version ${version} is verified. Click to restart and install it.`;
    return { title: 'Vextal Tarrowind update ready', body };
  }
  const title = 'Vextal Tarrowind update available';
  if (installMode !== 'manual-download') {
    return { title, body: `Version ${version} is verified. Click to review the update.` };
  }
  // Reached for manual downloads alone, where the click leads to a file that the user installs.
  return channel === 'beta-test'
    ? { title, body: `Tarrowind Beta ${version} is available. Click to review the upgrade.` }
    : { title, body: `Version ${version} is available. Click for the verified Linux download.` };
}
