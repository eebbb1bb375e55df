/** All that the old integration left in Cursor's home, as it was at the preview, with what is to become of each item. */
import { randomUUID } from 'node:crypto';
import { lstat, realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { fileInTheWay, settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { telling } from '../../../failures.ts';
import { identityOf, isSameIdentity } from '../../../files/entry-identity.ts';
import { assertTreeMatches } from '../../../files/file-trees.ts';
import { homeRelativePath, resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { runtimeCliLauncherScript } from '../../../launcher/launcher-scripts.ts';
import type { LauncherMigration } from '../../../launcher/legacy-launchers.ts';
import { areForeignSettings } from '../../foreign-settings.ts';
import {
  type LegacyDirectoryEntry,
  type LegacyFileEntry,
  listCursorFolder,
  readCursorLegacyFile,
} from '../owners/legacy-entries.ts';
import { listLegacyCursorExtensions } from '../owners/legacy-extension.ts';
import { mentionsUs, stripLegacyHooks, stripLegacyMcpServer } from './wiring-files.ts';

export const CURSOR_BACKUPS = '.cursor/vextal-tarrowind-backups';
/**
 * Counts files and directories together: 256 pass, 257 are refused.
 */
export const MAX_LEGACY_ITEMS = 256;
/**
 * Matches `vextal-status.md`, but neither `mine.md` nor a name with capitals.
 */
export const LEGACY_COMMAND_NAME = /^vextal-[a-z0-9-]+\.md$/;

export interface CursorLegacySnapshot {
  /** Becomes the id of the transaction. */
  id: string;
  /**
   * The home with its links resolved; all captured paths are looked up under it.
   */
  realHome: string;
  files: readonly LegacyFileEntry[];
  /** The extension's folders, then the retired imports. */
  directories: readonly LegacyDirectoryEntry[];
  /**
   * Null where the registration was not asked for, as in the "wiring" scope.
   */
  legacyVsixIdentity: string | null;
}

/**
 * Only reads; what is to become of each file is stored with it as `migrated`. The directories come
 * first because the rule and the commands are compared with the files inside them.
 */
export async function captureCursorLegacyWiring(
  home: string,
  legacyVsixIdentity: string | null,
  launcher: LauncherMigration | undefined,
  retiredImports: readonly LegacyDirectoryEntry[],
): Promise<CursorLegacySnapshot> {
  const realHome = await realpath(home);
  if (!(await lstat(realHome)).isDirectory()) throw new Error('Cursor legacy home is unsafe');
  const directories = [...(await listLegacyCursorExtensions(realHome)), ...retiredImports];
  // A path found twice shrinks the map: three entries with one pair give a size of 2. Comparing
  // snapshots by path would otherwise drop one of the two without a word.
  if (byPath(directories).size < directories.length) {
    throw new Error('Cursor legacy migration contains duplicate directories');
  }
  const files = [
    ...(await captureWiringFiles(realHome, home)),
    ...(await captureCopiedFiles(realHome, directories)),
    ...(launcher ? [await captureLauncher(realHome, launcher)] : []),
  ];
  if (files.length + directories.length > MAX_LEGACY_ITEMS) {
    throw new Error('Cursor legacy migration contains too many managed paths');
  }
  // The folder may be missing, but a plain file or anything else under its name is refused here,
  // during the preview.
  const backups = await resolveCursorLegacyPath(realHome, CURSOR_BACKUPS);
  if (backups && !backups.isDirectory()) {
    throw new PathFailure('Cursor legacy backup ancestor is unsafe', join(realHome, CURSOR_BACKUPS));
  }
  // Freezing fixes the two lists, not the entries inside them.
  return {
    id: randomUUID(),
    realHome,
    files: Object.freeze(files),
    directories: Object.freeze(directories),
    legacyVsixIdentity,
  };
}

/**
 * Needs both forms of the home. If `/home/me` is a link to `/data/me`, the files are read below
 * `/data/me`, while the entries in them are matched against `/home/me`, as the extension wrote
 * them.
 */
async function captureWiringFiles(realHome: string, home: string): Promise<LegacyFileEntry[]> {
  const entries: LegacyFileEntry[] = [];
  const strippers = { '.cursor/hooks.json': stripLegacyHooks, '.cursor/mcp.json': stripLegacyMcpServer };
  for (const [path, strip] of Object.entries(strippers)) {
    const absolutePath = join(realHome, path);
    const capture = async () => {
      // Foreign settings are passed over before they are parsed, so broken JSON that has nothing
      // to do with us cannot stop the migration.
      if (await areForeignSettings(absolutePath, mentionsUs)) return;
      const file = await readCursorLegacyFile(realHome, path);
      const migrated = file && strip(file, home);
      // Null has to get through here, since it says that the file is to be deleted. Only undefined
      // means there is nothing to do.
      if (file && migrated !== undefined) entries.push({ ...file, role: 'global', migrated });
    };
    const sentence = settingsInTheWay.of({ agent: 'Cursor', file: basename(path) });
    await capture().catch(namePath(absolutePath)).catch(telling(sentence));
  }
  return entries;
}

/** The rule and the commands are ours only while they are exact copies of those that the extension brought. */
async function captureCopiedFiles(realHome: string, directories: readonly LegacyDirectoryEntry[]) {
  const paths = ['rules/vextal.mdc'];
  for (const entry of await listCursorFolder(realHome, 'commands')) {
    // Other names are the user's commands and stay out of the snapshot. A name of our form is held
    // to the exact comparison below, even if the user chose it.
    if (!LEGACY_COMMAND_NAME.test(entry.name)) continue;
    if (!entry.isFile())
      throw new PathFailure('Cursor command is unsafe', join(realHome, '.cursor/commands', entry.name));
    paths.push(`commands/${entry.name}`);
  }
  const brought = directories.flatMap(({ files }) => files);
  const entries: LegacyFileEntry[] = [];
  for (const path of paths) {
    const sentence = fileInTheWay.of({ agent: 'Cursor', file: basename(path) });
    const file = await readCursorLegacyFile(realHome, `.cursor/${path}`).catch(telling(sentence));
    if (!file) continue;
    // `.cursor/rules/vextal.mdc`, for example, is compared with `cursor-plugin/rules/vextal.mdc`
    // in every captured directory. With several versions installed, one equal copy is enough; with
    // none, the file is refused.
    const sources = brought.filter(({ relativePath }) => relativePath === `cursor-plugin/${path}`);
    if (!sources.some(({ original }) => original.equals(file.original))) {
      throw new PathFailure(`Cursor ${path} is not an exact legacy Vextal-owned file`, file.absolutePath, { sentence });
    }
    entries.push({ ...file, role: 'global', migrated: null });
  }
  return entries;
}

async function captureLauncher(realHome: string, launcher: LauncherMigration): Promise<LegacyFileEntry> {
  const file = await readCursorLegacyFile(realHome, homeRelativePath(realHome, launcher.launcherPath, 'Cursor'));
  // The launcher was examined earlier, by another step. It must still be there, be the same file
  // and hold the same text, or the prepared replacement no longer fits.
  if (!file || !isSameIdentity(file.identity, launcher) || file.original.toString('utf8') !== launcher.legacyContent) {
    throw new Error('The legacy Cursor launcher changed while the migration was prepared');
  }
  // Replaced by the current script, where the copied rule and commands are deleted.
  return { ...file, role: 'launcher', migrated: Buffer.from(runtimeCliLauncherScript('cursor')) };
}

/** Neither the ids nor the order of the items count. */
export function sameCursorLegacySnapshot(a: CursorLegacySnapshot, b: CursorLegacySnapshot): boolean {
  // The id is left out because every capture makes a new one. `isDeepStrictEqual` ignores the
  // order of a map's entries, and it compares buffers by their bytes.
  const facts = ({ realHome, legacyVsixIdentity, files, directories }: CursorLegacySnapshot) => [
    realHome,
    legacyVsixIdentity,
    byPath(files),
    byPath(directories),
  ];
  return isDeepStrictEqual(facts(a), facts(b));
}

/**
 * Of two entries with the same path, the later one wins.
 */
function byPath<T extends { relativeHomePath: string }>(entries: readonly T[]): Map<string, T> {
  return new Map(entries.map((entry) => [entry.relativeHomePath, entry]));
}

/** Looks at the captured items only; one that has appeared since goes unnoticed. */
export async function assertCursorLegacySnapshotUnchanged(snapshot: CursorLegacySnapshot): Promise<void> {
  // Goes one by one and stops at the first item that differs.
  for (const file of snapshot.files) await assertLegacyFileUnchanged(snapshot.realHome, file);
  for (const directory of snapshot.directories) await assertLegacyDirectoryUnchanged(snapshot.realHome, directory);
}

/**
 * Identity and size come first, as they need no read. A file edited in place to the same length
 * passes those two and is caught by its bytes.
 */
export async function assertLegacyFileUnchanged(realHome: string, file: LegacyFileEntry): Promise<void> {
  const { absolutePath, relativeHomePath, identity, original } = file;
  const seen = await resolveCursorLegacyPath(realHome, relativeHomePath);
  if (!seen?.isFile() || !isSameIdentity(identityOf(seen), identity) || Number(seen.size) !== original.length) {
    throw new PathFailure('Cursor legacy file changed after preview', absolutePath);
  }
  // A read that yields nothing counts as a change too.
  if (!(await readSeenFile(absolutePath, seen))?.equals(original)) {
    throw new PathFailure('Cursor legacy file contents changed after preview', absolutePath);
  }
}

/**
 * The folder's identity is checked on both sides of the walk through its files. With a single
 * check, another folder could take its place during the walk and go unnoticed.
 */
export async function assertLegacyDirectoryUnchanged(realHome: string, directory: LegacyDirectoryEntry): Promise<void> {
  const { absolutePath, relativeHomePath, identity, files } = directory;
  async function assertSameFolder() {
    const seen = await resolveCursorLegacyPath(realHome, relativeHomePath);
    if (seen?.isDirectory() && isSameIdentity(identityOf(seen), identity)) return;
    throw new PathFailure('Cursor legacy extension changed after preview', absolutePath);
  }
  await assertSameFolder();
  await assertTreeMatches(absolutePath, files, 'Cursor legacy extension');
  await assertSameFolder();
}
