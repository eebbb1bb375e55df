/*
 * Follows real temporary folders with a FolderWatch, changes something on disk and polls until the
 * callback has run. The callback carries no details, so a counter or a flag shows that something
 * was heard, not what. The Windows tests import the module after watchAsOnWindows, because it
 * reads the platform while it loads. Following nothing at the end closes the watchers that are
 * still open.
 */
import fs, { appendFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { watchAsOnWindows } from '@tarrowind/shared/testing/windows-watches.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { FolderWatch } from './folder-watch.ts';

test('a folder is heard of when it is made, then three levels deep, also when it is made anew', async () => {
  const home = temporaryFolder();
  const plans = join(home, '.codex', 'plans');
  const deepest = join(plans, 'thread', 'turn');
  let heard = 0;
  const watch = new FolderWatch(() => heard++);
  onTestFinished(() => watch.follow([]));

  for (const change of [
    () => mkdirSync(deepest, { recursive: true }),
    () => writeFileSync(join(deepest, 'PLAN.md'), 'First'),
    () => rmSync(plans, { recursive: true }),
    () => mkdirSync(plans),
    () => writeFileSync(join(plans, 'PLAN.md'), 'Second'),
  ]) {
    // Watchers fit the folders as they are at the call, so each change needs a new follow. At
    // first neither .codex nor plans exists, and the home folder is listened to for the name
    // .codex; by the second change turn is watched as level 3.
    await watch.follow([plans]);
    heard = 0;
    change();
    await expect.poll(() => heard).toBeGreaterThan(0);
  }
});

test('what lies beside an awaited folder, or behind a link, is not heard', async () => {
  const [home, elsewhere] = [temporaryFolder(), temporaryFolder()];
  const plans = join(home, 'plans');
  mkdirSync(plans);
  symlinkSync(elsewhere, join(plans, 'link'));
  let heard = 0;
  const watch = new FolderWatch(() => heard++);
  onTestFinished(() => watch.follow([]));
  // The missing .claude makes the home folder listen for exactly that name, which .claude.json is
  // not.
  await watch.follow([plans, join(home, '.claude', 'plans')]);

  writeFileSync(join(home, '.claude.json'), '{}');
  writeFileSync(join(elsewhere, 'PLAN.md'), 'Foreign');
  // Events come in order, so this one event is the last.
  mkdirSync(join(plans, 'last'));
  await expect.poll(() => heard).toBeGreaterThan(0);
  // A count above 1 would mean that one of the two writes before had been heard as well.
  expect(heard).toBe(1);
});

test('on Windows people can rename a project and what is around it, since nothing there is held', async () => {
  watchAsOnWindows();
  const onWindows = await import('./folder-watch.ts');
  const project = join(temporaryFolder(), 'shop');
  const [worktrees, file] = [join(project, '.git', 'worktrees'), join(project, 'AGENTS.md')];
  mkdirSync(worktrees, { recursive: true });
  let heard = false;
  const watch = new onWindows.FolderWatch(() => {
    heard = true;
  });
  onTestFinished(() => watch.follow([]));
  const isHeard = (change: () => unknown) => {
    change();
    return heard;
  };
  await watch.follow([worktrees], [], [project]);
  await expect.poll(() => isHeard(() => mkdtempSync(join(worktrees, 'next-')))).toBe(true);
  await watch.follow([], [file], [project]);
  heard = false;
  await expect.poll(() => isHeard(() => appendFileSync(file, 'Use tabs.\n'))).toBe(true);
  expect(fs.watch).not.toHaveBeenCalled();
});

test('on Windows a silent drive with many files leaves threads to others, and they are heard of', async () => {
  watchAsOnWindows();
  const onWindows = await import('./folder-watch.ts');
  const [drive, project] = [temporaryFolder(), temporaryFolder()];
  const file = join(project, 'AGENTS.md');
  // Node has four threads for file calls by default, so five files that never answer could take
  // them all.
  const away = ['a', 'b', 'c', 'd', 'e'].map((name) => join(drive, name, 'AGENTS.md'));
  const { asked } = silence(drive);
  const byNode = vi.spyOn(fs, 'watchFile');
  syncBuiltinESMExports();
  let heard = false;
  const watch = new onWindows.FolderWatch(() => {
    heard = true;
  });
  onTestFinished(() => watch.follow([]));
  await watch.follow([], [...away, file], [drive, project]);
  const isHeard = () => {
    appendFileSync(file, 'Use tabs.\n');
    return heard;
  };
  await expect.poll(isHeard).toBe(true);
  // At most two requests to the silent drive leave threads free for the file in the project.
  expect(asked.length).toBeLessThan(3);
  expect(byNode).not.toHaveBeenCalled();
});
