/*
 * Runs takeover, restore and the plain on and off switches through a started engine, with real
 * files in Claude Code's folder and a test service that records requests and can be told to fail.
 * The tests compare three things: what the call returns, what lies on disk and what the service
 * received. `start` builds the engine, signs in where asked and collects the states sent to the
 * windows. Most tests write their memory folders before calling it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { NativeMemoryState } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { gatedFeatureMessage } from '../../engine/account/edition.ts';
import { buildMemoryServices } from '../services.ts';
import { claudeFiles, claudeFolder, writeMemory } from './testing/claude-home.ts';

/**
 * Picks out the handover of a folder, both to make it fail and to count how often it was sent.
 */
const INGEST = { method: 'POST', path: '/memory/ingest-native' };

/** Each with an account of its own, since the process remembers an account's edition. */
async function start({ signedIn = true, feryl = false } = {}) {
  const standIn = await startStandIn();
  const enrolment = { enrolled: true, active: true, project_id: crypto.randomUUID() };
  // Spreading `false` adds nothing, so an ordinary account has no `feryl` field at all.
  const account = await standIn.seed('accounts', { name: 'Team', ...(feryl && { feryl: enrolment }) });
  if (signedIn) await standIn.signIn({ accountId: account.id });
  // Filled in the order in which states are sent, so the last element is what the windows show
  // now.
  const shown: NativeMemoryState[] = [];
  const onNativeMemoryState = (state: NativeMemoryState) => void shown.push(state);
  const { engine } = await startEngine({ memory: buildMemoryServices }, { onNativeMemoryState });
  return { standIn, memory: engine.nativeMemory, mode: engine.privateMode, shown };
}

test('three folders, of which the service refuses the second at first, go over and come back byte for byte', async () => {
  const dirs = ['a', 'b', 'c'].map((project) => writeMemory(project));
  // Already in the layout that the switch writes. With any other spacing the settings would come
  // back reformatted and the byte comparison at the end would fail.
  writeFiles(claudeFolder(), { 'settings.json': '{\n  "model": "large"\n}\n' });
  const atFirst = claudeFiles();
  const { standIn, memory } = await start();
  // Faults are used up one request at a time. This one changes nothing and spends itself on the
  // first folder, so that the refusal below meets the second.
  await standIn.fault({ ...INGEST, delayMs: 0, times: 1 });
  await standIn.fault({ ...INGEST, status: 200, body: { skipped: true, reason: 'over quota' }, times: 1 });

  // The first folder stays taken over, the other two stay live, and the setting is not touched
  // while a folder is left. The service's own words, "over quota", do not become the reason.
  expect(await memory.takeoverNativeMemory()).toMatchObject({
    status: 'refused',
    refusedDir: dirs[1],
    reason: UNEXPLAINED,
    completed: [{ dir: dirs[0] }],
    disabled: false,
    state: { managed: false, scan: { liveDirs: dirs.slice(1) } },
  });
  // The calls must not overlap: the second one starts from what the first has finished, and so
  // finds no live folder.
  const [again, pressedTwice] = await Promise.all([memory.takeoverNativeMemory(), memory.takeoverNativeMemory()]);
  expect(again).toMatchObject({ status: 'done', disabled: true, state: { managed: true, drift: null } });
  expect(pressedTwice.status).toBe('nothing-to-do');
  expect(await standIn.read('documents', { source: 'native' })).toHaveLength(6);

  for (const dir of dirs) await memory.restoreNativeMemoryDir(dir);
  // Covers the settings as well as the memory, so both the added field and the archive folders
  // have to be gone.
  expect(claudeFiles()).toEqual(atFirst);
  expect(await memory.getNativeMemoryState()).toMatchObject({ managed: false, archives: [], drift: null });
});

test('secrets stay on this computer, and come back with their files', async () => {
  // Nine times four characters make 36 after the prefix, the form of a classic GitHub token, which
  // the redaction recognises.
  const secret = `ghp_${'a1B2'.repeat(9)}`;
  const files = { 'MEMORY.md': `- Releases use ${secret}\n`, 'topic.md': `The mirror takes ${secret} too.\n` };
  const dir = writeMemory('a', files);
  const { standIn, memory } = await start();
  await memory.takeoverNativeMemory();
  const stored = JSON.stringify(await standIn.read('documents', { source: 'native' }));
  expect(stored).toContain('The mirror takes [REDACTED-github-pat-classic] too.');
  expect(stored).not.toContain(secret);
  await memory.restoreNativeMemoryDir(dir);
  // The files come back with the secret in them, so the archive holds the original text and not
  // the redacted copy that was sent.
  expect(readFiles(dir)).toEqual(files);
});

