/*
 * Runs commands through the coding tool and checks three records against each other: what the user
 * was shown, the lease rows, and the receipts in the run's store. A test prepares the folder
 * first, since commands run in it, and then steers the run through the user's answer, the broker's
 * replies or the lease table. The tests tell a refusal, after which the run can go on, from a
 * failure, after which further changes are held back. Files that the commands write in the folder
 * show whether they started.
 */
import { appendFileSync, existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test, vi } from 'vitest';
import { codingRun, edit, evaluate } from '../testing/coding-run.ts';
import type { CodingAction } from './action-input.ts';

/**
 * The file "ran" is the trace that the script has started. Exit code 1 makes the point that a
 * command which fails by itself still counts as a completed result.
 */
const SCRIPT = { 'run.js': "require('fs').writeFileSync('ran', ''); console.log(process.argv[2]); process.exit(1)" };
/**
 * The output is later expected to be the literal text $HOME, which it would not be if a shell
 * expanded the arguments.
 */
const RUN_SCRIPT: CodingAction = { action: 'command', args: ['run.js', '$HOME'], files: ['run.js'] };

test('the approved command runs under a lease on the whole project, and its result is reported', async () => {
  const run = await codingRun(SCRIPT);
  const commandResult = vi.fn();
  const { act, root } = await run.toolWith({ commandResult }).prepare();
  const outcome = await act(RUN_SCRIPT, 'one');
  expect(outcome).toMatchObject({ stdout: '$HOME\n', exitCode: 1 });
  expect(commandResult.mock.calls).toMatchObject([[{ operationId: 'one', args: ['run.js', '$HOME'], exitCode: 1 }]]);

  // asked[0] is the approval of the folder and asked[1] that of the command. The part after the
  // blank line is the command as JSON.
  const shown = JSON.parse(run.user.asked[1]!.detail.split('\n\n')[1]!);
  const files = [{ path: 'run.js', sha256: sha256Hex(SCRIPT['run.js']) }];
  expect(shown).toMatchObject({ executable: run.runtime, root, files });
  // The hash is over JSON text, so the order of the keys counts: operationId must come before
  // command.
  const result_hash = sha256Hex(JSON.stringify({ operationId: 'one', command: outcome }));
  // The path ** covers the whole project, as a command may write anywhere in it. change_hash is
  // taken from the parsed approval text, which ties the lease to exactly what the user saw, not to
  // a later reading of the files.
  expect(await run.standIn.read('editLeases')).toMatchObject([
    { path: '**', change_hash: sha256Hex(JSON.stringify(shown)), result_hash, released: true },
  ]);
  expect(await run.store.read(`coding-command:${sha256Hex('one')}`)).toMatchObject({ state: 'completed' });
  await expect(act(RUN_SCRIPT, 'one')).rejects.toThrow('Review the previous command receipt; it will not be replayed.');
});

test.each([
  ['an input', 'A reviewed command file changed. Review the command again.'],
  ['the runtime', 'The reviewed command runtime changed.'],
])('one more byte in %s after the approval: nothing starts, and a repeat is refused', async (what, sentence) => {
  const run = await codingRun(SCRIPT);
  const { outcomeOf, root } = await run.toolWith().prepare();
  // The answer is given after the file hashes and the runtime were put into the approval and
  // before anything starts, so a change made here falls exactly between the two.
  run.user.answer = () => {
    appendFileSync(what === 'an input' ? join(root, 'run.js') : run.runtime, '\n');
    return true;
  };
  expect(await outcomeOf(RUN_SCRIPT)).toBe(`failed: ${sentence}`);
  run.user.answer = () => true;
  // The user would now say yes, yet the earlier failure still blocks: the run does not assume that
  // a failed command had no effects.
  expect(await outcomeOf(RUN_SCRIPT)).toMatch(/^refused: Review and reconcile/);
  expect(existsSync(join(root, 'ran'))).toBe(false);
});

