import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { afterEach, expect, test, vi } from 'vitest';
import { acquireMemorySyncLock } from '../store/workspace-lock.ts';
import { fact, outcomes, SyncScene } from '../testing/sync-scene.ts';
import { coordinatorOf } from '../testing/test-coordinator.ts';
import type { MemorySyncCoordinator } from './coordinator.ts';
import { Schedule } from './schedule.ts';

// The fake timers are global and one spy sits on the prototype of `Schedule`, so both would reach
// into the following tests if they stayed.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function setUp() {
  const scene = await SyncScene.start();
  const computer = scene.computer();
  return { scene, computer, ...coordinatorOf(computer) };
}

/** Timers go on at their real pace, and can be moved ahead: in one step, or the requests of a pass would time out. */
function takeTheClock(): (minutes: number) => unknown {
  // `Date` is not faked. Moving the timers ahead therefore leaves the time of day as it is, and a
  // test that needs a later hour sets `minutesAhead` as well.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  return (minutes) => vi.advanceTimersByTime(minutes * 60_000);
}

test('an edited topic file becomes exactly one new version, two quiet minutes later', async () => {
  const { scene, computer, coordinator, reports } = await setUp();
  rmSync(join(computer.home, '.claude', 'settings.json'));
  const topic = join(claudeMemoryFolder('', computer.ferylRoot), 'refunds.md');
  computer.write(topic, 'Refunds are rounded once.');
  const pass = takeTheClock();
  // The spy still calls the real method. It only lets the test wait until the change on the disk
  // has been noticed.
  const heard = vi.spyOn(Schedule.prototype, 'noteSourceEvent');
  coordinator.start();
  // The pass of the start has to be over before the edit, or the edit could slip into it and no
  // second report would come.
  await expect.poll(() => reports.length).toBe(1);

  // Automatic passes give a note one version an hour.
  computer.minutesAhead = 61;
  // Two writes in quick succession, the first cut off in the middle of a sentence. Version number
  // 2 below shows that this half text never became a version of its own.
  computer.write(topic, 'Refunds are rounded once, at the');
  computer.write(topic, 'Refunds are rounded once, at the very end.');
  await expect.poll(() => heard).toHaveBeenCalled();
  // One minute is within the quiet time, so there is still one report and nothing runs. The next
  // step makes it three minutes in all, which is past the two.
  pass(1);
  expect([reports.length, (await coordinator.getView()).running]).toEqual([1, false]);
  pass(2);
  await expect.poll(() => reports.length).toBe(2);
  expect(await scene.documents({ kind: 'memory' })).toMatchObject([
    { version_number: 2, body: expect.stringContaining('at the very end') },
  ]);
});

test('the log names the files that a pass wrote', async () => {
  const { computer, coordinator, log } = await setUp();
  computer.remember('one', fact(1));
  await coordinator.syncNow();
  const told = log.lines.filter((line) => line.startsWith('info'));
  expect(told).toEqual([
    expect.stringMatching(/^info feryl sync in .*: wrote .*\.claude\/rules\/vextal-shared-memory\.md/),
  ]);
});

test.each(['a held lock', 'an outage'])('after %s the pass is tried again in five minutes', async (trouble) => {
  const { scene, computer, coordinator, reports } = await setUp();
  computer.remember('one', fact(1));
  // With the lock held the pass can't begin; with the outage it begins and gets no answer from the
  // service. Only one of the two troubles is set up in each run.
  const lock = trouble === 'a held lock' ? await acquireMemorySyncLock(computer.ferylRoot) : undefined;
  if (!lock) await scene.standIn.fault({ path: '/feryl', status: 503 });
  const pass = takeTheClock();
  coordinator.start();
  // Under a held lock `syncNow` gives null, so there is no mode to read. In an outage it does give
  // a report, with the mode unknown.
  expect((await coordinator.syncNow())?.mode).toBe(lock ? undefined : 'unknown');
  expect([reports, coordinator.traySummary()]).toEqual([[], null]);

  // Both troubles are ended in either run: without a lock the first line does nothing.
  await lock?.release();
  await scene.standIn.clearFaults();
  pass(5);
  await expect.poll(() => reports.length).toBe(1);
  expect([await scene.liveTexts(), coordinator.traySummary()]).toEqual([[fact(1)], 'Vextal Feryl · synced just now']);
});

