import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { errorCode } from '../errors.ts';

/** The status of the entry itself, not of what it links to, or undefined when there is none. Other errors pass on. */
export async function linkStatus(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Whether two statuses are of one file. They are bigints because inode numbers outgrow what a number holds. */
export function isSameFile(a: BigIntStats, b: BigIntStats): boolean {
  return deviceOf(a) === deviceOf(b) && a.ino === b.ino;
}

/** The same for folders. One that is made anew often gets the number of the removed one, and then only its age differs. */
export function isSameFolder(a: BigIntStats, b: BigIntStats): boolean {
  return isSameFile(a, b) && a.birthtimeNs === b.birthtimeNs;
}

/** Of a disk's 64 bits Windows tells only the lower half with an open file, but all with a path. Others use no more. */
export function deviceOf({ dev }: BigIntStats): number {
  return Number(BigInt.asUintN(32, dev));
}
