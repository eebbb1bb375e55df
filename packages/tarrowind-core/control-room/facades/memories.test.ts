import { readdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { editionRefusals } from '@tarrowind/shared/failures/memory.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { type Notice, Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { clearAllAuthRefusals } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { startEngine } from '../testing/start-engine.ts';
import { MemoriesFacade } from './memories.ts';
import { PendingMemoryQueue } from './pending-memories.ts';

/**
 * A queued note counts as ok: the user need not write it again.
 */
const QUEUED = { ok: true, outcome: 'queued', queued: true };

/**
 * Uses a new queue object rather than the facade's, so it shows what a restart would find.
 */
const waiting = async () => (await new PendingMemoryQueue().readAll()).map(({ text }) => text);

/**
 * Builds the facade without an engine and with nobody signed in. A test signs in at the point
 * where its story needs it.
 */
async function signedOut() {
  const standIn = await startStandIn();
  const log = recordingLogger();
  const saved = async () => (await standIn.memories()).map(({ body }) => body);
  const notices: Notice[] = [];
  const notifier = new Notifier(log, (notice) => void notices.push(notice));
  const memories = new MemoriesFacade(log, notifier);
  return { standIn, log, notices, saved, memories };
}

test('ten notes written while the service is down arrive once each after a restart', async () => {
  const { standIn, saved } = await signedOut();
  await standIn.signIn();
  const { engine } = await startEngine();
  // Stopped after the engine has started, so that the notes themselves meet the outage.
  await standIn.stop();
  const notes = Array.from({ length: 10 }, (_, n) => `Note number ${n}`);
  const { accountId } = standIn.demo;
  // Sent together, because ten overlapping writes to one file could overwrite one another.
  const results = await Promise.all(notes.map((text) => engine.memories.rememberMemory({ text, accountId })));
  expect(results).toEqual(notes.map(() => QUEUED));
  // The mask drops the file type bits. What remains must let the owner read and write, and nobody
  // else do anything.
  expect(statSync(userConfigPath('pending-memories.json')).mode & 0o777).toBe(0o600);
  await engine.stop();

  await standIn.start();
  const { memories } = (await startEngine()).engine;
  // Two drains at once must share the work; if both sent the queue, the count of ten requests
  // below would be exceeded.
  await Promise.all([memories.drainRememberQueue(), memories.drainRememberQueue()]);
  // Sorted because the order of arrival is not promised. With single digits, the sorted order is
  // that of `notes`.
  expect((await saved()).sort()).toEqual(notes);
  expect(await standIn.requests({ path: '/memory/remember' })).toHaveLength(10);
  expect(await waiting()).toEqual([]);
});

test('a drain passes over what fails, and a later direct save sends that too', async () => {
  const { standIn, memories, saved } = await signedOut();
  for (const text of ['First note', 'Second note', 'Third note']) {
    expect(await memories.rememberMemory({ text, accountId: null, projectId: null })).toEqual(QUEUED);
  }
  await standIn.signIn();
  // This fault does no harm but uses up the first request, so the 500 falls on the second. The
  // first and third notes pass, which makes the drain return 2.
  await standIn.fault({ path: '/memory/remember', delayMs: 0, times: 1 });
  await standIn.fault({ path: '/memory/remember', status: 500, times: 1 });
  expect(await memories.drainRememberQueue()).toBe(2);
  expect(await waiting()).toEqual(['Second note']);
  // The account is asked for once in the whole drain, not once for each of the three notes.
  expect(await standIn.requests({ path: '/me' })).toHaveLength(1);

  const projectId = standIn.demo.projects[0].id;
  expect(await memories.rememberMemory({ text: 'Fourth note', projectId })).toMatchObject({ ok: true });
  // The save returns before the waiting note has gone out, hence the polling.
  await expect.poll(waiting).toEqual([]);
  // The second note comes last, as the direct save goes ahead of the queue. That puts the fourth
  // note at index 2, which the next check reads.
  expect(await saved()).toEqual(['First note', 'Third note', 'Fourth note', 'Second note']);
  expect((await standIn.memories())[2]?.project_id).toBe(projectId);
});

test('a silent network is waited for once, and the note is kept', async () => {
  const { standIn, memories } = await signedOut();
  await standIn.signIn();
  await standIn.fault({ delayMs: 600_000 });
  // Kept before the spy replaces it, or the mock would call itself. Time limits then run a hundred
  // times faster: 10,000 ms becomes 100 ms.
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout.call(AbortSignal, ms / 100));
  expect(await memories.rememberMemory({ text: 'Written on a train' })).toEqual(QUEUED);
  expect(await standIn.requests({ path: '/me' })).toHaveLength(1);
});

