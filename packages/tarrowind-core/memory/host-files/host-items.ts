/** What the readers make of the agents' files. */
import type {
  Checklist,
  HostReadStatus,
  ItemScope,
  SkillAvailability,
  SkillLocation,
  SkillResource,
  SkipRecord,
} from '@tarrowind/shared/app-records/agent-files.ts';
import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { SkillFrontmatterIssue } from '@tarrowind/shared/documents/skill-frontmatter.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import type { DirEntry } from './file-access.ts';

/** Whose files are read. "agents" owns the skill folders that several agents share. */
export type ReaderHost = SyncedHost | 'agents';

/** One memory, plan or skill. Title and body are freed of secrets. */
export interface HostItem {
  host: ReaderHost;
  kind: SyncKind;
  /** Stays the same from pass to pass on this computer. */
  item_key: string;
  title: string;
  body: string;
  content_hash: string;
  displayPath: string;
  scope: ItemScope;
  updated_at: string;
  /** Of the body, in UTF-8. */
  bytes: number;
  /** How many secrets were replaced. */
  redactions: number;
  experimental: boolean;
  /** Of a line in Claude Code's index: what would be the key of the file that it links to, if that were there. */
  linked_key?: string;
  plan?: PlanInfo;
  skill?: SkillInfo;
}

export interface PlanInfo {
  checklist: Checklist | null;
  overview: string | null;
  /** Those of level 2 and 3. */
  headings: string[];
  /** Which of Antigravity's artifacts make up the plan. */
  artifacts?: string[];
}

export interface SkillInfo {
  name: string;
  description: string;
  /** Relative to the folder of skills that it lies in. */
  folder: string;
  locationId: string;
  locationScope: SkillLocation['scope'];
  valid: boolean;
  issues: SkillFrontmatterIssue[];
  resources: SkillResource[];
  resourcesTruncated: boolean;
  /** Where agents find it: its real folder, and the links that lead there. */
  places: { rootId: string; path: string }[];
  availability: SkillAvailability;
}

/** The outcome of reading one agent's memories, or its plans. */
export interface HostReadResult {
  host: ReaderHost;
  kind: SyncKind;
  status: HostReadStatus;
  /** Further statuses that hold. */
  flags: HostReadStatus[];
  items: HostItem[];
  /** How the keys of all memories in its folder begin, also where none is left. */
  keyPrefix?: string | undefined;
  /** All but settings, also those that were too long or too many to be read. */
  files: DirEntry[];
  skipped: SkipRecord[];
  /** Display paths of the folders and files that were read. */
  sources: string[];
  experimental: boolean;
  /** Sentences for the user. */
  notes: string[];
  counts: Record<string, number>;
}
