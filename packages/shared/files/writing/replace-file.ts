import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { errorCode } from '../../errors.ts';
import { type Contents, close, createExclusive, flush, flushFolder, type OpenFile, unlink, write } from '../disk.ts';
import { ensureFolder } from '../ensure-folder.ts';
import { renameAtomically } from './rename-atomically.ts';

export interface ReplaceOptions {
  /** 0600 unless given. */
  mode?: number;
  /** Only for what a power cut may take: a cache, or what ends with the power. Nothing then waits for the disk. */
  flush?: false;
  /** The temporary sibling, for a file whose folder other programs tidy or watch by name. */
  temporary?: string;
  /** The last moment at which the write can be called off, by failing. */
  beforeCommit?: (() => Promise<unknown>) | undefined;
}

/**
 * Replaces a file whole: a reader sees the old contents or the new, never a part, wherever the process dies. Once this
 * has settled, a power cut leaves the new. Missing folders are made, and a failure leaves no temporary file.
 */
export async function replaceFile(path: string, contents: Contents, options: ReplaceOptions = {}): Promise<void> {
  const { flush: outlivesPowerCut = true } = options;
  const temporary = options.temporary ?? `${path}.${process.pid}.${randomUUID()}.tmp`;
  const file = await createWithFolders(temporary, options.mode);
  try {
    try {
      await write(file, contents);
      if (outlivesPowerCut) await flush(file);
    } finally {
      await close(file);
    }
    await options.beforeCommit?.();
    await renameAtomically(temporary, path);
  } catch (error) {
    await unlink(temporary).catch(() => {});
    throw error;
  }
  if (outlivesPowerCut) await flushFolder(dirname(path));
}

/** The folder is nearly always there, so it is looked after only when the file cannot be made. */
async function createWithFolders(path: string, mode: number | undefined): Promise<OpenFile> {
  try {
    return await createExclusive(path, mode);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
    await ensureFolder(dirname(path));
    return createExclusive(path, mode);
  }
}
