/** Proves that a prepared plugin, or a copy of it, is exactly the files that were verified at its download. */
import { lstat, realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { listManagedTreeFiles, type ManifestFileEntry, verifyFiles } from '../files/file-trees.ts';
import { isSafeRelativePath } from '../files/home-paths.ts';
import type { IdeHostId } from '../releases/artifact-allowlist.ts';
import type { PreparedArtifact, PreparedFile } from '../releases/prepare-artifact.ts';

type Files = readonly ManifestFileEntry[];

export const validateCursorArtifact = (artifact: PreparedArtifact) => validateArtifact('cursor', artifact);
export const validateAntigravityArtifact = (artifact: PreparedArtifact) => validateArtifact('antigravity', artifact);

export const assertPreparedCursorTree = (artifact: PreparedArtifact) => assertPreparedTree('cursor', artifact);
export const assertPreparedAntigravityTree = (artifact: PreparedArtifact) =>
  assertPreparedTree('antigravity', artifact);

/** Passes only if the folder holds these files with these bytes, and no other. */
export const verifyCursorTree = (root: string, files: Files) => verifyTree('cursor', root, files);
export const verifyAntigravityTree = (root: string, files: Files) => verifyTree('antigravity', root, files);

/**
 * Turns any failure into false, including a disk that cannot be read, so false does not prove that
 * the files differ.
 */
export function cursorTreeMatches(root: string, files: Files): Promise<boolean> {
  return verifyCursorTree(root, files).then(
    () => true,
    () => false,
  );
}

/** An artifact's files as journals list them. */
export function artifactEntries({ files }: PreparedArtifact): ManifestFileEntry[] {
  // Leaves `absolutePath` out, so that the same entries can be checked against a copy under
  // another root.
  return files.map(({ relativePath, size, sha256 }) => ({ relativePath, size, sha256 }));
}

/**
 * Judges the description alone and reads nothing from the disk; `assertPreparedTree` calls it
 * first, so that the paths it goes on to read are known to be well formed.
 */
function validateArtifact(host: IdeHostId, artifact: PreparedArtifact): void {
  const { directory, pluginDirectory, files, executable, args } = artifact;
  // Applies to the artifact as a whole and to each of its files, so a single file of zero bytes is
  // enough for a refusal.
  const hasContent = ({ size, sha256 }: PreparedArtifact | PreparedFile) =>
    Number.isSafeInteger(size) && size > 0 && isSha256Hex(sha256);
  const isLaidOut = isAbsolute(directory) && dirname(pluginDirectory) === directory && files.length > 0;
  // Antigravity's artifact carries the command that installs it, which must be exactly `agy plugin
  // install` with this plugin folder and no further argument. For Cursor neither the executable
  // nor the arguments are looked at.
  const isInstallable =
    host === 'cursor' || (executable === 'agy' && isDeepStrictEqual(args, ['plugin', 'install', pluginDirectory]));
  if (artifact.host !== host || !hasContent(artifact) || !isLaidOut || !isInstallable) {
    throw new Error(`${codingAgentNames[host]} artifact preparer returned an invalid operation`);
  }
  // Staging copies from the absolute path while verification goes by the relative one, so both
  // must name the same file.
  const isInPlace = ({ relativePath, absolutePath }: PreparedFile) =>
    isSafeRelativePath(relativePath) && absolutePath === join(pluginDirectory, relativePath);
  if (!files.every((file) => hasContent(file) && isInPlace(file))) {
    throw new Error(`${codingAgentNames[host]} artifact preparer returned an invalid file`);
  }
}

async function assertPreparedTree(host: IdeHostId, artifact: PreparedArtifact): Promise<void> {
  validateArtifact(host, artifact);
  const { pluginDirectory, files } = artifact;
  const name = codingAgentNames[host];
  // `lstat` does not follow a link, so a link in place of the plugin's folder fails here even if
  // it leads to a directory.
  if (!(await lstat(pluginDirectory)).isDirectory()) {
    throw new Error(`Prepared ${name} plugin is not a regular directory`);
  }
  if (!(await listsExactly(pluginDirectory, files))) {
    throw new Error(`Prepared ${name} plugin tree changed before install`);
  }
  // The root is resolved as well, because a link somewhere above it would otherwise make its own
  // files seem to lie outside.
  const root = await realpath(pluginDirectory);
  for (const file of files) {
    if (!isSameOrInside(await realpath(file.absolutePath), root)) {
      throw new Error(`Prepared ${name} file escaped its private directory`);
    }
  }
  // Names and places are settled by now; this last step compares the contents.
  await verifyFiles(pluginDirectory, files, name);
}

async function verifyTree(host: IdeHostId, root: string, files: Files): Promise<void> {
  const name = codingAgentNames[host];
  if (!(await listsExactly(root, files))) throw new Error(`${name} plugin tree contains missing or unexpected files`);
  await verifyFiles(root, files, name);
}

/**
 * Both sides must be in the same order, here that of a plain `sort`, which works on the new array
 * from `map` and leaves the caller's list alone. A file recorded twice fails too, as two entries
 * then face one name on disk.
 */
async function listsExactly(root: string, files: Files): Promise<boolean> {
  return isDeepStrictEqual(await listManagedTreeFiles(root), files.map(({ relativePath }) => relativePath).sort());
}
