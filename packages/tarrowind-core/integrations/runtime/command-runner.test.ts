/*
 * Runs real programs through `defaultCommandRunner` and checks that every outcome arrives as a
 * result, whether the program exits, cannot start, prints too much or hangs.
 */
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test, vi } from 'vitest';
import { defaultCommandRunner } from './command-runner.ts';

const run = (executable: string, args: string[], timeoutMs = 25_000) =>
  defaultCommandRunner(executable, args, { env: process.env, home: homedir(), platform: process.platform, timeoutMs });

test('passes arguments untouched by any shell, in the home folder, with nothing to read', async () => {
  // `cat` would wait for ever if there were input to wait for. The word after the script becomes
  // `$0`, so the text under test is `$1`.
  const script = 'cat; pwd -P; printf "%s" "$1" >&2; exit 3';
  expect(await run('sh', ['-c', script, 'sh', '$(id) ü *'])).toEqual({
    exitCode: 3,
    stdout: `${realpathSync(homedir())}\n`,
    stderr: '$(id) ü *',
  });
});

test('a program that cannot start is a result with the code of the system', async () => {
  writeFiles(homedir(), { plain: 'no program' });
  expect(await run('no-such-agent', [])).toEqual({ exitCode: 1, stdout: '', stderr: '', errorCode: 'ENOENT' });
  // The file exists, so the search for it succeeds and the refusal comes from the start itself.
  expect(await run(join(homedir(), 'plain'), [])).toMatchObject({ exitCode: 1, errorCode: 'EACCES' });
  // A null byte makes `spawn` throw at once; the runner turns that into a result too.
  expect(await run('sh', ['a\0b'])).toMatchObject({ exitCode: 1, errorCode: 'ERR_INVALID_ARG_VALUE' });
});

test('ends a program that prints without end', async () => {
  const { stdout, ...rest } = await run('sh', ['-c', 'exec yes']);
  expect(rest).toEqual({ exitCode: 1, stderr: '', errorCode: 'ENOBUFS' });
  // Output is cut at exactly 2 MiB, even if the last chunk went beyond it.
  expect(stdout.length).toBe(2 * 1024 * 1024);
});

test.runIf(process.platform === 'linux')(
  'ends a hanging program that ignores SIGTERM, and what it started',
  async () => {
    const limit = vi.spyOn(globalThis, 'setTimeout');
    const noted = join(homedir(), 'pid');
    // The unusual limit identifies the runner's timer among all calls. The process id is written
    // under another name and then moved, so the awaited file is complete when it appears.
    const running = run('sh', ['-c', 'trap "" TERM; sleep 600 & echo $! > pid.new; mv pid.new pid; wait'], 654_321);
    await expect.poll(() => existsSync(noted)).toBe(true);
    const [expire, , ...args] = limit.mock.calls.find(([, ms]) => ms === 654_321)!;
    // Fires the expiry by hand with the arguments kept for it, instead of waiting eleven minutes.
    Reflect.apply(expire, undefined, args);

    expect(await running).toMatchObject({ exitCode: 1, errorCode: 'ETIMEDOUT' });
    const status = `/proc/${readFileSync(noted, 'utf8').trim()}/stat`;
    // A killed process may linger as a zombie, state Z, until its parent collects it; that counts
    // as ended.
    await expect.poll(() => !existsSync(status) || / Z /.test(readFileSync(status, 'utf8'))).toBe(true);
  },
);
