/** What memory sync answers to the user's actions, and the lists that its screen loads. */
import type { MemoryHost, PreviewHost } from '../memory-agents.ts';
import type { HostReadStatus, ItemScope, SkillLocation, SkipRecord } from './agent-files.ts';
import type {
  ItemPick,
  MemorySyncPlanItem,
  MemorySyncRow,
  MemorySyncSkillRow,
  MemorySyncSuggestion,
} from './memory-sync.ts';

/** What the sync would take from one agent. */
export interface HostPreview {
  host: PreviewHost;
  status: HostReadStatus;
  flags: HostReadStatus[];
  notes: string[];
  experimental: boolean;
  included: boolean;
  counts: Record<string, number>;
  skipped: SkipRecord[];
  items: PreviewItem[];
}

export interface PreviewItem {
  item_key: string;
  title: string;
  displayPath: string;
  scope: ItemScope;
  bytes: number;
  redactions: number;
  excerpt: string;
  content_hash: string;
  updated_at: string | null;
  pick: ItemPick;
  /** It was left out as a later wording of a text that the user left out. */
  reworded?: true;
  /** It syncs when its agent is included. */
  eligible: boolean;
}

export interface NewNote {
  title: string;
  body: string;
  host?: MemoryHost | null;
}

export interface AddedNote {
  document_id: string;
  version: number;
  /** The service had it already. */
  noop: boolean;
  path: string;
}

export interface ForgetResult {
  /** How many sources are held back from now on. */
  suppressed: number;
  archived: boolean;
  deleted: boolean;
}

/** One source that the user forgot or stopped sharing. A text has as many as there were places that held it. */
export interface SuppressionRow {
  id: string;
  project_id: string;
  host: string;
  item_key: string;
  content_hash: string;
  /** Of the note, plan or skill that was made of it. */
  note_key?: string | null;
  reason?: string;
}

export interface PlanList {
  plans: MemorySyncRow[];
  items: MemorySyncPlanItem[];
  suggestions: MemorySyncSuggestion[];
}

export interface SkillList {
  skills: MemorySyncSkillRow[];
  locations: SkillLocation[];
}
