/*
 * Runs whole startups beside an earlier instance, over remains at the socket's path, and against
 * rival processes. runIncumbent plays the earlier instance inside the test's own process: a
 * control socket with or without the owner lock, whose handlers a case can replace. start plays
 * the newcomer of version 2.0.0. Date and performance are faked while setTimeout stays real, so a
 * case exceeds a deadline by moving the clock, yet delayed work still runs. The race between
 * starts uses child processes, which can be killed and have pids of their own.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { tarrowindRunDir, tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ControlSocketServer, type SocketHandlers } from '../control-socket/server.ts';
import { acquireOwnerLock } from './owner-lock.ts';
import { acquireInstanceOwnership, ownerLockPath } from './ownership.ts';
import { removePidFile, writePidFile } from './pid-file.ts';
import { deadPid } from './testing/dead-pid.ts';
import { lockText } from './testing/lock-text.ts';

const start = (version = '2.0.0') =>
  acquireInstanceOwnership({ version, log: recordingLogger(), requestIncumbentOpen: true });
const pidFile = () => join(tarrowindRunDir(), 'tarrowind.pid');
/**
 * Moves the two faked clocks past the takeover deadline at once; real timers do not notice.
 */
const passDeadline = () => void vi.advanceTimersByTime(5001);

beforeEach(() => {
  mkdirSync(tarrowindRunDir(), { recursive: true });
  // The takeover deadline passes only when a test says so.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
});

async function runIncumbent(version: string, holdsLock: boolean, handlers: SocketHandlers = {}) {
  // The lock is taken through its own module, so its token is held by this process and the
  // newcomer finds a live owner with the same pid.
  const lease = holdsLock ? await acquireOwnerLock(ownerLockPath()) : undefined;
  const open = vi.fn(() => ({ ok: true }));
  const shutdown = vi.fn(() => {
    // The reply goes out before the server closes, 50 ms later. The lock is released after the
    // socket has closed, so for a moment a newcomer meets a lock without a socket. Without a
    // lease, then receives undefined and passes the result on.
    setTimeout(() => server.close().then(lease?.release), 50);
    return { ok: true };
  });
  const status = () => ({ daemon_version: version, pid: process.pid });
  // The case's handlers are spread last and so replace the usual ones.
  const server: ControlSocketServer = await ControlSocketServer.open({
    log: recordingLogger(),
    handlers: { 'status.get': status, 'shell.open': open, shutdown, ...handlers },
  });
  onTestFinished(() => server.close());
  return { open, shutdown, close: () => server.close() };
}

describe.each([
  ['that holds the lock', true],
  ['without the lock', false],
])('beside an instance %s', (_, holdsLock) => {
  // An equal version is enough to stay: the newcomer is 2.0.0 and yields to 2.0.0 as well.
  test.each(['2.0.0', '2.0.10'])('yields to version %s and has it open its window', async (version) => {
    const incumbent = await runIncumbent(version, holdsLock);
    expect(await start()).toEqual({ kind: 'already-running', status: { daemon_version: version, pid: process.pid } });
    expect(incumbent.open).toHaveBeenCalledOnce();
    expect(incumbent.shutdown).not.toHaveBeenCalled();
    // A newcomer that yields must leave no lock of its own behind, nor remove the one it found.
    expect(existsSync(ownerLockPath())).toBe(holdsLock);
  });

  test('takes over from an older version once it has gone', async () => {
    const incumbent = await runIncumbent('1.9.9', holdsLock);
    // The incumbent needs 50 ms to go, so start has to wait for that before it proceeds.
    expect(await start()).toMatchObject({ kind: 'proceed' });
    expect(incumbent.shutdown).toHaveBeenCalledExactlyOnceWith({ reason: 'upgrade' });
    expect(existsSync(tarrowindSocketPath())).toBe(false);
  });

  // Lets the time run out while the request is being answered, so the reply comes too late without
  // the test having to wait.
  const late = (reply: unknown) => () => {
    passDeadline();
    return reply;
  };

  // The last two columns differ because a newcomer stopped by the lock reports the owner, and one
  // that finds just a socket reports the socket. A replaced shutdown handler closes nothing, so
  // that incumbent stays whatever it replies.
  test.each<[string, SocketHandlers, withLock: string, withoutLock: string]>([
    ['declines to leave', { shutdown: () => ({ ok: false }) }, 'existing owner retained', 'existing socket retained'],
    ['agrees but stays', { shutdown: late({ ok: true }) }, 'to release ownership', 'released its socket'],
    ['tells no status', { 'status.get': late({ pid: 1 }) }, 'but it is not responding', 'returned an invalid status'],
    ['hangs', { 'status.get': late(new Promise(() => {})) }, 'but it is not responding', 'socket is not responding'],
  ])('fails and changes nothing when it %s', async (_, handlers, withLock, withoutLock) => {
    await runIncumbent('1.0.0', holdsLock, handlers);
    await expect(start()).rejects.toThrow(holdsLock ? withLock : withoutLock);
    // A failed takeover must leave the incumbent reachable, with its socket and any lock in place.
    expect(existsSync(tarrowindSocketPath())).toBe(true);
    expect(existsSync(ownerLockPath())).toBe(holdsLock);
  });
});

