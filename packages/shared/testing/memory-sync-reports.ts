/** The report of a quiet pass of memory sync, and its parts, for the tests of what reads one. */
import type {
  FerylSyncReport,
  MemorySyncHostRow,
  MemorySyncQuota,
  MemorySyncRow,
  MemorySyncSuggestion,
} from '../app-records/memory-sync.ts';

export const PASS_AT = '2026-03-02T09:00:00.000Z';
export const HASH = 'ab'.repeat(32);

export function reportOf(changes: Partial<FerylSyncReport> = {}): FerylSyncReport {
  return {
    mode: 'feryl',
    trigger: 'auto',
    dryRun: false,
    at: PASS_AT,
    ok: true,
    blocked: null,
    project_id: 'harbor-shop',
    device_id: 'laptop',
    hosts: [hostRow('claude')],
    notes: [noteRow('Refund rounding')],
    overCap: null,
    suggestions: [],
    plans: [],
    planItems: [],
    skills: [],
    skillLocations: [],
    quota: quotaOf(),
    suggestionSync: 'ok',
    writes: { written: 3, noop: 12, failed: 0 },
    delivery: { mode: 'index', agentsMd: true, prompt: 'none', hosts: [], result: null, error: null },
    errors: [],
    ...changes,
  };
}

export function quotaOf(changes: Partial<MemorySyncQuota> = {}): MemorySyncQuota {
  const used = { writes: 40, files: 12, plans: 3, skills: 5 };
  const limits = { writes: 1000, files: 50, plans: 20, skills: 50 };
  const pacing = { dailyCap: 23, dailyUsed: 4, autoGate: 'all', writesExhausted: false } as const;
  return { mode: 'feryl', ...used, limits, ...pacing, ...changes };
}

export function hostRow(host: MemorySyncHostRow['host'], changes: Partial<MemorySyncHostRow> = {}): MemorySyncHostRow {
  return {
    host,
    status: 'synced',
    reader_status: 'waiting',
    flags: [],
    included: true,
    previewed: false,
    experimental: false,
    items: { found: 4, synced: 4, skipped: 0, over_cap: 0, suppressed: 0 },
    notes: [],
    delivery: { host, status: 'delivered', index: null },
    ...changes,
  };
}

export function noteRow(title: string, changes: Partial<MemorySyncRow> = {}): MemorySyncRow {
  const key = title.toLowerCase().replaceAll(' ', '-');
  return {
    kind: 'memory',
    key,
    title,
    path: `memory/${key}.md`,
    document_id: null,
    hosts: ['claude'],
    sources_total: 1,
    agents_disagree: false,
    frozen: false,
    state: 'synced',
    item_keys: [`claude:memory:${key}`],
    checklist: null,
    ...changes,
  };
}

export function suggestionOf(title: string, changes: Partial<MemorySyncSuggestion> = {}): MemorySyncSuggestion {
  const source = { host: 'codex', item_key: `codex:memory:${title}`, content_hash: HASH };
  return { reason: 'suppressed_changed', kind: 'memory', title, ...source, ...changes };
}
