import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type RealtimeChannel, RealtimeClient } from '@tarrowind/platform/realtime/realtime-client.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { type Notice, Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { tellServiceTime } from '@tarrowind/shared/testing/tell-service-time.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { boundWorkspace } from '../contracts/testing/bound-workspace.ts';
import { editPlan, planPath, planText, seedPlan, sentEdits } from '../plans/testing/plan-files.ts';
import { readDaemonState } from '../state/daemon-state.ts';
import { RealtimeSubscriptions } from './realtime-subscriptions.ts';
import { SyncEngine } from './sync-engine.ts';
import type { SyncedWorkspaces } from './sync-groups.ts';
import { emptyPassResult } from './sync-pass.ts';

const MINUTE = 60_000;

/**
 * Gives an engine that is not started. Its notices land in the array passed in, which a test can
 * read at any later time.
 */
function newSync(list: SyncedWorkspaces['list'] = () => [], log = recordingLogger(), notices: Notice[] = []) {
  return new SyncEngine(log, { list, syncGroups: () => [] }, new Notifier(log, (notice) => void notices.push(notice)));
}

/** A started sync for a user without workspaces, whose one group is the signed-in account's. */
async function startSync({ feed = false, list }: { feed?: boolean; list?: SyncedWorkspaces['list'] } = {}) {
  const standIn = await startStandIn();
  // A day, set before the token is issued, so that it still holds when a test moves the date on by
  // six hours and a minute.
  await standIn.switches({ tokenLifetimeSeconds: 86_400 });
  const { token } = await standIn.signIn();
  // Without a count the fault lasts until clearFaults. The engine then stays without a feed, and
  // no realtime event adds passes to those the test asks for.
  if (!feed) await standIn.fault({ path: '/realtime/config', status: 403 });
  const log = recordingLogger();
  const notices: Notice[] = [];
  const sync = newSync(list, log, notices);
  sync.start();
  onTestFinished(() => sync.stop());
  return {
    standIn,
    log,
    notices,
    sync,
    signIn: () => sync.onTokenChanged(token.access_token),
    // Gives the reason of each logged pass in order; lines about something else yield an empty
    // list, which flatMap drops.
    reasons: () => log.lines.flatMap((line) => /sync pass \((.*?)\)/.exec(line)?.[1] ?? []),
  };
}

/** Both clocks go on, and a reply has told so. */
function pass(minutes: number) {
  // Counts from the faked date of now, so calls add up: 359 and then 2 minutes make 361, just past
  // six hours. A negative number sets the clock back.
  vi.setSystemTime(Date.now() + minutes * MINUTE);
  tellServiceTime();
}

test('signed out, a pass does nothing', async () => {
  const { standIn, sync } = await startSync();
  expect(await sync.syncNow('tray')).toEqual({ pulled: [], unchanged: [], pushed: [], failed: [], took_ms: 0 });
  expect(sync.status()).toEqual({ mode: 'off', last_delta_at: null, last_full_at: null, last_push_at: null });
  // Neither the state file nor a request may exist: without a token the call ends before it
  // touches the disk or the service.
  expect([existsSync(userConfigPath('daemon-state.json')), await standIn.requests()]).toEqual([false, []]);
});

test('pulls are full at first and after six hours, and a failed one moves no cursor', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { standIn, sync, log, signIn } = await startSync();
  const first = Date.now();
  signIn();
  await sync.syncNow('first');
  pass(359);
  // Fails the listing once, so the next pass shows which cursor was left behind.
  await standIn.fault({ path: '/plans', status: 403, times: 1 });
  expect((await sync.syncNow('failing')).failed).toEqual([expect.stringMatching(`^pull ${demo.accountId}.*403`)]);
  expect(log.lines).toContainEqual(expect.stringMatching(`^warn pull ${demo.accountId}.*403`));
  await sync.syncNow('delta');
  pass(2);
  await sync.syncNow('full');
  const since = (await standIn.requests({ path: '/plans' })).map(({ query }) => query.updated_after);
  // In order: the first pull is full, the failing one asks from a cursor, the next asks from that
  // same cursor, and the one at 361 minutes is full again. The delta two minutes earlier
  // succeeded, so the six hours count from the last full pull, not from the last pull.
  expect(since).toEqual([undefined, expect.any(String), since[1], undefined]);
  // The cursor lies five minutes before the pull that set it: a first pull at 12:00 makes the next
  // one ask for changes since 11:55.
  expect(Math.abs(Date.parse(since[1]!) + 5 * MINUTE - first)).toBeLessThan(2000);
});

