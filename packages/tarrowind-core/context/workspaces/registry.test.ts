import { readdirSync, readFileSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isObservedWorkspace, NEVER_SEEN } from '@tarrowind/shared/app-records/workspaces.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { type Notice, Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { clearAllAuthRefusals } from '@tarrowind/shared/workspace/auth-refusals.ts';
import {
  findWorkspaceBinding,
  workspaceBindingPath,
  writeWorkspaceBinding,
} from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { groupKey } from '../sync/sync-groups.ts';
import { newRecord } from './records.ts';
import { WorkspaceRegistry } from './registry.ts';
import { RegistryFile, workspacesFilePath } from './registry-file.ts';
import { checkoutAtHome, folderAtHome } from './testing/folders.ts';

const [shop, tides] = demo.projects;
const DAY_MS = 24 * 60 * 60_000;
/**
 * Matches the request of a lookup, both to count such requests and to delay or fail them.
 */
const RESOLVE = { path: '/projects/resolve' };

/**
 * Gives a registry that has neither started nor loaded. Each call gives an independent one over
 * the same file, so a second call within a test acts as a restart. The stop at the end clears the
 * timers and ends a cycle that still runs.
 */
function makeRegistry() {
  const log = recordingLogger();
  const notices: Notice[] = [];
  const registry = new WorkspaceRegistry(log, new Notifier(log, (notice) => void notices.push(notice)), () => {});
  onTestFinished(() => registry.stop());
  return { registry, log, notices, roots: () => registry.list().map(({ root }) => root) };
}

/**
 * The sign-in comes before the registry exists, so `onTokenChanged` is not called for it: each
 * lookup finds the sign-in by itself. As nothing is loaded yet, a test may still call `store`
 * afterwards.
 */
async function signedIn() {
  const standIn = await startStandIn();
  await standIn.signIn();
  return { standIn, ...makeRegistry() };
}

/** Writes the registry's file: for each key, what differs from a new record. */
function store(changesByKey: Record<string, object>): void {
  // The key serves as the record's root too. Paths keep their insertion order as object keys, also
  // through JSON, so the order given here is the order of `list()`.
  const entries = Object.entries(changesByKey).map(([key, changes]) => [
    key,
    { ...newRecord(key, 'codex'), ...changes },
  ]);
  writeFiles(homedir(), {
    '.config/vextal/workspaces.json': JSON.stringify({ workspaces: Object.fromEntries(entries) }),
  });
}

const stored = () => JSON.parse(readFileSync(workspacesFilePath(), 'utf8'));
/**
 * Resolves to the path of the binding file, which some tests need to set its modification time.
 */
const bind = (root: string, project_id: string | null, account_id: string = demo.accountId) =>
  writeWorkspaceBinding(root, { account_id, project_id, account_name: 'Robin' });
const neverSeen = { last_seen_at: NEVER_SEEN };
/**
 * Takes fractions, so that a test can stand just on either side of a limit, as with 7.1 and 6.9
 * days.
 */
const seenAgo = (days: number) => ({ last_seen_at: new Date(Date.now() - days * DAY_MS).toISOString() });

