/*
 * Notes real programs in a folder and checks what `endOrphanedProcesses` ends, spares and clears
 * away. The starter is this test process, which lives throughout, so its end is simulated by
 * changing the start time in the note.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { sinceStart } from '../network/service-clock.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { FAMILY_VARIABLE } from './process-family.ts';
import { signalGroup } from './process-group.ts';
import { endOrphanedProcesses, forgetProcess, noteProcess } from './process-notes.ts';
import { processStart } from './process-start.ts';

async function notedProgramWithChild(part?: { family: string; since: number }) {
  const folder = join(temporaryFolder(), 'notes');
  // The shell leads its own group, so the cleanup by `signalGroup` reaches its `sleep` as well.
  const program = spawn('/bin/sh', ['-c', 'sleep 600 & echo $!; wait'], { detached: true });
  const pid = program.pid!;
  onTestFinished(() => signalGroup(pid, 'SIGKILL'));
  // Once the id has arrived, the child is sure to run before the program is noted.
  const child = Number((await once(program.stdout, 'data'))[0]);
  await noteProcess(folder, pid, part);
  /** As if the id had since been given to another process. */
  const outdate = (...members: string[]) => {
    // Takes the first file of the folder, so it must be called while the note is the only one
    // there.
    const path = join(folder, readdirSync(folder)[0]!);
    const note = JSON.parse(readFileSync(path, 'utf8'));
    for (const member of members) note[member].start = 'earlier';
    writeFileSync(path, JSON.stringify(note));
  };
  return { folder, pid, child, outdate };
}

test('a program is left alone while its starter lives, and ended with its group and part of the family afterwards', async () => {
  const startMember = () => {
    const member = spawn('sleep', ['600'], { detached: true, env: { ...process.env, [FAMILY_VARIABLE]: 'noted' } });
    onTestFinished(() => void member.kill());
    return member;
  };
  const older = startMember();
  // Keeps `older` before `since`, so that it is spared although it bears the same mark.
  await sleep(50);
  const { folder, pid, child, outdate } = await notedProgramWithChild({ family: 'noted', since: sinceStart() });
  // Started after `since` and in another group: a signal to the program's group would miss it, and
  // only the family's mark leads to it.
  const command = startMember();
  expect(await endOrphanedProcesses(folder)).toEqual([]);
  expect(await processStart(command.pid!)).toBeDefined();
  // From here on the starter counts as gone, while the program's own start time still matches.
  outdate('startedBy');
  expect(await endOrphanedProcesses(folder)).toEqual([pid]);
  // A signalled process takes a moment to disappear, hence the polling.
  for (const id of [pid, child, command.pid!]) await expect.poll(() => processStart(id)).toBeUndefined();
  expect(await processStart(older.pid!)).toBeDefined();
  expect(readdirSync(folder)).toEqual([]);
});

test('a stranger with the noted id is spared, and spoilt notes go', async () => {
  const { folder, pid, outdate } = await notedProgramWithChild();
  // With both start times changed, the starter seems gone and the program's id seems to be a
  // stranger's. This comes before the spoilt file is written, which `outdate` might otherwise pick
  // and fail to parse.
  outdate('startedBy', 'program');
  writeFileSync(join(folder, 'process-7.json'), '{"program":');
  expect(await endOrphanedProcesses(folder)).toEqual([]);
  expect(await processStart(pid)).toBeDefined();
  expect(readdirSync(folder)).toEqual([]);
});

test('a forgotten program leaves no note, and no folder is no failure', async () => {
  const { folder, pid } = await notedProgramWithChild();
  await forgetProcess(folder, pid);
  expect(readdirSync(folder)).toEqual([]);
  expect(await endOrphanedProcesses(join(folder, 'none'))).toEqual([]);
});
