/*
 * Runs different ways of saving and checks that each has flushed all it changed by the time its
 * promise resolves. A watcher on disk effects keeps the set of paths still at risk: writes and
 * renames add to it, flushes take away. The set must be empty at the end, and at least one write
 * must have been seen.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { expect, test } from 'vitest';
import { updateSyncState } from './context/state/sync-state.ts';
import { WorkspaceRegistry } from './context/workspaces/registry.ts';
import { PendingMemoryQueue } from './control-room/facades/pending-memories.ts';
import { writeTokenFile } from './engine/account/token-file.ts';
import { recordPrivateSession } from './engine/api/private-sessions.ts';
import { acquireMemorySyncLock } from './memory/store/workspace-lock.ts';

const log = recordingLogger();
const registry = () => new WorkspaceRegistry(log, new Notifier(log, () => {}), () => {});

test.each<[string, (folder: string) => Promise<unknown>]>([
  [
    'a note that is kept for later, and a damaged file of earlier ones',
    () => new PendingMemoryQueue().enqueue({ text: 'a' }),
  ],
  ['a new sign-in, which has used up the old one', () => writeTokenFile({ access_token: 'new', expires_at: 0 })],
  ['a link', (folder) => writeWorkspaceBinding(folder, { account_id: 'a' })],
  ['the list of folders', (folder) => registry().reportSession(folder, 'codex')],
  ['private mode', () => recordPrivateSession('a', 'infinity', Date.now())],
  ['what was synced of each plan', () => updateSyncState(() => {})],
  ["the name of the lock's holder, without which nobody may sync memory", acquireMemorySyncLock],
])('a power cut does not take back %s', async (_, save) => {
  const folder = join(homedir(), 'shop');
  mkdirSync(folder, { recursive: true });
  // The lone brace is not valid JSON, so the queue meets a damaged file. It is laid down before
  // the watcher starts and isn't counted.
  writeFiles(userConfigPath(), { 'pending-memories.json': '{' });
  /** Files whose contents, and folders whose lists of names, are not on the disk yet. */
  const unsaved = new Set<string>();
  let written = 0;
  // Order counts: writing a file, flushing it, renaming it and flushing its folder leaves nothing,
  // while a flush before the write would leave the file in the set.
  watchEffects(({ kind, path }) => {
    if (kind === 'flush') unsaved.delete(path);
    if (kind === 'write') unsaved.add(path);
    if (kind === 'rename') unsaved.add(dirname(path));
    written += Number(kind === 'write');
  });
  await save(folder);
  expect([...unsaved]).toEqual([]);
  // Without this, a save that wrote nothing would pass, as its set is empty too.
  expect(written).toBeGreaterThan(0);
});
