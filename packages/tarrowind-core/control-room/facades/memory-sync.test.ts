import { appendFileSync, globSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test, vi } from 'vitest';
import { addOrigin, checkoutAtHome } from '../../context/workspaces/testing/folders.ts';
import { callSocket } from '../../engine/testing/call-socket.ts';
import { acquireMemorySyncLock } from '../../memory/store/workspace-lock.ts';
import type { Engine } from '../engine.ts';
import { modules } from '../modules.ts';
import { startEngine } from '../testing/start-engine.ts';

/**
 * The tests enrol the first project. The second stands for a project whose folders memory sync has
 * to leave alone.
 */
const [shop, tides] = demo.projects;

/**
 * The day goes in as a single digit after a zero, so it must lie between 1 and 9, and a higher one
 * counts as used later. The changes are spread last and replace the defaults. The cast allows a
 * record with just the fields that these tests need.
 */
function seen(root: string, day: number, changes: Partial<WorkspaceRecord> = {}) {
  const last_seen_at = `2026-03-0${day}T09:00:00.000Z`;
  return { root, account_id: demo.accountId, project_id: shop.id, last_seen_at, ...changes } as WorkspaceRecord;
}

test('memory sync works in the enrolled project’s folder that was used last, also through an outage', async () => {
  vi.stubEnv('VEXTAL_FERYL_SYNC', '0');
  const standIn = await startStandIn();
  await standIn.signIn();
  const { engine } = await startEngine(modules);
  const { memorySync } = engine;
  // Without a coordinator the getter throws. Resolving the context does not need one, so the
  // folder choice below is tested with no pass getting in the way.
  expect(() => memorySync.feryl).toThrow('Vextal Feryl sync is not running.');
  const [old, current, other] = [temporaryFolder(), temporaryFolder(), temporaryFolder()];
  // Sorted by day, the deleted worktree of day 5 comes first, but its folder is missing. Days 4
  // and 3 fall out because of their account and their project. Day 2 remains and yields its
  // binding root, so the answer is `current` and not its `web` folder, which was never created.
  // Day 1 would be next.
  vi.spyOn(engine.services.workspaces.registry, 'list').mockReturnValue([
    seen(old, 1),
    seen(`${current}/web`, 2, { binding_root: current }),
    seen(other, 3, { project_id: tides.id }),
    seen(other, 4, { account_id: 'another' }),
    seen(`${old}/deleted-worktree`, 5),
  ]);
  // The folders are there already, but the account is not enrolled in any project yet.
  expect(await memorySync.resolveFerylContext()).toBeUndefined();

  await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
  const context = await memorySync.resolveFerylContext();
  // The context holds a function and no fixed level: `pausedBy` asks for the mode at each call.
  // That is why the same context answers `read_only` after the account has changed.
  expect([context?.ferylRoot, await context?.pausedBy()]).toEqual([current, undefined]);
  await standIn.update('accounts', demo.accountId, { private_until: 'infinity', private_level: 'read_only' });
  expect(await context?.pausedBy()).toBe('read_only');

  // When the status request fails, the facade falls back on the edition it knows for this account.
  // Signing out afterwards ends that too, since the account is then no longer ready.
  await standIn.fault({ path: '/feryl', status: 503 });
  expect(await memorySync.resolveFerylContext()).toMatchObject({ ferylRoot: current, projectId: shop.id });
  await engine.account.signOut();
  expect(await memorySync.resolveFerylContext()).toBeUndefined();
});

