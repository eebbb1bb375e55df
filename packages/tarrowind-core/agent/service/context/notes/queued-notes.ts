/*
 * Keeps a local agent's notes with its run until the task has completed, then posts them as
 * project documents. Taking a note stores it as 'queued'. Settling moves it to 'saving', stores
 * that, sends the document and marks the note saved once the receipt holds. The stored state is
 * what prevents a second send, and both steps look up the agent's permission afresh.
 */
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { isVersionNumber } from '../../../run-context/reply-checks.ts';
import { ToolRefusal } from '../../../run-loop/tool.ts';
import type { LiveAuthority } from '../../access/live-authority.ts';
import { savedAgent } from '../../agents/saved-agents.ts';
import type { RunRecords } from '../../records/run-records.ts';
import { isStopped, type NativeRun, type PendingMemory } from '../../run/run.ts';
import {
  addNote,
  INVALID_RECEIPT,
  knownNote,
  markSaved,
  type Note,
  type NoteKeeper,
  notePath,
  PERMISSION_GONE,
  UNCONFIRMED_SAVE,
} from './pending-notes.ts';

/** A local agent's notes wait on this computer, and reach the service only when its task has completed. */
export class QueuedNotes implements NoteKeeper {
  readonly unconfirmedText = taskFailures.notesUnsaved;
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;

  constructor(records: RunRecords, authority: LiveAuthority) {
    this.#records = records;
    this.#authority = authority;
  }

  async take(run: NativeRun, note: Note): Promise<unknown> {
    if (!(await mayRemember(run))) throw new ToolRefusal(PERMISSION_GONE);
    // A repeated note is not added again, yet gets the same answer as the first time.
    if (!knownNote(run, note)) addNote(run, { ...note, state: 'queued' });
    await this.#records.save(run);
    return {
      status: 'queued',
      title: note.title,
      message: 'Tarrowind will save this to the selected Vextal project only after the task completes successfully.',
    };
  }

  async settle(run: NativeRun, note: PendingMemory): Promise<void> {
    // A note left in 'saving' may already have reached the service, so sending it again could
    // create a second document.
    if (note.state !== 'queued') throw new Error(UNCONFIRMED_SAVE);
    await this.#authority.current(run);
    if (!(await mayRemember(run))) throw new Error(PERMISSION_GONE);
    note.state = 'saving';
    // Has to be stored before the request goes out: if the reply is lost or the process ends, the
    // record still says 'saving' and blocks a repeat.
    await this.#records.save(run);
    const { api, accountId, projectId } = await this.#authority.current(run);
    const { operationId, title, content } = note;
    const runId = run.snapshot.id;
    const document = {
      kind: 'memory',
      scope: 'project',
      project_id: projectId,
      title,
      content,
      path: notePath(note),
      metadata: { custom: { native_operation_id: operationId, native_run_id: runId } },
      task: { run_id: runId, operation_id: operationId, state: 'completed' },
    };
    const reply = await api.writeDocument(document, { accountId });
    // A reply without a proper id and version leaves the note in 'saving', because the document
    // may exist all the same.
    if (!isUuid(reply?.document_id) || !isVersionNumber(reply.version_number)) throw new Error(INVALID_RECEIPT);
    await this.#authority.current(run);
    // Changes the run in memory; storing it is left to the caller.
    markSaved(run, note, reply.document_id, reply.version_number);
  }
}

/** The agent as it is saved now decides: the user may have switched Remember off since the task began. */
async function mayRemember(run: NativeRun): Promise<boolean> {
  const { store, localAgent, request } = run;
  const agent = localAgent && (await savedAgent({ store, scope: localAgent.scope }, localAgent.definition.id));
  // Without a local agent there is no memory mode to compare, so the answer is no.
  return request.allowMemoryWrites === true && agent?.memoryMode === 'read-write' && !isStopped(run);
}