test('the view follows the account, and the first look after the set-up starts a pass', async () => {
  const { computer, coordinator, account, reports } = await setUp();
  computer.remember('one', fact(1));
  account.signedIn = false;
  coordinator.start();
  // Without an account neither a pass nor a choice is possible, yet `syncNow` answers with null
  // where the choice below rejects.
  expect([await coordinator.syncNow(), (await coordinator.getView()).mode]).toEqual([null, 'not_configured']);
  await expect(coordinator.setKindsEnabled({ plans: false })).rejects.toThrow(memoryFailures.notSetUp);

  account.signedIn = true;
  // Asking for the view is itself what starts the pass, which is why `running` is already true in
  // this very answer.
  expect(await coordinator.getView()).toMatchObject({ mode: 'unknown', running: true });
  await expect.poll(() => reports.length).toBe(1);
  // A restart shows the stored report.
  expect((await coordinatorOf(computer).coordinator.getView()).lastReport?.notes).toHaveLength(1);

  // The stored report belongs to the former project, so the view must not show it to another
  // account.
  account.projectId = 'of-another-account';
  expect(await coordinator.getView()).toMatchObject({ mode: 'unknown', lastReport: null });
});

test('two checkouts that are used in turn come to rest, until something is decided in one', async () => {
  const { computer, coordinator, account, reports } = await setUp();
  const checkouts = [computer.ferylRoot, join(computer.home, 'shop-2')];
  writeWorkspace(checkouts[1]!);
  const topic = computer.remember('one', fact(1));
  // Visits both checkouts twice and gives the number of reports that this brought about. Twice,
  // because a pass in one checkout can give the other something to do, which only shows on the
  // next visit.
  const passesInTurn = async () => {
    const before = reports.length;
    for (const root of [...checkouts, ...checkouts]) {
      computer.ferylRoot = root;
      coordinator.noteCheckout(root);
      // Takes its turn after whatever that brought about.
      await coordinator.previewHost('windsurf');
    }
    return reports.length - before;
  };
  coordinator.start();
  await passesInTurn();
  // The first round may still have work to do. The second must have none, or the two checkouts
  // would set each other off forever.
  expect(await passesInTurn()).toBe(0);

  await coordinator.setItemPick(topic, 'exclude');
  const tells = () => checkouts.map((root) => JSON.stringify(readFiles(root, /^\.git|feryl-agents/)).includes(fact(1)));
  // The choice was made while the second checkout was in use, so only that one has dropped the
  // text. The first follows at its next turn, with at most one pass for each of them.
  expect(tells()).toEqual([true, false]);
  expect(await passesInTurn()).toBeLessThanOrEqual(2);
  expect(tells()).toEqual([false, false]);
  expect(await passesInTurn()).toBe(0);

  await coordinator.setItemPick(topic, null);
  await passesInTurn();
  expect(tells()).toEqual([true, true]);
  // The same choice again, but made while uploads are paused: it must still reach both checkouts
  // once the pause is over.
  account.paused = 'private';
  await coordinator.setItemPick(topic, 'exclude');
  await passesInTurn();
  account.paused = undefined;
  await passesInTurn();
  expect(tells()).toEqual([false, false]);
});

/** The list is of the first, though the latest agent works in the second. Both tell what was noted in the first. */
async function setUpTwoCheckouts(notes: Record<string, string>) {
  const given = await setUp();
  const { computer, coordinator } = given;
  rmSync(join(computer.home, '.claude', 'settings.json'));
  const [seen, latest] = [computer.ferylRoot, join(computer.home, 'shop-2')];
  mkdirSync(latest);
  writeFiles(claudeMemoryFolder(computer.home, seen), notes);
  computer.ferylRoot = latest;
  const later = takeTheClock();
  coordinator.start();
  // Both checkouts get a pass, and the round ends on the first, so the view tells of that one
  // while `computer.ferylRoot` stays on the second.
  for (const root of [seen, latest, seen]) {
    coordinator.noteCheckout(root);
    // Takes its turn after whatever that brought about.
    await coordinator.previewHost('windsurf');
  }
  const whoTell = (text: string) =>
    [seen, latest].filter((root) => JSON.stringify(readFiles(root, /feryl-agents/)).includes(text));
  // Makes sure that both tell the note to begin with; otherwise its absence later on would prove
  // nothing.
  expect(whoTell(fact(1))).toEqual([seen, latest]);
  return { ...given, seen, later, whoTell };
}