test("an edit never replaces a colleague's newer text, though that was listed minutes after its date", async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { standIn, sync, signIn } = await startSync();
  const plan = await seedPlan(standIn);
  signIn();
  await sync.syncNow('first');
  // Dated before the first pull but inside the five minutes that a cursor reaches back. With a
  // pull at 12:00 the date is about 11:56 and the cursor 11:55, so the second pass still lists it;
  // a cursor at 12:00 would miss it.
  const updated_at = new Date(Date.now() - 4 * MINUTE).toISOString();
  await standIn.update('documents', plan.id, { body: 'Their step', version_number: 2, updated_at });
  editPlan(plan);
  await sync.syncNow('second');
  expect(await standIn.read('documents', { id: plan.id })).toMatchObject([{ body: 'Their step' }]);
  expect(planText(plan)).toContain('Their step');
});

test('the person is told once a day of each plan that has replaced an edit, and where that edit is', async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { standIn, sync, notices, signIn } = await startSync();
  const plans = [await seedPlan(standIn, { title: 'Refunds' }), await seedPlan(standIn, { title: 'Returns' })];
  signIn();
  await sync.syncNow('first');
  // Two rounds for two plans replace four edits, yet only two notices are expected below, one for
  // each plan, as both rounds fall on the same day.
  for (const version_number of [2, 3]) {
    for (const plan of plans) {
      editPlan(plan, '- [x] My own step');
      await standIn.update('documents', plan.id, { body: `Their step ${version_number}`, version_number });
    }
    await sync.syncNow('again');
  }
  expect(notices).toMatchObject(plans.map(({ title }) => ({ body: expect.stringContaining(`“${title}”`) })));
  for (const { body } of notices) {
    // The notice gives the path of the kept copy with a tilde for the home folder, which has to be
    // put back before the file can be read.
    const [file = ''] = /~\S+unsent-\w+/.exec(body) ?? [];
    expect(readFileSync(file.replace('~', homedir()), 'utf8')).toContain('- [x] My own step');
  }
});

test('an edit of a plan without a project waits for its owner while somebody else is signed in', async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { standIn, sync, notices, signIn } = await startSync();
  const { id: default_account_id } = await standIn.seed('accounts', { name: 'Kim' });
  const kim = await standIn.seed('users', { email: 'kim@home.example', default_account_id });
  // Comes last, since the account must exist before the user can name it, and the user's id must
  // be known before the account can list its owner.
  await standIn.update('accounts', default_account_id, { members: { [kim.id]: 'owner' } });
  const plan = await seedPlan(standIn);
  signIn();
  await sync.syncNow('first');
  await standIn.signIn({ userId: kim.id });
  await sync.syncNow('full');
  editPlan(plan);
  // The edit is neither pushed as Kim nor given up: the file keeps it, and the pass after the
  // owner's return sends it.
  expect(await sync.syncNow('edited')).toMatchObject({ pushed: [] });
  await standIn.signIn();
  await sync.syncNow('back');
  expect(await standIn.read('documents', { id: plan.id })).toMatchObject([{ body: 'First step\nMy own step' }]);
  expect(notices).toEqual([]);
});

test('a plan that cannot be pushed is told once, also when another account has a pass in between', async () => {
  process.env.VEXTAL_PLAN_SETTLE_MS = '0';
  const { standIn, sync, log, signIn } = await startSync();
  const plan = await seedPlan(standIn);
  signIn();
  await sync.syncNow('first');
  // Written as Latin-1, each ü is the single byte FC, which is not valid UTF-8, so the file cannot
  // be read as text without loss.
  writeFileSync(planPath(plan), `${planText(plan)}Für Küchen`, 'latin1');
  // The pass limited to another account does not look at this plan, and must not make the engine
  // forget that the warning was given.
  for (const limits of [{}, { accountId: 'another' }, {}]) await sync.syncNow('test', limits);
  const told = `warn push ${demo.accountId.slice(0, 8)}: ${basename(planPath(plan))}`;
  expect(log.lines.filter((line) => line.startsWith(told))).toHaveLength(1);
});

