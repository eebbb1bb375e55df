/** The lines of the tray's menu that tell a state. */

import type { AgentActivity } from '@tarrowind/core/agent/service/run/live-runs.ts';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryDrift } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { isObservedWorkspace } from '@tarrowind/shared/app-records/workspaces.ts';
import type { DaemonStatus, WorkspaceStatus } from '@tarrowind/shared/control-socket/status.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import { MODE_NAMES, modeShown } from '../../windows/bridge/records/active-private-mode.ts';
import { updateNeedsAttention } from '../../windows/bridge/records/app-updates.ts';
import { integrationReady, type TrayState, updateName } from './status.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/**
 * Waiting tasks outrank running ones: with 1 running and 2 waiting the line is "2 tasks need
 * approval…". With neither it is undefined, and the menu then leaves the row out.
 */
export function activeTaskLine({ running, waiting }: AgentActivity): string | undefined {
  if (waiting > 0) return waiting === 1 ? '1 task needs approval…' : `${waiting} tasks need approval…`;
  return running > 0 ? 'Open working task…' : undefined;
}

/**
 * The order of the checks matters. A ready account reads as signed in even if an error is
 * recorded, and an error is reported before the state is looked at. What remains with state "ok"
 * is a sign-in whose account is not set up yet.
 */
export function accountLine(status: DaemonStatus): string {
  if (isAccountReady(status)) return 'Vextal — signed in';
  if (status.auth.error) return 'Vextal — setup needs attention';
  return status.auth.state === 'ok' ? 'Vextal — account setup required' : 'Vextal — signed out';
}

/**
 * The menu shows this line just while the account is not ready, so state "ok" here means that the
 * sign-in worked and the setup is left.
 */
export function signInLine({ auth }: DaemonStatus): string {
  return auth.state === 'ok' || auth.error ? 'Finish account setup…' : 'Sign in…';
}

export function syncLine({ auth, sync: { mode, last_delta_at } }: DaemonStatus, now: number): string {
  // Without a realtime feed, as on Vextal Feryl, its mode is "off" too.
  if (mode === 'off' && auth.state !== 'ok') return 'Sync: off (signed out)';
  // A missing time gives "never". A time later than now gives a negative age, which ageText reads
  // as "just now".
  const age = last_delta_at ? ageText(now - Date.parse(last_delta_at)) : 'never';
  return mode === 'realtime' ? `Sync: live · last ${age}` : `Sync: polling · last ${age}`;
}

export function updatesLine(unread: number): string {
  // Zero leaves the count out, and the number is capped above 99: 99 stays "99", 100 becomes
  // "99+".
  return unread > 0 ? `Updates: ${unread > 99 ? '99+' : unread} new…` : 'Updates…';
}

export function memorySyncLine(summary: string | null): string {
  // Some menus take "&" for the mark of an access key.
  return (summary ?? 'Vextal Feryl · not synced yet').replaceAll('&', 'and');
}

export function modeLine(privacy: PrivateModeState, now: number): string {
  const name = MODE_NAMES[modeShown(privacy)];
  // "infinity" marks a mode without an end. It has to be caught here because Date cannot parse it
  // and the line would show an invalid date.
  if (!privacy.until || privacy.until === 'infinity') return `Mode: ${name}`;
  return `Mode: ${name} until ${endText(new Date(privacy.until), new Date(now))}`;
}

export function projectsLine(workspaces: readonly WorkspaceStatus[]): string {
  // As on Projects, which has nothing to review of a folder that only an agent's list names.
  const shown = workspaces.filter(isObservedWorkspace);
  // Counts distinct projects, not folders: two folders linked to one project give 1. Missing ids
  // are dropped before the count.
  const linked = new Set(shown.map(({ project_id }) => project_id).filter(Boolean)).size;
  // This looks at the unfiltered list, so folders that were filtered out above still give "setup
  // needed" and not "none found".
  if (linked === 0) return workspaces.length === 0 ? 'Projects: none found…' : 'Projects: setup needed…';
  // Reached with at least one linked project, so a folder without one is a leftover beside it. Any
  // hazard asks for a review too.
  const needsReview = shown.some(({ hazard, project_id }) => hazard !== 'none' || !project_id);
  return `Projects: ${projectCount(linked)} linked${needsReview ? ' · review needed' : ''}…`;
}

export function integrationsLine(integrations: readonly IntegrationInspection[] | undefined): string {
  // Undefined means that no inventory has been tried yet. An empty list is a result and reads "0/0
  // ready".
  if (!integrations) return 'Integrations: checking…';
  const detected = integrations.filter((found) => found.detected);
  // Both numbers count detected agents alone. Of three, with one not detected and one with an
  // inspection error, the line says 1/2.
  return `Integrations: ${detected.filter(integrationReady).length}/${detected.length} ready…`;
}

export function driftLine({ kind, dirs }: NativeMemoryDrift): string {
  if (kind === 'unmanaged-with-archives') return 'Memory: native memory is on again…';
  return `Memory: ${projectCount(dirs.length)} not ingested…`;
}

export function appUpdateLine(update: TrayState['appUpdate']): string | undefined {
  if (update?.phase === 'ready') return `${updateName(update)} ready to install…`;
  if (update?.phase === 'available') return `${updateName(update)} available…`;
  // Failures that updateNeedsAttention does not count, such as an update meant for other
  // computers, give no line at all.
  return updateNeedsAttention(update) ? 'Tarrowind update needs attention…' : undefined;
}

/**
 * The limits test the unrounded age, so rounding can reach a full next unit: 3599 s gives "60 min
 * ago" and 86,399 s gives "24 h ago". As minutes start at 90 s, which rounds to 2, "1 min ago"
 * does not occur.
 */
function ageText(ageMs: number): string {
  if (ageMs < 90_000) return 'just now';
  if (ageMs < HOUR_MS) return `${Math.round(ageMs / MINUTE_MS)} min ago`;
  return ageMs < DAY_MS ? `${Math.round(ageMs / HOUR_MS)} h ago` : `${Math.round(ageMs / DAY_MS)} d ago`;
}

function endText(end: Date, today: Date): string {
  const time = end.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  // Compares local calendar dates, not the time between them: at noon, an end at 23:05 shows the
  // time alone, and one at the following midnight gets its weekday.
  if (end.toDateString() === today.toDateString()) return time;
  return `${end.toLocaleDateString(undefined, { weekday: 'short' })} ${time}`;
}

function projectCount(count: number): string {
  return count === 1 ? '1 project' : `${count} projects`;
}
