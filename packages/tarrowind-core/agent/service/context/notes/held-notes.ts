/*
 * Keeps a task's notes on the service as pending documents, then reports how the task ended.
 * `take` registers a note while the task runs; afterwards `settle` asks for the release of one
 * note, or `abandon` reports a failure or stop for the held ones. All of them work on the same
 * `PendingMemory` objects in the run, whose state is saved before each call that holds or releases
 * a note. That saved state is what prevents a call with an unknown outcome from being repeated.
 */
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { isVersionNumber } from '../../../run-context/reply-checks.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import type { RunRecords } from '../../records/run-records.ts';
import { isStopped, type NativeRun, type PendingMemory } from '../../run/run.ts';
import {
  addNote,
  countNotes,
  INVALID_RECEIPT,
  knownNote,
  markSaved,
  type Note,
  type NoteKeeper,
  notePath,
  PERMISSION_GONE,
  UNCONFIRMED_SAVE,
} from './pending-notes.ts';

/**
 * A note that the service has confirmed, and can therefore be asked about by its document id.
 */
type HeldNote = PendingMemory & { documentId: string };

/** The notes of a run without a local agent wait in the project's inbox, and its completion releases them. */
export class HeldNotes implements NoteKeeper {
  readonly unconfirmedText = taskFailures.notesUnreleased;
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;

  constructor(records: RunRecords, authority: LiveAuthority) {
    this.#records = records;
    this.#authority = authority;
  }

  async take(run: NativeRun, note: Note): Promise<unknown> {
    // A repeated call with the same operation id finds the first note and sends nothing new.
    const held = knownNote(run, note) ?? (await this.#hold(run, { ...note, state: 'saving' }));
    // A known note still in `saving` was sent, or about to be, without a confirmed outcome.
    // Throwing avoids a second copy.
    if (!isHeld(held)) throw new Error(UNCONFIRMED_SAVE);
    return {
      status: 'pending',
      title: held.title,
      document_id: held.documentId,
      message:
        'Held as a pending note in the project inbox. Tarrowind releases it only after this task completes successfully; if the task fails or is stopped it stays pending and is never active.',
    };
  }

  async settle(run: NativeRun, note: PendingMemory): Promise<void> {
    // Also turns away a note left in `settling` by an earlier try, so its release is not requested
    // twice.
    if (!isHeld(note)) throw new Error(UNCONFIRMED_SAVE);
    await this.#authority.current(run);
    if (!run.request.allowMemoryWrites) throw new Error(PERMISSION_GONE);
    // Saved before the request. If the reply is lost or invalid, the note remains `settling`,
    // which marks its outcome as unknown.
    note.state = 'settling';
    await this.#records.save(run);
    const reply = await tellOutcome(await this.#authority.current(run), run, note, 'completed');
    // The reply must name this document and this task state; otherwise it does not prove that this
    // note was settled.
    const isSettled = reply?.document_id === note.documentId && reply.task_state === 'completed';
    if (!isSettled || !isVersionNumber(reply.version_number)) throw new Error(INVALID_RECEIPT);
    await this.#authority.current(run);
    note.state = 'held';
    // A project may want a person to look at every note first.
    if (reply.released !== true && reply.status !== 'background' && reply.status !== 'active') return;
    note.version = reply.version_number;
    markSaved(run, note, note.documentId, note.version);
  }

  /** Tells the service that the task did not complete. A note that it does not hear of stays pending all the same. */
  async abandon(run: NativeRun): Promise<void> {
    // Read once, so that all notes are reported with the same outcome.
    const stopped = isStopped(run);
    const tell = async (note: HeldNote) => {
      const identity = await (stopped ? this.#authority.validatedIdentity(run) : this.#authority.check(run));
      await tellOutcome(identity, run, note, stopped ? 'stopped' : 'failed');
    };
    // One after another, each with its own catch, so a failed report neither hides the task's own
    // ending nor keeps the remaining notes from being reported.
    for (const note of run.pendingMemories?.filter(isHeld) ?? []) await tell(note).catch(() => {});
  }

  async #hold(run: NativeRun, note: PendingMemory): Promise<PendingMemory> {
    // Enforces the limit on notes before anything is sent, and the save that follows records the
    // note as `saving` before the service hears of it.
    addNote(run, note);
    await this.#records.save(run);
    const { api, accountId, projectId } = await this.#authority.current(run);
    const { title, content, operationId } = note;
    const origin = { run_id: run.snapshot.id, operation_id: operationId };
    const reply = await api.holdTaskNote(
      { project_id: projectId, title, content, path: notePath(note), ...origin },
      { accountId },
    );
    const isPending = reply?.status === 'proposed' && reply.task_state === 'pending';
    // Without a valid document id and version the note could not be settled later, so an
    // incomplete reply leaves it in `saving`.
    if (!isPending || !isUuid(reply.document_id) || !isVersionNumber(reply.version_number)) {
      throw new Error('The pending memory note was not confirmed');
    }
    await this.#authority.current(run);
    // Changes the object already in the run's list. The count comes after it because the
    // snapshot's `held` number counts notes that have a document id.
    Object.assign(note, { state: 'held', documentId: reply.document_id, version: reply.version_number });
    countNotes(run);
    await this.#records.save(run);
    return note;
  }
}

function isHeld(note: PendingMemory): note is HeldNote {
  return note.state === 'held' && note.documentId !== undefined;
}

/**
 * Sends the run's id with the document's, and leaves judging the reply to the caller: `settle`
 * checks it, `abandon` ignores it.
 */
function tellOutcome({ api, accountId, projectId }: FolderIdentity, run: NativeRun, note: HeldNote, state: string) {
  const outcome = { document_id: note.documentId, project_id: projectId, run_id: run.snapshot.id, state };
  return api.settleTaskNote(outcome, { accountId });
}
