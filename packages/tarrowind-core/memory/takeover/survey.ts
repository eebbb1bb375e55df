/*
 * Builds one snapshot of the agents' own memory from what is on disk. The folder scan, the switch
 * and the other hosts' sizes are read side by side, and the summaries and the drift are then
 * worked out from them. Sign-in, edition and time of the check are left for the caller to add.
 */
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { scanClaudeMemoryDirs } from './claude-folders.ts';
import { readNativeMemoryManaged } from './claude-switch.ts';
import { driftOf } from './drift.ts';
import { FOREIGN_HOSTS, nativeMemoryFacts } from './facts.ts';
import { measureForeignMemory, summarizeArchives, summarizeClaudeMemoryDir } from './folder-sizes.ts';

/** All that the disk says about the agents' own memory. */
export async function surveyOwnMemory(): Promise<Omit<NativeMemoryState, 'signedIn' | 'feryl' | 'checkedAt'>> {
  const [scan, { managed, settingsFile }, foreignHosts] = await Promise.all([
    scanClaudeMemoryDirs(),
    readNativeMemoryManaged(),
    scanForeignNativeMemory(),
  ]);
  const summaries = await Promise.all(scan.liveDirs.map(summarizeClaudeMemoryDir));
  const archives = await Promise.all(scan.archivedDirs.map(summarizeArchives));
  // A folder or archive whose summary is null drops out, so these lists can be shorter than those
  // in scan: match them by path, not by position.
  return {
    managed,
    settingsFile,
    scan,
    foreignHosts,
    dirSummaries: summaries.flatMap((summary) => (summary ? [{ memoryDir: summary.memoryDir, summary }] : [])),
    archives: archives.filter((archive) => archive !== null),
    drift: driftOf(managed, scan),
  };
}

function scanForeignNativeMemory() {
  return Promise.all(
    FOREIGN_HOSTS.map(async (host) => {
      // Taken apart only to keep localDirs out of the state.
      const { localDirs, ...facts } = nativeMemoryFacts[host];
      return { ...(await measureForeignMemory(host)), facts };
    }),
  );
}
