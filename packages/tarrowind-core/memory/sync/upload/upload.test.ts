import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FerylSyncBusyError } from '../../store/workspace-lock.ts';
import { fact, outcomes, SyncScene, type TestComputer } from '../../testing/sync-scene.ts';
import { dailyCap } from './pacing.ts';

const DAY_MS = 24 * 60 * 60_000;
const inDays = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString();

async function setUp(memories = 0) {
  const scene = await SyncScene.start();
  const computer = scene.computer();
  const keys = Array.from({ length: memories }, (_, at) => computer.remember(`m${at}`, fact(at), 100 + at));
  return { scene, standIn: scene.standIn, computer, keys };
}

/** Lets something happen while the computer's next write is on its way. */
function duringNextWrite({ api }: TestComputer, happen: () => unknown): void {
  const write = api.ferylWriteDocument;
  api.ferylWriteDocument = async (body) => {
    api.ferylWriteDocument = write;
    await happen();
    return write(body);
  };
}

test.for([
  [300, '2027-01-11T00:00:00Z', 49],
  [990, '2027-01-01T05:00:00Z', 7],
  [1000, '2027-01-11T00:00:00Z', 3],
  [0, '2026-12-01T00:00:00Z', 60],
  [0, 'soon', 22],
] as const)('with %i writes used and a reset at %s, a day gets %i', ([used, resetsAt, cap]) => {
  expect(dailyCap(used, resetsAt, Date.parse('2027-01-01T00:00:00Z'))).toBe(cap);
});

test.for([
  [0, 4, 'auto', ['waiting upload_gap', 'waiting upload_gap']],
  [0, 11, 'auto', ['waiting note_version_gap', 'created']],
  [0, 61, 'auto', ['updated', 'created']],
  [850, 61, 'auto', ['quota_writes auto_gate_new_only', 'created']],
  [960, 61, 'auto', ['quota_writes auto_gate_none', 'quota_writes auto_gate_none']],
  [960, 0, 'manual', ['updated', 'created']],
  [999, 0, 'manual', ['updated', 'quota_writes']],
  [1000, 0, 'manual', ['quota_writes', 'quota_writes']],
] as const)('%i writes used, %i minutes after the last, %s', async ([writes, minutes, trigger, expected]) => {
  const { scene, computer } = await setUp(1);
  await computer.sync();
  await scene.enrol({ writes });
  computer.minutesAhead = minutes;
  computer.remember('m0', fact('changed'));
  computer.remember('new', fact('new'));
  const report = await computer.sync({ trigger });
  expect(outcomes(report.notes)).toEqual(expected);
  expect(report).toMatchObject({ writes: { failed: 0 }, quota: { writesExhausted: writes >= 999 } });
});

test("the usage in a report includes the pass's own writes", async () => {
  const { computer } = await setUp(2);
  computer.plan('one', fact('plan'));
  computer.skill('.claude/skills', 'one', fact('skill'));
  const { quota } = await computer.sync();
  expect(quota).toMatchObject({ writes: 4, dailyUsed: 4, files: 2, plans: 1, skills: 1 });
});

test('a month of agents that never stop rewriting keeps to each day, and leaves the last fifth to the user', async () => {
  const { scene, computer } = await setUp();
  await scene.enrol({ writes: 500, resets_at: inDays(30) });
  let written = 0;
  for (let day = 0; day < 30; day++) {
    computer.minutesAhead = day * 24 * 60;
    for (let at = 0; at < 15; at++) computer.remember(`m${at}`, fact(`${day}x${at}`));
    const { writes, quota } = await computer.auto();
    expect(writes.written).toBeLessThanOrEqual(quota.dailyCap!);
    expect(writes.written > 0).toBe(quota.autoGate === 'all');
    written += writes.written;
  }
  expect(written).toBeGreaterThanOrEqual(300);
  expect(written).toBeLessThan(315);
});