test('through an outage and a restart an account stays on Feryl, and its plans here, until the service says otherwise', async () => {
  // Only the date is faked. Timers stay real, or the polls and waits of this test would hang.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.stubEnv('VEXTAL_PLAN_SETTLE_MS', '0');
  const standIn = await startStandIn();
  await standIn.signIn();
  const fields = { kind: 'plan', status: 'draft', title: 'Salaries', body: 'Talk to Anna.', project_id: shop.id };
  const { id } = await standIn.seed('documents', fields as never);
  const planAtVextal = async () => (await standIn.read('documents', { id }))[0]?.body;
  const cwd = join(homedir(), 'shop');
  writeWorkspace(cwd);
  writeFiles(claudeMemoryFolder(homedir(), cwd), { 'refunds.md': 'Refunds are rounded once.' });
  const startAgent = () => callSocket('session.report', { cwd, host: 'claude-code' });
  /** The first may join a pass that is under way. */
  const syncPlans = async ({ services }: Engine) => {
    for (const reason of ['first', 'second']) await services.workspaces.sync.syncNow(reason);
  };
  /** An answer about the edition serves for five. */
  const sixMinutesPass = () => vi.setSystemTime(Date.now() + 6 * 60_000);

  const { engine } = await startEngine(modules);
  await startAgent();
  await engine.services.workspaces.registry.proactiveCycle();
  await syncPlans(engine);
  await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
  // The answer from before the enrolment may still be in use. Six minutes outlast its five, so the
  // service is asked again.
  sixMinutesPass();
  await engine.memorySync.feryl.syncNow();
  const [file = ''] = globSync(join(homedir(), '.claude/plans/*salaries*'));
  // From here the plan on this computer differs from the one at the service. Whether this sentence
  // turns up there tells if plans are being sent.
  appendFileSync(file, 'She gets 90,000.\n');

  // Beyond the three answers that name the mode, this syncs the plans and expects the old body at
  // the service. An engine that took the outage for the end of the enrolment would send the edited
  // plan here.
  const isOnFeryl = async (running: Engine) => {
    expect(await running.memorySync.feryl.getView()).toMatchObject({ mode: 'feryl' });
    expect(await running.nativeMemory.getNativeMemoryState()).toMatchObject({ feryl: true });
    expect(await running.nativeMemory.takeoverNativeMemory()).toMatchObject({ status: 'refused' });
    await syncPlans(running);
    expect(await planAtVextal()).toBe('Talk to Anna.');
  };
  // The last answer has to run out first. Otherwise the engine would not ask, and the fault would
  // never be met.
  sixMinutesPass();
  await standIn.fault({ path: '/feryl', status: 503 });
  await isOnFeryl(engine);
  await engine.stop();
  await standIn.clearFaults();
  // A 404 looks more like a definite answer than a 503 does, but this one carries a web page. It
  // must count as an outage too, and the restarted engine has to know the edition from before.
  await standIn.fault({ path: '/feryl', status: 404, headers: { 'content-type': 'text/html' }, body: '<html>' });
  const restarted = (await startEngine(modules)).engine;
  await isOnFeryl(restarted);

  // Takes its turn after the passes that the outage has met. The next agent brings about another.
  await restarted.memorySync.feryl.refresh();
  await standIn.clearFaults();
  // Clears what earlier passes have asked, so that a request for the suppressions below can only
  // come from a later one.
  await standIn.clearRequests();
  await startAgent();
  await expect.poll(() => standIn.requests({ path: '/feryl/suppressions' })).not.toEqual([]);

  // This time the service itself says that the enrolment is over, and the edit that was held back
  // may go out.
  await standIn.update('accounts', demo.accountId, { feryl: null });
  await syncPlans(restarted);
  expect(await planAtVextal()).toContain('She gets 90,000.');
});

