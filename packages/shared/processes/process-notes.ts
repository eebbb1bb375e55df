/**
 * A program in a group of its own outlives a kill of the app, and with it every limit that we set for it. So a note
 * names it while it runs, and the next start ends it. Windows ends such programs by itself, and gets no notes.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../errors.ts';
import { readBoundedFileNoFollow } from '../files/guarded-read.ts';
import { removeFile } from '../files/removing/remove-file.ts';
import { replaceFile } from '../files/writing/replace-file.ts';
import { isRecord, parseJson } from '../json.ts';
import { endFamily } from './process-family.ts';
import { IN_OWN_GROUP, signalGroup } from './process-group.ts';
import { isStillRunning, type NotedProcess, processStart } from './process-start.ts';

const NOTE_NAME = /^process-\d+\.json$/;

function notePath(folder: string, pid: number): string {
  return join(folder, `process-${pid}.json`);
}

/**
 * Notes a program that was started `IN_OWN_GROUP`, and perhaps what part of a family is to end with it. Once this has
 * settled and it has ended, call `forgetProcess`.
 */
export async function noteProcess(
  folder: string,
  pid: number,
  part?: { family: string | undefined; since: number },
): Promise<void> {
  if (!IN_OWN_GROUP) return;
  const [start, ownStart] = await Promise.all([processStart(pid), processStart(process.pid)]);
  if (!start) return;
  const note = {
    program: { pid, start },
    startedBy: { pid: process.pid, start: ownStart },
    family: part?.family,
    since: part?.since,
  };
  // A power cut ends the program as well.
  await replaceFile(notePath(folder, pid), JSON.stringify(note), { flush: false });
}

/** Never fails: a note that stays names nothing that runs, and goes at the next start. */
export async function forgetProcess(folder: string, pid: number): Promise<void> {
  await removeFile(notePath(folder, pid)).catch(() => {});
}

/** Ends the noted programs whose starter has died, with all that is theirs, and gives their ids. Safe at any time. */
export async function endOrphanedProcesses(folder: string): Promise<number[]> {
  const names = await readdir(folder).catch((error) => (errorCode(error) === 'ENOENT' ? [] : Promise.reject(error)));
  const ended: number[] = [];
  for (const name of names.filter((name) => NOTE_NAME.test(name))) {
    const file = await readBoundedFileNoFollow(join(folder, name));
    const note = file.kind === 'ok' ? parseJson(file.text) : undefined;
    if (isRecord(note) && (await isStillRunning(note.startedBy))) continue;
    // Killed, it may still be seen for a moment. Older than all that it has started, it must not shield that.
    let agent: number | undefined;
    if (isRecord(note) && (await isStillRunning(note.program))) {
      agent = (note.program as NotedProcess).pid;
      signalGroup(agent, 'SIGKILL');
      ended.push(agent);
    }
    if (isRecord(note) && typeof note.family === 'string') {
      await endFamily(note.family, { since: Number(note.since ?? 0), agent });
    }
    await removeFile(join(folder, name));
  }
  return ended;
}
