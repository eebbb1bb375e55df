import { close, createExclusive, type OpenFile, write } from '../disk.ts';

/** Writes a file that must not exist yet, open to its owner only. */
export function writeNewFile(path: string, contents: string | Uint8Array): Promise<void> {
  return fillNewFile(path, 0o600, (file) => write(file, contents));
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