// A quit can interrupt a save at two points: while the account is looked up, and while the note is
// being sent.
test.each(['/me', '/memory/remember'])(
  'a quit does not wait for %s, and the next start sends the note',
  async (path) => {
    const { standIn, saved } = await signedOut();
    await standIn.signIn();
    const { engine } = await startEngine();
    await standIn.fault({ path, delayMs: 600_000 });
    const saving = engine.memories.rememberMemory({ text: 'Last of the day' });
    // Waits until the request has arrived; otherwise the quit could come before the save reaches
    // the point under test.
    await expect.poll(() => standIn.requests({ path })).toHaveLength(1);
    const quitAt = performance.now();
    await engine.stop();
    // The reply is held back for 600,000 ms, so stopping within 10,000 shows that the request was
    // abandoned.
    expect(performance.now() - quitAt).toBeLessThan(10_000);
    expect(await saving).toEqual(QUEUED);

    await standIn.clearFaults();
    await (await startEngine()).engine.memories.drainRememberQueue();
    expect(await saved()).toEqual(['Last of the day']);
  },
);

test('a quit leaves no note on this computer that was written in private mode', async () => {
  const { standIn, memories } = await signedOut();
  await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity' });
  await standIn.signIn();
  // This save lets the computer learn the mode while the service still answers. The next one gets
  // no answer and must rely on that.
  await memories.rememberMemory({ text: 'Tells this computer of the mode' });
  await standIn.fault({ path: '/me', delayMs: 600_000 });
  // Not awaited yet, so that the stop meets the save halfway.
  const saving = memories.rememberMemory({ text: 'Secret' });
  await memories.stop();
  expect(await saving).toMatchObject({ ok: false, outcome: 'private_mode' });
  expect(await waiting()).toEqual([]);
});

test('a note that the service declines is not sent again, and its keys reach neither service nor log', async () => {
  const { standIn, memories, log } = await signedOut();
  // Four letters and eight times two characters make twenty, the shape of an access key id.
  const key = `AKIA${'Q7'.repeat(8)}`;
  await memories.rememberMemory({ text: `Ask robin@harbor.example for password=hunter2 or ${key}` });
  await standIn.signIn();
  await standIn.fault({ path: '/memory/remember', status: 200, body: { ok: false, outcome: 'rejected' } });
  // A declined note counts as dealt with, so the drain returns 1 although nothing was stored.
  expect(await memories.drainRememberQueue()).toBe(1);
  expect(log.lines[0]).toMatch(/^info queued memory not persisted \(rejected\): Ask <email>/);
  expect(log.lines[0]).not.toMatch(new RegExp(`hunter2|${key}`));
  expect(JSON.stringify(await standIn.requests())).not.toContain(key);
});