test('recognises an instance whose status lists a thousand workspaces', async () => {
  // An entry takes about 262 characters as JSON, so the status comes to some 262,000. A small
  // limit on the reply would make a healthy instance look broken.
  const workspaces = Array.from({ length: 1000 }, (_, n) => ({ root: `/work/${n}`.padEnd(250, '/') }));
  const status = () => ({ daemon_version: '2.0.0', pid: process.pid, workspaces });
  await runIncumbent('2.0.0', false, { 'status.get': status });
  expect(await start()).toMatchObject({ kind: 'already-running' });
});

// The date makes the lock look stale, so the pid alone does not prove the owner alive and the
// socket has to speak for it. Silence until the deadline must end in a refusal, not in a takeover.
test.each<[string, SocketHandlers, string | undefined]>([
  ['answers', {}, undefined],
  ['is too busy to answer', { 'status.get': () => new Promise(() => passDeadline()) }, 'but it is not responding'],
])('leaves the lock that seems older than the last boot to an instance that %s', async (_, handlers, refusal) => {
  await runIncumbent('2.0.0', false, handlers);
  const old = lockText({ createdAt: '2001-01-01T00:00:00.000Z' });
  writeFileSync(ownerLockPath(), old);
  if (refusal) await expect(start()).rejects.toThrow(refusal);
  else expect(await start()).toMatchObject({ kind: 'already-running' });
  // The exact text is compared, since a newcomer's own lock at the same path would also exist.
  expect(readFileSync(ownerLockPath(), 'utf8')).toBe(old);
});

test('lets an older instance finish its work, although the clock is set meanwhile', async () => {
  const old = lockText({ createdAt: '2001-01-01T00:00:00.000Z' });
  writeFileSync(ownerLockPath(), old);
  const lockInTheEnd = Promise.withResolvers<string>();
  // Reads the lock at the last moment before giving it up. Had the newcomer taken it during those
  // 300 ms, its text would be another.
  const finish = () => {
    lockInTheEnd.resolve(readFileSync(ownerLockPath(), 'utf8'));
    rmSync(ownerLockPath());
  };
  const server = await runIncumbent('1.0.0', false, {
    shutdown: () => {
      // Puts Date an hour ahead but leaves performance.now() alone, so a wait measured by Date
      // would seem long overdue.
      vi.setSystemTime(Date.now() + 3_600_000);
      // The socket goes first and the lock 300 ms later, as with an instance that still has work
      // to finish. The newcomer must not take the silent socket for the end of its owner.
      server.close().then(() => setTimeout(finish, 300));
      return { ok: true };
    },
  });
  expect(await start()).toMatchObject({ kind: 'proceed' });
  expect(await lockInTheEnd.promise).toBe(old);
});

test('refuses when lock and socket name different processes', async () => {
  // The lock carries this process's pid while the status claims pid 1, so it is unclear whom a
  // shutdown request would reach.
  await runIncumbent('1.0.0', true, { 'status.get': () => ({ daemon_version: '1.0.0', pid: 1 }) });
  await expect(start()).rejects.toThrow(`pid ${process.pid} does not match socket pid 1; refusing takeover`);
});

