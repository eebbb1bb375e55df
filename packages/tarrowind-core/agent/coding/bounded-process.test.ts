/*
 * Starts real programs through `runBoundedProcess` and checks its promises about environment,
 * output, time and cleanup. `run` fills in generous bounds, so that a test names just the bound it
 * is about. `stubborn` builds on it for the tests of what is left behind: its shell and the
 * shell's child ignore SIGTERM, and their ids go through a file, from which the test learns when
 * both run and which still live. Since a killed process takes a moment to vanish, survivors are
 * polled for, not read once.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { endOrphanedProcesses } from '@tarrowind/shared/processes/process-notes.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ProcessBounds, runBoundedProcess } from './bounded-process.ts';

function run(executable: string, args: string[], bounds: Partial<ProcessBounds> = {}) {
  return runBoundedProcess(executable, args, { cwd: '/', timeoutMs: 60_000, maxOutputBytes: 16_000, ...bounds });
}

/** Ignores SIGTERM, as does its child, and writes both ids to `pids` before it goes on with `then`. */
function stubborn(then: string, bounds: Partial<ProcessBounds> = {}) {
  const cwd = temporaryFolder();
  // The ids are written under another name and moved, so `pids` is complete as soon as it exists.
  // An ignored signal stays ignored in a child, so `sleep` too needs SIGKILL.
  const script = `trap '' TERM; sleep 600 & echo $$ $! > ids; mv ids pids; ${then}`;
  const outcome = run('/bin/sh', ['-c', script], { cwd, ...bounds });
  const isRunning = () => vi.waitUntil(() => existsSync(join(cwd, 'pids')), 10_000);
  const survivors = async () => {
    // A file of "41 42" and a line break becomes [41, 42], because `Number` passes over the break.
    const pids = readFileSync(join(cwd, 'pids'), 'utf8').split(' ').map(Number);
    return (await Promise.all(pids.map(processStart))).filter(Boolean);
  };
  return { outcome, isRunning, survivors };
}

test('a command inherits nothing', async () => {
  const { stdout } = await run(process.execPath, ['-p', 'JSON.stringify(process.env)']);
  const { __CF_USER_TEXT_ENCODING: _setByMacOs, ...env } = JSON.parse(stdout);
  expect(env).toEqual({ PATH: `${dirname(process.execPath)}:/usr/bin:/bin`, LANG: 'C.UTF-8' });
});

test('both streams draw on one budget, and a failing status is an outcome', async () => {
  // 25,000 bytes meet a budget of 16,000. How the two streams share it depends on arrival, so the
  // test adds up their lengths.
  const outcome = await run('/bin/sh', ['-c', 'printf %20000s; printf %5000s >&2; exit 2']);
  expect(outcome).toMatchObject({ exitCode: 2, truncated: true, timedOut: false });
  expect(outcome.stdout.length + outcome.stderr.length).toBe(16_000);
  // Output that fills the budget to the last byte loses nothing, and so does not count as
  // truncated.
  expect(await run('/bin/sh', ['-c', 'printf %16000s'])).toMatchObject({ truncated: false });
});

test('a child left in the background neither delays the end nor outlives it', async () => {
  const { outcome, survivors } = stubborn('echo done');
  // The shell ends at once while `sleep` still holds its pipes. The kill of the group after the
  // exit closes them, or the call would wait out its grace.
  expect(await outcome).toMatchObject({ stdout: 'done\n', exitCode: 0, timedOut: false });
  await expect.poll(survivors).toEqual([]);
});

test('nothing outlives a stop, and the program is noted only while it runs', async () => {
  const [stop, notesFolder] = [new AbortController(), temporaryFolder()];
  const { outcome, isRunning, survivors } = stubborn('wait', { signal: stop.signal, notesFolder });
  await isRunning();
  await expect.poll(() => readdirSync(notesFolder)).toEqual([expect.stringMatching(/json$/)]);
  stop.abort();
  await expect(outcome).rejects.toThrow('The command was cancelled; reconcile any effects before retrying.');
  await expect.poll(survivors).toEqual([]);
  // No polling here: the note is removed before the outcome settles.
  expect(readdirSync(notesFolder)).toEqual([]);
});

test('a command that a killed app left running is ended by the next start', async () => {
  const notesFolder = temporaryFolder();
  const bounds = JSON.stringify({ cwd: '/', timeoutMs: 60_000, maxOutputBytes: 1, notesFolder });
  const code = `import { runBoundedProcess } from '${new URL('bounded-process.ts', import.meta.url)}';
    await runBoundedProcess('/bin/sleep', ['60'], ${bounds});`;
  const app = spawn(process.execPath, ['--input-type=module', '-e', code]);
  await expect.poll(() => readdirSync(notesFolder)).toEqual([expect.stringMatching(/json$/)]);
  // SIGKILL leaves the app no chance to end `sleep` or remove its note.
  app.kill('SIGKILL');
  await once(app, 'exit');
  const ended = await endOrphanedProcesses(notesFolder);
  // One `undefined` says two things: exactly one process was ended, and it is gone.
  await expect.poll(() => Promise.all(ended.map(processStart))).toEqual([undefined]);
});

test('nothing outlives the time limit', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { outcome, isRunning, survivors } = stubborn('wait');
  await isRunning();
  // Fires the limit of 60 seconds and then the kill timer that this sets, so SIGTERM and SIGKILL
  // follow each other without a wait.
  vi.runAllTimers();
  vi.useRealTimers();
  expect(await outcome).toMatchObject({ exitCode: null, timedOut: true });
  await expect.poll(survivors).toEqual([]);
});

test('a child in a group of its own, which holds the pipes, does not hold the call', async () => {
  // `detached` puts `sleep` in another group, which the kill after the exit does not reach, and
  // `inherit` lets it keep the pipes open. The call then ends through its grace.
  const code = `const child = require('child_process').spawn('sleep', ['600'], { detached: true, stdio: 'inherit' });
    child.unref(); console.log(child.pid)`;
  const { stdout, exitCode } = await run(process.execPath, ['-e', code]);
  // Comes before the assertions, so that a failing one leaves no `sleep` behind.
  signalGroup(Number(stdout), 'SIGKILL');
  expect([stdout, exitCode]).toEqual([expect.stringMatching(/^\d+\n$/), 0]);
});

test('says when a command cannot start, was cancelled before, or cannot be noted', async () => {
  await expect(run('/nowhere/node', [])).rejects.toThrow('The command could not start.');
  // Node throws for a null byte in an argument, but reports a missing program by an absent id.
  // Both must end in the same sentence.
  await expect(run('/bin/sh', ['\0'])).rejects.toThrow('The command could not start.');
  await expect(run('/bin/sh', [], { signal: AbortSignal.abort() })).rejects.toThrow('The operation was cancelled.');
  const notesFolder = join(temporaryFolder(), 'a-file');
  writeFileSync(notesFolder, '');
  // The failed note gets `sleep` killed, and the call passes on the cause once the process has
  // ended.
  await expect(run('/bin/sleep', ['600'], { notesFolder })).rejects.toThrow('ENOTDIR');
});