type Given = Awaited<ReturnType<typeof setUpTwoCheckouts>>;
/**
 * Gets the choice as a function, so that a case can put its trouble before, beside or after it.
 */
type Circumstances = (choose: () => Promise<unknown>, given: Given) => Promise<unknown>;

/**
 * The choice is made while the service refuses the given path. The fault is cleared before the
 * clock moves on, so the next attempt is the first that can succeed.
 */
const whileRefused =
  (path: string, minutes: number): Circumstances =>
  async (choose, { scene, later }) => {
    await scene.standIn.fault({ path, status: 503 });
    await choose();
    await scene.standIn.clearFaults();
    later(minutes);
  };

test.each<[string, Circumstances]>([
  ['an agent has started elsewhere since', (choose) => choose()],
  ['a pass elsewhere comes first', (choose, { coordinator }) => Promise.all([coordinator.syncNow(), choose()])],
  ['Vextal is out of reach just then', whileRefused('/feryl', 5)],
  [
    'private mode is on just then',
    async (choose, { account, later }) => {
      account.paused = 'private';
      await choose();
      account.paused = undefined;
      later(15);
    },
  ],
  [
    'another computer is uploading, also at the next regular pass',
    async (choose, { scene, coordinator, later }) => {
      await scene.standIn.fault({ path: '/feryl/lease', status: 409 });
      await choose();
      // The first regular pass is refused as well. The preview waits until it is over; if the
      // fault were cleared sooner, this pass might already get the lease and the case would not
      // test a second refusal.
      later(15);
      await coordinator.previewHost('windsurf');
      await scene.standIn.clearFaults();
      later(15);
    },
  ],
  ['an outage begins during its pass', whileRefused('/documents/*/status', 15)],
  [
    'the person forgets something else right away',
    (choose, { coordinator }) => Promise.all([choose(), coordinator.forget({ items: [] })]),
  ],
])('a memory that is left out goes from both checkouts that have it, though %s', async (_, circumstances) => {
  const given = await setUpTwoCheckouts({ 'leaving.md': fact(1) });
  const { scene, coordinator, seen, whoTell } = given;
  const { ferylRoot, lastReport } = await coordinator.getView();
  expect([ferylRoot, await scene.liveTexts()]).toEqual([seen, [fact(1)]]);

  await circumstances(() => coordinator.setItemPick(lastReport!.notes[0]!.item_keys, 'exclude'), given);
  // Polled, because the pass that carries out the choice may end only after the circumstances have
  // returned.
  await expect.poll(() => scene.liveTexts()).toEqual([]);
  await expect.poll(() => whoTell(fact(1))).toEqual([]);
});

