/** What the windows are told about memory sync, and what they ask of it. */

import type { Sentence } from '../failures/sentence.ts';
import type { MemoryHost, PreviewHost, SkillHost, SyncedHost } from '../memory-agents.ts';
import type {
  Checklist,
  HostReadStatus,
  ItemScope,
  OverCapReport,
  SkillAvailability,
  SkillLocation,
  SkillResource,
} from './agent-files.ts';

export type SyncKind = 'memory' | 'plan' | 'skill';

/** A tab of the service's memory-sync page. */
export type WebTab = 'memory' | 'plans' | 'skills';

export type ItemPick = 'include' | 'exclude' | null;

export type SuggestionAction = 'include_again' | 'resume' | 'dismiss';

export type ForgetReason = 'forget' | 'stop_sharing' | 'archive' | 'delete';

export interface ForgetRequest {
  kind?: SyncKind;
  key?: string;
  items?: { host: MemoryHost; item_key: string; content_hash: string }[];
  reason?: ForgetReason;
  deleteDocument?: boolean;
}

/** What the memory-sync screen shows. */
export interface FerylView {
  /** "unknown" until there is a report; "not_configured" without a sign-in, an enrolment or a linked folder. */
  mode: 'feryl' | 'paid' | 'unknown' | 'not_configured';
  ferylRoot: string | null;
  running: boolean;
  lastReport: FerylSyncReport | null;
  /** Why a pass could not run, until one has. */
  failure?: Sentence | undefined;
  prefs: FerylPreferences | null;
}

export interface FerylPreferences {
  hosts: Record<PreviewHost, { included: boolean; previewedAt: string | null; includeGlobal: boolean }>;
  plansEnabled: boolean;
  skillsEnabled: boolean;
  agentsMd: boolean | null;
  agentsMdPrompt: AgentsMdPrompt;
  items: Record<string, NonNullable<ItemPick>>;
}

/** Whether the user was asked if AGENTS.md may carry the index. */
export type AgentsMdPrompt = 'none' | 'pending' | 'answered';

/** "paid": the project is still there, but without the edition's quotas and without an index. */
export type MemorySyncMode = 'feryl' | 'paid' | 'unknown' | 'none';

/** Why a pass held its uploads back. "state_damaged" lasts until the user presses "Sync now". */
export type BlockReason =
  | 'status_unavailable'
  | 'not_feryl'
  | 'private_mode'
  | 'state_damaged'
  | 'suppressions_unavailable'
  | 'pull_failed'
  | 'lease_held'
  | 'lease_lost';

/** The report of one memory-sync pass. */
export interface FerylSyncReport {
  mode: MemorySyncMode;
  trigger: 'auto' | 'manual';
  dryRun: boolean;
  /** When the pass began. */
  at: string;
  ok: boolean;
  blocked: BlockReason | null;
  project_id: string | null;
  device_id: string | null;
  hosts: MemorySyncHostRow[];
  /** Those within the cap, then those archived as left out or merged, then those over the cap. */
  notes: MemorySyncRow[];
  overCap: OverCapReport | null;
  suggestions: MemorySyncSuggestion[];
  plans: MemorySyncRow[];
  planItems: MemorySyncPlanItem[];
  skills: MemorySyncSkillRow[];
  skillLocations: SkillLocation[];
  quota: MemorySyncQuota;
  suggestionSync: 'skipped' | 'ok' | 'unsupported' | 'failed';
  writes: { written: number; noop: number; failed: number };
  delivery: MemorySyncDelivery;
  /** One for each failure. */
  errors: Sentence[];
}

export interface MemorySyncQuota {
  mode: MemorySyncMode;
  /** The service's counts when the pass began. */
  writes: number | null;
  files: number | null;
  plans: number | null;
  skills: number | null;
  limits: { writes: number; files: number; plans: number; skills: number };
  dailyCap: number | null;
  dailyUsed: number;
  /** What automatic passes may still upload. */
  autoGate: 'all' | 'new_only' | 'none';
  writesExhausted: boolean;
}

