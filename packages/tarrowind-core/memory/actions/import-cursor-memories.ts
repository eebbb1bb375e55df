/*
 * Reads an export of Cursor memories, returns its items and adds its sources to the sync state. An
 * export without items is refused before the state is touched.
 */
import type { SkipReason } from '@tarrowind/shared/app-records/agent-files.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { readCursorExport } from '../agents/cursor/memories-export.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';

/** Why an export gave no memories. */
const REFUSALS: Partial<Record<SkipReason, Sentence>> = {
  excluded: memoryFailures.rulesAreNoExport,
  unreadable: memoryFailures.unreadableExport,
  symlink: memoryFailures.linkedExport,
  too_large: memoryFailures.largeExport,
};

/** The memories of an export. Only the file's name is stored. */
export async function importCursorMemories(workspace: SyncWorkspace, file: string): Promise<HostItem[]> {
  const { items, skipped, sources } = await readCursorExport(file, workspace.home, workspace.ferylRoot);
  // Only the first skip explains a refusal, and a reason missing from the table falls back to the
  // message for an empty export. Skips don't matter once there is at least one item.
  const refusal = skipped[0] && REFUSALS[skipped[0].reason];
  if (items.length === 0) throw new Failure(refusal ?? memoryFailures.emptyExport);
  await updateMemorySyncState(workspace, (state) => {
    // The set keeps a source that is imported again from being listed twice.
    state.cursorImports = [...new Set([...state.cursorImports, ...sources])];
  });
  return items;
}
