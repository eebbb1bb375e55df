/** An agent whose own memory can be previewed and included in the sync. */
export type PreviewHost = 'claude' | 'codex' | 'antigravity' | 'windsurf';

export type MemoryHost = PreviewHost | 'cursor' | 'devin';

export type SyncKind = 'memory' | 'plan' | 'skill';

/** A tab of the service's memory-sync page. */
export type WebTab = 'memory' | 'plans' | 'skills';

export type ItemPick = 'include' | 'exclude' | null;

export type SuggestionAction = 'include_again' | 'resume' | 'dismiss';

export interface ForgetRequest {
  kind?: SyncKind;
  key?: string;
  items?: { host: MemoryHost; item_key: string; content_hash: string }[];
  reason?: 'forget' | 'stop_sharing' | 'archive' | 'delete';
  deleteDocument?: boolean;
}

/** What the memory-sync screen shows. The shell only passes it on. */
export type FerylView = unknown;

/** The report of one memory-sync pass. The shell only passes it on. */
export type FerylSyncReport = unknown;
