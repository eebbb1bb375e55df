/** The results of automatic updates that are still worth telling, the most pressing first. */
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import {
  type AutoUpdateKind,
  type AutoUpdateResult,
  type PluginAutoUpdateState,
  tellsOfCursorOwnership,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { hostDisplayName } from '../../../windows/bridge/records/hosts.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { isDisproved, isFresh, UPDATE_RESULT_FRESH_MS } from '../card/update-result.ts';

/**
 * For results that ask nothing of the user. Failures and running updates are held to
 * `UPDATE_RESULT_FRESH_MS` instead.
 */
const ACTIVITY_ROUTINE_FRESH_MS = 2 * 60_000;

/**
 * The added kind isn't taken from a stored result: `kindOf` derives it from the agent's
 * inspection.
 */
type ActivityKind = AutoUpdateKind | 'ownership-check-pending';

export interface ActivityEntry {
  key: IntegrationHostId | 'settings';
  hostName: string;
  kind: ActivityKind;
  label: string;
  tone: 'danger' | 'ok' | 'info';
  /**
   * Missing for the settings entry, which belongs to no single moment.
   */
  at?: string;
  detail: string;
}

/**
 * Being a `Record` over all kinds, this fails to compile when a new kind has no label.
 */
const LABELS: Record<ActivityKind, string> = {
  running: 'Update in progress',
  succeeded: 'Updated successfully',
  failed: 'Update failed',
  blocked: 'Update pending',
  'skipped-up-to-date': 'Already up to date',
  'skipped-host-managed': 'Update paused',
  'skipped-ownership-unresolved': 'Update paused',
  'skipped-host-not-detected': 'App not found',
  'skipped-not-installed': 'Vextal is not installed',
  'skipped-inspection-unavailable': 'Could not check connection',
  'skipped-disabled': 'Automatic updates are off',
  'migration-available': 'Update available',
  'ownership-check-pending': 'Check failed',
};

const UNREADABLE_SETTINGS: ActivityEntry = {
  key: 'settings',
  hostName: 'Update settings',
  kind: 'failed',
  label: 'Settings need attention',
  tone: 'danger',
  detail: 'Tarrowind couldn’t read your update settings. Try Refresh. If this continues, open Help.',
};

/**
 * Gives at most one entry for each agent, from its last result. The kind is settled before the
 * result is judged, because the age limit and the checks depend on it. Without a state, or for an
 * agent without a result, there is nothing to tell. The settings entry is put in front after
 * sorting, since by time it would come last.
 */
export function integrationActivity(
  state: PluginAutoUpdateState | null,
  agents: readonly IntegrationInspection[],
  now = Date.now(),
): ActivityEntry[] {
  const entries = agents.flatMap((agent) => {
    const result = state?.hosts[agent.hostId].lastResult;
    if (!result) return [];
    const kind = kindOf(result, agent);
    return activityEntryAgreesWithCard(kind, result.at, agent, now) ? [entryOf({ ...result, kind }, agent)] : [];
  });
  // A missing or unreadable time counts as 0 and so sorts behind the others.
  const timeOf = ({ at = '' }: ActivityEntry) => Date.parse(at) || 0;
  entries.sort((a, b) => timeOf(b) - timeOf(a) || a.hostName.localeCompare(b.hostName));
  return state?.loadError ? [UNREADABLE_SETTINGS, ...entries] : entries;
}

/**
 * What the inspection finds now outweighs the stored result. A success from nine hours ago is told
 * as "Check failed" while the legacy inspection is pending, and that comes before an available
 * migration if both are set.
 */
function kindOf(result: AutoUpdateResult, agent: IntegrationInspection): ActivityKind {
  if (agent.codexLegacyInspectionPending) return 'ownership-check-pending';
  if (agent.codexLegacyMigrationAvailable) return 'migration-available';
  return agent.hostId === 'cursor' && tellsOfCursorOwnership(result) ? 'skipped-ownership-unresolved' : result.kind;
}

/**
 * Keeps the banner from saying what the card beneath it contradicts, or what is too old to matter.
 * The kinds that rest on the inspection are settled first, without regard to age.
 */
function activityEntryAgreesWithCard(
  kind: ActivityKind,
  at: string,
  agent: IntegrationInspection,
  now: number,
): boolean {
  if (kind === 'ownership-check-pending') return true;
  // A stored one outlives the migration that it asked for.
  if (kind === 'migration-available') return agent.codexLegacyMigrationAvailable === true;
  // Written as a negation so that an unreadable time, which makes the comparison false, still
  // counts as running.
  if (kind === 'running') return !(now - Date.parse(at) > UPDATE_RESULT_FRESH_MS);
  // A success is told at 1.5 minutes and no longer at 3, while a failure has the longer limit.
  if (!isFresh(at, now, kind === 'failed' ? UPDATE_RESULT_FRESH_MS : ACTIVITY_ROUTINE_FRESH_MS)) return false;
  // "Up to date" and "updated" are both untrue once the inspection reports a newer version,
  // however fresh the result is.
  const claimsCurrent = kind === 'skipped-up-to-date' || kind === 'succeeded';
  return !isDisproved(kind, agent) && !(claimsCurrent && agent.updateAvailable);
}

function entryOf(
  result: Omit<AutoUpdateResult, 'kind'> & { kind: ActivityKind },
  { hostId, applicationPath }: IntegrationInspection,
): ActivityEntry {
  const { kind, at } = result;
  // The update found no host, yet the inspection knows an application path: the app is there and
  // only its command line is missing, so the usual "App not found" would mislead.
  const lacksCommandLine = kind === 'skipped-host-not-detected' && applicationPath;
  const needsAttention = kind === 'failed' || kind === 'ownership-check-pending';
  const routineTone = kind === 'succeeded' ? 'ok' : 'info';
  return {
    key: hostId,
    hostName: hostDisplayName(hostId),
    kind,
    label: lacksCommandLine ? 'Desktop app found · command line not found' : LABELS[kind],
    tone: needsAttention ? 'danger' : routineTone,
    at,
    detail: TarrowindCopy.activity(hostId, result),
  };
}
