/** The file `.vextal/feryl-agents.json` of a workspace. */
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { parseJsonWithRests } from '@tarrowind/shared/async/json-with-rests.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { keepOutOfGit } from '@tarrowind/shared/workspace/keep-out-of-git.ts';
import { writeOwnFile, writeOwnJson } from './own-files.ts';
import { inNextProject, readProjectChoices, withLaterChoices, writeProjectChoices } from './project-choices.ts';
import { emptyState, type MemorySyncState, stateFrom } from './state.ts';
import { acquireMemorySyncLock, type WorkspaceLock } from './workspace-lock.ts';

/** The checkout that memory sync works in, and whose it is. */
export interface SyncWorkspace {
  ferylRoot: string;
  home: string;
  /** Of the enrolled project. */
  projectId: string | null;
}

const STATE_FILE = 'feryl-agents.json';

/** Takes no lock. A file that cannot be read fails: taken for empty, it would undo all that the user left out. */
export async function readMemorySyncState({ ferylRoot, home, projectId }: SyncWorkspace): Promise<MemorySyncState> {
  const bytes = await readIfPresent(join(ferylRoot, '.vextal', STATE_FILE));
  const state = bytes ? ((await parseState(bytes)) ?? stateFrom({ damaged: true })) : emptyState();
  const ownProject = state.project_id ?? projectId;
  const latest = ownProject && (await readProjectChoices(home, ownProject));
  const current = latest && latest.choicesRevision > state.choicesRevision ? withLaterChoices(state, latest) : state;
  if (!projectId || projectId === ownProject) return current;
  return inNextProject(current, projectId, await readProjectChoices(home, projectId));
}

/** Only while the lock is still ours. A malformed file is kept aside, not replaced. */
export async function writeMemorySyncState(ferylRoot: string, state: MemorySyncState, lock: WorkspaceLock) {
  const folder = join(ferylRoot, '.vextal');
  const path = join(folder, STATE_FILE);
  await lock.renew();
  await keepOutOfGit(folder);
  await removeLeftovers(folder, (name) => name.startsWith(STATE_FILE) && name.endsWith('.tmp'));
  const old = state.damaged && (await readIfPresent(path));
  if (old && !(await parseState(old))) await writeOwnFile(`${path}.${randomUUID().slice(0, 8)}.damaged`, old);
  await writeOwnJson(path, state);
}

/** Changes the state in place, under the lock. Fails with `FerylSyncBusyError` while another holds it. */
export async function updateMemorySyncState<Result>(
  workspace: SyncWorkspace,
  change: (state: MemorySyncState) => Result | Promise<Result>,
): Promise<Result> {
  const { ferylRoot, home, projectId } = workspace;
  const lock = await acquireMemorySyncLock(ferylRoot);
  try {
    const state = await readMemorySyncState(workspace);
    const { agentsMd } = state.delivery;
    const result = await change(state);
    const answered = state.delivery.agentsMd !== agentsMd;
    state.choicesRevision += 1;
    // First, because a death between the two leaves the later choices where every checkout finds them.
    if (projectId) await writeProjectChoices(home, projectId, state, answered);
    await writeMemorySyncState(ferylRoot, state, lock);
    return result;
  } finally {
    await lock.release();
  }
}

async function parseState(bytes: Buffer): Promise<MemorySyncState | undefined> {
  const stored = await parseJsonWithRests(bytes);
  return isRecord(stored) && stored.schemaVersion === 1 ? stateFrom(stored) : undefined;
}

async function readIfPresent(path: string): Promise<Buffer | undefined> {
  try {
    // Reading a pipe would never end.
    if (!(await stat(path)).isFile()) {
      throw new Failure(memoryFailures.ownFilesBlocked, `Feryl sync needs a regular file at ${path}`);
    }
    return await readFile(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
