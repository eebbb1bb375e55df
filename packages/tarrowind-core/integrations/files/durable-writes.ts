/** Writes that outlast a power cut: the bytes are flushed, and so is every folder whose names changed. */
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { close, flush, flushFolder, openExisting } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';

export async function syncFile(path: string): Promise<void> {
  const file = await openExisting(path);
  try {
    await flush(file);
  } finally {
    await close(file);
  }
}

/** Flushes every folder of a tree that we have just written, the deepest first. */
export async function syncDirectoryTree(root: string, label: string): Promise<void> {
  for (const entry of await readdir(root, { withFileTypes: true })) {
    if (entry.isDirectory()) await syncDirectoryTree(join(root, entry.name), label);
    else if (entry.isSymbolicLink()) throw new Error(`${label} tree contains a symlink`);
    else if (!entry.isFile()) throw new Error(`${label} tree contains an unsupported entry`);
  }
  await flushFolder(root);
}

/** Writes a file that must not exist yet, with the folders that it needs, all open to their owner only. */
export async function writeNewPrivateFile(path: string, contents: string | Uint8Array): Promise<void> {
  await ensureFolder(dirname(path));
  await writeFlushedFile(path, contents);
  await flushFolder(dirname(path));
}
