/*
 * Builds complete memory states for tests from short project names. Scan, summaries, archives and
 * drift are derived from the same directories, so they cannot disagree unless a test overrides a
 * field.
 */
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';

export const dirOf = (project: string) => `/home/robin/.claude/projects/${project}/memory`;

/**
 * live and archived are shorthand and do not appear in the result; other fields given here are
 * spread last and replace the derived ones.
 */
interface Machine extends Partial<NativeMemoryState> {
  live?: string[];
  archived?: string[];
}

/** A signed-in user's computer with these projects, and the drift that follows from them. */
export function memoryStateOf({ live = [], archived = [], managed = false, ...rest }: Machine = {}): NativeMemoryState {
  const [liveDirs, archivedDirs] = [live.map(dirOf), archived.map(dirOf)];
  // Drift is whatever contradicts the setting: live directories when managed, archived ones when
  // not. With none of those, drift is null.
  const dirs = managed ? liveDirs : archivedDirs;
  return {
    managed,
    settingsFile: '/home/robin/.claude/settings.json',
    signedIn: true,
    feryl: false,
    scan: { liveDirs, archivedDirs },
    foreignHosts: [],
    dirSummaries: liveDirs.map((memoryDir) => ({
      memoryDir,
      summary: { memoryDir, fileCount: 4, approxSessionTokens: 1050, approxCorpusTokens: 12_345 },
    })),
    archives: archivedDirs.map((memoryDir) => ({
      memoryDir,
      archiveDir: `${memoryDir}/.archived/2026-03-04`,
      files: 4,
    })),
    drift: dirs.length > 0 ? { kind: managed ? 'managed-with-live-memory' : 'unmanaged-with-archives', dirs } : null,
    checkedAt: 0,
    ...rest,
  };
}