test('memory sync waits until an agent works in a clone, and only a link takes it to the folder above, whose notes may be of anything', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
  const [clone, text] = [checkoutAtHome('code/shop', shop.remote), 'My salary talks went well.'];
  writeFiles(clone, { 'CLAUDE.md': '# Ours\n' });
  writeFiles(claudeMemoryFolder(homedir(), clone), { 'salary.md': text });
  // Makes the clone known to the registry without an agent having started there.
  writeFiles(homedir(), { '.claude.json': JSON.stringify({ projects: { [clone]: {} } }) });
  const { engine } = await startEngine(modules);
  const { registry } = engine.services.workspaces;
  await registry.proactiveCycle();
  expect(registry.list()).toMatchObject([{ root: clone, project_id: shop.id }]);
  // The clone is listed under the enrolled project, but nobody has worked in it or linked it. So
  // there is no pass, and its files stay as they were.
  expect(await engine.memorySync.feryl.syncNow()).toBeNull();
  expect(readFiles(clone, /^\.git/)).toEqual({ 'CLAUDE.md': '# Ours\n' });

  const workIn = (cwd: string) => callSocket('session.report', { cwd, host: 'claude-code' });
  const sent = async () => (await standIn.read('documents', { source: 'sync' })).map(({ body }) => body);
  // Checks on the way that the folder belongs to the enrolled project in the registry's eyes. If
  // memory sync then passes it over, the reason is not a missing project.
  const placeAfterWorkIn = async (folder: string) => {
    await workIn(folder);
    expect(await registry.resolveWorkspace(folder)).toMatchObject({ project_id: shop.id });
    return (await engine.memorySync.resolveFerylContext())?.ferylRoot;
  };
  const [above, note] = [join(homedir(), 'code'), 'Bolt Clinic pays in cash and fears an audit.'];
  writeFiles(claudeMemoryFolder(homedir(), above), { 'clinic.md': note });
  // The folder above matches the project merely through the clone inside it, and no agent has
  // worked in the clone yet, so there is no place at all.
  expect(await placeAfterWorkIn(above)).toBeUndefined();
  await workIn(clone);
  await expect.poll(sent).toEqual([text]);
  // The folder above was used last, yet the choice falls through to the clone. The note about the
  // clinic must not have been sent by then either.
  expect(await placeAfterWorkIn(above)).toBe(clone);
  // Nor does a repository of its own make it a checkout of the project.
  expect(await placeAfterWorkIn(checkoutAtHome('code'))).toBe(clone);
  expect(await sent()).toEqual([text]);
  await engine.links.linkWorkspace(above, demo.accountId, shop.id);
  // The link settles it for both: even after work in the clone, the place is the linked folder
  // above.
  for (const folder of [above, clone]) expect(await placeAfterWorkIn(folder)).toBe(above);
  await expect.poll(sent).toContain(note);
});

test('memory sync stays in the linked checkout, not in a worktree that came into sight with it, also once unlinked', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
  const { main, worktree } = checkoutWithWorktree(homedir());
  addOrigin(main, shop.remote);
  // The worktree is listed beside the main checkout, and before it, so both come into sight in the
  // same cycle. Neither that order nor the unlinking below may move the place to the worktree.
  writeFiles(homedir(), { '.claude.json': JSON.stringify({ projects: { [worktree]: {}, [main]: {} } }) });
  const { engine } = await startEngine(modules);
  const place = async () => (await engine.memorySync.resolveFerylContext())?.ferylRoot;
  await engine.links.linkWorkspace(main, demo.accountId, shop.id);
  expect(await place()).toBe(main);
  await engine.links.unlinkWorkspace(main);
  await engine.services.workspaces.registry.proactiveCycle();
  expect(await place()).toBe(main);
});

test('what was forgotten is gone from another checkout once an agent starts there', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
  const { feryl } = (await startEngine(modules)).engine.memorySync;
  const [first, second] = ['shop', 'shop-2'].map((name) => join(homedir(), name)) as [string, string];
  const text = 'Anna is leaving in May.';
  writeFiles(claudeMemoryFolder(homedir(), first), { 'leaving.md': text });
  // Leaves out Git's own files and the state file of memory sync. What counts is whether the text
  // stands in a file besides those.
  const tells = (root: string) => JSON.stringify(readFiles(root, /^\.git|feryl-agents/)).includes(text);

  const startAgentIn = (cwd: string) => callSocket('session.report', { cwd, host: 'claude-code' });

  // One after the other, each awaited, so that the second checkout is the latest when the note is
  // forgotten.
  for (const root of [first, second]) {
    writeWorkspace(root);
    await startAgentIn(root);
    await expect.poll(() => tells(root)).toBe(true);
  }
  // Takes its turn after the pass that has just told there.
  await feryl.previewHost('windsurf');
  const [document] = await standIn.read('documents', { source: 'sync', body: text });
  await feryl.forget({ key: String(document?.custom?.vextal_note_key) });
  // Forgetting clears the checkout where memory sync works at that moment. The first one keeps the
  // text until an agent starts there and brings a pass about.
  expect([tells(first), tells(second)]).toEqual([true, false]);
  await startAgentIn(first);
  await expect.poll(() => tells(first)).toBe(false);
});