test('private mode that is switched on between two folders keeps the second here', async () => {
  const dirs = ['a', 'b'].map((project) => writeMemory(project));
  const { standIn, memory, mode } = await start();
  // Bound before the spy takes the method's place. Calling `mode.currentLevel` inside the
  // replacement would call the replacement again without end.
  const ask = mode.currentLevel.bind(mode);
  vi.spyOn(mode, 'currentLevel').mockImplementation(async () => {
    // No request has arrived when the first folder is checked, so it goes through. The next check
    // finds one and switches private mode on before it answers, which shows that the level is
    // asked anew for each folder.
    if ((await standIn.requests(INGEST)).length > 0) await mode.setPrivateMode('1h');
    return ask();
  });
  expect(await memory.takeoverNativeMemory()).toMatchObject({
    status: 'refused',
    refusedDir: dirs[1],
    reason: memoryFailures.paused,
    completed: [{ dir: dirs[0] }],
  });
  // The second folder was refused before anything was sent, not after.
  expect(await standIn.requests(INGEST)).toHaveLength(1);
});

test.each([
  ['signed out', { signedIn: false }, 'not signed in'],
  ['on the memory-sync edition', { feryl: true }, gatedFeatureMessage('takeover')],
])('%s nothing is taken over, and there is no report', async (_, account, reason) => {
  writeMemory('a');
  const atFirst = claudeFiles();
  const { standIn, memory } = await start(account);
  expect(await memory.takeoverNativeMemory()).toMatchObject({ status: 'refused', reason, completed: [] });
  expect(await memory.getMemoryReport()).toBeNull();
  // The report is null because nobody asked for it, not because the service declined.
  expect(await standIn.requests({ path: '/report' })).toEqual([]);
  expect(claudeFiles()).toEqual(atFirst);
});

test('the edition may turn native memory on, but not off', async () => {
  // Starts with native memory off, so that turning it on is a real change and turning it off again
  // would be one too.
  writeFiles(claudeFolder(), { 'settings.json': '{"autoMemoryEnabled":false}' });
  const { memory } = await start({ feryl: true });
  expect(await memory.enableNativeMemoryOnly()).toMatchObject({
    changed: true,
    state: { managed: false, feryl: true },
  });
  // A refusal by edition comes back as a value with the state unchanged. A settings file that
  // cannot be changed makes the same call reject, as the next test shows.
  expect(await memory.disableNativeMemoryOnly()).toMatchObject({
    changed: false,
    refused: gatedFeatureMessage('disable_native'),
    state: { managed: false },
  });
});

test('with broken settings the import is done but says so, and no file is restored', async () => {
  const dir = writeMemory('a');
  const { memory } = await start();
  // The folder is live and has no archive yet, so there is nothing to restore.
  await expect(memory.restoreNativeMemoryDir(dir)).rejects.toThrow('not a currently-archived native memory dir');
  // A lone brace is not valid JSON, so from here on the setting can be neither read nor changed.
  writeFileSync(join(claudeFolder(), 'settings.json'), '{');
  // The folders are handed over and archived all the same; `disabled` is what tells that native
  // memory was not turned off.
  expect(await memory.takeoverNativeMemory()).toMatchObject({ status: 'done', disabled: false });

  const archived = claudeFiles();
  // The setting has to be handed back before files move. Otherwise a failure here would leave
  // restored files beside a setting that still keeps memory off.
  await expect(memory.restoreNativeMemoryDir(dir)).rejects.toThrow(/^couldn't hand memory back .* isn't valid JSON/);
  await expect(memory.disableNativeMemoryOnly()).rejects.toThrow("couldn't turn native auto-memory off: ");
  expect(claudeFiles()).toEqual(archived);
});

test('a restore that fails halfway shows the windows what it has done', async () => {
  const dir = writeMemory('a');
  const { memory, shown } = await start();
  await memory.takeoverNativeMemory();
  expect(shown.at(-1)).toMatchObject({ managed: true });
  // Makes each disk effect under the memory folder fail. The settings lie outside it, so changing
  // them still works.
  watchEffects(({ path }) => {
    if (path.startsWith(dir)) throw new Error('The disk is full.');
  });
  await expect(memory.restoreNativeMemoryDir(dir)).rejects.toThrow('The disk is full.');
  // The setting has been handed back but the files are still in the archive. That half-done state
  // must reach the windows although the call rejects.
  expect(shown.at(-1)).toMatchObject({ managed: false, scan: { liveDirs: [], archivedDirs: [dir] } });
});

test('a report, or the lack of one, serves for 15 minutes; the inventory only for a moment', async () => {
  const { standIn, memory } = await start();
  // Fails one request only. If the missing report were not remembered, the second call would ask
  // again and get a real one.
  await standIn.fault({ path: '/report', status: 403, times: 1 });
  expect([await memory.getMemoryReport(), await memory.getMemoryReport()]).toEqual([null, null]);
  // Takes the inventory while there is no folder, so that the last line can tell a fresh scan from
  // a remembered one.
  await memory.getNativeMemoryState();
  const dir = writeMemory('a');

  // Only the date is faked. Real timers keep running, so requests to the service can still finish.
  vi.useFakeTimers({ now: Date.now() + 15 * 60_000, toFake: ['Date'] });
  expect(await memory.getMemoryReport()).toMatchObject({ days: 7, tokens_saved_estimate: 0 });
  // One request before the 15 minutes and one after, so the second of the first two calls sent
  // none.
  expect(await standIn.requests({ path: '/report' })).toHaveLength(2);
  expect((await memory.getNativeMemoryState()).scan.liveDirs).toEqual([dir]);
});
