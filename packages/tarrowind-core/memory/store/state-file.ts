/** The file `.vextal/feryl-agents.json` of a workspace, and those of other computers beside it. */
import { randomUUID } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonWithRests, parseJsonWithRests } from '@tarrowind/shared/async/json-with-rests.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isTracked } from '../delivery/git-queries.ts';
import { readMemorySyncDeviceId } from './device-id.ts';
import { countDecisions, decisionsIn, takeUpDecisions, withoutPermissions } from './other-computers.ts';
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
const FILE_OF_ANOTHER = /^feryl-agents\..+\.json$/;

/** Takes no lock. A file that cannot be read fails: taken for empty, it would undo all that the user left out. */
export async function readMemorySyncState(workspace: SyncWorkspace): Promise<MemorySyncState> {
  return (await readMemorySyncStates(workspace)).state;
}

/** Also those of other computers. One of them may be this computer's own, from before a new installation. */
export async function readMemorySyncStates(workspace: SyncWorkspace) {
  const { home, projectId } = workspace;
  const { own, others } = await readStates(workspace);
  const ownProject = own.project_id ?? projectId;
  const latest = ownProject && (await readProjectChoices(home, ownProject));
  const current = latest && latest.choicesRevision > own.choicesRevision ? withLaterChoices(own, latest) : own;
  const hasMoved = projectId && projectId !== ownProject;
  const state = hasMoved ? inNextProject(current, projectId, await readProjectChoices(home, projectId)) : current;
  const deciding = others.filter(({ project_id }) => [ownProject, projectId].includes(project_id));
  return { state: deciding.reduce(takeUpDecisions, state), others };
}

/**
 * A cloud may carry the folder to other computers. Each writes only a file of its own there, since of two changes to one
 * the cloud keeps the first. That of the computer which came first has the plain name.
 */
async function readStates(workspace: SyncWorkspace) {
  const folder = join(workspace.ferylRoot, '.vextal');
  const { state: first, isForeign } = await readState(join(folder, STATE_FILE), workspace);
  const writer = first.lastReport?.device_id;
  const names = await namesOfOthers(folder);
  // The first pass gives this computer its id.
  if (!writer && !isForeign && names.length === 0) return { own: first, others: [] };

  const device_id = await readMemorySyncDeviceId(workspace.home);
  const ownName = fileNameOf({ device_id });
  const isFirst = !isForeign && !names.includes(ownName) && (!writer || writer === device_id);
  const states = new Map([[STATE_FILE, first]]);
  for (const name of names) states.set(name, (await readState(join(folder, name), workspace)).state);
  const { project_id, hosts, plansEnabled, skillsEnabled, delivery } = first;
  // An earlier version noted what is left out by its place alone.
  const items = first.knownTexts ? {} : first.items;
  const damaged = first.damaged && { damaged: true as const };
  const fresh = { ...emptyState(), project_id, hosts, plansEnabled, skillsEnabled, delivery, items, ...damaged };
  const own = isFirst ? first : { ...(states.get(ownName) ?? fresh), device_id };
  states.delete(isFirst ? STATE_FILE : ownName);
  // Under any other name it is a copy that the cloud has made.
  const others = [...states].flatMap(([name, state]) => (fileNameOf(state) === name ? state : []));
  return { own, others };
}

/** Once there are several computers, that of this one may be among them. */
async function namesOfOthers(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(() => [])).filter((name) => FILE_OF_ANOTHER.test(name));
}

function fileNameOf({ device_id }: Pick<MemorySyncState, 'device_id'>): string {
  // Windows allows no colon.
  return device_id ? `feryl-agents.${device_id.replaceAll(':', '_')}.json` : STATE_FILE;
}

/**
 * Only while the lock is still ours. A malformed file is kept aside, not replaced.
 *
 * @param asBefore if the file says this, it stays: a cloud that carries the folder has no work with what is no news
 */
export async function writeMemorySyncState(
  { ferylRoot, home }: Pick<SyncWorkspace, 'ferylRoot' | 'home'>,
  state: MemorySyncState,
  lock: WorkspaceLock,
  asBefore?: MemorySyncState,
): Promise<void> {
  const { project_id, choicesRevision } = state;
  // What was decided on another computer holds in every checkout here.
  const isNews = project_id && (await readProjectChoices(home, project_id)).choicesRevision < choicesRevision;
  if (isNews) await writeProjectChoices(home, project_id, state, false);
  const folder = join(ferylRoot, '.vextal');
  const name = fileNameOf(state);
  const path = join(folder, name);
  await lock.renew();
  await removeLeftovers(folder, (leftover) => leftover.startsWith(name) && leftover.endsWith('.tmp'));
  const old = state.damaged && (await readIfPresent(path));
  if (old && !(await parseState(old))) await writeOwnFile(`${path}.${randomUUID().slice(0, 8)}.damaged`, old);
  if (!asBefore || !(await says(path, asBefore))) await writeOwnJson(path, state);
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
    const before = decisionsIn(state);
    const result = await change(state);
    countDecisions(state, before);
    const answered = state.delivery.agentsMd !== agentsMd;
    state.choicesRevision += 1;
    // First, because a death between the two leaves the later choices where every checkout finds them.
    if (projectId) await writeProjectChoices(home, projectId, state, answered);
    await writeMemorySyncState(workspace, state, lock);
    return result;
  } finally {
    await lock.release();
  }
}

/** What Git tracks may have come with any branch. Unless this computer wrote it last, it is foreign, and permits nothing. */
async function readState(path: string, { home, projectId }: SyncWorkspace) {
  const bytes = await readIfPresent(path);
  if (!bytes) return { state: emptyState(), isForeign: false };
  const state = (await parseState(bytes)) ?? stateFrom({ damaged: true });
  const writer = state.lastReport?.device_id;
  const isOurs = writer && writer === (await readMemorySyncDeviceId(home));
  const isForeign = !isOurs && (await isTracked(path));
  return { state: isForeign ? withoutPermissions(state, projectId) : state, isForeign };
}

async function parseState(bytes: Buffer): Promise<MemorySyncState | undefined> {
  const stored = await parseJsonWithRests(bytes);
  return isRecord(stored) && stored.schemaVersion === 1 ? stateFrom(stored) : undefined;
}

/** A formatter may have laid the file out in its own way. */
async function says(path: string, state: MemorySyncState): Promise<boolean> {
  const there = await readIfPresent(path);
  if (!there) return false;
  const here = Buffer.concat(await jsonWithRests(state));
  if (there.equals(here)) return true;
  const stored = await parseJsonWithRests(there);
  return stored !== undefined && Buffer.concat(await jsonWithRests(stored)).equals(here);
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