test('a lease is renewed while its command runs; once it is lost the command ends, and with it all changes', async () => {
  const run = await codingRun();
  const { outcomeOf, root, textOf } = await run.toolWith().prepare();
  // The command ignores SIGTERM and starts a child that would sleep for ten minutes. Ending it
  // therefore takes a stronger signal, and one that reaches the child too. The pids are written
  // last, so once that file exists both processes are there.
  const code = `process.on('SIGTERM', () => {});
    const child = require('child_process').spawn('sleep', ['600']);
    require('fs').writeFileSync('pids', process.pid + ' ' + child.pid)`;
  const outcome = outcomeOf(evaluate(code));
  await expect.poll(() => existsSync(join(root, 'pids'))).toBe(true);
  // Waits until the running command is noted in the parent directory, before its lease is taken
  // away.
  await expect.poll(() => readdirSync(run.parentDirectory)).toContainEqual(expect.stringMatching(/^process-/));
  const [lease] = await run.standIn.read('editLeases');
  const expiry = async () => (await run.standIn.read('editLeases', { id: lease!.id }))[0]!.expires_at;
  // An expiry later than the one first read proves a renewal; without it, the removal below might
  // hit a lease that was never renewed.
  await expect.poll(expiry, { timeout: 30_000, interval: 200 }).toBeGreaterThan(lease!.expires_at);
  await run.standIn.remove('editLeases', lease!.id);

  expect(await outcome).toBe('failed: The command was cancelled; reconcile any effects before retrying.');
  const pids = textOf('pids').split(' ').map(Number);
  // No start time for either pid means that both the command and its child are gone.
  await expect.poll(() => Promise.all(pids.map(processStart))).toEqual([undefined, undefined]);
  // A set, because the number of renewals depends on timing. What counts is that no other action,
  // such as a release, was asked for.
  expect(new Set(await run.brokerActions())).toEqual(new Set(['prepare_repository']));
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toMatch(/^refused: Review and reconcile/);
  expect(await outcomeOf({ action: 'read', path: 'src/a.js' })).toBe('done');
});

test.each([-100, 15])('on a clock %i s off a command is declined, which holds up nothing else', async (offS) => {
  const run = await codingRun();
  const { editBroker } = run.identity.api;
  // With an offset of 15, an expiry of 12:00:30 becomes 12:00:45; with -100 it becomes 11:58:50.
  const inOurTime = (text: string) => new Date(Date.parse(text) + offS * 1000).toISOString();
  // Counts the expiry times that are still passed on unchanged. At 0 the first one is already
  // shifted. At 1 the first passes, since 1 <= 0 is false, and the counter drops to 0, so the
  // second is shifted.
  let repliesInTime = 0;
  const offClock = async (...request: Parameters<typeof editBroker>) =>
    JSON.parse(JSON.stringify(await editBroker(...request)), (key, value) =>
      key === 'expires_at' && repliesInTime-- <= 0 ? inOurTime(value) : value,
    );
  const { outcomeOf } = await run.toolWith().prepare();
  run.identity.api = { editBroker: offClock };
  expect(await outcomeOf(evaluate(''))).toContain(`refused: Project-wide command`);
  // The clock is changed between the first lease and its renewal.
  repliesInTime = 1;
  expect(await outcomeOf(evaluate(''))).toContain(appFailures.wrongClock);
  // Both leases were given back, which is why the edit below is not held up.
  expect(await run.standIn.read('editLeases')).toMatchObject([{ released: true }, { released: true }]);
  expect(await outcomeOf(edit('src/a.js', 'old', 'new'))).toBe('done');
  run.identity.api = { editBroker };
  expect(await outcomeOf(evaluate(''))).toBe('done');
});

test('a command that a signal ends is no result, and its lease is not given back', async () => {
  const run = await codingRun();
  const { outcomeOf } = await run.toolWith().prepare();
  // A process ended by a signal has no exit code, so what it did is unknown. The lease stays
  // unreleased and without a result hash.
  expect(await outcomeOf(evaluate("process.kill(process.pid, 'SIGKILL')"))).toMatch(/^failed: The command result is/);
  expect(await run.standIn.read('editLeases')).toMatchObject([{ result_hash: null, released: false }]);
});

test('without a runtime there are edits but no commands', async () => {
  const run = await codingRun();
  // A runtime that is not ready is noticed when a command is called, and edits go on. With no
  // runtime function at all, as below, commands are missing from the tool's input schema.
  const { outcomeOf } = await run.toolWith({ commandRuntime: () => Promise.reject(new Error('Not ready')) }).prepare();
  expect(await outcomeOf(evaluate(''))).toMatch(/^refused: The included command runtime is unavailable/);
  expect(await outcomeOf(edit('b', null, ''))).toBe('done');
  expect(JSON.stringify(run.toolWith({ commandRuntime: undefined }).tool.inputSchema)).not.toContain('command');
});
