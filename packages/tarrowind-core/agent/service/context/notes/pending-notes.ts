/** A run's list of notes, whichever way they are saved, and what its snapshot shows of them. */
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { invocationUuid } from '../../../records/digests.ts';
import { ToolRefusal } from '../../../run-loop/tool.ts';
import type { NativeRun, PendingMemory } from '../../run/run.ts';
import { memoryActivity } from '../memory-lookup.ts';

export type Note = Pick<PendingMemory, 'operationId' | 'title' | 'content'>;

export const UNCONFIRMED_SAVE = 'A memory save is unconfirmed; do not repeat it.';
export const PERMISSION_GONE = 'Memory permission is no longer available';
export const INVALID_RECEIPT = 'Memory receipt is invalid';

const MAX_NOTES = 8;

/** One of the two ways from a task's note to the project's memory. */
export interface NoteKeeper {
  /** What the user reads when `settle` fails. */
  readonly unconfirmedText: Sentence;
  /** Takes the note during the task, and gives the tool's answer. */
  take(run: NativeRun, note: Note): Promise<unknown>;
  /** After the task has completed. A note whose last step has an unknown outcome is never tried again. */
  settle(run: NativeRun, note: PendingMemory): Promise<void>;
}

export function notePath({ operationId }: Note): string {
  return `memory/native/${invocationUuid(operationId)}.md`;
}

export function knownNote(run: NativeRun, { operationId }: Note): PendingMemory | undefined {
  return run.pendingMemories?.find((note) => note.operationId === operationId);
}

export function addNote(run: NativeRun, note: PendingMemory): void {
  run.pendingMemories ??= [];
  if (run.pendingMemories.length >= MAX_NOTES) throw new ToolRefusal('This task has reached its memory-note limit');
  run.pendingMemories.push(note);
  countNotes(run);
}

export function markSaved(run: NativeRun, note: PendingMemory, documentId: string, version: number): void {
  note.state = 'saved';
  memoryActivity(run).saved.push({ documentId, title: note.title, path: notePath(note), version });
}

export function countNotes(run: NativeRun): void {
  const unsaved = (run.pendingMemories ?? []).filter(({ state }) => state !== 'saved');
  const activity = memoryActivity(run);
  activity.queued = unsaved.length;
  activity.state = unsaved.length > 0 ? 'queued' : 'saved';
  if (!run.localAgent) activity.held = unsaved.filter(({ documentId }) => documentId).length;
}
