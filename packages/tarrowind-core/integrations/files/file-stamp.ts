import { stat } from 'node:fs/promises';

/** Changes with the file or folder that a path leads to, and with whatever is written to it; undefined if there is none. */
export async function fileStamp(path: string): Promise<string | undefined> {
  const status = await stat(path, { bigint: true }).catch(() => undefined);
  return status && [status.dev, status.ino, status.size, status.ctimeNs].join();
}
