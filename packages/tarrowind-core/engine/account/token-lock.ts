/*
 * Lets one holder at a time change the sign-in files, across processes too, by creating a lock
 * file beside the token file that must not exist yet. The mark written into it tells a holder's
 * own lock from a successor's. Waiters retry until the creation succeeds, remove a lock that has
 * gone stale, and give up at the deadline.
 */
import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileAgeOf } from '@tarrowind/shared/age.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { close, createExclusive, flush, type OpenFile, unlink, write } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { tokenFilePath } from './token-file.ts';

/**
 * Shorter than the stale age, so a waiter can give up on a fresh lock. One left 110 seconds ago
 * goes stale about 10 seconds into the wait and is taken over.
 */
const WAIT_LIMIT_MS = 15_000;
const STALE_AFTER_MS = 2 * 60_000;
const RETRY_MS = 50;

/**
 * Between the second look at a stale lock and its removal, another waiter of this process could
 * put its own lock there and lose it. Breaking in turn prevents that.
 */
const breakers = new KeyedQueue();

/** Runs a step while no other process, and nobody else in this one, changes the sign-in files. */
export async function withTokenLock<T>(step: () => Promise<T>): Promise<T> {
  // The process id alone would be the same for two callers in this process.
  const mark = `${process.pid}:${randomUUID()}`;
  const lock = await acquire(`${tokenFilePath()}.auth.lock`, mark);
  try {
    return await step();
  } finally {
    // A failed release must not replace the step's result or its error.
    await release(lock, mark).catch(() => {});
  }
}

async function acquire(path: string, mark: string): Promise<OpenFile> {
  await ensureFolder(dirname(path));
  const deadline = performance.now() + WAIT_LIMIT_MS;
  for (;;) {
    const lock = await createUnlessHeld(path, mark);
    if (lock) return lock;
    const holder = await linkStatus(path);
    // The lock went away after the failed creation, so the next try follows without a pause.
    if (!holder) continue;
    if (fileAgeOf(holder.mtimeMs) > STALE_AFTER_MS) {
      await breakers.run(path, () => breakStaleLock(path, holder));
      continue;
    }
    if (performance.now() >= deadline) {
      throw new Failure(signInFailures.beingSaved, 'another Vextal sign-in or token refresh is still being saved');
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}

async function createUnlessHeld(path: string, mark: string): Promise<OpenFile | undefined> {
  let lock: OpenFile;
  try {
    lock = await createExclusive(path);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return undefined;
    throw error;
  }
  try {
    await write(lock, mark);
    await flush(lock);
    return lock;
  } catch (error) {
    // A lock left half made would hold up the others until it went stale.
    await close(lock).catch(() => {});
    await unlink(path).catch(() => {});
    throw error;
  }
}

/** Another waiter may have broken the same lock and taken its place, so it is looked at once more. */
async function breakStaleLock(path: string, stale: BigIntStats): Promise<void> {
  const current = await linkStatus(path);
  if (current && isSameFile(current, stale) && current.mtimeNs === stale.mtimeNs) await removeFile(path);
}

/** A holder that slept for long has lost the lock, and must leave its successor's alone. */
async function release(lock: OpenFile, mark: string): Promise<void> {
  await close(lock);
  if ((await readFile(lock.path, 'utf8')) === mark) await unlink(lock.path);
}
