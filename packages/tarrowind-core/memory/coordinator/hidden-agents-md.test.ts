/*
 * Runs the coordinator on real Git repositories, where memories are delivered into an AGENTS.md
 * that Git is kept from listing, and checks what becomes of it once a person or program writes
 * there. The setup syncs two repositories in turn, so the first still has its file while passes
 * work in the second. Most tests then write into the first and poll, since the coordinator reacts
 * in its own time. Git itself is asked, or the file is read, to see the result.
 */
import { execFileSync } from 'node:child_process';
import fs, { appendFileSync, closeSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fact, SyncScene } from '../testing/sync-scene.ts';
import { coordinatorOf } from '../testing/test-coordinator.ts';

/**
 * Brackets are a pattern in Git's ignore rules, and Git quotes a letter such as é in its usual
 * output, so this path shows whether both are handled.
 */
const WORKSPACE = 'apps/wéb [1]';

/**
 * The identity is passed along because a commit fails on a machine that has none set. No shell is
 * involved, so spaces and brackets reach Git unchanged.
 */
const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@vextal.example', ...args], {
    cwd,
    encoding: 'utf8',
    stdio: 'pipe',
  });

/** Two repositories, of which the agents have left the first. */
async function setUp() {
  const computer = (await SyncScene.start()).computer();
  const { coordinator, account } = coordinatorOf(computer);
  computer.write('.codex/config.toml', '');
  computer.remember('one', fact(1));
  coordinator.start();
  const [left, current] = ['left', 'current'].map((name) => join(computer.home, name)) as [string, string];
  for (const repository of [left, current]) {
    computer.ferylRoot = join(repository, WORKSPACE);
    mkdirSync(computer.ferylRoot, { recursive: true });
    // Git keeps no empty folders; with this file committed, a new worktree has the workspace
    // folder too. The commit comes before the pass, so AGENTS.md stays untracked, and ignore rules
    // work only on untracked files.
    writeFileSync(join(computer.ferylRoot, 'index.html'), '');
    git(repository, 'init', '--quiet');
    git(repository, 'add', '.');
    git(repository, 'commit', '--quiet', '-m', 'Begin');
    await coordinator.syncNow();
    expect(readFileSync(join(computer.ferylRoot, 'AGENTS.md'), 'utf8')).toContain(fact(1));
  }
  return { computer, coordinator, account, left };
}

type Scene = Awaited<ReturnType<typeof setUp>>;

test.each<[string, (scene: Scene) => unknown]>([
  ['in a repository that the agents have left', ({ left }) => left],
  [
    'there after a restart, signed out',
    async ({ computer, coordinator, left }) => {
      // With the first coordinator stopped, only the signed-out one can notice what is written.
      await coordinator.stop();
      const next = coordinatorOf(computer);
      next.account.signedIn = false;
      next.coordinator.start();
      return left;
    },
  ],
  [
    'there in private mode',
    async ({ coordinator, account, left }) => {
      account.paused = 'private';
      await coordinator.syncNow();
      return left;
    },
  ],
  [
    'there in a new worktree, and in the next one',
    ({ computer, left }) => {
      // Linked worktrees share .git/info/exclude with their repository, so a rule made for the
      // first checkout hides an AGENTS.md here as well, though none was delivered.
      const trees = ['one', 'two'].map((name) => join(computer.home, 'trees', name)) as [string, string];
      for (const tree of trees) git(left, 'worktree', 'add', '--quiet', tree);
      return trees[1];
    },
  ],
  [
    'there while a pass waits for the service',
    ({ computer, coordinator, left }) => {
      // The pass stays under way until the test ends, so it must not be awaited; the rejection
      // then lets it finish.
      const answer = Promise.withResolvers<never>();
      vi.spyOn(computer.api, 'ferylStatus').mockReturnValue(answer.promise);
      void coordinator.syncNow();
      onTestFinished(() => answer.reject(new Error('no answer')));
      return left;
    },
  ],
])('Git soon sees the AGENTS.md that a person writes %s', async (_, prepare) => {
  const repository = (await prepare(await setUp())) as string;
  const file = join(WORKSPACE, 'AGENTS.md');
  writeFileSync(join(repository, file), 'Use tabs.\n');
  // This lists untracked files that no rule ignores, so it stays empty while AGENTS.md is hidden.
  // With -z the path comes unquoted and ends in a NUL.
  await expect.poll(() => git(repository, 'ls-files', '-z', '--others', '--exclude-standard', file)).toBe(`${file}\0`);
  expect(readFileSync(join(repository, file), 'utf8')).toBe('Use tabs.\n');
});