test('a plan waits until it has rested, and an hour between its versions', async () => {
  const { computer } = await setUp();
  const at = async (minutes: number, text?: string) => {
    computer.minutesAhead = minutes;
    if (text) computer.plan('p', text, 3);
    return outcomes((await computer.auto()).plans).join();
  };
  expect([await at(0, '# One'), await at(8), await at(30, '# Two'), await at(45), await at(70)]).toEqual([
    'settling',
    'created',
    'settling',
    'settling',
    'updated',
  ]);
  computer.plan('p', '# Three');
  expect(outcomes((await computer.sync()).plans)).toEqual(['updated']);
});

test('of 60 memories 50 fit, and one that is included replaces the least wanted', async () => {
  const { scene, computer, keys } = await setUp(60);
  const report = await computer.sync();
  expect(report.overCap).toMatchObject({ total: 60, overflow: { length: 10 } });
  expect(outcomes(report.notes)).toEqual([...Array(50).fill('created'), ...Array(10).fill('quota_files over_cap')]);

  await computer.pick(keys[57]!, 'include');
  expect((await computer.sync()).writes).toEqual({ written: 1, noop: 0, failed: 0 });
  expect(await scene.liveTexts()).toContain(fact(57));
  expect(await scene.documents({ status: 'archived' })).toMatchObject([{ body: fact(49) }]);
  expect(await scene.changesDuring(() => computer.sync())).toEqual([]);
});

test('room is made only for the notes that the day still allows', async () => {
  const { scene, computer, keys } = await setUp(70);
  await computer.sync();
  for (const key of keys.slice(50)) await computer.pick(key, 'include');
  await scene.enrol({ writes: 790, resets_at: inDays(60) });
  computer.minutesAhead = 24 * 60;
  computer.remember('m0', fact('changed'));
  expect(await computer.auto()).toMatchObject({
    quota: { dailyCap: 3, dailyUsed: 3, writes: 793, files: 50 },
    writes: { written: 3 },
  });
  expect(await scene.liveTexts()).toHaveLength(50);
  expect(await scene.documents({ status: 'archived' })).toHaveLength(2);
});

test('private mode that is switched on during a pass ends its uploads', async () => {
  const { standIn, computer } = await setUp(3);
  duringNextWrite(computer, async () => {
    await computer.api.setPrivateMode('infinity', { level: 'private' });
    await standIn.clearRequests();
  });
  const report = await computer.sync();
  expect([report.errors, outcomes(report.notes)]).toEqual([[], Array(3).fill('waiting private_mode')]);
  expect((await standIn.requests()).filter(({ method }) => method === 'POST')).toHaveLength(1);
});

test('while one computer writes, the other says so and tries no write; afterwards it has its turn', async () => {
  const { scene, computer } = await setUp(2);
  const other = scene.computer();
  other.remember('theirs', fact('theirs'));
  duringNextWrite(computer, async () => {
    const report = await other.sync();
    expect(report).toMatchObject({ ok: true, blocked: 'lease_held', writes: { written: 0, failed: 0 } });
    expect(outcomes(report.notes)).toEqual(['waiting lease_held']);
  });
  expect(await computer.sync()).toMatchObject({ ok: true, writes: { written: 2, failed: 0 } });
  expect(await other.sync()).toMatchObject({ ok: true, blocked: null, writes: { written: 1 } });
});

test('a lost lease holds back every later write, and the status goes without its token', async () => {
  const { standIn, computer } = await setUp(2);
  duringNextWrite(computer, async () => {
    const [lease] = await standIn.read('leases');
    await standIn.update('leases', lease!.id, { expires_at: 0 });
  });
  const report = await computer.sync();
  expect(outcomes(report.notes)).toEqual(['waiting feryl_lease_lost', 'waiting lease_lost']);
  expect(report).toMatchObject({ ok: false, blocked: 'lease_lost', errors: [] });
  expect(await standIn.requests({ path: '/feryl/sync' })).toMatchObject([{ status: 200 }]);
});