test('a note that waits goes out for its writer, and one written signed out for whoever signs in', async () => {
  const { standIn, memories } = await signedOut();
  const work = await standIn.seed('accounts', { name: 'Work' });
  const [robin] = await standIn.read('users', { id: standIn.demo.userId });
  // A copy of the first user with the id left out, a subject of her own and the other account as
  // default.
  const kim = await standIn.seed('users', {
    ...robin!,
    id: undefined,
    subject: 'tenant|kim',
    default_account_id: work.id,
  });
  await standIn.update('accounts', work.id, { members: { [kim.id]: 'owner' } });
  await memories.rememberMemory({ text: "Nobody's" });
  // Kim may not enter it, which must not keep the note from Robin.
  await memories.rememberMemory({ text: 'For the account of Robin', accountId: standIn.demo.accountId });
  await standIn.signIn();
  // Makes a note wait although its writer is signed in, so that it belongs to a known user, unlike
  // the two before it.
  await standIn.fault({ path: '/memory/remember', status: 503, times: 1 });
  expect(await memories.rememberMemory({ text: "Robin's" })).toEqual(QUEUED);

  // Kim drains first and may send one note of the three. The other two must outlast her session
  // and go out under Robin's.
  for (const userId of [kim.id, standIn.demo.userId]) {
    await standIn.signIn({ userId });
    await clearAllAuthRefusals();
    await memories.drainRememberQueue();
  }
  expect(await standIn.memories()).toMatchObject([
    { body: "Nobody's", account_id: work.id },
    { body: 'For the account of Robin', account_id: standIn.demo.accountId },
    { body: "Robin's", account_id: standIn.demo.accountId },
  ]);
});

test.each([400, 403, 404, 413, 422])(
  'a note refused with %i is not called saved, nor one that waited',
  async (status) => {
    const { standIn, memories, notices, saved } = await signedOut();
    for (const text of ['Refused for good', 'Fine']) await memories.rememberMemory({ text });
    await standIn.signIn();
    // The first refusal meets the new note, which is not queued. The second meets the oldest one
    // waiting, and `Fine` gets through.
    await standIn.fault({ path: '/memory/remember', status, times: 2 });
    expect(await memories.rememberMemory({ text: 'New' })).toEqual({ ok: false, outcome: 'refused' });

    // The faults are used up by the second drain, so a refused note that was tried again would now
    // be saved. It must stay in the queue instead.
    for (let drain = 0; drain < 2; drain++) await memories.drainRememberQueue();
    expect(await saved()).toEqual(['Fine']);
    expect(await waiting()).toEqual(['Refused for good']);
    // The array must match in length too, so the writer is told once and not at both drains. The
    // notice quotes the note and names the file.
    expect(notices).toMatchObject([
      { body: expect.stringMatching(/“Refused for good”.* ~.*pending-memories\.json\.$/) },
    ]);
  },
);

test('a note without a project is not taken for one of the folder where the app was started', async () => {
  const { standIn, memories } = await signedOut();
  await standIn.signIn();
  // Ties a project to the current folder, so a note sent with that folder as `cwd` could be filed
  // under the project. The home folder must be sent instead.
  await standIn.update('projects', standIn.demo.projects[0].id, { local_paths: [process.cwd()] });
  await memories.rememberMemory({ text: 'For the whole team' });
  expect(await standIn.memories()).toMatchObject([{ project_id: null }]);
  expect(await standIn.requests({ path: '/memory/remember' })).toMatchObject([{ body: { cwd: homedir() } }]);
});

// None of these is a verdict on the note. The status alone does not decide: a 403 was final in the
// test above, while with these bodies the note keeps waiting.
test.each([
  { status: 200, body: {} },
  { status: 200, body: { ok: 'yes' } },
  { status: 200, body: '<html>Welcome</html>' },
  // A firewall that bans this address, as that of a VPN.
  { status: 403, body: 'error code: 1020' },
  { status: 403, body: '403' },
  { status: 403, body: '' },
])('the reply %j loses no note', async (reply) => {
  const { standIn, memories, notices, saved } = await signedOut();
  await standIn.signIn();
  // Without `times` the fault stays until it is cleared, so the drain meets it as well as the
  // first save.
  await standIn.fault({ path: '/memory/remember', ...reply });
  expect(await memories.rememberMemory({ text: 'A note' })).toEqual(QUEUED);
  expect(await memories.drainRememberQueue()).toBe(0);
  await standIn.clearFaults();
  await memories.drainRememberQueue();
  expect(await saved()).toEqual(['A note']);
  expect(notices).toEqual([]);
});