test('lines that a program appends there one by one all stay', async () => {
  const { left } = await setUp();
  const path = join(left, WORKSPACE, 'AGENTS.md');
  const lines = ['Use tabs.\n', 'Mind the tides.\n', 'Ask first.\n', 'Ship it.\n'];
  // The file stays open across all lines. If it were replaced by another under the same name,
  // later lines would go into the old one and be lost.
  const file = openSync(path, 'a');
  for (const line of lines) {
    appendFileSync(file, line);
    // The pause gives the coordinator time to take the memories out between two lines.
    await sleep(200);
  }
  closeSync(file);
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(lines.join(''));
});

test('memories leave again when a person goes on writing in an editor that still has them', async () => {
  const { left } = await setUp();
  const path = join(left, WORKSPACE, 'AGENTS.md');
  const memories = readFileSync(path, 'utf8');
  for (const lines of ['Use tabs.\n', 'Use tabs.\nMind the tides.\n']) {
    // The second round writes the memories back after they were taken out, as an editor does that
    // saves its old text with one more line.
    writeFileSync(path, memories + lines);
    await expect.poll(() => readFileSync(path, 'utf8')).toBe(lines);
  }
});

test('Git ignores no AGENTS.md any more once the last worktree with memories is gone', async () => {
  const { computer, coordinator, left } = await setUp();
  const tree = join(computer.home, 'tree');
  git(left, 'worktree', 'add', '--quiet', tree);
  computer.ferylRoot = join(tree, WORKSPACE);
  await coordinator.syncNow();
  // The first checkout's own copy goes too, so the worktree removed next is the last place with
  // memories.
  rmSync(join(left, WORKSPACE, 'AGENTS.md'));
  git(left, 'worktree', 'remove', '--force', tree);
  await expect.poll(() => readFileSync(join(left, '.git/info/exclude'), 'utf8')).not.toContain('AGENTS.md');
});

test('drives that do not answer hold up neither the app nor memory sync, nor what a person writes elsewhere', async () => {
  const { computer, coordinator, left } = await setUp();
  // One comes before the others here, and one after them, in whichever order they are looked at.
  const [away, zone] = ['away', 'zone'].map((name) => join(computer.home, name)) as [string, string];
  for (const folder of [away, zone]) mkdirSync(join(folder, '.vextal'), { recursive: true });
  git(left, 'worktree', 'add', '--quiet', join(zone, 'tree'));
  // One has a repository with a worktree here.
  git(away, 'init', '--quiet');
  git(away, 'commit', '--quiet', '--allow-empty', '-m', 'Begin');
  const tree = join(computer.home, 'borrowed');
  git(away, 'worktree', 'add', '--quiet', tree);
  mkdirSync(join(tree, '.vextal'));
  // Both folders fall silent only after the repositories and worktrees on them are made.
  const { asked } = silence(away, zone);
  // These two calls do their work in the calling thread, so a single one on a silent drive could
  // freeze the app. The sync makes named imports see the spies, and later the originals again.
  const inStep = [vi.spyOn(fs, 'statSync'), vi.spyOn(fs, 'watch')];
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });

  expect(await coordinator.syncNow()).toMatchObject({ ok: true });
  const file = join(WORKSPACE, 'AGENTS.md');
  for (const repository of [join(computer.home, 'current'), left]) {
    writeFileSync(join(repository, file), 'Use tabs.\n');
    const untracked = () => git(repository, 'ls-files', '-z', '--others', '--exclude-standard', file);
    await expect.poll(untracked).toBe(`${file}\0`);
    // The first round writes in the checkout in use; the second writes in the other repository
    // after the passes have moved there.
    computer.ferylRoot = join(left, WORKSPACE);
    expect(await coordinator.syncNow()).toMatchObject({ ok: true });
  }
  const isAway = (path: unknown) => [away, zone].some((folder) => String(path).startsWith(folder));
  expect(inStep.flatMap(({ mock }) => mock.calls.filter(([path]) => isAway(path)))).toEqual([]);
  // Three requests at most leave one of Node's four default file threads free.
  expect(asked.length).toBeLessThan(4);
});