test.for([
  ['feryl_write_limit', ['quota_writes feryl_write_limit', 'quota_writes daily_cap'], 'quota_writes'],
  ['feryl_file_limit', ['quota_files feryl_file_limit', 'quota_files'], 'quota_files'],
  ['feryl_owner_required', ['error feryl_owner_required', 'created'], 'needs_attention'],
  ['feryl_version_conflict', ['waiting feryl_version_conflict', 'created'], 'waiting'],
] as const)('the refusal %s', async ([error, expected, status]) => {
  const { standIn, computer } = await setUp(2);
  await standIn.fault({ path: '/feryl/documents', status: 409, body: { error }, times: 1 });
  const report = await computer.sync();
  expect(outcomes(report.notes)).toEqual(expected);
  expect(report).toMatchObject({ ok: false, writes: { failed: 1 }, hosts: [{ status }], suggestions: [] });
});

test('a note that is too large is not sent, and a lost reply doubles nothing', async () => {
  const { scene, standIn, computer } = await setUp(1);
  computer.remember('large', 'é'.repeat(8193), 500);
  await standIn.fault({ path: '/feryl/documents', loseReply: true, times: 1 });
  expect((await computer.sync()).notes).toMatchObject([{ state: 'error' }, { state: 'too_large' }]);
  expect(outcomes((await computer.sync()).notes)).toEqual(['synced', 'too_large']);
  expect(await scene.liveTexts()).toEqual([fact(0)]);
});

test('a write whose reply was lost counts, though its source changes or is left out before the next pass', async () => {
  const { scene, standIn, computer } = await setUp();
  const write = (name: string, text: string) => {
    computer.plan('p', `# Plan\n\n${text}`);
    return computer.remember(name, text);
  };
  const syncUnheard = async () => {
    await standIn.fault({ path: '/feryl/documents', loseReply: true, times: 2 });
    expect(await computer.sync()).toMatchObject({ writes: { written: 0, failed: 2 } });
  };
  write('m', fact(1));
  await syncUnheard();
  write('m', fact(2));
  await syncUnheard();
  write('m', fact(3));
  expect(await computer.sync()).toMatchObject({ notes: [{ state: 'updated' }], plans: [{ state: 'updated' }] });
  expect(await scene.documents()).toMatchObject([{ body: fact(3) }, { body: `# Plan\n\n${fact(3)}` }]);

  const key = write('other', fact(4));
  await syncUnheard();
  await computer.pick(key, 'exclude');
  await computer.sync();
  expect(await scene.liveTexts()).toEqual([fact(3)]);
});

test('an edit between listing and write stands, and becomes a question', async () => {
  const { scene, standIn, computer } = await setUp(1);
  const id = (await computer.sync()).notes[0]!.document_id!;
  computer.remember('m0', fact('changed'));
  duringNextWrite(computer, () => standIn.update('documents', id, { body: 'my own' }));
  expect(await computer.sync()).toMatchObject({ notes: [{ state: 'conflict' }], suggestions: [{ document_id: id }] });
  expect(await scene.liveTexts()).toEqual(['my own']);
});

test('once stopped, a pass finishes the write in hand and stores what it did', async () => {
  const { computer } = await setUp(3);
  const stop = new AbortController();
  duringNextWrite(computer, () => stop.abort());
  const report = await computer.sync({ signal: stop.signal });
  expect(outcomes(report.notes)).toEqual(['created', 'waiting stopped', 'waiting stopped']);
  expect(Object.keys((await computer.state()).docs.memory)).toHaveLength(1);
});

test('a pass that has lost its lock writes no more and stores nothing', async () => {
  const { scene, standIn, computer } = await setUp(3);
  const owner = join(computer.ferylRoot, '.vextal/feryl-agents.lock/owner.json');
  duringNextWrite(computer, () =>
    writeFileSync(owner, JSON.stringify({ pid: process.pid, at: Date.now(), token: 'x' })),
  );
  await expect(computer.sync()).rejects.toThrow(FerylSyncBusyError);
  expect(await scene.liveTexts()).toHaveLength(1);
  expect((await computer.state()).lastReport).toBeNull();
  expect(await standIn.read('leases')).toMatchObject([{ expires_at: 0 }]);
});
