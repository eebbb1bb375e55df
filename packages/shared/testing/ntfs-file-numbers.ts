/**
 * Loaded before a program (`node --import`), gives it the file numbers of Windows. NTFS counts in the upper 16 bits of
 * an inode how often its record was used, and Node tells what fills all 64 as a negative `bigint`.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const USES = 40_000n << 48n;
/** The upper half of a disk's number, which Windows tells with a path but not with an open file. */
const UPPER_HALF = 0x1ec8_5f01n << 32n;

type Status = fs.Stats | fs.BigIntStats | undefined;

function withWholeDevice(status: Status): Status {
  if (typeof status?.dev === 'bigint') status.dev |= UPPER_HALF;
  return status;
}

// Node fills in every status through this prototype, however it was asked for.
Object.defineProperty(Object.getPrototypeOf(fs.Stats.prototype), 'ino', {
  set(told: number | bigint) {
    const value = typeof told === 'bigint' ? BigInt.asIntN(64, told | USES) : told + Number(USES);
    Object.defineProperty(this, 'ino', { value, writable: true, enumerable: true, configurable: true });
  },
});

const { statSync, lstatSync } = fs;
const { stat, lstat } = fs.promises;
Object.assign(fs, {
  statSync: (...args: Parameters<typeof statSync>) => withWholeDevice(statSync(...args)),
  lstatSync: (...args: Parameters<typeof lstatSync>) => withWholeDevice(lstatSync(...args)),
});
Object.assign(fs.promises, {
  stat: async (...args: Parameters<typeof stat>) => withWholeDevice(await stat(...args)),
  lstat: async (...args: Parameters<typeof lstat>) => withWholeDevice(await lstat(...args)),
});
syncBuiltinESMExports();

if (fs.statSync('/', { bigint: true }).ino >= 0n) throw new Error('This version of Node fills in a status otherwise');
