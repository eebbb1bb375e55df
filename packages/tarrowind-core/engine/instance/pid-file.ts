import { readFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isProcessId } from '@tarrowind/shared/process-id.ts';

/** Writes this process's id beside the socket and gives the file's path. */
export async function writePidFile(): Promise<string> {
  const path = pidFilePath(tarrowindSocketPath());
  await replaceFile(path, String(process.pid), { flush: false });
  return path;
}

/** Removes the pid file, unless another process has written its own id there meanwhile. */
export async function removePidFile(path: string): Promise<void> {
  try {
    if ((await readFile(path, 'utf8')).trim() === String(process.pid)) await removeFile(path);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}

/** The id of the process that last said it listens on a socket, if that can be read. */
export async function readPidBeside(socketPath: string): Promise<number | undefined> {
  const pid = await readFile(pidFilePath(socketPath), 'utf8').then(Number, () => undefined);
  return isProcessId(pid) ? pid : undefined;
}

function pidFilePath(socketPath: string): string {
  if (process.platform === 'win32') return resolve(process.env.APPDATA ?? '.', 'vextal-tarrowind.pid');
  return join(dirname(socketPath), 'tarrowind.pid');
}
