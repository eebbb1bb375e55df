/*
 * Unlinks what is left at the socket's path, provided that nothing listens there. The first look
 * at the path decides which removal applies, and each removal looks again just before unlinking,
 * so that a file put there meanwhile is kept. A missing path needs no work.
 */
import type { BigIntStats } from 'node:fs';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { isBeforeLastBoot, isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { readPidBeside } from './pid-file.ts';
import { probeSocket } from './socket-probe.ts';

/**
 * Clears the socket's path of what a crashed instance left there, and fails rather than remove anything that might
 * belong to a live one. `deadOwnerPid` is the owner of the lock that was just taken over, if any.
 */
export async function recoverStaleSocket(path: string, deadOwnerPid: number | undefined): Promise<void> {
  // Node's local sockets on Windows are named pipes, which leave no file to clear.
  if (process.platform === 'win32') return;
  const found = await linkStatus(path);
  if (!found) return;
  if (found.isSymbolicLink() || found.isDirectory()) {
    throw new Error(`Tarrowind socket path ${path} is unsafe; refusing to remove it`);
  }
  // A plain file gets this far too: the probe counts ENOTSOCK and ECONNREFUSED as nobody
  // listening, but a timeout as a listener.
  await refuseIfLive(path);
  if (found.isFile()) return removePlainFile(path, found);
  // Either proof is enough: a lock taken over from a dead owner, or a socket last modified before
  // the computer started. Without both, the pid file has to supply the proof.
  const ownerIsDead = deadOwnerPid !== undefined || isBeforeLastBoot(Number(found.mtimeMs));
  if (found.isSocket()) return removeDeadSocket(path, found, ownerIsDead);
  throw new Error(`Tarrowind socket path ${path} has an unexpected file type`);
}

async function removePlainFile(path: string, found: BigIntStats): Promise<void> {
  const now = await linkStatus(path);
  if (!now?.isFile() || !isSameFile(now, found)) {
    throw new Error('Tarrowind socket path changed during stale recovery; refusing to unlink it');
  }
  await removeFile(path);
}

async function removeDeadSocket(path: string, found: BigIntStats, ownerIsDead: boolean): Promise<void> {
  const deadPid = await deadPidBeside(path);
  if (!ownerIsDead && deadPid === undefined) {
    throw new Error(
      `Tarrowind socket has no listener, but its owner cannot be proven dead; refusing to unlink it. If Vextal Tarrowind is not running, delete ${path}`,
    );
  }
  const now = await linkStatus(path);
  if (!now?.isSocket() || !isSameFile(now, found)) {
    throw new Error('Tarrowind socket changed during stale recovery; refusing to unlink it');
  }
  await refuseIfLive(path);
  // Needed only where the pid file is the sole proof. If it named dead 412 before and now names
  // running 977, the second read gives undefined, which differs from 412, and the socket stays.
  if (!ownerIsDead && (await deadPidBeside(path)) !== deadPid) {
    throw new Error('Tarrowind socket owner changed during stale recovery; refusing to unlink it');
  }
  await removeFile(path);
}

/**
 * Undefined means no proof of death: either no valid id could be read, or its process is still
 * running.
 */
async function deadPidBeside(socketPath: string): Promise<number | undefined> {
  const pid = await readPidBeside(socketPath);
  return pid === undefined || isProcessAlive(pid) ? undefined : pid;
}

async function refuseIfLive(path: string): Promise<void> {
  if (await probeSocket(path)) {
    throw new Error('Tarrowind socket became live during stale recovery; refusing to unlink it');
  }
}
