import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import type { RunRecords } from '../records/run-records.ts';
import { ContextFreezer } from './freeze.ts';
import { MemoryLookup } from './memory-lookup.ts';
import { MemoryTools } from './memory-tools.ts';
import { TaskNotes } from './notes/task-notes.ts';

/** What an execution has of the project's memory: its context at the start, tools meanwhile, its notes at the end. */
export type RunContext = ReturnType<typeof createRunContext>;

export function createRunContext(log: Logger, records: RunRecords, authority: LiveAuthority) {
  const freezer = new ContextFreezer(records, authority);
  const notes = new TaskNotes(log, records, authority);
  const tools = new MemoryTools(authority, new MemoryLookup(records, authority), notes);
  return {
    freeze: freezer.freeze.bind(freezer),
    tools: tools.tools.bind(tools),
    finishMemories: notes.finishMemories.bind(notes),
    markUnfinishedMemories: notes.markUnfinishedMemories.bind(notes),
  };
}
