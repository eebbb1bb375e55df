/** What the steps of one pass share. Each fills in its part, in the order of `run.ts`. */
import type {
  FerylSyncReport,
  MemorySyncRow,
  MemorySyncSkillRow,
  SyncKind,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { FerylStatus, ServiceSuggestion } from '../../engine/api/operations/feryl.ts';
import { memorySyncQuotas } from '../consolidation/edition-limits.ts';
import type { ConsolidatedNote } from '../consolidation/notes.ts';
import type { ConsolidatedPlan } from '../consolidation/plans.ts';
import type { SuppressedItem, Suppression } from '../consolidation/suppressions.ts';
import type { HostItem, HostReadResult } from '../host-files/host-items.ts';
import type { SkillReadResult } from '../skills/read-skills.ts';
import { explained } from '../store/service-refusals.ts';
import type { MemorySyncState } from '../store/state.ts';
import type { WorkspaceLock } from '../store/workspace-lock.ts';
import type { Provenance } from './document-metadata.ts';
import { LiveDocuments } from './live-documents.ts';

export interface MemorySyncRunOptions {
  log: Logger;
  api: ApiClient;
  ferylRoot: string;
  /** For which the folder was found. Nothing of it is shared with another. */
  projectId: string;
  home: string;
  trigger: 'auto' | 'manual';
  /** Reads, matches and reports, and changes nothing. */
  dryRun?: boolean;
  clientVersion: string;
  /** Memories that were imported, and that no file of an agent holds. */
  extraItems?: readonly HostItem[];
  /** The user asked for this very pass, which ends the wait after a damaged state file. */
  syncNow?: boolean;
  /** Once aborted, the pass finishes the write in hand and makes no other. */
  signal?: AbortSignal;
  now?: () => number;
}

export interface PlannedWrite {
  /** "provenance" changes only the metadata, and counts against no quota. */
  type: 'provenance' | 'update' | 'create';
  row: MemorySyncRow;
  body: {
    kind: SyncKind;
    document_id?: string;
    expected_version?: number;
    title: string;
    path: string;
    content: string;
    metadata: { custom: Record<string, unknown> };
    commit_message?: string;
  };
  provenance: Provenance;
  /** Of the source text that the write carries. */
  sourceHash?: string;
  sourceUpdatedAt?: string;
  resumed: boolean;
}

export interface PlannedArchiving {
  kind: 'memory' | 'plan';
  key: string;
  document_id: string;
  why: 'left_out' | 'stopped' | 'merged' | 'deleted' | 'over_cap';
  row?: MemorySyncRow;
}

export interface Run {
  readonly options: MemorySyncRunOptions;
  readonly now: () => number;
  readonly status: FerylStatus | null;
  readonly report: FerylSyncReport;
  readonly state: MemorySyncState;
  /** Those of other computers to which a cloud carries the folder, and of this one before a new installation. */
  readonly others: readonly MemorySyncState[];
  /** A dry pass has none. */
  readonly lock: WorkspaceLock | undefined;

  readonly memories: Map<PreviewHost, HostReadResult>;
  planReads: HostReadResult[];
  skills: SkillReadResult | undefined;

  /** Undefined when they could not be loaded. */
  suppressions: Suppression[] | undefined;
  /** By content hash: what was forgotten elsewhere, and may never have stood here or not any more. */
  forgottenElsewhere: Map<string, string>;
  /** Whether every listing of documents came in. */
  pulled: boolean;
  documents: LiveDocuments;
  /** The ids of plans that a computer archived because they were deleted or left out there. */
  readonly deletedElsewhere: Set<string>;
  answers: Record<'accepted' | 'dismissed', ServiceSuggestion[]>;

  notes: ConsolidatedNote[];
  notesOverCap: ConsolidatedNote[];
  plans: ConsolidatedPlan[];
  plansOverCap: ConsolidatedPlan[];
  suppressed: SuppressedItem[];

  readonly writes: PlannedWrite[];
  archivings: PlannedArchiving[];
  /** A skill is prepared and written on a row like a note's, whose outcome its own row takes over. */
  readonly skillRows: Map<MemorySyncSkillRow, MemorySyncRow>;
  /** The first one's token goes with every write. */
  readonly leases: { host: string; fencing_token: number }[];
}

export function newRun(start: Pick<Run, 'options' | 'now' | 'status' | 'report' | 'state' | 'others' | 'lock'>): Run {
  return {
    ...start,
    memories: new Map(),
    planReads: [],
    skills: undefined,
    suppressions: undefined,
    forgottenElsewhere: new Map(),
    pulled: false,
    documents: new LiveDocuments([]),
    deletedElsewhere: new Set(),
    answers: { accepted: [], dismissed: [] },
    notes: [],
    notesOverCap: [],
    plans: [],
    plansOverCap: [],
    suppressed: [],
    writes: [],
    archivings: [],
    skillRows: new Map(),
    leases: [],
  };
}

/** All that was read of the agents' files, whether it takes part or not. */
export function itemsRead({ memories, planReads, skills, options }: Run): HostItem[] {
  const reads = [...memories.values(), ...planReads, ...(skills ? [skills] : [])];
  return [...reads.flatMap(({ items }) => items), ...(options.extraItems ?? [])];
}

const PAID_LIMITS = { ...memorySyncQuotas, files: 1000, fileBytes: 131_072, plans: 200 };

export function limitsOf({ report }: Run): Record<keyof typeof memorySyncQuotas, number> {
  return report.mode === 'paid' ? PAID_LIMITS : memorySyncQuotas;
}

export function isoNow(run: Run): string {
  return new Date(run.now()).toISOString();
}

/** Whether so many minutes have passed since a time. One that is missing, or that lies ahead, counts as long ago. */
export function hasPassed(run: Run, minutes: number, since: string | null | undefined): boolean {
  const age = run.now() - Date.parse(since ?? '');
  return !(age >= 0 && age < minutes * 60_000);
}

/** @param area what failed, for the log */
export function addError({ report, options }: Run, area: string, error: unknown): Sentence {
  const sentence = told(options.log, `feryl ${area}`, explained(error));
  report.errors.push(sentence);
  return sentence;
}
