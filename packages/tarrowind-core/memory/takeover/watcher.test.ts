/*
 * Drives the watcher through real scans of a home directory, with the sign-in, the edition and the
 * notice sink replaced. Each test builds its watchers with newWatcher and looks at the states
 * handed to onState, the notices sent, or the state a check returns. What has been told must
 * outlast a watcher, so the drift test makes a new one for each check.
 */
import { symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { type Notice, Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setNativeAutoMemory } from './claude-switch.ts';
import { writeMemory } from './testing/claude-home.ts';
import { NativeMemoryWatcher } from './watcher.ts';

/**
 * Archives without a live index, as a finished takeover leaves them.
 */
const ARCHIVED = { '.archived/2026-01-01/MEMORY.md': 'x', '.archived/2026-01-02/a.md': 'y' };

/** As after a restart: with a notifier that has sent nothing. */
function newWatcher({ sinkFails = false, onEdition = false } = {}) {
  const log = recordingLogger();
  const notices: Notice[] = [];
  const states: NativeMemoryState[] = [];
  const readSignedIn = vi.fn(async () => true);
  const readFeryl = vi.fn(async () => onEdition);
  const notifier = new Notifier(log, (notice) => {
    // The throw comes before the push, so a failed notice is not counted as sent.
    if (sinkFails) throw new Error('no desktop');
    notices.push(notice);
  });
  const watcher = new NativeMemoryWatcher({
    log,
    notifier,
    onState: (state) => states.push(state),
    readSignedIn,
    readFeryl,
  });
  onTestFinished(() => watcher.stop());
  return { watcher, notices, states, readSignedIn, readFeryl };
}

async function noticesOfACheck(options?: Parameters<typeof newWatcher>[0]) {
  const { watcher, notices } = newWatcher(options);
  await watcher.checkNow();
  return notices.map(({ title }) => title);
}

test('measures what each agent keeps', async () => {
  // Two files count: the hidden one and the .txt do not. At four characters a token, the 6250
  // session tokens stand for 25,000 characters, so only part of the 30,000 in the index is counted
  // there, while the corpus figure takes in all of both files.
  const live = writeMemory('a', { 'MEMORY.md': 'x'.repeat(30_000), 'b.md': 'x', '.hidden.md': 'x', 'c.txt': 'x' });
  const archived = writeMemory('b', ARCHIVED);
  // Without an index and without an archive, this folder shows up in neither list of the scan.
  writeMemory('c', { 'no-index.md': 'x' });
  writeFiles(homedir(), {
    '.codex/memories/MEMORY.md': '1',
    '.codex/memories_v2/memory_summary.md': '1234',
    '.codeium/windsurf/memories/1/2/3/deep.json': '12345',
    '.codeium/windsurf/memories/1/2/3/4/too-deep.md': 'x',
    '.gemini/antigravity/knowledge/a/metadata.json': '{}',
    '.gemini/antigravity/knowledge/b.pb': 'x',
    '.gemini/antigravity-ide/knowledge/c/artifacts/c.md': 'x',
    '.gemini/antigravity-cli/plugins/vextal/plugin.json': '{}',
  });
  symlinkSync(live, join(homedir(), '.gemini/antigravity/knowledge/link'));

  // Windsurf's deep.json counts, but the file one folder further down does not: five characters,
  // rounded up, make 2 tokens. The archives are reported as one entry under the newest folder,
  // with the files of both.
  expect(await newWatcher().watcher.checkNow()).toMatchObject({
    scan: { liveDirs: [live], archivedDirs: [archived] },
    dirSummaries: [{ memoryDir: live, summary: { fileCount: 2, approxSessionTokens: 6250, approxCorpusTokens: 7501 } }],
    archives: [{ archiveDir: join(archived, '.archived/2026-01-02'), files: 2 }],
    foreignHosts: [
      { hostId: 'cursor', exists: false, fileCount: 0, approxTokens: null },
      { hostId: 'codex', exists: true, fileCount: 2, approxTokens: 2 },
      { hostId: 'windsurf', exists: true, fileCount: 1, approxTokens: 2 },
      { hostId: 'antigravity', exists: true, fileCount: 2, approxTokens: null },
    ],
    drift: { kind: 'unmanaged-with-archives', dirs: [archived] },
  });
});

test('each distinct drift is told once, across restarts, and only when it can be acted on', async () => {
  // The file is not valid JSON, and the checks must get past it.
  writeFiles(userConfigPath(), { 'native-memory-watch.json': '{' });
  writeMemory('a', ARCHIVED);
  expect(await noticesOfACheck({ onEdition: true })).toEqual([]);
  // A notice that could not be shown must not be remembered as told, or the next check would stay
  // silent.
  expect(await noticesOfACheck({ sinkFails: true })).toEqual([]);
  expect(await noticesOfACheck()).toEqual(['Native memory is back on']);
  expect(await noticesOfACheck()).toEqual([]);

  await setNativeAutoMemory('disable');
  expect(await noticesOfACheck()).toEqual([]);
  // Each new live folder changes the drift, so the second one is told as well, although the title
  // is the same.
  for (const project of ['b', 'c']) {
    writeMemory(project);
    expect(await noticesOfACheck()).toEqual(['Native memory needs attention']);
  }
  await setNativeAutoMemory('off');
  expect(await noticesOfACheck()).toEqual([]);
});

test('callers share a check, but whoever changed something gets a new one', async () => {
  const { watcher, readFeryl } = newWatcher();
  // Holds the first check open at the service, after it has read the disk and before it ends.
  const service = Promise.withResolvers<boolean>();
  readFeryl.mockReturnValueOnce(service.promise);
  const [first, second] = [watcher.checkNow(), watcher.checkNow()];
  // The survey comes before this call, so the switch below changes too late for the first check to
  // see.
  await expect.poll(() => readFeryl).toHaveBeenCalled();
  await setNativeAutoMemory('disable');
  // Queued behind the held check instead of joining it, so it reads the disk after the change and
  // finds managed true.
  const third = watcher.checkAfterChange();
  service.resolve(false);
  expect(await first).toBe(await second);
  expect([(await first).managed, (await third).managed]).toEqual([false, true]);
});

test('follows the sign-in, and asks the service only for someone who is signed in', async () => {
  const { watcher, states, readSignedIn, readFeryl } = newWatcher({ onEdition: true });
  expect(await watcher.refreshSignedIn()).toBeNull();
  await watcher.checkNow();
  // A failed read keeps the last known answer, here true, so nothing has changed and onState is
  // not called.
  readSignedIn.mockRejectedValueOnce(new Error('unreadable'));
  await watcher.refreshSignedIn();
  readSignedIn.mockResolvedValue(false);
  // Forgets the earlier calls but keeps the answer, so the last expectation covers only the
  // signed-out refresh.
  readFeryl.mockClear();
  await watcher.refreshSignedIn();
  expect(states).toMatchObject([
    { signedIn: true, feryl: true },
    { signedIn: false, feryl: false },
  ]);
  expect(readFeryl).not.toHaveBeenCalled();
});

test('checks at its start and every six hours, until it is stopped', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { watcher, states } = newWatcher();
  watcher.start();
  // Waits for the check that start began, since both go through the same queue. The flags are
  // unchanged, so it adds no state of its own.
  await watcher.refreshSignedIn();
  vi.advanceTimersByTime(6 * 3_600_000);
  await watcher.refreshSignedIn();
  // One state from the start and one from the single interval that has passed.
  expect(states).toHaveLength(2);
  watcher.stop();
  expect(vi.getTimerCount()).toBe(0);
});