test('who forgets a memory, or tries to in private mode, keeps its list until an agent starts elsewhere', async () => {
  const { computer, coordinator, account, seen, whoTell } = await setUpTwoCheckouts({
    'a.md': fact(1),
    'b.md': fact(2),
  });
  // The titles are sorted so that the order of the notes in the report doesn't matter.
  const shown = async () => {
    const { ferylRoot, running, lastReport } = await coordinator.getView();
    return { ferylRoot, running, titles: lastReport?.notes.map(({ title }) => title).sort() };
  };
  const { key } = (await coordinator.getView()).lastReport!.notes.find(({ title }) => title === 'a')!;
  account.paused = 'private';
  // The refused attempt must leave everything as it was: the same checkout on the screen, nothing
  // running and both titles in the list.
  await expect(coordinator.forget({ key })).rejects.toThrow(memoryFailures.paused);
  await coordinator.previewHost('windsurf');
  expect(await shown()).toEqual({ ferylRoot: seen, running: false, titles: ['a', 'b'] });

  account.paused = undefined;
  await coordinator.forget({ key });
  // The pass where the latest agent works has just begun, and no report will tell the screen of its end.
  expect(await shown()).toEqual({ ferylRoot: seen, running: false, titles: ['b'] });
  await coordinator.previewHost('windsurf');
  expect(whoTell(fact(1))).toEqual([]);
  expect(await shown()).toEqual({ ferylRoot: seen, running: false, titles: ['b'] });

  // Not awaited yet: the agent starts in a third checkout while the choice is still under way. The
  // view must end up there and not return to the checkout of the choice.
  const choosing = coordinator.setKindsEnabled({ skills: false });
  computer.ferylRoot = join(computer.home, 'shop-3');
  mkdirSync(computer.ferylRoot);
  coordinator.noteCheckout(computer.ferylRoot);
  await choosing;
  await coordinator.previewHost('windsurf');
  expect(await shown()).toMatchObject({ ferylRoot: computer.ferylRoot });
});

test.each(['private', new Error('no answer')] as const)(
  'while sync is paused (%s) a checkout is looked at once, and the first session afterwards brings it in step',
  async (paused) => {
    const { scene, computer, coordinator, account, reports } = await setUp();
    const sessions = async () => {
      const before = reports.length;
      for (let count = 0; count < 3; count++) {
        coordinator.noteCheckout(computer.ferylRoot);
        await coordinator.previewHost('windsurf');
      }
      return reports.length - before;
    };
    coordinator.start();
    account.paused = paused;
    // Awaited before the counting starts, so the look that this choice brings about is not among
    // the reports counted below. The note comes after it, and stays unsent as long as the pause
    // lasts.
    await coordinator.setKindsEnabled({ skills: false });
    computer.remember('one', fact(1));
    expect(await sessions()).toBe(0);
    account.paused = undefined;
    // Three sessions, but one report: the first brings the checkout in step and the other two find
    // nothing to do.
    expect(await sessions()).toBe(1);
    expect(await scene.liveTexts()).toEqual([fact(1)]);
  },
);

test('why "Sync now" could not run is known until a pass has, not just until one has looked', async () => {
  const { computer, coordinator } = await setUp();
  const lock = await acquireMemorySyncLock(computer.ferylRoot);
  // The pass fails on the lock while a mere look goes through beside it. The look must not wipe
  // out the reason that the person is waiting to read.
  const [report] = await Promise.all([coordinator.syncNow(), coordinator.refresh()]);
  expect([report, (await coordinator.getView()).failure]).toEqual([null, memoryFailures.busy]);
  await lock.release();
  await coordinator.syncNow();
  expect((await coordinator.getView()).failure).toBeUndefined();
});

test('in private mode a pass only looks, and nothing of the user’s is saved', async () => {
  const { scene, computer, coordinator, account } = await setUp();
  computer.remember('one', fact(1));
  account.paused = 'private';
  // Drops the requests made so far, so that the check at the end covers only what happens in
  // private mode.
  await scene.standIn.clearRequests();
  const report = await coordinator.syncNow();
  // `[{}]` asks for exactly one note, whatever it holds: the note is listed although it isn't
  // uploaded.
  expect(report).toMatchObject({ dryRun: true, blocked: 'private_mode', notes: [{}] });
  expect(coordinator.traySummary()).toBe('Vextal Feryl · nothing uploaded in private or read-only mode');
  await expect(coordinator.forget({ key: report!.notes[0]!.key })).rejects.toThrow(memoryFailures.paused);
  await expect(coordinator.addNote({ title: 'A', body: 'B' })).rejects.toThrow(memoryFailures.paused);
  await expect(coordinator.importCursorExport('/export.md')).rejects.toThrow(memoryFailures.paused);
  // Requests that read are allowed; a single one of another method would mean that something was
  // changed at the service.
  expect((await scene.standIn.requests()).filter(({ method }) => method !== 'GET')).toEqual([]);
});

