import type { Sentence } from '../failures/sentence.ts';

export interface ClaudeMemoryScan {
  liveDirs: string[];
  archivedDirs: string[];
}

export interface MemoryDirSummary {
  memoryDir: string;
  fileCount: number;
  approxSessionTokens: number;
  approxCorpusTokens: number;
}

export interface ArchiveSummary {
  memoryDir: string;
  /** The newest archive folder. */
  archiveDir: string;
  files: number;
}

/** What is known about an agent's own memory feature. */
export interface ForeignMemoryFacts {
  native: string;
  storedAt: string;
  hasToggle: boolean;
  defaultOff?: boolean;
  /** Says that the feature no longer exists. */
  removed?: string;
  steps: string;
  verifiedAt: string;
}

/** The size of the own memory of an agent other than Claude Code. */
export interface ForeignMemoryRow {
  hostId: string;
  exists: boolean;
  fileCount: number;
  approxTokens: number | null;
}

/** The agent's memory was changed outside the app since the user's last choice. */
export interface NativeMemoryDrift {
  kind: 'unmanaged-with-archives' | 'managed-with-live-memory';
  dirs: string[];
}

/** The state of the coding agents' own memory on this computer. */
export interface NativeMemoryState {
  /** The agent's own memory is switched off, and the service keeps memory in its place. */
  managed: boolean;
  settingsFile: string;
  signedIn: boolean;
  feryl: boolean;
  scan: ClaudeMemoryScan;
  foreignHosts: (ForeignMemoryRow & { facts: ForeignMemoryFacts })[];
  dirSummaries: { memoryDir: string; summary: MemoryDirSummary }[];
  archives: ArchiveSummary[];
  drift: NativeMemoryDrift | null;
  /** Milliseconds since the epoch. */
  checkedAt: number;
}

export interface ArchiveReceipt {
  archiveDir: string;
  moved: string[];
  skippedLive: string[];
}

export interface TakeoverResult {
  status: 'nothing-to-do' | 'refused' | 'backup-failed' | 'done';
  completed: { dir: string; receipt: ArchiveReceipt | null; backupDir: string }[];
  /** The agent's own memory was turned off at the end. */
  disabled: boolean;
  refusedDir?: string;
  reason?: Sentence | 'not signed in';
  state: NativeMemoryState;
}

export interface RestoreReport {
  restored: { name: string; from: string }[];
  /** Left in the archive because a live file has the same name. */
  kept: { name: string; at: string }[];
  archiveDirs: string[];
}

export interface RestoreResult {
  report: RestoreReport;
  state: NativeMemoryState;
}

export interface MemorySwitchResult {
  changed: boolean;
  /** Why the account's edition does not allow the change. */
  refused?: Sentence;
  state: NativeMemoryState;
}

/** The service's report on the last seven days. */
export interface MemoryReport {
  tokens_saved_estimate?: number | null;
}
