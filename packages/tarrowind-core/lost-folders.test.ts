/*
 * Checks that four kinds of folder watch report the loss of their folder once and notice a file in
 * a new folder at the same path. An entry of WATCHING starts its watch and registers its end. The
 * test then loses the folder, makes it again and writes to it, letting time and a pass go by after
 * each step. Loss and change end up in two mocks, however a watch tells them.
 */
import { mkdirSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { watchAsOnWindows } from '@tarrowind/shared/testing/windows-watches.ts';
import { expect, onTestFinished, test, vi } from 'vitest';

interface Scene {
  folder: string;
  onLoss(): void;
  onChange(): void;
}

/** All who watch a folder. Each answers what its next pass does to the watch, or nothing if it has no passes. */
const WATCHING = {
  async source({ folder, onLoss, onChange }: Scene) {
    const { watchFolder } = await import('./sources/watching/watch-folder.ts');
    onTestFinished(watchFolder(folder, onChange, onLoss));
  },
  async 'sign-in'({ folder, onLoss, onChange }: Scene) {
    const { AuthFileWatch } = await import('./engine/account/auth-file-watch.ts');
    // A loss shows here only as a logged warning, so a second warning would also fail the count at
    // the end.
    const watch = new AuthFileWatch({ ...recordingLogger(), warn: onLoss }, onChange);
    onTestFinished(() => watch.stop());
    await watch.start([join(folder, 'a.md')]);
  },
  async plans({ folder, onLoss, onChange }: Scene) {
    const { PlanWatcher } = await import('./context/plans/plan-watcher.ts');
    const watcher = new PlanWatcher(folder, { ...recordingLogger(), warn: onLoss }, onChange);
    onTestFinished(() => watcher.close());
    return () => watcher.renew();
  },
  async memory({ folder, onLoss, onChange }: Scene) {
    const { FolderWatch } = await import('./memory/coordinator/folder-watch.ts');
    // The loss is a change like any other, which brings about a pass.
    let onEvent = onLoss;
    const watch = new FolderWatch(() => onEvent());
    onTestFinished(() => watch.follow([]));
    await watch.follow([folder]);
    return () => {
      // The first pass comes after the loss, so events from then on count as changes.
      onEvent = onChange;
      return watch.follow([folder]);
    };
  },
};

/**
 * Enough without a recursive removal, as the folder is still empty when it is lost.
 */
const remove = rmdirSync;
const moveAway = (folder: string) => renameSync(folder, `${folder}-old`);

test.each([
  ['source', 'deleted on Linux', remove],
  ['source', 'deleted on Windows', remove],
  ['source', 'moved away on Windows', moveAway],
  ['sign-in', 'moved away on Linux', moveAway],
  ['sign-in', 'deleted on Windows', remove],
  ['sign-in', 'moved away on Windows', moveAway],
  ['plans', 'deleted on Linux', remove],
  ['plans', 'deleted on Windows', remove],
  ['plans', 'moved away on Windows', moveAway],
  ['memory', 'moved away on Linux', moveAway],
  ['memory', 'deleted on Windows', remove],
] as const)('the watch for %s tells once that its folder was %s, and hears the next one', async (who, fate, lose) => {
  // The fake clock also moves along with real time, so a watch's timers can fire during the real
  // sleep too, not only in the jump of a minute.
  vi.useFakeTimers({
    toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'],
    shouldAdvanceTime: true,
  });
  if (fate.endsWith('Windows')) watchAsOnWindows();
  const folder = join(temporaryFolder(), 'shop');
  mkdirSync(folder);
  const [onLoss, onChange] = [vi.fn(), vi.fn()];
  const pass = await WATCHING[who]({ folder, onLoss, onChange });
  /** Real time for the system's events, and then a minute. */
  const goOn = async () => {
    await sleep(50);
    await vi.advanceTimersByTimeAsync(60_000);
    await pass?.();
  };

  lose(folder);
  await goOn();
  mkdirSync(folder);
  await goOn();
  // Changes heard up to here, such as the return of the folder, must not pass for the new file.
  onChange.mockClear();
  writeFileSync(join(folder, 'a.md'), 'New');
  await goOn();
  await expect.poll(() => onChange).toHaveBeenCalled();
  // Checked last, so that a repeated report in a later round fails as well.
  expect(onLoss).toHaveBeenCalledTimes(1);
});