test('a cursor that proves to lie ahead makes the next pull full', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { standIn, sync, signIn } = await startSync();
  signIn();
  // Puts the clock at 0, 60 and then 30 minutes. The second pull leaves a cursor at about 55,
  // which lies ahead of the third pass at 30; asking from there would miss changes, so that pull
  // is full.
  for (const minutes of [0, 60, -30]) {
    pass(minutes);
    await sync.syncNow('test');
  }
  const listings = await standIn.requests({ path: '/plans' });
  expect(listings.map(({ query }) => query.updated_after)).toEqual([undefined, expect.any(String), undefined]);
});

describe('a plan file whose entry in the sync state is lost', () => {
  const statePath = () => userConfigPath('state.json');
  const loseState = () => writeFileSync(statePath(), 'garbage');

  async function withPulledPlan() {
    process.env.VEXTAL_PLAN_SETTLE_MS = '0';
    const started = await startSync();
    const plan = await seedPlan(started.standIn);
    started.signIn();
    await started.sync.syncNow('first');
    // A kept copy has the name of its plan file with .unsent- and more after it. The pattern says
    // which names to leave out, so the plan files themselves are not among the results.
    const unsentCopies = () => Object.values(readFiles(dirname(planPath(plan)), /\.md$/));
    return { ...started, plan, unsentCopies };
  }

  test.each([{}, { title: 'Renamed' }])("never replaces a colleague's text, and is kept aside (%j)", async (change) => {
    const { standIn, sync, plan, unsentCopies } = await withPulledPlan();
    const ours = planText(plan);
    loseState();
    await standIn.update('documents', plan.id, { body: 'Their step', ...change });
    // The pass right after the loss cannot learn what the service holds. It must not push the file
    // then, since nothing here tells whether its text is newer.
    await standIn.fault({ method: 'GET', path: '/plans', status: 500 });
    expect(await sync.syncNow('failing')).toMatchObject({ pushed: [], failed: { length: 1 } });
    await standIn.clearFaults();
    await sync.syncNow('mended');
    expect(await sentEdits(standIn)).toEqual([]);
    expect(planText(plan)).toContain('Their step');
    // Nobody edited the file, but without its entry it cannot be told from an edit, so its old
    // text is kept when the service's text replaces it.
    expect(unsentCopies()).toEqual([ours]);
  });

  test.each([7, { id: 1 }, null, ''])('or names the document %j is synced again after one pass', async (id) => {
    const { standIn, sync, plan, unsentCopies } = await withPulledPlan();
    // Twice, since the second loss must not pass for the one that is dealt with.
    for (let loss = 0; loss < 2; loss++) {
      // The quotes are replaced along with the id, so a number, an object or null can stand where
      // the text was.
      writeFileSync(statePath(), readFileSync(statePath(), 'utf8').replace(`"${plan.id}"`, JSON.stringify(id)));
      expect(await sync.syncNow('mending')).toMatchObject({ pulled: { length: 1 }, pushed: [], failed: [] });
    }
    editPlan(plan);
    await sync.syncNow('edited');
    expect(await standIn.read('documents', { id: plan.id })).toMatchObject([{ body: 'First step\nMy own step' }]);
    // Unlike in the test above, the service's text had not changed, so the pull replaced nothing
    // that was worth a copy.
    expect(unsentCopies()).toEqual([]);
  });

  test('costs one full pull, not one in every pass, when its plan is gone', async () => {
    const { standIn, sync, plan } = await withPulledPlan();
    await standIn.remove('documents', plan.id);
    loseState();
    for (const reason of ['full', 'delta']) await sync.syncNow(reason);
    const listings = await standIn.requests({ path: '/plans' });
    // The first listing belongs to the setup and the second is the full pull that the loss costs.
    // The file still lies there without an entry, but the third pull goes by the cursor again.
    expect(listings.map(({ query }) => query.updated_after)).toEqual([undefined, undefined, expect.any(String)]);
  });
});

