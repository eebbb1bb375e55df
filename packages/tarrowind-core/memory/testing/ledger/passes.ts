/** The passes of a history: alone, both at once, in an outage, or in another checkout. */
import { mkdirSync, readFileSync } from 'node:fs';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { expect } from 'vitest';
import { wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import { checkArchivings } from './places.ts';
import type { Scene } from './scene.ts';

const SETTINGS = '.claude/settings.json';

export async function checkedPass(scene: Scene, machine: Machine): Promise<FerylSyncReport> {
  const { ledger, story } = scene;
  const report = await machine.app.syncNow();
  if (!report) throw new Error(`No pass could run on ${machine.name}: ${machine.log.lines.at(-1)}`);
  story.push(`${machine.name} syncs ${summaryOf(report)}`);
  await ledger.checkAlways();
  await ledger.checkPass(machine, report);
  await checkArchivings(scene, machine);
  return report;
}

export async function syncsNow(_: Scene, machine: Machine): Promise<string> {
  await machine.app.syncNow();
  return 'syncs';
}

/** The automatic pass at the start; the dry one only waits for it. */
export async function startsUp(_: Scene, machine: Machine): Promise<string> {
  machine.app.start();
  await machine.app.refresh();
  await machine.app.stop();
  return 'starts up';
}

export async function bothSync({ machines }: Scene): Promise<string> {
  const reports = await Promise.all(machines.map(({ app }) => app.syncNow()));
  return `and the other sync at once ${reports.map((report) => report && summaryOf(report)).join(' / ')}`;
}

export async function passInAnOutage(scene: Scene, machine: Machine): Promise<void> {
  await scene.service.standIn.fault({ method: 'GET', path: '/documents', status: 403, times: 1 });
  await checkedPass(scene, machine);
}

/** A pass there does not see all that stands here, which is not gone for that. */
export async function worksElsewhere(scene: Scene, machine: Machine): Promise<string> {
  // What waits for a place ranks with the others from the next pass on, and may then replace one of them.
  await checkedPass(scene, machine);
  const standing = async () => {
    await checkedPass(scene, machine);
    const documents = await scene.service.documents({ status: 'active' });
    // Those of left-out texts are to go, and what only the other machine has is made anew from there.
    const leftOut = scene.ledger.leftOut(machine);
    const wanted = (body: string) => wordsIn(body).filter((word) => !leftOut.has(word));
    const live = documents.filter(({ body }) => scene.ledger.filesWith(machine, wanted(body)).length > 0);
    const { items: picks } = await machine.computer.state();
    return { picks, live: live.map(({ path }) => path) };
  };
  const { picks, live } = await standing();
  await passElsewhere(scene, machine);
  expect(await standing(), 'after work in another checkout').toEqual({ picks, live: expect.arrayContaining(live) });
  return 'works in another checkout';
}

export async function passElsewhere(scene: Scene, machine: Machine): Promise<void> {
  const { ledger, service } = scene;
  const { computer, app } = machine;
  // While the items are still those of the passes before.
  await checkArchivings(scene, machine);
  const { ferylRoot } = computer;
  const settings = readFileSync(machine.path(SETTINGS), 'utf8');
  // Claude Code has a folder of its own for each checkout, unless the settings name one.
  if (machine.name === 'A') computer.write(SETTINGS, '{}');
  computer.ferylRoot = machine.path('clone');
  mkdirSync(computer.ferylRoot, { recursive: true });
  // Nobody tells it there which skills the service has, nor of which text a document was that says something else now.
  machine.hasLostTrack = true;
  const told = (await service.documents({ status: 'active' })).flatMap(({ body }) => wordsIn(body));
  const known = (await machine.items()).flatMap(({ body }) => wordsIn(body));
  for (const word of known) if (!told.includes(word)) ledger.copied.add(word);
  const report = await app.syncNow();
  if (report) ledger.checkInstructions(machine, report);
  await checkArchivings(scene, machine);
  computer.write(SETTINGS, settings);
  computer.ferylRoot = ferylRoot;
  await ledger.checkAlways();
}

export function summaryOf({ notes, plans, skills }: FerylSyncReport): string {
  const rows: { key: string; state: string; reason?: string }[] = [...notes, ...plans, ...skills];
  const notable = rows.filter(({ state, reason }) => state !== 'synced' || reason);
  return notable.map(({ key, state, reason = '' }) => `${key}: ${state} ${reason}`.trim()).join(', ');
}
