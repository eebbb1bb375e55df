/*
 * Starts real programs with a family's mark in their environment, has `endFamily` end them, and
 * then looks up by process id which still run. Each leads a group of its own, so the mark is what
 * ties it to its family.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { sinceStart } from '../network/service-clock.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { endFamily, FAMILY_VARIABLE } from './process-family.ts';
import { processStart } from './process-start.ts';

function start(family: string, program: string, ...args: string[]): ChildProcess {
  const child = spawn(program, args, { detached: true, env: { ...process.env, [FAMILY_VARIABLE]: family } });
  onTestFinished(() => void child.kill('SIGKILL'));
  return child;
}

const runs = async ({ pid }: Pick<ChildProcess, 'pid'>) => (await processStart(pid!)) !== undefined;

test('a family ends, even those that would not, and no other', async () => {
  const [willing, other] = [start('one', 'sleep', '600'), start('other', 'sleep', '600')];
  // The shell ignores SIGTERM, so only the SIGKILL that follows after a second ends it. Its word
  // "ready" is awaited because a signal before the `trap` would end it at once.
  const unwilling = start('one', 'sh', '-c', "trap '' TERM; echo ready; while :; do sleep 1; done");
  await once(unwilling.stdout!, 'data');
  expect(await endFamily('one')).toBe(true);
  expect(await Promise.all([willing, unwilling, other].map(runs))).toEqual([false, false, true]);
});

test('what ran before a moment stays, with what it starts later', async () => {
  const server = start('one', 'sh', '-c', 'read line; sleep 600 & echo $!; wait');
  // On Linux, start times come in steps of 10 ms. The pause puts the server's clearly before
  // `since`.
  await sleep(50);
  const since = sinceStart();
  const later = start('one', 'sleep', '600');
  server.stdin!.write('restart\n');
  // The worker starts after `since` but stays, as its parent is the older server. `later` has no
  // marked parent and must go.
  const worker = Number((await once(server.stdout!, 'data'))[0]);
  onTestFinished(() => void process.kill(worker));
  expect(await endFamily('one', { since })).toBe(true);
  expect(await Promise.all([server, { pid: worker }, later].map(runs))).toEqual([true, true, false]);
});

test.runIf(process.platform === 'linux')('a window stays, with what runs in it', async () => {
  // The name is what counts.
  const library = join(temporaryFolder(), 'libX11.so.6');
  // The preloaded file must be a real library, so the libm that this process has loaded is copied
  // under the name that marks a window.
  copyFileSync(/\/\S+\/libm\.so\S*/.exec(readFileSync('/proc/self/maps', 'utf8'))![0], library);
  async function withChild(...options: string[]) {
    // Emptying `LD_PRELOAD` keeps the library out of `sleep`, which thus counts as part of a
    // window only through its parent.
    const script = 'LD_PRELOAD= sleep 600 & echo $!; wait';
    const program = start('one', 'env', `LD_PRELOAD=${library}`, 'sh', '-c', script, 'sh', ...options);
    return [program.pid!, Number((await once(program.stdout!, 'data'))[0])];
  }
  const terminal = await withChild();
  onTestFinished(() => void process.kill(terminal[1]!));
  const browserUnderTest = await withChild('--headless');
  expect(await endFamily('one')).toBe(true);
  expect(await Promise.all(terminal.map(processStart))).not.toContain(undefined);
  expect(await Promise.all(browserUnderTest.map(processStart))).toEqual([undefined, undefined]);
});
