/** What the screen's buttons do, apart from those that open a plan. */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { action } from '../../windows/kit/action.ts';
import { bridge } from '../frame/bridge.ts';
import { latestIntegrationStatuses } from '../frame/page-state.ts';
import { renderAppUpdate } from '../updates/updates-state.ts';
import { agentUpdateActionable } from './card/agent-status.ts';
import { showCard } from './card/card-focus.ts';
import { autoUpdateSnapshot, connectionErrors, enriched, reloadScreen } from './inventory.ts';

/**
 * A failed check for the app's own update is swallowed, so that the plugins are still checked.
 * Later failures go to `connectionErrors` and end the run. The reload and `enriched()` come before
 * the search, because it reads the statuses that they renew.
 */
export const checkForUpdates = action(async () => {
  await bridge.checkForAppUpdate().then(renderAppUpdate, () => {});
  await bridge.checkAutoUpdates();
  await reloadScreen();
  await enriched();
  // Only the first agent with an update to act on is brought into view, in the order of the list.
  const waiting = latestIntegrationStatuses.value.find(agentUpdateActionable);
  // The card that has just learnt of its update is yet to be drawn.
  if (waiting) requestAnimationFrame(() => showCard(waiting.hostId));
}, connectionErrors);

/**
 * The bridge answers with the new settings, which are stored before the reload, so they are kept
 * even if the reload fails.
 */
export const setAutoUpdate = action(async (hostId: IntegrationHostId, enabled: boolean) => {
  autoUpdateSnapshot.value = await bridge.setAutoUpdate(hostId, enabled);
  await reloadScreen();
}, connectionErrors);

/**
 * Closing the chooser without a choice changes nothing, so the list isn't loaded again.
 */
export const chooseAgentLocation = action(async (hostId: IntegrationHostId) => {
  const { canceled } = await bridge.chooseIntegrationLocation(hostId);
  if (!canceled) await reloadScreen();
}, connectionErrors);

export const clearAgentLocation = action(async (hostId: IntegrationHostId) => {
  await bridge.clearIntegrationLocation(hostId);
  await reloadScreen();
}, connectionErrors);

export const openAgentInstall = action(
  (hostId: IntegrationHostId) => bridge.openAgentInstall(hostId),
  connectionErrors,
);

export const openCursorPlugins = action(() => bridge.openCursorPlugins(), connectionErrors);
