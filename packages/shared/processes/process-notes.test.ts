import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { signalGroup } from './process-group.ts';
import { endOrphanedProcesses, forgetProcess, noteProcess } from './process-notes.ts';
import { processStart } from './process-start.ts';

async function notedProgramWithChild() {
  const folder = join(temporaryFolder(), 'notes');
  const program = spawn('/bin/sh', ['-c', 'sleep 600 & echo $!; wait'], { detached: true });
  const pid = program.pid!;
  onTestFinished(() => signalGroup(pid, 'SIGKILL'));
  const child = Number((await once(program.stdout, 'data'))[0]);
  await noteProcess(folder, pid);
  /** As if the id had since been given to another process. */
  const outdate = (...members: string[]) => {
    const path = join(folder, readdirSync(folder)[0]!);
    const note = JSON.parse(readFileSync(path, 'utf8'));
    for (const member of members) note[member].start = 'earlier';
    writeFileSync(path, JSON.stringify(note));
  };
  return { folder, pid, child, outdate };
}

test('a program is left alone while its starter lives, and ended with its group afterwards', async () => {
  const { folder, pid, child, outdate } = await notedProgramWithChild();
  expect(await endOrphanedProcesses(folder)).toEqual([]);
  outdate('startedBy');
  expect(await endOrphanedProcesses(folder)).toEqual([pid]);
  await expect.poll(() => Promise.all([pid, child].map(processStart))).toEqual([undefined, undefined]);
  expect(readdirSync(folder)).toEqual([]);
});

test('a stranger with the noted id is spared, and spoilt notes go', async () => {
  const { folder, pid, outdate } = await notedProgramWithChild();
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