describe('the file', () => {
  // `alias` and `app` are one real folder. The record seen 1 day ago wins over the one seen 2 days
  // ago, yet it is kept under the canonical path, with its `colour`. Of the two in `/tmp`, only
  // the linked one passes `mayRegister`. The drop makes `start` write the file anew, which also
  // adds the `version` that `store` leaves out.
  test('two names of one folder load as the later seen, unlinked temporary folders go, unknown fields stay', async () => {
    const app = folderAtHome('app');
    const alias = join(homedir(), 'alias');
    symlinkSync(app, alias);
    store({
      [alias]: { ...seenAgo(1), colour: 'blue' },
      [app]: seenAgo(2),
      '/tmp/scratch': {},
      '/tmp/linked': { explicitly_bound: true },
    });
    const { registry, roots } = makeRegistry();
    await registry.start();
    expect(roots()).toEqual([app, '/tmp/linked']);
    expect(Object.keys(stored().workspaces)).toEqual(roots());
    expect(stored()).toMatchObject({ version: 1, workspaces: { [app]: { root: app, colour: 'blue' } } });
  });

  test.each(['{"workspaces', 'null', '{"workspaces":{"/app":null}}'])('%s reads as empty', async (text) => {
    // The same text goes into Claude Code's list, so the seeding that follows the load has to cope
    // with it as well.
    writeFiles(homedir(), { '.config/vextal/workspaces.json': text, '.claude.json': text });
    const { registry, roots } = makeRegistry();
    await registry.start();
    expect(roots()).toEqual([]);
  });

  test.each([
    ['a NUL', 'a\0b'],
    ['50 KB', 'deep/'.repeat(10_000).slice(0, -1)],
  ])('never holds a path with %s, not even below a linked folder', async (_, name) => {
    const linked = folderAtHome('linked');
    await bind(linked, shop.id);
    // `explicitly_bound` spares a record the check for unsafe roots, but not the one for
    // impossible paths, which `mayRegister` makes first. So the load drops this one despite its
    // link.
    store({ [join(linked, 'stored', name)]: { explicitly_bound: true } });
    const { registry, roots } = await signedIn();
    expect(await registry.reportSession(join(linked, name), 'codex')).toBe(false);
    // Whether this lookup fails does not matter here. What counts is that it leaves no record,
    // even though a binding lies in a folder above.
    await registry.resolveWorkspace(join(linked, name)).catch(() => {});
    expect(roots()).toEqual([]);
  });

  test('a link whose project is no text leaves the others their sync, also where it was stored before', async () => {
    const [clone, known] = [folderAtHome('clone'), folderAtHome('known')];
    // Turning this object into a string throws, since its `toString` is no function. One such
    // value that got through to `groupKey` would therefore break the listing of all groups.
    const link = { account_id: 'a', project_id: { toString: 1 } };
    writeFiles(clone, { '.vextal/config.json': JSON.stringify(link) });
    store({ [known]: { ...link, account_id: 'b' }, [folderAtHome('odd')]: { account_id: link.project_id } });
    const { registry } = makeRegistry();
    await registry.start();
    await registry.refreshLocalBindings([clone]);
    // `known` comes from the file and keeps account `b`, `clone` is added by the refresh with
    // account `a`, and both lose the project that is no text. `odd` has no usable account, so it
    // forms no group.
    expect(registry.syncGroups().map(groupKey)).toEqual(['b:', 'a:']);
  });

  test('is read without waiting for one silent drive after the other', async () => {
    const drives = ['a', 'b', 'c'].map((name) => folderAtHome(name));
    store(Object.fromEntries(drives.map((root) => [root, {}])));
    const { asked, end } = silence(...drives);
    const reading = new RegistryFile().read();
    // None of the drives answers before `end`. A read that took them in turn would be stuck at the
    // first, and the other two would not be asked.
    await expect.poll(() => drives.every((drive) => asked.includes(drive))).toBe(true);
    end();
    expect(await reading).toMatchObject({ records: drives.map((root) => ({ root })), silent: new Set() });
  });

  test('a session reported before the start does not write over the stored records', async () => {
    const [old, early] = [folderAtHome('old'), folderAtHome('early')];
    store({ [old]: {} });
    // There is no `start` here: `reportSession` itself waits for the load before it touches the
    // records. Without that wait the file would end up with `early` alone.
    await makeRegistry().registry.reportSession(early, 'codex');
    expect(Object.keys(stored().workspaces)).toEqual([old, early]);
  });

  test('a failed write fails its caller, and the next one makes up for it', async () => {
    const { registry } = makeRegistry();
    const [first, ...others] = ['a', 'b', 'c', 'd'].map((name) => folderAtHome(name));
    // From here on each write to the disk is rejected, until the call without an argument lifts
    // it.
    watchEffects(() => Promise.reject(new Error('disk full')));
    await expect(registry.reportSession(first!, 'codex')).rejects.toThrow('disk full');
    watchEffects();
    await Promise.all(others.map((folder) => registry.reportSession(folder, 'codex')));
    // The failed call had already put its record into memory, and each write takes the whole map,
    // so `first` reaches the file with the others. The keys are sorted because the three calls ran
    // at the same time.
    expect(Object.keys(stored().workspaces).sort()).toEqual([first, ...others]);
  });

  test("Claude Code's projects that exist and are safe are added as never seen", async () => {
    const [known, seeded] = [folderAtHome('known'), folderAtHome('seeded')];
    store({ [known]: {} });
    // Only `seeded` may be added. The others are known already, unsafe as a root, missing, or a
    // file instead of a folder.
    const listed = [known, seeded, homedir(), temporaryFolder(), join(homedir(), 'gone'), workspacesFilePath()];
    writeFiles(homedir(), {
      '.claude.json': JSON.stringify({ projects: Object.fromEntries(listed.map((key) => [key, {}])) }),
    });
    await makeRegistry().registry.start();
    expect(Object.values(stored().workspaces)).toMatchObject([
      { root: known, host: 'codex' },
      { root: seeded, host: 'claude-code', last_seen_at: '1970-01-01T00:00:00.000Z' },
    ]);
  });
});