test('while it cannot be learned whether private mode is on, a pass only looks, says so and is tried again', async () => {
  const { scene, computer, coordinator, account, reports } = await setUp();
  computer.remember('one', fact(1));
  account.paused = new Error('no answer');
  const pass = takeTheClock();
  coordinator.start();
  // The match is for exactly one report. The retry five minutes later then has to upload the note
  // without any new change to the files.
  await expect.poll(() => reports).toMatchObject([{ dryRun: true, blocked: 'status_unavailable' }]);
  account.paused = undefined;
  pass(5);
  await expect.poll(() => scene.liveTexts()).toEqual([fact(1)]);
});

test('an imported memory that is asked about is uploaded after a yes', async () => {
  const { scene, computer, coordinator } = await setUp();
  // Writes the same export file anew each time, so the two imports differ in nothing but the
  // month.
  const importOf = (month: string) => {
    computer.write('export.md', `- Maria told us in confidence that she leaves in ${month}\n`);
    return coordinator.importCursorExport(join(computer.home, 'export.md'));
  };
  await coordinator.forget({ key: (await importOf('March'))!.notes[0]!.key });
  // The March text was forgotten, so its April wording is neither uploaded nor silently dropped
  // but comes back as a question.
  const [suggestion] = (await importOf('April'))!.suggestions;
  expect(suggestion).toMatchObject({ reason: 'suppressed_changed' });
  await coordinator.resolveSuggestion({ action: 'include_again', suggestion: suggestion! });
  expect(await scene.liveTexts()).toEqual([expect.stringContaining('April')]);
});

test('imported memories wait for a pass that can upload, but for one that is forgotten before', async () => {
  const { scene, computer, coordinator, account } = await setUp();
  computer.write('export.md', `- ${fact(1)}\n- ${fact(2)}\n`);
  // Another computer is uploading just now.
  await scene.standIn.fault({ path: '/feryl/lease', status: 409 });
  const report = await coordinator.importCursorExport(join(computer.home, 'export.md'));
  expect(outcomes(report!.notes)).toEqual(['waiting lease_held', 'waiting lease_held']);
  // Forgotten while both still wait, so this one must not go up with the other later.
  await coordinator.forget({ key: report!.notes.find(({ title }) => title === fact(1))!.key });
  await scene.standIn.fault({ path: '/feryl', status: 503 });
  // A pass that fails in an outage must not use up the waiting memories.
  expect((await coordinator.syncNow())?.mode).toBe('unknown');

  await scene.standIn.clearFaults();
  account.projectId = 'of-another-account';
  await coordinator.syncNow();
  // A pass for another project uploads none of them, and must not discard them either: back in the
  // first project the remaining one is sent.
  expect(await scene.liveTexts()).toEqual([]);
  account.projectId = computer.projectId;
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(2)]);
  // One more pass changes nothing, so the memory was not left waiting after its upload.
  expect(await scene.changesDuring(() => coordinator.syncNow())).toEqual([]);
});

test('choices made at once take effect in their order, past one that fails', async () => {
  const { scene, computer, coordinator } = await setUp();
  const [one, two] = [computer.remember('für eins', fact(1)), computer.remember('two', fact(2))];
  // All five are called without waiting for one another, and the second is bound to fail, hence
  // `allSettled`. Within this test the name hides the imported `outcomes`.
  const outcomes = await Promise.allSettled([
    coordinator.setItemPick([one, two], 'exclude'),
    coordinator.setItemPick('', 'include'),
    coordinator.setItemPick(two, null),
    coordinator.setKindsEnabled({ skills: false }),
    coordinator.setAgentsMdDelivery(false),
  ]);
  expect(outcomes.map(({ status }) => status === 'fulfilled')).toEqual([true, false, true, true, true]);
  // The third choice takes back what the first did to `two`. In the opposite order `two` would be
  // left out as well and nothing would be live.
  expect(await scene.liveTexts()).toEqual([fact(2)]);
  expect((await coordinator.getView()).prefs).toMatchObject({
    items: { [one]: 'exclude' },
    plansEnabled: true,
    skillsEnabled: false,
    agentsMd: false,
    agentsMdPrompt: 'answered',
  });
});

type Press = (on: MemorySyncCoordinator, other: { itemKey: string; key: string }) => Promise<unknown>;