test('an account on the memory-sync edition refuses a note, and keeps one that waits, of which its writer hears once', async () => {
  const { standIn, memories, notices, log, saved } = await signedOut();
  const feryl = { enrolled: true, active: true, project_id: null };
  // This account is gated by its own record, while the default account is gated by the faulty
  // reply alone. After the fault is cleared, the two must part ways.
  const { id: accountId } = await standIn.seed('accounts', { name: 'Sync only', feryl });
  await memories.rememberMemory({ text: 'Written signed out', accountId });
  await memories.rememberMemory({ text: 'For an account that changes its edition' });
  await standIn.signIn();
  const body = { ok: false, outcome: 'feryl_gated', reason: 'policy 7' };
  await standIn.fault({ path: '/memory/remember', status: 200, body });
  for (const note of [{ text: 'New', accountId }, { text: 'New' }]) {
    // The service's own reason, `policy 7`, is replaced by a sentence meant for the user.
    expect(await memories.rememberMemory(note)).toEqual({ ...body, reason: editionRefusals.remember });
  }
  expect(await memories.drainRememberQueue()).toBe(0);
  // A new facade and notifier write to the same list, so a notice repeated after the restart would
  // show up as a third entry.
  const restarted = new MemoriesFacade(log, new Notifier(log, (notice) => void notices.push(notice)));
  expect(await restarted.drainRememberQueue()).toBe(0);
  expect(notices).toMatchObject([
    { body: expect.stringContaining('“Written signed out”') },
    { body: expect.stringContaining('“For an account that changes its edition”') },
  ]);

  await standIn.clearFaults();
  await restarted.drainRememberQueue();
  expect(await saved()).toEqual(['For an account that changes its edition']);
  expect(await waiting()).toEqual(['Written signed out']);
});

test.each([
  ['private', 'private_mode', 'Private mode is on'],
  ['read_only', 'read_only_mode', 'Read-only mode is on'],
] as const)(
  'in %s mode a note is refused, also in an outage; one written signed out waits',
  async (level, outcome, why) => {
    const { standIn, memories, saved } = await signedOut();
    await memories.rememberMemory({ text: 'Older' });
    await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity', private_level: level });
    await standIn.signIn();
    const refused = { ok: false, outcome, reason: expect.stringContaining(why) };
    expect(await memories.rememberMemory({ text: 'Secret' })).toEqual(refused);
    // With the service gone, the refusal must come from what the online attempt taught this
    // computer.
    await standIn.stop();
    const { account, privateMode } = (await startEngine()).engine;
    expect(await memories.rememberMemory({ text: 'Secret, offline' })).toEqual(refused);
    // Signed out, the note has no account whose mode could forbid it, so it is queued.
    await account.signOut();
    expect(await memories.rememberMemory({ text: 'Newer' })).toEqual(QUEUED);

    await standIn.start();
    await standIn.signIn();
    // The mode holds back the older notes without dropping them; turning it off lets both go in
    // the order written.
    expect(await memories.drainRememberQueue()).toBe(0);
    expect(await waiting()).toEqual(['Older', 'Newer']);
    await privateMode.setPrivateMode('off');
    await memories.drainRememberQueue();
    expect(await saved()).toEqual(['Older', 'Newer']);
  },
);

test('a damaged queue reads as empty and is set aside before the next note replaces it', async () => {
  // JSON cut off in the middle of a text, as an interrupted write would leave it.
  const damaged = '{"entries": [{"text": "half a no';
  await replaceFile(userConfigPath('pending-memories.json'), damaged);
  expect(await waiting()).toEqual([]);
  await new PendingMemoryQueue().enqueue({ text: 'Next' });
  expect(await waiting()).toEqual(['Next']);
  // The enqueue has put a new file in place, so the damaged text must survive, unchanged, under
  // another name.
  const aside = readdirSync(userConfigPath()).find((name) => name.includes('.damaged-'))!;
  expect(readFileSync(userConfigPath(aside), 'utf8')).toBe(damaged);
});

test('no kill loses a note that was queued', async () => {
  // A kill may leave the old note alone or both notes. An empty queue, or the new note without the
  // old, would mean a loss.
  await crashAtEveryEffect({
    prepare: () => new PendingMemoryQueue().enqueue({ text: 'Old' }),
    work: () => new PendingMemoryQueue().enqueue({ text: 'New' }),
    outcome: waiting,
    allowed: [['Old'], ['Old', 'New']],
  });
});