describe('sessions and resolution', () => {
  test("a session registers its checkout's root, once, and the project follows", async () => {
    const { registry, roots } = await signedIn();
    const root = checkoutAtHome('shop', shop.remote);
    // The session starts in a subfolder, but the record is for the checkout above it. The second
    // session finds that record, hence `false`, and only changes its host.
    expect(await registry.reportSession(folderAtHome('shop', 'src'), 'codex')).toBe(true);
    expect(await registry.reportSession(root, 'cursor')).toBe(false);
    // `reportSession` does not wait for the lookup that it sets off, so the project name arrives
    // some time later.
    await expect.poll(() => registry.list()).toMatchObject([{ root, host: 'cursor', project_name: shop.name }]);
    expect(registry.syncGroups()).toEqual([{ account_id: demo.accountId, project_id: shop.id }]);

    for (const unsafe of [homedir(), temporaryFolder()]) {
      expect(await registry.reportSession(unsafe, 'codex')).toBe(false);
      // A lookup can register a folder as well, so it has to turn these down just as a session
      // does.
      await registry.resolveWorkspace(unsafe);
    }
    expect(roots()).toEqual([root]);
  });

  test('an answer serves for 30 seconds, while the binding file is untouched', async () => {
    const { registry, standIn } = await signedIn();
    const root = checkoutAtHome('shop', shop.remote);
    const path = await bind(root, shop.id);
    const isCached = async () => (await registry.resolveWorkspace(root)).cached;
    expect([await isCached(), await isCached()]).toEqual([false, true]);
    // The cache compares modification times for equality, so a binding file that looks older than
    // before also ends the cached answer.
    utimesSync(path, 1, 1);
    expect([await isCached(), await isCached()]).toEqual([false, true]);
    const saved = readFileSync(workspacesFilePath(), 'utf8');
    // An answer must be younger than 30 seconds, so one of exactly that age is asked for again.
    // That makes three requests: the first, the one after the touched file, and this one.
    vi.setSystemTime(Date.now() + 30_000);
    expect(await isCached()).toBe(false);
    // The same answer again is not worth a write.
    expect(readFileSync(workspacesFilePath(), 'utf8')).toBe(saved);
    expect(await standIn.requests(RESOLVE)).toHaveLength(3);
    // The cached answer now lies 10 seconds in the future. It must not pass as fresh, or it would
    // serve for longer than its 30 seconds.
    vi.setSystemTime(Date.now() - 10_000);
    expect(await isCached(), 'after the clock was set back').toBe(false);
  });

  test('fails when nobody is signed in', async () => {
    await expect(makeRegistry().registry.resolveWorkspace(folderAtHome('app'))).rejects.toThrow('not signed in');
  });

  test('a bound folder that the service does not recognise keeps its account, unless that is refused', async () => {
    const { registry, standIn } = await signedIn();
    const team = await standIn.seed('accounts', { name: 'Team' });
    const root = folderAtHome('notes');
    await bind(root, 'p', team.id);
    await registry.resolveWorkspace(root);
    expect(registry.syncGroups()).toEqual([{ account_id: team.id, project_id: 'p' }]);

    // Without members the account refuses this user, which is more than not recognising a folder.
    // The cycle then takes the record out of the sync groups.
    await standIn.update('accounts', team.id, { members: {} });
    await registry.proactiveCycle();
    expect(registry.syncGroups()).toEqual([]);
  });

  test('a slow answer does not undo a link that overtook it', async () => {
    const { registry, standIn } = await signedIn();
    const root = folderAtHome('app');
    await standIn.fault({ ...RESOLVE, delayMs: 500 });
    const slow = registry.resolveWorkspace(root);
    // The lookup must have begun before the link is made. The refresh then notes a change later
    // than the lookup's `startedAt`, so `#isCurrent` rejects the slow answer, and it is neither
    // cached nor recorded.
    await expect.poll(() => standIn.requests(RESOLVE)).toHaveLength(1);
    await bind(root, shop.id);
    await registry.refreshLocalBindings([root]);
    await slow;
    expect(registry.list()).toMatchObject([{ explicitly_bound: true, project_id: shop.id }]);
  });

  test('a refresh clears only what came from a binding, and follows a folder that became a link', async () => {
    const [bound, automatic, moved] = [folderAtHome('bound'), folderAtHome('automatic'), folderAtHome('moved')];
    // All three records hold the same values. Only `explicitly_bound` tells that those of `bound`
    // came from a binding file, which does not exist here, so they are cleared. The values of the
    // others came from a lookup and stay.
    const known = { account_id: 'a', project_id: 'p', last_resolved_at: '2026-01-01T00:00:00.000Z' };
    store({ [bound]: { ...known, explicitly_bound: true }, [automatic]: known, [moved]: known });
    const { registry } = makeRegistry();
    await registry.start();
    const target = join(homedir(), 'target');
    renameSync(moved, target);
    symlinkSync(target, moved);
    // `moved` now resolves to `target`, which has no record. `#takeOverFrom` finds the one under
    // the old spelling and removes it there, so it returns at the end of the list under its new
    // root.
    await registry.refreshLocalBindings([bound, automatic, moved]);
    expect(registry.list()).toMatchObject([
      { root: bound, explicitly_bound: false, account_id: null, project_id: null, last_resolved_at: null },
      { root: automatic, ...known },
      { root: target, ...known },
    ]);
  });

  test("a link reaches all folders of Claude Code's list, but brings only its checkout and the worktrees into sight", async () => {
    const { main, worktree } = checkoutWithWorktree(homedir());
    const listed = [worktree, main, folderAtHome('main/web'), folderAtHome('trees/feature/web')];
    store(Object.fromEntries(listed.map((root) => [root, neverSeen])));
    const { registry } = makeRegistry();
    await registry.start();
    // Only the main checkout gets a binding file. The refresh finds it for all four folders, but
    // it sets a new `last_seen_at` only for `main` and for the worktree whose repository root is
    // `main`. The two subfolders stay at `NEVER_SEEN`.
    await bind(main, 'p');
    await registry.refreshLocalBindings(listed);
    expect(registry.list().map(({ project_id }) => project_id)).toEqual(['p', 'p', 'p', 'p']);
    expect(registry.list().map(isObservedWorkspace)).toEqual([true, true, false, false]);
  });
});

