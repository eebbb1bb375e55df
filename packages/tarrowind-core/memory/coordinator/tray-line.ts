import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

/** @example 'Vextal Feryl · synced 5m ago · 2 need attention' */
export function memorySyncTrayLine(report: FerylSyncReport | null, now: number): string | null {
  if (report?.mode !== 'feryl') return null;
  if (report.quota.writesExhausted) return 'Vextal Feryl · paused: write limit';
  if (report.blocked === 'status_unavailable') return "Vextal Feryl · can't reach Vextal, retrying";
  // This also holds once the mode has ended: the next pass may be minutes away.
  if (report.blocked === 'private_mode') return 'Vextal Feryl · nothing uploaded in private or read-only mode';

  const parts = ['Vextal Feryl', ageText(now - Date.parse(report.at))];
  if (report.quota.autoGate === 'none') parts.push('paused: automatic uploads');
  else if (report.blocked === 'lease_held') parts.push('another device is syncing');
  const count = attentionCount(report);
  if (count > 0) parts.push(`${count} ${count === 1 ? 'needs' : 'need'} attention`);
  return parts.join(' · ');
}

function ageText(ageMs: number): string {
  if (Number.isNaN(ageMs)) return 'synced';
  if (ageMs < 90_000) return 'synced just now';
  if (ageMs < HOUR_MS) return `synced ${Math.round(ageMs / MINUTE_MS)}m ago`;
  return ageMs < DAY_MS ? `synced ${Math.round(ageMs / HOUR_MS)}h ago` : `synced ${Math.round(ageMs / DAY_MS)}d ago`;
}

function attentionCount({ suggestions, hosts, overCap, delivery, blocked }: FerylSyncReport): number {
  const troubledHosts = hosts.filter(({ status }) => status === 'needs_attention');
  // Nothing is uploaded after a damaged state file until the user has looked.
  const questions = [overCap, delivery.prompt === 'pending', blocked === 'state_damaged'].filter(Boolean);
  return suggestions.length + troubledHosts.length + questions.length;
}
