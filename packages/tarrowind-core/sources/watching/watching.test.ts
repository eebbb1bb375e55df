/*
 * Follows an edit on disk to the scan it causes, with tests at several layers: `watchFolder`
 * alone, `WatchedFolders` with its worker thread, `AutomaticScans` on a fake clock, and a whole
 * coordinator. Files are really written, moved and removed in temporary folders, and what is heard
 * is polled for, as news comes with a delay. That nothing happens can't be polled for, so those
 * checks wait a fixed time first. Each watcher is ended by the function that `watchFolder`
 * returns, handed to `onTestFinished`.
 */
import { renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { SourceStore } from '../source-store.ts';
import { linkedSource, scanToRest, startCoordinator } from '../testing/linked-source.ts';
import { AutomaticScans } from './automatic-scans.ts';
import { watchFolder } from './watch-folder.ts';
import { WatchedFolders } from './watched-folders.ts';

const MINUTE = 60_000;

// The scan comes first because `WatchedFolders.watch` passes over a source with neither
// `autoRefresh` nor a `lastScanAt`.
test('a scanned source notices a change in its folder', async () => {
  const { coordinator, sourceId, root } = await linkedSource();
  await scanToRest(coordinator, sourceId);
  let edits = 0;
  // The thread may not be watching yet, so the edit is repeated.
  const editAndLook = () => {
    // A new name each time (`0.ts`, `1.ts`), so every poll makes a change of its own.
    writeFiles(root, { [`${edits++}.ts`]: '' });
    return coordinator.list()[0]?.lastChangedAt;
  };
  await expect.poll(editAndLook, { interval: 500, timeout: 20_000 }).not.toBeNull();
});

test('a folder that is linked to another project is kept from its old one until it is linked back', async () => {
  const { standIn, coordinator, sourceId, root } = await linkedSource({ 'notes.md': 'Old' });
  await scanToRest(coordinator, sourceId);
  await coordinator.setDocumentSelection(sourceId, ['notes.md']);
  // Stopped before the binding changes, so that only the coordinator started below can react to
  // it.
  await coordinator.stop();
  const linkTo = ({ id }: { id: string }) =>
    writeWorkspaceBinding(root, { account_id: demo.accountId, project_id: id });
  // The number of scans and the bodies of synced documents. It goes from `[1, ['Old']]` to `[2,
  // ['New']]`: one more scan, but still one document, with its body replaced.
  const sent = async () => [
    (await standIn.read('scans')).length,
    (await standIn.read('documents', { source: 'sync' })).map(({ body }) => body),
  ];
  await linkTo(demo.projects[1]);
  writeFiles(root, { 'notes.md': 'New' });

  // An hour later, when neither the wait after a change nor that after a refusal takes long.
  const { setTimeout } = globalThis;
  // Only delays of exactly five minutes or one become 100 ms; others, such as the 500 ms between
  // polls, stay as they are. It calls the `setTimeout` taken before the spy, or it would call
  // itself.
  const shorter = (run: () => void, ms = 0) => setTimeout(run, [5 * MINUTE, MINUTE].includes(ms) ? 100 : ms);
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(shorter as never);
  // Only `Date` is faked: timers still run, while the last scan now lies an hour back.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * MINUTE });
  onTestFinished(() => void vi.useRealTimers());
  const idle = await startCoordinator(undefined, 60);
  let edits = 0;
  const editAndLook = () => {
    writeFiles(root, { [`${edits++}.ts`]: '' });
    return idle.list()[0]?.lastChangedAt;
  };
  await expect.poll(editAndLook, { interval: 500, timeout: 20_000 }).not.toBeNull();
  // Several times the shortened 100 ms, so that a scan sent to the wrong project would have shown
  // by now.
  await sleep(1000);
  expect(await sent()).toEqual([1, ['Old']]);
  // No file is edited after this, so the change noted earlier must have been kept for the scan
  // that follows.
  await linkTo(demo.projects[0]);
  await expect.poll(sent, { timeout: 10_000 }).toEqual([2, ['New']]);
});

test('what no scan reads is no change; a folder of sources that is moved in is one', async () => {
  const [root, elsewhere] = [temporaryFolder(), temporaryFolder()];
  const onChange = vi.fn();
  onTestFinished(watchFolder(root, onChange, () => {}));
  writeFiles(root, {
    'dist/a.js': '',
    'web/node_modules/a.js': '',
    '.vextal/state.json': '',
    '.agents/rules/vextal-shared-memory.md': '',
    'web/.venv/lib/a.py': '',
    '.worktrees/feature/src/a.ts': '',
    'worktrees/feature/src/a.ts': '',
    'notes.txt': '',
    Makefile: '',
  });
  await sleep(1600);
  expect(onChange).not.toHaveBeenCalled();
  writeFiles(elsewhere, { 'api/deep/a.CS': '' });
  // One rename brings in the whole tree, so the source file, a level further down and with its
  // ending in capitals, is never written under the watched root itself.
  renameSync(join(elsewhere, 'api'), join(root, 'api'));
  await expect.poll(() => onChange).toHaveBeenCalled();
});

test('a hidden document that scans offer is a change', async () => {
  // A root for each path, so that news of one can't pass for news of the other.
  const isHeard = async (path: string) => {
    const root = temporaryFolder();
    const onChange = vi.fn();
    onTestFinished(watchFolder(root, onChange, () => {}));
    writeFiles(root, { [path]: '' });
    await expect.poll(() => onChange).toHaveBeenCalled();
  };
  await Promise.all(['.github/guide.md', '.rules.md'].map(isHeard));
});

test('edits are heard after folders were made anew, moved or replaced, and beside one that may not be read', async () => {
  // The fake clock keeps pace with the real one, so waits end by themselves, yet it can also be
  // moved on by a minute below.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const all = temporaryFolder();
  const move = (from: string, to: string) => renameSync(join(all, from), join(all, to));
  const scenes: Record<string, () => void | Promise<void>> = {
    // The same path, but a new `src` folder: a watch held on the old one would hear nothing more.
    rebased() {
      rmSync(join(all, 'rebased/src'), { recursive: true });
      writeFiles(all, { 'rebased/src/a.ts': 'theirs' });
    },
    async away() {
      move('away', 'elsewhere');
      await sleep(300);
      move('elsewhere', 'away');
    },
    replaced() {
      writeFiles(all, { 'clone/src/a.ts': '' });
      move('replaced', 'old');
      move('clone', 'replaced');
    },
    linked() {
      writeFiles(all, { 'other-disk/src/a.ts': '' });
      move('linked', 'older');
      // The target is relative to the folder that holds the link, so it leads to `other-disk` in
      // `all`.
      symlinkSync('other-disk', join(all, 'linked'));
    },
    // Not even the person who runs this test can open it.
    closed: () => symlinkSync('loop', join(all, 'closed/loop')),
  };
  const heard = new Map<string, number>();
  // All folders exist and are watched before the first scene is played.
  for (const name of Object.keys(scenes)) {
    writeFiles(all, { [`${name}/src/a.ts`]: '' });
    onTestFinished(
      watchFolder(
        join(all, name),
        () => heard.set(name, 1 + (heard.get(name) ?? 0)),
        () => {},
      ),
    );
  }
  await Promise.all(Object.values(scenes).map((play) => play()));
  await sleep(200);
  await vi.advanceTimersByTimeAsync(MINUTE);
  await sleep(1500);
  // Nobody told what differs in a fresh clone.
  expect([...heard.keys()]).toEqual(expect.arrayContaining(['replaced', 'linked']));
  // What the scenes themselves caused is dropped, so the last check rests on the edits below. In
  // `linked`, that edit goes through the link.
  heard.clear();
  for (const name of Object.keys(scenes)) writeFiles(all, { [`${name}/src/a.ts`]: 'mine' });
  await expect.poll(() => [...heard.keys()].sort()).toEqual(Object.keys(scenes).sort());
});

test('a folder that is gone leaves a line in the log, without its path', async () => {
  const log = recordingLogger();
  const watched = new WatchedFolders(log, () => {});
  onTestFinished(() => watched.close());
  const root = join(temporaryFolder(), 'unplugged');
  // The folder was never made, so watching fails in the thread, which posts the failure back to be
  // logged with the root replaced. `autoRefresh` stands in for a last scan here.
  watched.watch({ sourceId: 'a', root, autoRefresh: true } as LocalSource);
  await expect.poll(() => log.lines.join()).toMatch(/local source not watched: ENOENT.*\[local source\]/);
});

// Changes come at minutes 0 and 2, so the plain case is 2 + 5 = 7. A scan 10 minutes before the
// start holds it until 30 − 10 = 20. Other hindrances are looked at again each minute: battery
// until 12.5 gives 13, and activity until 8.5 gives 10, as a full minute away is reached only at
// 9.5.
test.each([
  ['five minutes after the last change', {}, 7],
  ['half an hour after the last scan', { scannedMinutesAgo: 10 }, 20],
  ['not by a clock that was set back', { scannedMinutesAgo: -100_000 }, 7],
  ['once the computer is plugged in', { batteryUntil: 12.5 }, 13],
  ['once the person has been away for a minute', { activeUntil: 8.5 }, 10],
  ['once the scan that is under way has ended', { scanningUntil: 8.5 }, 9],
  ['a minute after a refusal', { refusals: 2 }, 9],
])('an automatic scan starts %s', async (_when, scene, minute) => {
  // By default the last scan is an hour old, so only the wait after a change counts.
  const { scannedMinutesAgo, batteryUntil, activeUntil, scanningUntil, refusals } = {
    scannedMinutesAgo: 60,
    batteryUntil: 0,
    activeUntil: 0,
    scanningUntil: 0,
    refusals: 0,
    ...scene,
  };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const start = Date.now();
  const now = () => (Date.now() - start) / MINUTE;
  const log = recordingLogger();
  const store = new SourceStore(log);
  store.state.sources.a = {
    autoRefresh: true,
    lastScanAt: new Date(start - scannedMinutesAgo * MINUTE).toISOString(),
  } as LocalSource;
  const tries: number[] = [];
  const automatic = new AutomaticScans({
    log,
    store,
    scans: {
      isScanning: () => now() < scanningUntil,
      // `push` gives the new length: with two refusals, the tries at minutes 7 and 8 make 1 and 2
      // and fail, and the third, at 9, succeeds.
      scan: async () => (tries.push(now()) > refusals ? ({} as never) : Promise.reject(new Error('busy'))),
    },
    power: { onBatteryPower: () => now() < batteryUntil, systemIdleSeconds: () => (now() - activeUntil) * 60 },
  });

  automatic.noteChange('a');
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  // Starts the five minutes again; without that the scan would come at minute 5.
  automatic.noteChange('a');
  await vi.advanceTimersByTimeAsync(120 * MINUTE);
  // Exactly one scan after the refused tries, although the clock ran on to minute 122.
  expect(tries.slice(refusals)).toEqual([minute]);
  await store.settled();
});

test('a change just before the drive falls silent is looked at in the thread that watches, not in those that all share', async () => {
  const root = temporaryFolder();
  const onChange = vi.fn();
  onTestFinished(watchFolder(root, onChange, () => {}));
  // After watching has begun but before the writes, so that looking at the change already meets
  // the silence.
  const { asked } = silence(root);
  writeFiles(root, { 'a.ts': '', 'src/b.ts': '' });
  await expect.poll(() => onChange).toHaveBeenCalled();
  expect(asked).toEqual([]);
});

test('the app ends although the thread that watches hangs on a silent drive', async () => {
  // A promise that never settles plays the hanging thread; `close` can then return only through
  // its limit of one second.
  const end = vi.spyOn(Worker.prototype, 'terminate').mockReturnValue(new Promise(() => {}));
  const watched = new WatchedFolders(recordingLogger(), () => {});
  watched.watch({ sourceId: 's', root: temporaryFolder(), autoRefresh: true } as LocalSource);
  await watched.close();
  // `close` has let go of the thread, so it is found as the `this` of the mocked call.
  const [thread] = end.mock.contexts as Worker[];
  // The real `terminate` must be back first, or the last line would wait forever.
  end.mockRestore();
  await thread!.terminate();
});
