/**
 * Loaded before a program (`node --import`), refuses it the renames that Windows would: a file that is open cannot be
 * replaced, and a folder cannot be moved while anything in it is open. Only Linux tells what is open.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join, resolve } from 'node:path';

const OPEN = '/proc/self/fd';
const { renameSync } = fs;
const { rename } = fs.promises;

function openPaths(): string[] {
  return fs.readdirSync(OPEN).flatMap((file) => {
    try {
      return [fs.readlinkSync(join(OPEN, file))];
    } catch {
      return []; // This was the listing itself.
    }
  });
}

function assertFree(from: string, to: string): void {
  const [source, target] = [resolve(from), resolve(to)];
  if (!openPaths().some((path) => path === target || path.startsWith(`${source}/`))) return;
  const message = `EPERM: operation not permitted, rename '${from}' -> '${to}'`;
  throw Object.assign(new Error(message), { errno: -1, code: 'EPERM', syscall: 'rename', path: from, dest: to });
}

if (process.platform === 'linux') {
  fs.renameSync = (from, to) => {
    assertFree(String(from), String(to));
    renameSync(from, to);
  };
  fs.promises.rename = async (from, to) => {
    assertFree(String(from), String(to));
    await rename(from, to);
  };
  syncBuiltinESMExports();
}