test('in private mode the regular look at all folders starts no pass, and the first one after it does', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  const feryl = { enrolled: true, active: true, project_id: shop.id };
  await standIn.update('accounts', demo.accountId, { feryl, private_until: 'infinity', private_level: 'private' });
  const { engine } = await startEngine(modules);
  for (const name of ['shop', 'shop-2', 'shop-3']) {
    const cwd = join(homedir(), name);
    writeWorkspace(cwd);
    await callSocket('session.report', { cwd, host: 'claude-code' });
  }
  // Written after the agents have reported. It is the one note that can reach the service once the
  // mode ends.
  writeFiles(claudeMemoryFolder(homedir(), join(homedir(), 'shop-3')), { 'refunds.md': 'Refunds are rounded once.' });
  const lookAtAll = async () => {
    await engine.services.workspaces.registry.proactiveCycle();
    // Takes its turn after whatever that brought about.
    await engine.memorySync.feryl.previewHost('windsurf');
  };
  // The first look deals with whatever the three starts have left to do. Requests are cleared
  // after it, so the second shows what a regular look costs in private mode: neither a question
  // about the mode nor one about suppressions.
  await lookAtAll();
  await standIn.clearRequests();
  await lookAtAll();
  expect(await standIn.requests({ path: '/account/private-mode' })).toEqual([]);
  expect(await standIn.requests({ path: '/feryl/suppressions' })).toEqual([]);

  await standIn.update('accounts', demo.accountId, { private_until: null });
  await lookAtAll();
  expect(await standIn.read('documents', { source: 'sync', kind: 'memory' })).toHaveLength(1);
});