test('a feed that was out of reach at the sign-in comes with the next poll, and anew after a sleep', async () => {
  // Only intervals are faked: the poll comes when the test says so, while requests and the polling
  // checks go on in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { standIn, sync, log, signIn, reasons } = await startSync();
  signIn();
  // Waits until the first try has failed. Clearing the fault earlier could let that try succeed,
  // and the poll would have nothing to mend.
  await expect.poll(() => log.lines.join()).toContain('polling only');
  await standIn.clearFaults();
  vi.advanceTimersByTime(MINUTE);
  await expect.poll(() => sync.status().mode).toBe('realtime');

  await expect.poll(reasons).toContain('realtime-event');
  // A call made during a pass joins it and logs no reason of its own. Once this one has ended, the
  // wake can start a pass under its own name.
  await sync.syncNow('to be idle');
  sync.onWake();
  await expect.poll(reasons).toContain('wake');
  // Two tables over two connections, the one that the poll brought and the one after the wake.
  await expect.poll(() => log.lines.filter((line) => line.includes('realtime: subscribed'))).toHaveLength(4);
});

test('a first pass of hundreds of plans serves all who ask, and the next one gets what changed meanwhile', async () => {
  const { standIn, sync, signIn, reasons } = await startSync();
  const rows = Array.from({ length: 300 }, (_, n) => ({ kind: 'plan' as const, title: `Plan ${n}`, body: 'Text' }));
  const [first] = await standIn.seedMany('documents', rows);
  signIn();
  const pass = sync.syncNow('first');
  // Requests for single plans show that the listing is over, so a change from here on is left to
  // the next pass.
  await expect.poll(async () => (await standIn.requests({ path: '/plans/*' })).length).toBeGreaterThan(1);
  await standIn.update('documents', first!.id, { body: 'Changed during the pass' });
  // The very same result object: the second caller shares the running pass and starts none, which
  // is why its reason is missing from the list at the end.
  expect(await sync.syncNow('joining')).toBe(await pass);
  expect(await pass).toMatchObject({ pulled: { length: 300 }, pushed: [], failed: [] });

  // The cursor reaches back before the first pass, yet plans whose text is already here do not
  // count as pulled.
  expect(await sync.syncNow('next')).toMatchObject({ pulled: { length: 1 }, pushed: [], failed: [] });
  expect(planText(first!)).toContain('Changed during the pass');
  expect(reasons()).toEqual(['first', 'next']);
});

test.each([
  ['poll', 'polling', 1],
  ['backstop', 'realtime', 5],
] as const)('at rest, a "%s" pass comes in mode %s after %d min', async (reason, mode, minutes) => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  // Stands in for the feed's state, so that the mode is fixed without any channel.
  vi.spyOn(RealtimeSubscriptions.prototype, 'mode').mockReturnValue(mode);
  const { sync, signIn } = await startSync();
  signIn();
  await sync.syncNow('first');
  // Set after the first pass, so that only calls made by the timer are counted.
  const syncNow = vi.spyOn(sync, 'syncNow');
  // Stops one millisecond short. In the realtime case this also shows that the first four minutes
  // bring no pass.
  vi.advanceTimersByTime(minutes * MINUTE - 1);
  expect(syncNow).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(syncNow.mock.calls).toEqual([[reason]]);
});

test('a contract goes out within half a minute, without a pass', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const record = boundWorkspace({ 'CONTRACT.md': 'Rules' });
  const { sync, signIn, reasons } = await startSync({ list: () => [record] });
  signIn();
  // Half of the minute after which a poll would come, so no pass can have sent the contract.
  vi.advanceTimersByTime(30_000);
  await expect.poll(() => sync.status().last_push_at).not.toBeNull();
  expect(reasons()).toEqual([]);
});

test('a burst of changes makes one pass, for their account', async () => {
  const { standIn, sync, signIn } = await startSync({ feed: true });
  signIn();
  // Joining the feed brings a pass of its own. Waiting for its pull keeps that pass out of the
  // calls counted from here on.
  await expect.poll(() => sync.status()).toMatchObject({ mode: 'realtime', last_delta_at: expect.any(String) });
  const syncNow = vi.spyOn(sync, 'syncNow');
  await standIn.seedMany('documents', Array(10).fill({ kind: 'memory', title: 'A', body: 'B' }));
  await expect.poll(() => syncNow.mock.calls).toEqual([['realtime-event', { accountId: demo.accountId }]]);
});

