import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { readCursorExport } from '../agents/cursor/memories-export.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';

/** The memories of an export, for one pass. Only the file's name is remembered. */
export async function importCursorMemories(workspace: SyncWorkspace, file: string): Promise<HostItem[]> {
  const { items, notes, sources } = await readCursorExport(file, workspace.home, workspace.ferylRoot);
  if (items.length === 0) throw new Error(notes[0] ?? memoryFailures.emptyExport);
  await updateMemorySyncState(workspace, (state) => {
    state.cursorImports = [...new Set([...state.cursorImports, ...sources])];
  });
  return items;
}
