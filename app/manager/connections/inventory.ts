/**
 * Keeps the page's list of agents. It shows what this computer knows first and asks for the published versions
 * afterwards, so that a slow network holds back only "Update available" and "Up to date".
 */

import { batch, signal } from '@preact/signals';
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { PluginAutoUpdateState } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { bridge } from '../frame/bridge.ts';
import { visit } from '../frame/navigation.ts';
import { integrationInventoryState, latestIntegrationStatuses } from '../frame/page-state.ts';
import { pollInSight } from '../frame/poll-in-sight.ts';
import { loadSettings } from '../settings/settings-state.ts';
import { renderActivity } from './activity/banner-state.ts';
import type { ManualEvidence } from './card/manual-evidence.ts';

const RUNTIME_REFRESH_MS = 2000;
/** How long a card may go on claiming what nobody has confirmed again. */
const RUNTIME_PATIENCE_MS = 1000;

export const autoUpdateSnapshot = signal<PluginAutoUpdateState | null>(null);
export const manualUpdateCurrent = signal<{ [Host in IntegrationHostId]?: ManualEvidence | undefined }>({});
/** The screen's own, since the failure of the first load must still be there when the screen is first shown. */
export const connectionErrors = errorPlace();

const loads = new Scope();
let isLatestLoad = () => false;
let integrationEnrichment = Promise.resolve();
const catchingUp = new SingleFlight<void>();

/** Gives the agents as this computer knows them; nothing when the load failed or a later one has overtaken it. */
export async function loadIntegrations(): Promise<IntegrationInspection[] | undefined> {
  const isCurrent = loads.next();
  isLatestLoad = isCurrent;
  integrationInventoryState.value = 'loading';
  connectionErrors.clear();
  try {
    const [agents, autoUpdates] = await Promise.all([
      bridge.getIntegrations(),
      bridge.getAutoUpdateState().catch(() => null),
    ]);
    if (!isCurrent()) return undefined;
    if (!Array.isArray(agents)) throw new Failure(UNEXPLAINED, 'Tarrowind returned an invalid integration inventory.');
    batch(() => {
      autoUpdateSnapshot.value = autoUpdates;
      integrationInventoryState.value = 'ready';
      show(agents);
    });
    integrationEnrichment = enrich(isCurrent);
    return agents;
  } catch (failure) {
    if (!isCurrent()) return undefined;
    integrationInventoryState.value = 'error';
    connectionErrors.show(failure);
    return undefined;
  }
}

/** The screen also tells of start at login, so the settings are read anew with it. */
export function reloadScreen(): Promise<IntegrationInspection[] | undefined> {
  void loadSettings();
  return loadIntegrations();
}

/** Resolves when the latest load has its published versions, or has given up on them. */
export function enriched(): Promise<void> {
  return integrationEnrichment;
}

export function keepEvidence(hostId: IntegrationHostId, evidence: ManualEvidence | undefined): void {
  manualUpdateCurrent.value = { ...manualUpdateCurrent.value, [hostId]: evidence };
}

/** Follows the running plugins for as long as the screen is the one shown. */
export function watchRuntime(): void {
  pollInSight(RUNTIME_REFRESH_MS, () => visit.value.view?.key === 'integrations', refreshIntegrationRuntime);
}

async function enrich(isCurrent: () => boolean): Promise<void> {
  const agents = await bridge.enrichIntegrations().catch(() => null);
  if (isCurrent() && Array.isArray(agents)) show(agents);
}

function show(agents: IntegrationInspection[]): void {
  latestIntegrationStatuses.value = agents;
  renderActivity(autoUpdateSnapshot.value, agents);
}

/** Without an answer no card claims any activity. */
async function refreshIntegrationRuntime(): Promise<void> {
  if (integrationInventoryState.value !== 'ready') return;
  const isCurrent = isLatestLoad;
  const tooLate = new Promise<[]>((resolve) => setTimeout(resolve, RUNTIME_PATIENCE_MS, []));
  const evidence = await Promise.race([bridge.getIntegrationRuntime().catch(() => []), tooLate]);
  if (!isCurrent()) return;
  const isOvertaken = latestIntegrationStatuses.value.some(({ hostId, vextalVersion, inspectionWarning, runtime }) =>
    evidence.some(
      (seen) =>
        seen.hostId === hostId &&
        // An agent that was restarted may have got what a warning asks for.
        (seen.vextalVersion !== vextalVersion || (inspectionWarning && seen.runtime.state !== runtime?.state)),
    ),
  );
  if (isOvertaken) void catchingUp.run(() => catchUp(isCurrent));
  latestIntegrationStatuses.value = latestIntegrationStatuses.value.map(({ runtime, ...agent }) => {
    const own = evidence.find((seen) => seen.hostId === agent.hostId && seen.vextalVersion === agent.vextalVersion);
    return own ? { ...agent, runtime: own.runtime } : agent;
  });
}

/** The app has looked at the agents since, as it does after an automatic update. What it found need not be asked anew. */
async function catchUp(isCurrent: () => boolean): Promise<void> {
  const autoUpdates = await bridge.getAutoUpdateState().catch(() => autoUpdateSnapshot.value);
  if (!isCurrent()) return;
  autoUpdateSnapshot.value = autoUpdates;
  await enrich(isCurrent);
}
