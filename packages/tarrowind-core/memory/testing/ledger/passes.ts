/** The passes of a history: alone, both at once, in an outage, or in another checkout. */
import { mkdirSync, readFileSync } from 'node:fs';
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { expect } from 'vitest';
import type { Machine } from './machine.ts';
import type { Scene } from './scene.ts';

const SETTINGS = '.claude/settings.json';

export async function checkedPass({ ledger, story }: Scene, machine: Machine): Promise<FerylSyncReport> {
  const report = await machine.app.syncNow();
  if (!report) throw new Error(`No pass could run on ${machine.name}: ${machine.log.lines.at(-1)}`);
  story.push(`${machine.name} syncs ${summaryOf(report)}`);
  await ledger.checkAlways();
  await ledger.checkPass(machine, report);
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
  const { computer, app } = machine;
  const { ferylRoot } = computer;
  const standing = async () => {
    await checkedPass(scene, machine);
    const live = await scene.service.documents({ status: 'active' });
    return { picks: (await computer.state()).items, live: live.map(({ path }) => path) };
  };
  const { picks, live } = await standing();
  const settings = readFileSync(machine.path(SETTINGS), 'utf8');
  // Claude Code has a folder of its own for each checkout, unless the settings name one.
  if (scene.dice.oneIn(2)) computer.write(SETTINGS, '{}');
  computer.ferylRoot = machine.path('clone');
  mkdirSync(computer.ferylRoot, { recursive: true });
  // Nobody tells it there which skills the service has.
  machine.hasLostTrack = true;
  const report = await app.syncNow();
  if (report) scene.ledger.checkInstructions(machine, report);
  computer.write(SETTINGS, settings);
  computer.ferylRoot = ferylRoot;
  expect(await standing(), 'after work in another checkout').toEqual({ picks, live: expect.arrayContaining(live) });
  return 'works in another checkout';
}

export function summaryOf({ notes, plans, skills }: FerylSyncReport): string {
  const rows: { key: string; state: string; reason?: string }[] = [...notes, ...plans, ...skills];
  const notable = rows.filter(({ state, reason }) => state !== 'synced' || reason);
  return notable.map(({ key, state, reason = '' }) => `${key}: ${state} ${reason}`.trim()).join(', ');
}