describe('agents that start together', () => {
  /** Five checkouts of a project whose memory is synced. The first has told what there is to tell. */
  async function setUp() {
    const standIn = await startStandIn();
    await standIn.signIn();
    await standIn.update('accounts', demo.accountId, { feryl: { enrolled: true, active: true, project_id: shop.id } });
    const [first, ...clones] = ['shop', 'shop-2', 'shop-3'].map((name) => checkoutAtHome(name, shop.remote));
    const { main, worktree } = checkoutWithWorktree(homedir());
    addOrigin(main, shop.remote);
    const text = 'Anna is leaving in May.';
    writeFiles(claudeMemoryFolder(homedir(), first!), { 'leaving.md': text });
    let passes = 0;
    const { engine } = await startEngine(modules, { onFerylReport: () => passes++ });
    const { memorySync, services } = engine;
    // The spy still calls the real method. It is there to collect the promises it returns, which
    // are awaited after each start.
    const looks = vi.spyOn(memorySync, 'followCheckouts');
    // Waits until the starts have been reported, the folders resolved and the looks at the
    // checkouts finished. The passes themselves may still be waiting or running, which the tests
    // that hold one up depend on.
    const startAgentsIn = async (...roots: string[]) => {
      await Promise.all(roots.map((cwd) => callSocket('session.report', { cwd, host: 'claude-code' })));
      await Promise.all(roots.map((root) => services.workspaces.registry.resolveWorkspace(root)));
      await Promise.all(looks.mock.results.map(({ value }) => value));
    };
    // Counts the reports that come in between. Called without folders, it starts no agent and
    // merely waits for the passes under way.
    const passesAfterStartIn = async (...roots: string[]) => {
      const before = passes;
      await startAgentsIn(...roots);
      // Takes its turn after whatever that brought about.
      await memorySync.feryl.previewHost('windsurf');
      return passes - before;
    };
    /** Answers what ends the pass that an agent brings about there. */
    const holdUpPassIn = async (root: string) => {
      const pass = Promise.withResolvers<undefined>();
      // A pass asks for the private mode and gets a promise that stays open, so it stops there.
      // This holds for one call; later passes get the real answer. The poll makes sure that the
      // question has been asked before a test goes on, and resolving with `undefined` means that
      // no mode is on.
      const asked = vi.spyOn(engine.privateMode, 'currentLevel').mockReturnValueOnce(pass.promise);
      await startAgentsIn(root);
      await expect.poll(() => asked).toHaveBeenCalled();
      return () => pass.resolve(undefined);
    };
    const tells = (root: string) => JSON.stringify(readFiles(root, /^\.git|feryl-agents/)).includes(text);
    // The first checkout's pass has to send the note, or there would be no document whose key
    // `forget` could use.
    await passesAfterStartIn(first!);
    const [document] = await standIn.read('documents', { source: 'sync', body: text });
    const forget = () => memorySync.feryl.forget({ key: String(document?.custom?.vextal_note_key) });
    const agents = { startAgentsIn, passesAfterStartIn, holdUpPassIn };
    return { standIn, engine, first: first!, clones, main, worktree, ...agents, tells, forget };
  }
  // Undefined as long as no pass has left its state in that checkout.
  const stateIn = (root: string) => readFiles(root, /^\.git/)['.vextal/feryl-agents.json'];

  test('all learn what is shared, and lose what was forgotten, until all are in step; the latest comes last', async () => {
    const { engine, first, clones, main, worktree, passesAfterStartIn, tells, forget } = await setUp();
    const roots = [first, ...clones, main, worktree];
    const { feryl } = engine.memorySync;
    await passesAfterStartIn(...roots);
    expect(roots.filter(tells)).toEqual(roots);

    await forget();
    await passesAfterStartIn(...roots);
    expect(roots.filter(tells)).toEqual([]);
    // One more round lets the checkouts settle after the forgetting. After that, even two starts
    // in each of the five bring about no pass.
    await passesAfterStartIn(...roots);
    expect(await passesAfterStartIn(...roots, ...roots)).toBe(0);

    await feryl.syncNow();
    // The main checkout is noted first and again last. The repetition has to move it to the end:
    // had it kept its first place, the last clone would be the latest.
    for (const root of [main, worktree, ...clones, main]) feryl.noteCheckout(root);
    await feryl.previewHost('windsurf');
    expect((await feryl.getView()).ferylRoot).toBe(main);
  });

  test('let the screen show what the last pass has found, though that ends while it is read, until its checkout is gone', async () => {
    const { standIn, engine, first, main, holdUpPassIn } = await setUp();
    const { memorySync } = engine;
    const { feryl } = memorySync;
    const endPass = await holdUpPassIn(main);
    // Bound before the spy takes its place, so that the replacement can call the real method. It
    // needs the facade as `this` because it reads private fields.
    const resolve = memorySync.resolveFerylContext.bind(memorySync);
    // Puts the end of the pass right between finding the folder and reading its report. The view
    // must show that report all the same, and so must a second view without this timing.
    vi.spyOn(memorySync, 'resolveFerylContext').mockImplementationOnce(async (checkout) => {
      const context = await resolve(checkout);
      endPass();
      // Takes its turn after the pass.
      await feryl.previewHost('windsurf');
      return context;
    });
    for (let view = 0; view < 2; view++) {
      expect(await feryl.getView()).toMatchObject({ ferylRoot: main, lastReport: { notes: [] } });
    }
    await standIn.clearRequests();
    // Three readers at once share one resolution of the account, hence a single request.
    await Promise.all([feryl.getView(), feryl.listSuggestions(), feryl.webUrl('memory')]);
    expect(await standIn.requests({ path: '/feryl' })).toHaveLength(1);

    // Its drive is away for a moment.
    const { end } = silence(main);
    // A view read while the folder is silent must not make memory sync forget the report. Once the
    // folder answers again, it is back with its last findings.
    await feryl.getView();
    end();
    expect(await feryl.getView()).toMatchObject({ ferylRoot: main, lastReport: { notes: [] } });
    const again = silence(main);
    await expect(feryl.setItemPick('a', 'exclude')).rejects.toThrow('does not answer');
    again.end();
    // A deleted folder is another matter than a silent one: the place moves on to the first
    // checkout and shows the report from there.
    rmSync(main, { recursive: true });
    expect(await feryl.getView()).toMatchObject({ ferylRoot: first, lastReport: { notes: [{ title: 'leaving' }] } });
  });

  test('learn nothing in a checkout that was linked elsewhere while its pass waited', async () => {
    const { engine, clones, main, startAgentsIn, passesAfterStartIn, holdUpPassIn, tells } = await setUp();
    const endPass = await holdUpPassIn(main);
    // These starts wait behind the pass that is held up, so the link to the other project comes
    // before their turn.
    await startAgentsIn(...clones);
    await engine.links.linkWorkspace(clones[0]!, demo.accountId, tides.id);
    endPass();
    await passesAfterStartIn(main);
    expect([...clones, main].map(tells)).toEqual([false, true, true]);
    // The missing state file shows that no pass has worked there, not merely that the text was
    // left out.
    expect(stateIn(clones[0]!)).toBeUndefined();
  });

  test('learn nothing that a person forgets during their passes', async () => {
    const { clones, main, startAgentsIn, passesAfterStartIn, holdUpPassIn, tells, forget } = await setUp();
    const endPass = await holdUpPassIn(main);
    await startAgentsIn(...clones);
    // Not awaited yet, so that it falls into the time of the held pass. The clones' passes are
    // waiting as well.
    const forgotten = forget();
    endPass();
    await forgotten;
    await passesAfterStartIn();
    // The passes did run in all three checkouts. Without this check, a missing text could also
    // mean that they had been skipped.
    expect([main, ...clones].map(stateIn)).not.toContain(undefined);
    expect([main, ...clones].filter(tells)).toEqual([]);
  });

  test('share what they noted though a person tried in vain to forget something during their pass', async () => {
    const { standIn, clones, main, startAgentsIn, holdUpPassIn, forget } = await setUp();
    const text = 'Refunds are rounded down.';
    writeFiles(claudeMemoryFolder(homedir(), main), { 'refunds.md': text });
    const endPass = await holdUpPassIn(main);
    await startAgentsIn(...clones);
    // Only the POST fails, so reading the suppressions still works for the passes.
    await standIn.fault({ method: 'POST', path: '/feryl/suppressions', status: 503 });
    const forgotten = forget();
    endPass();
    await expect(forgotten).rejects.toThrow();
    // The failed attempt must not cost the pass its own find: the new note arrives, and just once.
    await expect.poll(() => standIn.read('documents', { source: 'sync', body: text })).toHaveLength(1);
  });

  test('bring about no pass in a worktree of a linked checkout, nor in one that merely came into sight', async () => {
    const { engine, clones, main, worktree, passesAfterStartIn, tells } = await setUp();
    const { registry } = engine.services.workspaces;
    await engine.links.linkWorkspace(main, demo.accountId, shop.id);
    await passesAfterStartIn(worktree, ...clones);
    // No agent has started in the main checkout itself, yet it tells the text: the start in its
    // worktree counts for the linked checkout.
    expect([main, ...clones].map(tells)).toEqual([true, true, true]);
    await engine.links.unlinkWorkspace(main);
    await registry.proactiveCycle();
    await passesAfterStartIn(...clones);
    expect(registry.list().find(({ root }) => root === worktree)).toMatchObject({ project_id: shop.id });
    // Unlinked, the worktree is listed under the project again, but that alone brings no pass
    // there. The start that follows does.
    expect(stateIn(worktree)).toBeUndefined();
    await passesAfterStartIn(worktree, ...clones);
    expect(tells(worktree)).toBe(true);
  });

  test.each([
    ['can say of which project their new checkouts are', '/projects/resolve'],
    ['answers again', '/feryl'],
  ])('all learn what is shared once the service %s', async (_, path) => {
    const { standIn, engine, clones, passesAfterStartIn, tells } = await setUp();
    await standIn.fault({ path, status: 503 });
    await passesAfterStartIn(...clones);
    expect(clones.filter(tells)).toEqual([]);
    await standIn.clearFaults();
    // No agent starts again after the outage. The starts from before it must still be known, so
    // that a sync and a regular look are enough.
    await engine.memorySync.feryl.syncNow();
    await engine.services.workspaces.registry.proactiveCycle();
    await expect.poll(() => clones.map(tells)).toEqual([true, true]);
  });

  test('learn what is shared once another program lets go of their checkout', async () => {
    const { engine, clones, startAgentsIn, passesAfterStartIn, tells } = await setUp();
    const lock = await acquireMemorySyncLock(clones[0]!);
    await startAgentsIn(clones[0]!);
    await passesAfterStartIn(clones[1]!);
    // The lock keeps the pass out of one clone and does not hold up the other. After the release,
    // the first one catches up without a new start.
    expect(clones.map(tells)).toEqual([false, true]);
    await lock.release();
    await engine.memorySync.feryl.syncNow();
    await expect.poll(() => tells(clones[0]!)).toBe(true);
  });
});