test('the first changes of a busy team arrive at once, later ones within half a minute, until it has been quiet', async () => {
  // Each method returns the channel itself, so the calls can be chained, and nothing is ever
  // joined: the test alone decides when a change is told.
  const channel: RealtimeChannel = { onChange: () => channel, onSystem: () => channel, subscribe: () => channel };
  vi.spyOn(RealtimeClient.prototype, 'channel').mockReturnValue(channel);
  const heard = vi.spyOn(channel, 'onChange');
  const { sync, signIn } = await startSync({ feed: true });
  signIn();
  await expect.poll(() => heard).toHaveBeenCalledTimes(2);
  // The second argument of onChange is the listener. Either table's would do, as both report the
  // same account.
  const [, tellChange] = heard.mock.lastCall!;

  // All timers are faked only now, since the sign-in and the fetch of the feed's address need real
  // time.
  vi.useFakeTimers();
  const syncNow = vi.spyOn(sync, 'syncNow');
  /** Gives the second of each pass. */
  function passesDuring(changes: number, everySeconds = 5): number[] {
    const passes: number[] = [];
    const start = Date.now();
    // The pass is over at once and asks nothing of the service, so the times show the engine's
    // waiting alone.
    syncNow.mockImplementation(async () => {
      passes.push((Date.now() - start) / 1000);
      return emptyPassResult();
    });
    for (let told = 0; told < changes; told++) {
      tellChange({ type: 'INSERT' });
      // Time goes on after each change, so change n comes at n times everySeconds, and the run
      // ends one whole pause after the last one.
      vi.advanceTimersByTime(everySeconds * 1000);
    }
    return passes;
  }
  // The changes at 0, 5, 10 and 15 s each get a pass half a second later. By then the least
  // distance between passes has outgrown the five seconds between changes: it is 8 s, then 16,
  // then 30 and no more. The next pass would be due at 129.5 s, after the run's 120.
  expect(passesDuring(24)).toEqual([0.5, 5.5, 10.5, 15.5, 23.5, 39.5, 69.5, 99.5]);
  // The pass still due falls into this minute and is noted in the list already compared. The quiet
  // after it brings back the short waits.
  vi.advanceTimersByTime(MINUTE);
  expect(passesDuring(2)).toEqual([0.5, 5.5]);

  vi.advanceTimersByTime(MINUTE);
  // With 0.4 s between changes the half second of quiet never comes, so the wait is ended after
  // some thirty seconds. The first pass comes half a second after the change at 29.6 s, the second
  // half a second after the one at 60 s.
  expect(passesDuring(160, 0.4), 'without a pause').toEqual([30.1, 60.5]);
  vi.advanceTimersByTime(MINUTE);
  // Changes 40 s apart lie further from each other than the longest distance, so they do not
  // lengthen the waits, as the line below shows.
  expect(passesDuring(10, 40), 'now and then').toHaveLength(10);
  expect(passesDuring(2)).toEqual([0.5, 5.5]);
});

