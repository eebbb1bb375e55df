/*
 * Runs real programs in temporary folders through the required checks and looks at the status, the
 * evidence and the files they leave behind. A shared helper builds a reviewed command with true
 * digests, and the scripts it writes note each start in a file. Calling the check twice on one
 * helper result uses the same execution and store, which is how the tests see that nothing runs
 * again.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test, vi } from 'vitest';
import { AgentStore } from '../../agent/store/agent-store.ts';
import { memoryVault } from '../../agent/testing/memory-vault.ts';
import { executionOf } from '../results/testing/executions.ts';
import { workflowCommandCheck } from './check-command.ts';
import { runRequiredChecks } from './required-checks.ts';

/**
 * The script first adds a line to "runs" in its working folder, so that file counts the starts.
 * The limits are spread last and can replace any part of the command, even the program and its
 * files.
 */
async function reviewed(script: string, limits: Partial<CheckCommand> = {}) {
  const cwd = temporaryFolder();
  const [path, executable] = [join(cwd, 'check.sh'), await realpath('/bin/sh')];
  await writeFile(path, `echo run >> runs\n${script}\n`);
  const command = {
    id: randomUUID(),
    check: 'tests',
    cwd,
    executable,
    executableSha256: (await digestFile(executable)).sha256,
    args: [path],
    files: [{ path, sha256: (await digestFile(path)).sha256 }],
    timeoutMs: 60_000,
    maxOutputBytes: 100,
    ...limits,
  };
  // Lets everything through until a test makes it reject.
  const authorize = vi.fn(async () => {});
  const persistence = new AgentStore(temporaryFolder(), memoryVault(), 'scope');
  const runners = new Map([['tests', workflowCommandCheck({ command, persistence, authorize })]]);
  const execution = executionOf('Done');
  return {
    path,
    authorize,
    execution,
    read: (name: string) => readFile(join(cwd, name), 'utf8').catch(() => ''),
    check: () => runRequiredChecks(['tests'], execution, runners, new AbortController().signal, () => {}),
  };
}

test.each([
  ['[id].test.js', 'i.test.js'],
  ['+(x).test.js', 'x.test.js'],
  ['{a,b}.test.js', 'a.test.js'],
])('a required check runs the reviewed file %s, and not %s, for which its name is a pattern', async (name, other) => {
  // Both files lie in the same folder, so a runner that took the name for a pattern could find the
  // other one, which would leave "ran" behind.
  const cwd = temporaryFolder();
  const path = join(cwd, name);
  // A test file that only runs by itself would skip the second test, and pass.
  await writeFile(
    path,
    "const test = require('node:test'); test.only('ends', () => {}); test('fails', () => { throw new Error('no'); });",
  );
  await writeFile(join(cwd, other), "require('node:fs').writeFileSync('ran', '');");
  const { check } = await reviewed('', {
    cwd,
    executable: process.execPath,
    executableSha256: (await digestFile(process.execPath)).sha256,
    args: ['--test', path],
    files: [{ path, sha256: (await digestFile(path)).sha256 }],
    maxOutputBytes: 4096,
  });
  // Only the second test in the reviewed file throws, so a failure shows that the file was found
  // and run in full.
  expect((await check()).checks).toMatchObject([{ status: 'failed' }]);
  expect(existsSync(join(cwd, 'ran'))).toBe(false);
});

describe.skipIf(process.platform === 'win32')('a required check', () => {
  // With two bytes kept, "fine" is cut but still passes, because cut output does not decide the
  // status. The endless talker is stopped after two seconds and fails. The script that appends to
  // itself no longer matches its digest when the files are verified after the run.
  test.for<[string, string, string, Partial<CheckCommand>?]>([
    ['ends well', 'echo fine', 'passed'],
    ['ends badly', 'exit 3', 'failed'],
    ['says more than is kept, and ends well', 'echo fine; sleep 0.2', 'passed', { maxOutputBytes: 2 }],
    ['talks without end', 'while echo on; do sleep 0.1; done', 'failed', { maxOutputBytes: 2, timeoutMs: 2000 }],
    ['changes its own file', 'echo >> check.sh', 'not_run'],
  ])('that %s is not run a second time', async ([, script, status, limits]) => {
    const { check, read } = await reviewed(script, limits);
    const first = await check();
    expect(first.checks).toEqual([{ check: 'tests', status, evidence_ids: first.evidence.map(({ id }) => id) }]);
    const wasCut = first.evidence.map(({ value }) => (value as { outputLimited: boolean }).outputLimited);
    // A check that was not run has no evidence. Elsewhere the output is cut just where the limit
    // is two bytes.
    expect(wasCut).toEqual(status === 'not_run' ? [] : [limits?.maxOutputBytes === 2]);
    // Evidence ids are random, so equal results mean that the first one was given again.
    expect(await check()).toEqual(first);
    expect(await read('runs')).toBe('run\n');
  });

  test('is not started after an agent that failed, or on a file that was changed since its review', async () => {
    const { check, read, path, execution } = await reviewed('exit 1');
    execution.status = 'unable';
    expect((await check()).checks[0]?.status).toBe('not_run');
    // Set back so that the changed file is the only reason left for a refusal.
    execution.status = 'completed';
    // The new content would still note a start, so an empty "runs" proves that it was not
    // executed.
    await writeFile(path, 'echo run >> runs');
    expect((await check()).checks[0]?.status).toBe('not_run');
    expect(await read('runs')).toBe('');
  });

  test('ends with all that it started when the role is taken away', async () => {
    // The background process writes its id to "child", and the wait keeps the shell running. The
    // test can thus see whether a grandchild ends too, not just the shell.
    const { check, read, authorize } = await reviewed('sleep 600 & echo $! > child; wait');
    const checking = check();
    await expect.poll(() => read('child')).toMatch(/\n/);
    // Rejects from here on; the running command is stopped when it is next asked, about a second
    // later at most.
    authorize.mockRejectedValue(new Error('revoked'));
    expect((await checking).checks[0]?.status).toBe('not_run');
    const child = Number(await read('child'));
    await expect.poll(() => isProcessAlive(child)).toBe(false);
  });
});
