/** The report of a pass and its rows, as they begin. */
import type { FerylSyncReport, MemorySyncRow, RowReason } from '@tarrowind/shared/app-records/memory-sync.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { ClusterSummary } from '../consolidation/clusters.ts';
import { memorySyncQuotas } from '../consolidation/edition-limits.ts';
import type { EditionMode } from '../store/edition-mode.ts';
import { knownHostList } from './document-metadata.ts';
import type { MemorySyncRunOptions } from './run-record.ts';

/**
 * Only the edition decides `blocked` here: "unknown" gives `status_unavailable`, "none" gives
 * `not_feryl`, and other modes begin unblocked. `ok` begins as true even then, so a blocked report
 * is not by itself a failed one. Without the edition, `project_id` is null whatever the status
 * says.
 */
export function startReport(
  options: MemorySyncRunOptions,
  { mode, status }: EditionMode,
  now: number,
): FerylSyncReport {
  const { writes, files, plans, skills } = memorySyncQuotas;
  return {
    mode,
    trigger: options.trigger,
    dryRun: options.dryRun ?? false,
    at: new Date(now).toISOString(),
    ok: true,
    blocked: mode === 'unknown' ? 'status_unavailable' : mode === 'none' ? 'not_feryl' : null,
    project_id: mode === 'none' ? null : (status?.project_id ?? null),
    device_id: null,
    hosts: [],
    notes: [],
    overCap: null,
    suggestions: [],
    plans: [],
    planItems: [],
    skills: [],
    skillLocations: [],
    quota: {
      mode,
      writes: status?.writes ?? null,
      files: status?.files ?? null,
      plans: status?.plans ?? null,
      skills: status?.skills ?? null,
      limits: { writes, files, plans, skills },
      dailyCap: null,
      dailyUsed: 0,
      autoGate: 'all',
      writesExhausted: false,
    },
    suggestionSync: 'skipped',
    writes: { written: 0, noop: 0, failed: 0 },
    delivery: { mode: 'skipped', agentsMd: null, prompt: 'none', hosts: [], result: null, error: null },
    errors: [],
  };
}

/**
 * Matching looks documents up by this path, so another form would no longer find those already
 * saved by name. The key "setup" gives `memory/setup.md` for a memory, `plans/setup.md` for a plan
 * and `skills/setup/SKILL.md` for a skill.
 */
export function documentPath(kind: MemorySyncRow['kind'], key: string): string {
  if (kind === 'skill') return `skills/${key}/SKILL.md`;
  return `${kind === 'plan' ? 'plans' : 'memory'}/${key}.md`;
}

/**
 * A row begins as "synced" and without a document, so a step with another outcome has to say so
 * through `markRow`. `item_keys` is the given array itself, not a copy.
 */
export function newRow(
  kind: MemorySyncRow['kind'],
  key: string,
  of: Pick<ClusterSummary, 'title' | 'vextal_hosts' | 'sources_total' | 'agents_disagree' | 'item_keys'>,
): MemorySyncRow {
  return {
    kind,
    key,
    title: of.title,
    path: documentPath(kind, key),
    document_id: null,
    hosts: knownHostList(of.vextal_hosts),
    sources_total: of.sources_total,
    agents_disagree: of.agents_disagree,
    frozen: false,
    state: 'synced',
    item_keys: of.item_keys,
    checklist: null,
  };
}

/**
 * Without a new reason an earlier one stays on the row.
 */
export function markRow(row: MemorySyncRow, state: MemorySyncRow['state'], reason?: RowReason): void {
  row.state = state;
  if (reason) row.reason = reason;
}

export function excerptOf(text: string): string {
  return firstUnits(text, 280);
}