// The number is how many of the three memories reach the service: 1 if only the one being sent
// gets through, 2 if one is taken out in time, 3 if nothing is held back.
test.each<[string, Press, number]>([
  ['a quit leaves the rest for the next start', (on) => on.stop(), 1],
  ['a quit right after a choice does so too', (on) => Promise.all([on.setAgentsMdDelivery(false), on.stop()]), 1],
  ['another memory can still be left out', (on, { itemKey }) => on.setItemPick(itemKey, 'exclude'), 2],
  ['another can still be kept from the others', (on, { key }) => on.forget({ key, reason: 'stop_sharing' }), 2],
  ['a choice that fails keeps back nothing', (on) => on.setItemPick('', null).catch(() => on.previewHost('codex')), 3],
  ['a preview disturbs nothing', (on) => on.previewHost('codex'), 3],
])('while the first of three memories is sent and a pass waits, %s', async (_, press, expected) => {
  const { scene, computer, coordinator } = await setUp();
  const itemKeys = new Map(
    [1, 2, 3].map((number) => [fact(number), computer.remember(`note-${number}`, fact(number))]),
  );
  const { notes } = (await coordinator.refresh())!;
  // Taken before the spy replaces it, so the intercepted call can still send its document.
  const write = computer.api.ferylWriteDocument;
  const pressed = Promise.withResolvers<unknown>();
  let other = '';
  // Steps in at the first write only; later ones go the usual way. At that moment one memory is on
  // its way and two are still to come.
  vi.spyOn(computer.api, 'ferylWriteDocument').mockImplementationOnce((document) => {
    // Finds a memory that is not in the document being sent. The test thus needn't know in which
    // order they go.
    const [text, itemKey] = [...itemKeys].find(([one]) => !JSON.stringify(document).includes(one))!;
    other = text;
    const { key } = notes.find(({ item_keys }) => item_keys.includes(itemKey))!;
    // Started but not awaited: the action may have to wait for the pass, and the pass waits for
    // this write, so awaiting it here could block both. Its outcome is awaited further down
    // through `pressed`.
    pressed.resolve(press(coordinator, { itemKey, key }));
    return write(document);
  });
  // The first call sends the memories and the second is the pass that waits behind it.
  await Promise.all([coordinator.syncNow(), coordinator.syncNow(), pressed.promise]);
  const sent = (await scene.documents()).map(({ body }) => body.trim());
  expect([sent.length, sent.includes(other)]).toEqual([expected, expected === 3]);
  // The stored state must count the same documents as the service, or the next start would not
  // know what is left to send.
  expect(Object.keys((await computer.state()).docs.memory)).toHaveLength(expected);
});

test('a note added after the state was damaged does not end the wait for "Sync now"', async () => {
  const { scene, computer, coordinator, reports } = await setUp();
  computer.remember('one', fact(1));
  // JSON that breaks off in the middle, so the state can't be read.
  writeFileSync(join(computer.ferylRoot, '.vextal', 'feryl-agents.json'), '{"schemaVer');
  await coordinator.setKindsEnabled({ skills: false });
  await coordinator.addNote({ title: 'Mine', body: 'By hand.' });
  // One report for the choice and one for the added note, and both are blocked: neither may pass
  // for the person's own request to sync.
  await expect.poll(() => reports.map(({ blocked }) => blocked)).toEqual(['state_damaged', 'state_damaged']);
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toContain(fact(1));
});

test('choices made at once bring about no pass but their own', async () => {
  const { computer, coordinator, reports } = await setUp();
  const keys = [computer.remember('one', fact(1)), computer.remember('two', fact(2))];
  const later = takeTheClock();
  coordinator.start();
  // Lets the pass of the start finish, so that its report doesn't fall into the count below.
  await coordinator.previewHost('windsurf');
  await Promise.all(keys.map((key) => coordinator.setItemPick(key, 'exclude')));
  const before = reports.length;
  // Six minutes are more than the two quiet minutes after a change and the five before a retry, so
  // a pass left over from the choices would have come due.
  later(6);
  await coordinator.previewHost('windsurf');
  expect(reports.length - before).toBe(0);
});