describe("with something left at the socket's path", () => {
  async function leaveDeadSocket(): Promise<void> {
    const server = await ControlSocketServer.open({ log: recordingLogger(), handlers: {} });
    // Closing the server removes its socket path. The second hard link keeps the socket file
    // itself, and renaming it back leaves a socket on which nobody listens, as after a crash.
    linkSync(server.socketPath, `${server.socketPath}.kept`);
    await server.close();
    renameSync(`${server.socketPath}.kept`, server.socketPath);
  }
  async function leaveOldSocket(path: string): Promise<void> {
    await leaveDeadSocket();
    // One second after the start of 1970, and so before any boot.
    utimesSync(path, 1, 1);
    // Another program has the id by now.
    writeFileSync(pidFile(), `${process.pid}`);
  }
  // Takes functions, so that paths and pids are worked out inside the running test and not while
  // the table is built.
  const socketAnd = (path: () => string, contents: () => string) => async () => {
    await leaveDeadSocket();
    writeFileSync(path(), contents());
  };

  // A socket file needs evidence before it is removed: a dead pid in the lock or pid file, or an
  // age beyond the last boot. A plain file cannot have a listener and needs none.
  test.each<[string, (path: string) => unknown]>([
    ["a socket beside a dead owner's lock", socketAnd(ownerLockPath, () => lockText({ pid: deadPid() }))],
    ["a socket beside a dead owner's pid file", socketAnd(pidFile, () => `${deadPid()}\n`)],
    ['a socket from before the last start of the computer', leaveOldSocket],
    ['a plain file', (path) => writeFileSync(path, '')],
  ])('removes %s', async (_, leave) => {
    await leave(tarrowindSocketPath());
    expect(await start()).toMatchObject({ kind: 'proceed' });
    expect(existsSync(tarrowindSocketPath())).toBe(false);
  });

  // The message has to end with the full path, so that the user knows which file to delete.
  const inDoubt = /cannot be proven dead.* delete \/.*\/tarrowind\.sock$/;

  test.each<[string, (path: string) => unknown, string | RegExp]>([
    ['a socket of nobody known', leaveDeadSocket, inDoubt],
    ['a socket of a live process', socketAnd(pidFile, () => `${process.pid}`), inDoubt],
    ['a symbolic link', (path) => symlinkSync('elsewhere', path), 'is unsafe'],
    ['a folder', (path) => mkdirSync(path), 'is unsafe'],
    ['a pipe', (path) => execFileSync('mkfifo', [path]), 'has an unexpected file type'],
  ])('leaves %s and gives the lock back', async (_, leave, refusal) => {
    await leave(tarrowindSocketPath());
    await expect(start()).rejects.toThrow(refusal);
    // existsSync would follow the symbolic link to its missing target and report false; lstatSync
    // looks at the link itself and throws if it is gone.
    expect(lstatSync(tarrowindSocketPath())).toBeDefined();
    // The refusal comes after the lock was taken, so the lock must be given back or it would stand
    // in the way of the next start.
    expect(existsSync(ownerLockPath())).toBe(false);
  });
});

test('of processes started together one runs, also over the remains of a killed one', async () => {
  async function launch() {
    const child = spawn(process.execPath, [join(import.meta.dirname, 'testing/bare-instance.ts')]);
    onTestFinished(() => void child.kill('SIGKILL'));
    // A child that fails before printing ends its stderr, so its error text becomes the answer and
    // shows up in the comparison, where waiting for stdout alone would hang.
    const said = await Promise.race([once(child.stdout, 'data'), text(child.stderr)]);
    return { child, said: String(said).trim() };
  }
  // From the second round on, the three start over the lock and socket of the winner killed
  // before, and must agree on one successor.
  for (let round = 0; round < 4; round++) {
    const starts = await Promise.all([launch(), launch(), launch()]);
    expect(starts.map(({ said }) => said).sort()).toEqual(['already-running', 'already-running', 'proceed']);
    const { child } = starts.find(({ said }) => said === 'proceed')!;
    expect(JSON.parse(readFileSync(ownerLockPath(), 'utf8')).pid).toBe(child.pid);
    child.kill('SIGKILL');
    // Until the exit is reported, the killed child's pid may still count as alive, and the next
    // round would meet a living owner.
    await once(child, 'exit');
  }
});

test('the pid file is removed only while it names this process', async () => {
  const path = await writePidFile();
  expect([dirname(path), readFileSync(path, 'utf8')]).toEqual([tarrowindRunDir(), `${process.pid}`]);
  await removePidFile(path);
  expect(existsSync(path)).toBe(false);
  // Removing a file that is already gone must not fail. The '1' written next is another process's
  // id, so that file has to stay.
  await removePidFile(path);
  writeFileSync(path, '1');
  await removePidFile(path);
  expect(existsSync(path)).toBe(true);
});
