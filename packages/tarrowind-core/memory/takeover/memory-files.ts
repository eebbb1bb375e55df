/** Reads a memory folder for a takeover, and remembers exactly what was read. */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { makeFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { INDEX_NAME, isMarkdown } from './claude-folders.ts';

const MOST_SATELLITES = 1000;
const MOST_SATELLITE_UNITS = 100_000;
/** No unit of a text takes more than three bytes. */
const MOST_SATELLITE_BYTES = 3 * MOST_SATELLITE_UNITS;
const MOST_BYTES = 16 * 2 ** 20;

export interface FileVersion {
  name: string;
  sha256: string;
}

export interface ClaudeMemoryFolder {
  memoryDir: string;
  indexRaw: string;
  /** The files beside the index. */
  satellites: { name: string; content: string }[];
  /** Of the index and of these. */
  versions: FileVersion[];
}

/** Fails when the index cannot be read. Another file that cannot, or is too long, is left out and stays where it is. */
export async function readClaudeMemoryDir(memoryDir: string): Promise<ClaudeMemoryFolder> {
  const index = await readMemoryFile(join(memoryDir, INDEX_NAME));
  const versions = [{ name: INDEX_NAME, sha256: sha256Hex(index) }];
  const satellites: ClaudeMemoryFolder['satellites'] = [];
  const names = (await readdir(memoryDir)).filter((name) => isMarkdown(name) && name !== INDEX_NAME);
  for (const name of names.slice(0, MOST_SATELLITES)) {
    const bytes = await readMemoryFile(join(memoryDir, name), MOST_SATELLITE_BYTES).catch(() => undefined);
    const content = bytes?.toString() ?? '';
    if (!bytes || content.length > MOST_SATELLITE_UNITS) continue;
    satellites.push({ name, content });
    versions.push({ name, sha256: sha256Hex(bytes) });
  }
  return { memoryDir, indexRaw: index.toString(), satellites, versions };
}

/** Looks first, since reading a pipe would never end. */
export async function readMemoryFile(path: string, mostBytes = MOST_BYTES): Promise<Buffer> {
  const status = await stat(path);
  if (!status.isFile()) throw new Failure(UNEXPLAINED, `${path} is not a regular file`);
  if (status.size > mostBytes) throw new Failure(UNEXPLAINED, `${path} is too large`);
  return readFile(path);
}

/** Makes the folder "<name>", or the first of "<name>-2", "<name>-3" and so on that nobody has made. */
export async function makeFreshFolder(parent: string, name: string): Promise<string> {
  await ensureFolder(parent);
  for (let turn = 1; ; turn++) {
    const folder = join(parent, turn === 1 ? name : `${name}-${turn}`);
    try {
      await makeFolder(folder);
      return folder;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}