export type RowState =
  | 'synced'
  | 'frozen'
  | 'waiting'
  | 'settling'
  | 'too_large'
  | 'error'
  | 'archived'
  | 'quota_files'
  | 'quota_writes'
  | 'conflict'
  | 'created'
  | 'updated'
  | 'provenance';

/** A code such as "left_out", "daily_cap" or a refusal of the service, or else what a person may read of the failure. */
export type RowReason = Lowercase<string> | Sentence;

/** One note or plan. */
export interface MemorySyncRow {
  kind: SyncKind;
  key: string;
  title: string;
  path: string;
  document_id: string | null;
  hosts: MemoryHost[];
  sources_total: number;
  agents_disagree: boolean;
  /** The service's copy is in the user's hands, and no pass replaces it. */
  frozen: boolean;
  state: RowState;
  reason?: RowReason;
  item_keys: string[];
  checklist: Checklist | null;
}

/** One group of identical skills. */
export interface MemorySyncSkillRow {
  key: string;
  name: string;
  content_hash: string;
  copies: { item_key: string; displayPath: string; locationId: string }[];
  availability: SkillAvailability;
  unavailableIn: SkillHost[];
  valid: boolean;
  /** What is wrong with its front matter, in sentences. */
  issues: string[];
  resources: SkillResource[];
  document_id: string | null;
  state: RowState | 'excluded';
  /** Why it waits or is excluded. */
  reason?: RowReason;
}

/** One plan file, and the plan that it became. */
export interface MemorySyncPlanItem {
  item_key: string;
  host: string;
  title: string;
  displayPath: string;
  scope: ItemScope;
  pick: 'excluded' | 'included' | 'suggested' | 'unscoped';
  plan_key: string | null;
}

export type HostSyncStatus =
  HostReadStatus | 'synced' | 'delivered_next_session' | 'quota_files' | 'quota_writes' | 'search_only';

export interface MemorySyncHostRow {
  host: SyncedHost;
  status: HostSyncStatus;
  reader_status: HostReadStatus | null;
  flags: HostReadStatus[];
  included: boolean;
  previewed: boolean;
  experimental: boolean;
  items: { found: number; synced: number; skipped: number; over_cap: number; suppressed: number };
  notes: string[];
  delivery: HostDeliveryStatus | null;
}

/** A question for the user: something forgotten has changed, or the source of a frozen document has. */
export interface MemorySyncSuggestion {
  reason: 'suppressed_changed' | 'source_drift';
  kind: SyncKind;
  title: string;
  content_hash: string;
  host?: string;
  item_key?: string;
  /** Of the note, plan or skill. */
  key?: string;
  document_id?: string;
  displayPath?: string;
  excerpt?: string;
  suppressed_hashes?: string[];
  suppression_id?: string;
  suppression_ids?: string[];
  /** Another device raised it. */
  origin?: 'server';
  /** Under which the service keeps it. */
  id?: string;
}

export interface MemorySyncDelivery {
  mode: 'skipped' | 'removed' | 'index';
  agentsMd: boolean | null;
  prompt: AgentsMdPrompt;
  /** This computer's Codex reads other files for want of an AGENTS.md. */
  codexFallsBack?: boolean;
  hosts: HostDeliveryStatus[];
  result: DeliveryResult | null;
  error: Sentence | null;
}

/** A file of the workspace that carries the index. The path is relative, with "/". */
export interface DeliveryTarget {
  kind: 'agents_md_section' | 'claude_md_section' | 'owned_file';
  path: string;
}

export interface HostDeliveryStatus {
  host: SyncedHost;
  status: 'delivered' | 'needs_attention' | 'shadowed_by_override' | 'search_only' | 'paid_no_index';
  index: DeliveryTarget | null;
  reason?: string;
  /** What the person can do about "needs_attention". */
  sentence?: Sentence;
  /** The agent's own rule file, which would serve it if AGENTS.md did not. */
  fallbackOffer?: DeliveryTarget;
}

export interface DeliveryResult {
  written: string[];
  removed: string[];
  unchanged: string[];
  skipped: { path: string; reason: string }[];
  excludeUpdated: boolean;
}