describe('the cycle', () => {
  test('15 seconds after the start it prunes what vanished long ago, and ends at the first folder when signed out', async () => {
    const [old, recent, agents, later] = ['old', 'recent', 'app/.claude/worktrees/fix', 'later'].map((name) =>
      join(homedir(), name),
    );
    const app = folderAtHome('app');
    // Of these only `app` exists. `old` is past the limit of 7 days and `recent` is not, while the
    // vanished agent worktree goes whatever its age. `later` has been gone for 99 days and still
    // stays, since a signed-out cycle ends before it gets there.
    store({ [old!]: seenAgo(7.1), [recent!]: seenAgo(6.9), [agents!]: {}, [app]: seenAgo(99), [later!]: seenAgo(99) });
    const { registry, roots } = makeRegistry();
    // Must precede `start`, which sets the timer. The real timers have to be back before
    // `expect.poll`, which waits by them.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    await registry.start();
    vi.advanceTimersByTime(15_000);
    vi.useRealTimers();
    await expect.poll(roots).toEqual([recent, app, later]);
    await registry.proactiveCycle();
    expect(roots()).toEqual([recent, app, later]);
  });

  test('drops a deleted worktree at once, but not one that is linked or out of reach, whose drive may be away', async () => {
    const [unlinked, linked, matched, checkout] = ['unlinked', 'linked', 'matched', 'checkout'].map((name) =>
      join(homedir(), name),
    );
    const unreachable = join(homedir(), 'loop', 'app');
    // A link to itself makes each access below it fail with an error other than "not found", so
    // the folder is not known to be deleted.
    symlinkSync('loop', join(homedir(), 'loop'));
    // Only `unlinked` was a worktree without a link or a project, so only it goes at once.
    // `checkout` is missing too, but it was no worktree and falls under the limit of days.
    store({
      [unlinked!]: { seen_as_worktree: true },
      [unreachable]: { seen_as_worktree: true },
      [linked!]: { seen_as_worktree: true, explicitly_bound: true },
      [matched!]: { seen_as_worktree: true, project_id: shop.id },
      [checkout!]: {},
    });
    const { registry, roots } = makeRegistry();
    await registry.proactiveCycle();
    expect(roots()).toEqual([unreachable, linked, matched, checkout]);
  });

  test('resolves the folders once for each sign-in, be it the first or another person’s', async () => {
    const standIn = await startStandIn();
    const { registry } = makeRegistry();
    const root = checkoutAtHome('known', shop.remote);
    store({ [root]: neverSeen });
    // Nobody is signed in, so this cycle resolves nothing and leaves the registry waiting for a
    // sign-in.
    await registry.proactiveCycle();
    const eve = await standIn.seed('users', { email: 'eve@harbor.example' });
    for (const [userId, project_id] of [
      [demo.userId, shop.id],
      [eve.id, null],
      [demo.userId, shop.id],
    ] as const) {
      await standIn.signIn({ userId });
      // As each sign-in does.
      await clearAllAuthRefusals();
      await standIn.clearRequests();
      // The first call runs the cycle and ends the waiting, so the second does nothing: one
      // request in all. `onSignedOut` below starts the waiting again for the next user.
      await registry.onTokenChanged();
      await registry.onTokenChanged();
      expect(registry.list()).toMatchObject([{ root, project_id }]);
      expect(await standIn.requests(RESOLVE)).toHaveLength(1);
      registry.onSignedOut();
    }
  });

  test('moves bindings from a deleted project to the one that has the remote, with one listing', async () => {
    const { registry, standIn } = await signedIn();
    const [stale, chosen] = [checkoutAtHome('stale', shop.remote), checkoutAtHome('chosen', shop.remote)];
    await bind(stale, 'deleted');
    // This project exists, though the remote belongs to the other one. The link is therefore the
    // user's choice, and the repair must leave it alone.
    await bind(chosen, tides.id);
    store({ [stale]: {}, [chosen]: {} });
    await registry.proactiveCycle();
    expect((await findWorkspaceBinding(stale))?.binding).toMatchObject({ project_id: shop.id, account_name: 'Robin' });
    expect((await findWorkspaceBinding(chosen))?.binding.project_id).toBe(tides.id);
    expect(registry.list()[0]).toMatchObject({ explicitly_bound: true, binding_root: stale, project_id: shop.id });
    // Both bindings had to be checked against the account's projects, and one listing served for
    // both.
    expect(await standIn.requests({ method: 'GET', path: '/projects' })).toHaveLength(1);
  });

  test('tells of a wrong account once, also across a restart, and again when it has gone and come back', async () => {
    const { standIn } = await signedIn();
    const root = checkoutAtHome('fork', 'git.example/others/fork');
    // Projects does not show this one, so there is nothing to tell of it.
    const unseen = checkoutAtHome('unseen', 'git.example/others/unseen');
    store({ [unseen]: neverSeen, [root]: {} });
    // Each call makes a new registry over the same file. What was already told is known only from
    // the `notified_hazard` stored there.
    const noticesAfterRestart = async (local_paths: string[]) => {
      await standIn.update('projects', shop.id, { local_paths });
      const { registry, notices } = makeRegistry();
      await registry.proactiveCycle();
      return notices;
    };
    expect(await noticesAfterRestart([unseen, root])).toMatchObject([
      { signature: `block:local-path:${demo.accountId}`, body: expect.stringContaining('"fork"') },
    ]);
    expect(await noticesAfterRestart([root])).toEqual([]);
    // With no path listed there is no hazard, and the cycle stores an empty signature. That is why
    // the same notice counts as new in the next call.
    expect(await noticesAfterRestart([])).toEqual([]);
    expect(await noticesAfterRestart([root])).toHaveLength(1);
  });

  // The 403 names no account that is refused: a proxy may have sent it.
  test.each([429, 403])('a mere %i clears no project and raises no alarm', async (status) => {
    const { registry, standIn, notices } = await signedIn();
    const [automatic, bound] = [checkoutAtHome('automatic', shop.remote), checkoutAtHome('bound', shop.remote)];
    await bind(bound, shop.id);
    for (const root of [automatic, bound]) await registry.resolveWorkspace(root);
    // `resolveWorkspace` does not wait for the disk, but the record is in memory when it returns.
    // The comparison below covers whole records, so a refused lookup may not even change their
    // `last_resolved_at`.
    const before = registry.list();
    await standIn.fault({ ...RESOLVE, status });
    await registry.proactiveCycle();
    expect([registry.list(), notices]).toEqual([before, []]);
  });

  test('keeps also a binding of before out of Git, and writes nothing through a link', async () => {
    const { registry } = await signedIn();
    const [checkout, linked] = [checkoutAtHome('checkout', shop.remote), checkoutAtHome('linked', shop.remote)];
    const folder = folderAtHome('folder');
    for (const root of [checkout, folder]) {
      await bind(root, shop.id);
      // Leaves the binding as one that was written without its `.gitignore`.
      rmSync(join(root, '.vextal/.gitignore'), { force: true });
    }
    // `folder` is no checkout, so the cycle has no reason to put a `.gitignore` there. If one
    // shows up beside `config.json`, it was written through this link.
    symlinkSync(join(folder, '.vextal'), join(linked, '.vextal'));
    store({ [checkout]: {}, [linked]: {}, [folder]: {} });
    await registry.proactiveCycle();
    expect(readFileSync(join(checkout, '.vextal/.gitignore'), 'utf8')).toContain('/config.json\n');
    expect(readdirSync(join(folder, '.vextal'))).toEqual(['config.json']);
  });

  test('notes which folders are worktrees, also those of earlier versions, for when nobody can tell', async () => {
    const { registry } = await signedIn();
    const { main, worktree } = checkoutWithWorktree(homedir());
    store({ [main]: {}, [worktree]: {} });
    const noted = async () => {
      await registry.proactiveCycle();
      return registry.list().map(({ seen_as_worktree = false }) => seen_as_worktree);
    };
    expect(await noted()).toEqual([false, true]);
    // The worktree's `.git` file now points to a repository that is gone, so nobody can tell what
    // the folder is, and the earlier note stands. Once that file is removed too, the folder is
    // plainly no worktree, and the note changes.
    renameSync(main, join(homedir(), 'away'));
    expect(await noted()).toEqual([false, true]);
    rmSync(join(worktree, '.git'));
    expect(await noted()).toEqual([false, false]);
  });

  test('a repair does not undo a link that was made while the service was asked', async () => {
    const { registry, standIn } = await signedIn();
    const root = checkoutAtHome('stale', shop.remote);
    await bind(root, 'deleted');
    store({ [root]: {} });
    const listing = { method: 'GET', path: '/projects' };
    await standIn.fault({ ...listing, delayMs: 1000 });
    const cycle = registry.proactiveCycle();
    // The repair has read the old binding by now and waits for the listing. It must look at the
    // file again before it writes, or it would replace the link made in the meantime.
    await expect.poll(() => standIn.requests(listing)).toHaveLength(1);
    await bind(root, tides.id);
    await cycle;
    expect((await findWorkspaceBinding(root))?.binding.project_id).toBe(tides.id);
  });

  test('the stop ends a running one, which records nothing more', async () => {
    const { registry, standIn } = await signedIn();
    store({ [checkoutAtHome('a', shop.remote)]: {}, [checkoutAtHome('b', shop.remote)]: {} });
    await standIn.fault({ ...RESOLVE, delayMs: 1000 });
    const cycle = registry.proactiveCycle();
    await expect.poll(() => standIn.requests(RESOLVE)).toHaveLength(1);
    // The first lookup is still under way. After the abort its answer no longer counts as current,
    // so it is not recorded, and the second checkout is not asked about.
    await registry.stop();
    await cycle;
    expect(await standIn.requests(RESOLVE)).toHaveLength(1);
    expect(registry.syncGroups()).toEqual([]);
  });

  test('in an outage it raises no alarm, and changes a record only as its binding file did', async () => {
    const { registry, standIn, notices } = await signedIn();
    const checkout = (name: string) => checkoutAtHome(name, shop.remote);
    const [automatic, bound, overruled] = [checkout('automatic'), checkout('bound'), checkout('overruled')];
    const [rebound, unbound] = [checkout('rebound'), checkout('unbound')];
    for (const root of [bound, rebound, unbound]) await bind(root, shop.id);
    // Names no project, so the lookup below fills in the one that the remote belongs to. The old
    // file time puts the binding before that lookup, so the outage must not bring the missing
    // project back.
    utimesSync(await bind(overruled, null), 1, 1);
    for (const root of [automatic, bound, overruled, rebound, unbound]) await registry.resolveWorkspace(root);
    const before = registry.list();

    await standIn.stop();
    // A time in the future makes the file newer than the last lookup, however coarse the file
    // system's clock is.
    const soon = new Date(Date.now() + 1000);
    utimesSync(await bind(rebound, 'p', 'another-account'), soon, soon);
    rmSync(workspaceBindingPath(unbound));
    await registry.proactiveCycle();
    expect(registry.list().slice(0, 3)).toEqual(before.slice(0, 3));
    // The slice starts at `overruled`, which still has the project from the service. `rebound`
    // follows its new file, but without a name, as nobody can be asked for it. `unbound` has lost
    // its file and with it both account and project.
    expect(registry.list().slice(2)).toMatchObject([
      { account_id: demo.accountId, project_id: shop.id },
      { account_id: 'another-account', project_id: 'p', project_name: null },
      { account_id: null, project_id: null, explicitly_bound: false },
    ]);
    expect(notices).toEqual([]);
  });
});
