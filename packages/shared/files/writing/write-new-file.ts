import { close, createExclusive, flush, type OpenFile, setModeOfOpenFile, write } from '../disk.ts';

/** Writes a file that must not exist yet, open to its owner only. */
export function writeNewFile(path: string, contents: string | Uint8Array): Promise<void> {
  return fillNewFile(path, 0o600, (file) => write(file, contents));
}

/**
 * Writes and flushes a file that must not exist yet; its folder is the caller's to flush. It is open to its owner
 * only, or has exactly `mode`, whatever the umask.
 */
export function writeFlushedFile(path: string, contents: string | Uint8Array, mode?: number): Promise<void> {
  return fillNewFile(path, mode ?? 0o600, async (file) => {
    if (mode !== undefined) await setModeOfOpenFile(file, mode);
    await write(file, contents);
    await flush(file);
  });
}

/** Creates a file that must not exist yet, lets `fill` write it, and closes it whatever happens. */
export async function fillNewFile<T>(path: string, mode: number, fill: (file: OpenFile) => Promise<T>): Promise<T> {
  const file = await createExclusive(path, mode);
  try {
    return await fill(file);
  } finally {
    await close(file);
  }
}