describe('stopping', () => {
  // Leaves one plan with an edit that is too fresh for a pass to push and one plan without an
  // edit. What becomes of the edit is then up to stop.
  async function withSettlingEdit() {
    const started = await startSync();
    const [untouched, plan] = [await seedPlan(started.standIn), await seedPlan(started.standIn)];
    started.signIn();
    await started.sync.syncNow('first');
    editPlan(plan);
    expect((await started.sync.syncNow('too early')).pushed).toEqual([]);
    return { ...started, untouched, plan };
  }

  test("pushes the user's settling edit, which the watcher told from the sync's own writes", async () => {
    const { standIn, sync, log, plan, untouched } = await withSettlingEdit();
    // Makes the next pull write a file here, which the watcher sees just as it sees the user's
    // edit; only the edit may be reported.
    await standIn.update('documents', untouched.id, { body: 'Pulled again' });
    await sync.syncNow('own write');
    const report = `info local plan edits detected: ${basename(planPath(plan))}`;
    await expect.poll(() => log.lines.filter((line) => line.includes('edits detected'))).toEqual([report]);
    await sync.stop();
    expect(await sentEdits(standIn)).toEqual([{ account: demo.accountId, plan: plan.id }]);
  });

  test('keeps that edit here when the plan was changed elsewhere since the last pull, and says so', async () => {
    const { standIn, sync, notices, plan } = await withSettlingEdit();
    await standIn.update('documents', plan.id, { body: 'Their step', version_number: 2 });
    await sync.stop();
    expect([await sentEdits(standIn), notices.length]).toEqual([[], 1]);
    // The service's text takes the plan's place, while the one notice counted above tells of the
    // edit.
    expect(planText(plan)).toMatch(/\nTheir step\n$/);
  });

  test('cuts a slow pull short to get to the edit', async () => {
    const { standIn, sync, plan } = await withSettlingEdit();
    const slow = await seedPlan(standIn);
    await standIn.fault({ path: `/plans/${slow.id}`, delayMs: MINUTE });
    const pass = sync.syncNow('slow');
    // Stops only when the pull hangs on the slow plan. An earlier stop would not show that a
    // request under way is given up.
    await expect.poll(() => standIn.requests({ path: `/plans/${slow.id}` })).toHaveLength(1);
    await sync.stop();
    expect(await sentEdits(standIn)).toMatchObject([{ plan: plan.id }]);
    // A pull that the stop has cut short is not reported as a failure.
    expect((await pass).failed).toEqual([]);
  });

  test('waits for the plan that a pull writes just then and for one with an edit, but for no other', async () => {
    const { standIn, sync, log, untouched, plan } = await withSettlingEdit();
    for (const { id } of [untouched, plan]) await standIn.update('documents', id, { body: 'Their step' });
    const [later, cursors] = [await seedPlan(standIn), await readDaemonState()];
    let stopped: Promise<void> | undefined;
    watchEffects(({ kind, path }) => {
      // The rename puts the pulled text in its place, so the stop comes in the middle of that
      // write. The promise is kept for the test to await, as the callback cannot wait for it.
      if (kind === 'rename' && path === planPath(untouched)) stopped = sync.stop();
    });
    await sync.syncNow('cut short');
    await stopped;
    expect([planText(untouched), planText(plan)]).toEqual(Array(2).fill(expect.stringMatching(/\nTheir step\n$/)));
    expect(log.lines).toContainEqual(expect.stringContaining(`is in ${planPath(plan)}.unsent-`));
    expect(await sentEdits(standIn)).toEqual([]);
    // The next start asks for it again.
    expect([existsSync(planPath(later)), await readDaemonState()]).toEqual([false, cursors]);
  });

  test('pushes an edit that the watcher has seen but not reported yet', async () => {
    const { standIn, sync, signIn } = await startSync();
    const plan = await seedPlan(standIn);
    signIn();
    await sync.syncNow('first');
    editPlan(plan);
    // A round trip, in which the file system's event arrives.
    await standIn.requests();
    // The edit is still settling, so no pass would push it yet; the stop alone sends it.
    await sync.stop();
    expect(await sentEdits(standIn)).toMatchObject([{ plan: plan.id }]);
  });

  test('pushes the edit that the pass it cuts short had yet to get to', async () => {
    const earlier = await startSync();
    const { standIn } = earlier;
    const plan = await seedPlan(standIn);
    earlier.signIn();
    await earlier.sync.syncNow('first');
    // Stopped before the edit is made, so no watcher sees it. The second engine is not started
    // either and has to find the edit by comparing the files.
    await earlier.sync.stop();
    editPlan(plan);

    const sync = newSync();
    sync.onTokenChanged('token');
    // Not awaited, so that the stop comes while the pass has only begun.
    void sync.syncNow('cut short');
    await sync.stop();
    expect(await sentEdits(standIn)).toMatchObject([{ plan: plan.id }]);
  });

  test('gives a silent service ten seconds', async () => {
    const { standIn, sync, log } = await withSettlingEdit();
    await standIn.fault({ method: 'PATCH', delayMs: MINUTE });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const stopping = sync.stop();
    // Waits by turns of the event loop, since setTimeout stands still. Time may go on only when
    // the edit has reached the service, or the limit could pass before anything was sent.
    while ((await sentEdits(standIn)).length === 0) await nextTurn();
    vi.advanceTimersByTime(10_000);
    await stopping;
    expect(log.lines.join()).not.toContain('exit flush');
  });

  test('sends nothing after a sign-out', async () => {
    const { standIn, sync } = await withSettlingEdit();
    // Comes before the stop, which would otherwise push the settling edit as in the first test of
    // this group.
    sync.onSignedOut();
    await sync.stop();
    expect(await sentEdits(standIn)).toEqual([]);
  });
});
