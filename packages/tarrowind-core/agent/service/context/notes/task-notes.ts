/*
 * Takes the notes a task writes and settles them when the task ends. Writing redacts the texts,
 * checks authority, permission and length, and hands the note to one of two keepers, chosen by
 * whether the run has a local agent. At the end the same keeper settles the unsaved notes in
 * order, and the first failure stops the rest. A task that did not complete has its notes
 * abandoned. Callers set the final snapshot state before finishing the memories, because that
 * state decides the path.
 */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { ToolRefusal } from '../../../run-loop/tool.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import type { RunRecords } from '../../records/run-records.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import { memoryActivity } from '../memory-lookup.ts';
import { HeldNotes } from './held-notes.ts';
import { countNotes, type Note, type NoteKeeper } from './pending-notes.ts';
import { QueuedNotes } from './queued-notes.ts';

const MAX_TITLE_LENGTH = 200;
const MAX_CONTENT_LENGTH = 8000;

/** What a task wants remembered becomes project memory only when the task completes, and is never written twice. */
export class TaskNotes {
  readonly #log: Logger;
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;
  readonly #queued: QueuedNotes;
  readonly #held: HeldNotes;

  constructor(log: Logger, records: RunRecords, authority: LiveAuthority) {
    this.#log = log;
    this.#records = records;
    this.#authority = authority;
    this.#queued = new QueuedNotes(records, authority);
    this.#held = new HeldNotes(records, authority);
  }

  async write(run: NativeRun, { operationId, ...texts }: Note): Promise<unknown> {
    // Redaction comes first, so the keepers see no raw text and the length limits apply to the
    // redacted one.
    const [title, content] = [redactSecrets(texts.title).redacted, redactSecrets(texts.content).redacted];
    await this.#authority.current(run);
    if (!run.request.allowMemoryWrites) throw new ToolRefusal('Memory writes require current local permission');
    if (title.length > MAX_TITLE_LENGTH || content.length > MAX_CONTENT_LENGTH) {
      throw new ToolRefusal('Keep memories concise');
    }
    return this.#keeperOf(run).take(run, { operationId, title, content });
  }

  /** When an execution ends. A note whose saving cannot be confirmed makes a completed task need attention. */
  async finishMemories(run: NativeRun): Promise<void> {
    const { snapshot, pendingMemories = [] } = run;
    if (pendingMemories.length === 0) return;
    // A run that was stopped is treated as unfinished even if its state says completed.
    if (snapshot.state !== 'completed' || isStopped(run)) return this.markUnfinishedMemories(run);
    const keeper = this.#keeperOf(run);
    // The saves made while notes are settled record 'running', so an interruption halfway does not
    // leave a task on record as completed.
    snapshot.state = 'running';
    try {
      for (const note of pendingMemories.filter(({ state }) => state !== 'saved')) {
        await keeper.settle(run, note);
        // Counted and stored after each note, so a later failure does not lose the receipts
        // already obtained.
        countNotes(run);
        await this.#records.save(run);
      }
      // Set in memory only; the saves inside the loop recorded 'running'.
      snapshot.state = 'completed';
    } catch (failure) {
      this.#log.warn(`A note of task ${snapshot.id} could not be saved: ${errorMessage(failure)}`);
      snapshot.state = 'needs_attention';
      snapshot.error = keeper.unconfirmedText;
      await this.#saveAsUnsaved(run);
    }
  }

  /** For a task that did not complete. */
  async markUnfinishedMemories(run: NativeRun): Promise<void> {
    // Covers a run without notes as well as one whose notes are all saved: neither has anything to
    // abandon.
    if (!run.pendingMemories?.some(({ state }) => state !== 'saved')) return;
    await this.#held.abandon(run);
    await this.#saveAsUnsaved(run);
  }

  #saveAsUnsaved(run: NativeRun): Promise<void> {
    countNotes(run);
    memoryActivity(run).state = 'not-saved';
    return this.#records.save(run);
  }

  #keeperOf(run: NativeRun): NoteKeeper {
    return run.localAgent ? this.#queued : this.#held;
  }
}
