/** The stage: a whole copy of a new plugin beside its destination, under a name that no agent loads. */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { syncDirectoryTree } from '../files/durable-writes.ts';
import { assertDirectoryIdentity, readDirectoryIdentity } from '../files/entry-identity.ts';
import type { PreparedArtifact } from '../releases/prepare-artifact.ts';
import { artifactEntries, verifyAntigravityTree, verifyCursorTree } from './prepared-tree.ts';
import { foldersAbove, type RecordedTree } from './recorded-tree.ts';

export const STAGE_PREFIX = '.vextal.stage-';

/**
 * Copies an artifact into a new folder of `parent`, open to its owner alone. When this returns, the copy is verified
 * and flushed; when it fails, nothing of the copy is left.
 */
export async function stageArtifact(
  artifact: PreparedArtifact,
  parent: string,
  prefix = STAGE_PREFIX,
): Promise<RecordedTree> {
  const root = join(parent, prefix + randomUUID());
  const label = `${codingAgentNames[artifact.host]} staging directory`;
  const files = artifactEntries(artifact);
  await makeFolder(root);
  try {
    const identity = await readDirectoryIdentity(root, label);
    for (const folder of new Set(files.flatMap(({ relativePath }) => foldersAbove(relativePath)))) {
      await makeFolder(join(root, folder));
    }
    for (const { relativePath, absolutePath } of artifact.files) {
      await writeFlushedFile(join(root, relativePath), await readFile(absolutePath));
    }
    await syncDirectoryTree(root, label);
    await flushFolder(parent);
    await (artifact.host === 'cursor' ? verifyCursorTree : verifyAntigravityTree)(root, files);
    await assertDirectoryIdentity(root, identity, label);
    return { root, identity, files };
  } catch (error) {
    await removeTree(root).catch(() => {});
    throw error;
  }
}
