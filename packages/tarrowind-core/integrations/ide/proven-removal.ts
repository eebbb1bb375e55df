/** Deletes a tree only after all that is in it has proven to be recorded. A removal that was cut short can run again. */
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { flushFolder, removeFolder, unlink } from '@tarrowind/shared/files/disk.ts';
import {
  assertDirectoryIdentity,
  assertEntryUnchanged,
  type FileIdentity,
  readDirectoryIdentity,
  readEntryIdentity,
} from '../files/entry-identity.ts';
import { verifyFileDescriptor } from '../files/file-contents.ts';
import type { ManifestFileEntry } from '../files/file-trees.ts';
import { foldersAbove, type Guard, type RecordedTree } from './recorded-tree.ts';

const MAX_ENTRIES = 1024;
const INTERRUPTED_PUBLISH = 'Cursor interrupted publish';

export interface ProofOptions {
  /** Begins every refusal; its first word is the agent's name. */
  label?: string;
  /** For a tree that was recorded as it was found: a list of files says nothing of its empty folders. */
  mayHoldEmptyFolders?: boolean;
}

/** What a tree holds, by relative path, a folder before what is in it. */
interface Inventory {
  files: Map<string, { entry: ManifestFileEntry; identity: FileIdentity }>;
  directories: Map<string, FileIdentity>;
}

/** Passes for any part of the recorded files, and for nothing else. */
export async function inventoryInterruptedPublish(tree: RecordedTree, options: ProofOptions = {}): Promise<Inventory> {
  const { label = INTERRUPTED_PUBLISH, mayHoldEmptyFolders } = options;
  const entries = new Map(tree.files.map((entry) => [entry.relativePath, entry]));
  const folders = new Set([...entries.keys()].flatMap(foldersAbove));
  const found: Inventory = { files: new Map(), directories: new Map() };

  async function enter(prefix: string): Promise<void> {
    const children = await readdir(join(tree.root, prefix), { withFileTypes: true });
    if (found.files.size + found.directories.size + children.length > MAX_ENTRIES) {
      throw new Error(`${label} is unexpectedly large`);
    }
    for (const child of children) {
      const name = prefix + child.name;
      const path = join(tree.root, name);
      if (child.isSymbolicLink()) throw new Error(`${label} contains an unowned symbolic link`);
      if (child.isDirectory()) {
        if (!folders.has(name) && !mayHoldEmptyFolders) throw new Error(`${label} contains an unrecognized directory`);
        found.directories.set(name, await readDirectoryIdentity(path, `${label} directory`));
        await enter(`${name}/`);
        continue;
      }
      if (!child.isFile()) throw new Error(`${label} contains an unowned filesystem entry`);
      const entry = entries.get(name);
      if (!entry) throw new Error(`${label} contains files Tarrowind cannot prove it created; it was preserved`);
      found.files.set(name, { entry, identity: await readEntryIdentity(path, 'file', `${label} file`) });
      await verifyFileDescriptor(path, entry, agentOf(label));
    }
  }

  await assertDirectoryIdentity(tree.root, tree.identity, `${label} destination`);
  await enter('');
  await assertDirectoryIdentity(tree.root, tree.identity, `${label} destination`);
  return found;
}

/** Whether a tree holds something that is not ours. A disk that fails to answer is no proof of that. */
export function holdsUnprovenContent(tree: RecordedTree): Promise<boolean> {
  return inventoryInterruptedPublish(tree).then(
    () => false,
    (error) => errorCode(error) === undefined,
  );
}

/**
 * For `catch` once a change is committed: what was changed since is its owner's, and stays. A disk that fails to answer is
 * no proof of a change.
 */
export function leaveToOwner(failure: unknown): void {
  if (errorCode(failure) !== undefined) throw failure;
}

/** `guard` is asked before the first deletion and after each deleted file. */
export async function removeProvenTree(tree: RecordedTree, guard?: Guard, options: ProofOptions = {}): Promise<void> {
  const { label = INTERRUPTED_PUBLISH } = options;
  const { files, directories } = await inventoryInterruptedPublish(tree, options);

  async function assertPinnedDirectories(way: string[]): Promise<void> {
    await assertDirectoryIdentity(tree.root, tree.identity, `${label} root`);
    for (const [name, identity] of directories) {
      if (way.includes(name)) await assertDirectoryIdentity(join(tree.root, name), identity, `${label} directory`);
    }
  }

  await guard?.();
  for (const [name, { entry, identity }] of files) {
    const path = join(tree.root, name);
    await verifyFileDescriptor(path, entry, agentOf(label));
    await assertPinnedDirectories(foldersAbove(name));
    await assertEntryUnchanged(path, 'file', identity, `${label} file`);
    await unlink(path);
    await guard?.();
  }
  for (const name of [...directories.keys()].reverse()) {
    await assertPinnedDirectories([...foldersAbove(name), name]);
    await removeFolder(join(tree.root, name));
  }
  await assertPinnedDirectories([]);
  await removeFolder(tree.root);
  await flushFolder(dirname(tree.root));
}

const agentOf = (label: string) => label.replace(/ .*/, '');
