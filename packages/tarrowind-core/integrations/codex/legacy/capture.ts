/**
 * Early installers wired Vextal into Codex's own files. Beside the plugin that wiring runs a second copy, so it
 * is migrated; a capture holds each such file as it is and as it would be without the wiring.
 */
import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { dirname, join, win32 } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import { MAX_METADATA_BYTES } from '../../files/bounded-reads.ts';
import {
  assertDirectoryIdentity,
  type FileIdentity,
  identityOf,
  isSameIdentity,
  permissionsOf,
  readDirectoryIdentity,
} from '../../files/entry-identity.ts';
import { realPathOrNull, resolveStoredPath } from '../../files/home-paths.ts';
import { PathFailure } from '../../files/path-failure.ts';
import { type CodexHomePaths, resolveCodexHome } from '../../inventory/codex-home.ts';
import { fingerprintJson } from '../../inventory/fingerprint-json.ts';
import { ascendingVersions } from '../../versions.ts';
import { analyzeCodexConfig } from '../wiring/config-file.ts';
import { analyzeCodexHooks } from '../wiring/hooks-file.ts';

export const LEGACY_ROLES = ['config', 'hooks', 'launcher'] as const;
export type LegacyRole = (typeof LEGACY_ROLES)[number];

/**
 * One file as it was seen, with enough detail for `assertCodexLegacyFileUnchanged` to prove later
 * that neither the file nor its folder has been exchanged.
 */
interface FileSnapshot {
  /**
   * For the settings files this is the path after links are resolved, so it can differ from the
   * name inside Codex's home.
   */
  absolutePath: string;
  identity: FileIdentity;
  parentIdentity: FileIdentity;
  mode: number;
  original: Buffer;
}

/**
 * The order matters when both files are unsafe: the refusal then names `config.toml`.
 */
const SETTINGS_FILES = ['config.toml', 'hooks.json'] as const;
type SettingsFile = (typeof SETTINGS_FILES)[number];

export interface CodexLegacyFile extends FileSnapshot {
  role: LegacyRole;
  relativeHomePath: string;
  migrated: Buffer;
  ownedFingerprint: string;
}

export interface CodexLegacyCapture extends CodexHomePaths {
  /**
   * Random for each capture, so two captures of the same wiring differ here while their
   * `semanticFingerprint` agrees.
   */
  id: string;
  /** The highest of `legacyVersions`. */
  version: string;
  legacyVersions: string[];
  /** Changes with our own entries, not with whatever else the files hold. */
  semanticFingerprint: string;
  /**
   * Holds only files that the migration would alter. It can be empty once the user has removed the
   * wiring after approval.
   */
  files: CodexLegacyFile[];
}

/**
 * The launcher's place does not depend on Codex's home. For `.codex`, the role `hooks` gives
 * `.codex/hooks.json`.
 */
export function legacyFilePath(codexHomeRelative: string, role: LegacyRole): string {
  if (role === 'launcher') return '.local/bin/vextal';
  return `${codexHomeRelative}/${role === 'config' ? 'config.toml' : 'hooks.json'}`;
}

/**
 * The wiring in `config.toml` and `hooks.json`, if there is any. Where Codex's home or one of the files cannot be
 * looked into and nothing of ours is seen, `strict` makes that a failure; otherwise there is nothing to migrate.
 */
export async function inspectCodexLegacyWiring(
  home: string,
  environment: NodeJS.ProcessEnv,
  strict: boolean,
): Promise<CodexLegacyCapture | undefined> {
  const paths = await resolveCodexHome(home, environment).catch((error) => (strict ? Promise.reject(error) : null));
  if (!paths) return undefined;
  const { codexHomeNamed: named } = paths;
  // A file that an analyzer rejects is refused under its own name, whether or not `strict` is set.
  const inTheWay = (file: SettingsFile) => (cause: unknown) => Promise.reject(refusalOf(paths, file, cause));
  const settings = {
    'config.toml': await readSettings(paths, 'config.toml'),
    'hooks.json': await readSettings(paths, 'hooks.json'),
  };
  // Missing and unsafe files both read as empty text, so the other file can still be analyzed.
  // What sets them apart is checked again below.
  const textOf = (name: SettingsFile) => {
    const file = settings[name];
    return file && file !== 'unsafe' ? file.original.toString() : '';
  };
  // Hooks come first because the config analysis needs their trust references. `Promise.try` turns
  // a synchronous throw into a rejection, so `catch` sees that too.
  const hooks = await Promise.try(analyzeCodexHooks, textOf('hooks.json'), named).catch(inTheWay('hooks.json'));
  const config = await Promise.try(
    analyzeCodexConfig,
    textOf('config.toml'),
    named,
    join(named, 'hooks.json'),
    hooks.trustReferences,
  ).catch(inTheWay('config.toml'));

  if (!hooks.matched && !config.matched) {
    const unsafe = SETTINGS_FILES.find((name) => settings[name] === 'unsafe');
    if (!strict || !unsafe) return undefined;
    throw refusalOf(paths, unsafe, 'Codex configuration could not be safely inspected for legacy wiring');
  }
  const files: CodexLegacyFile[] = [];
  for (const [role, name, { migrated, ownedFingerprint }] of [
    ['config', 'config.toml', config] as const,
    ['hooks', 'hooks.json', hooks] as const,
  ]) {
    const file = settings[name];
    // A missing file has nothing to migrate, and one that comes out unchanged needs no swap: with
    // wiring in `config.toml` alone, `hooks.json` is left out. An unsafe file is not skipped,
    // since wiring was found and this file may hold more of it.
    if (!file || (file !== 'unsafe' && migrated === textOf(name))) continue;
    // Bytes that are no UTF-8 would not come through the rewriting as they are.
    if (file === 'unsafe' || !isUtf8(file.original)) {
      const reason =
        'Tarrowind proved legacy Codex wiring but another Codex configuration file is not safe to snapshot';
      throw refusalOf(paths, name, reason);
    }
    // Other programs or computers may share what a link leads to, so that is for its owner to change.
    if (file.absolutePath !== join(paths.codexHome, name)) {
      // For example, a `config.toml` that links to `dotfiles/config.toml` was read from there, so
      // its `absolutePath` is not the one in Codex's home.
      throw refusalOf(paths, name, 'Legacy Codex wiring lies behind a link');
    }
    const relativeHomePath = legacyFilePath(paths.codexHomeRelative, role);
    files.push({ ...file, role, relativeHomePath, migrated: Buffer.from(migrated), ownedFingerprint });
  }
  if (config.nodeExecutable) await assertIsNode(config.nodeExecutable);
  // Versions from both files go in together. The launcher's version is added later, through a
  // second call of `captureOf`.
  return captureOf(paths, files, [...config.versions, ...hooks.versions]);
}

/** Null when the file is missing. A link is followed wherever it leads, since the file is only read there. */
async function readSettings(
  { codexHome }: CodexHomePaths,
  name: SettingsFile,
): Promise<FileSnapshot | null | 'unsafe'> {
  try {
    const path = await realPathOrNull(join(codexHome, name));
    return path === null ? null : await snapshotCodexLegacyFile(path, `Codex ${name}`);
  } catch {
    // Any failure is only noted here, because it is not yet known whether the file matters. The
    // caller decides once both files have been analyzed.
    return 'unsafe';
  }
}

/**
 * The failure carries the path as the user's setup names it, not the resolved one. `cause` may be
 * an error or a plain sentence.
 */
function refusalOf({ codexHomeNamed }: CodexHomePaths, file: SettingsFile, cause: unknown): Failure {
  const sentence = settingsInTheWay.of({ agent: 'Codex', file });
  return new PathFailure(errorMessage(cause), join(codexHomeNamed, file), { sentence, cause });
}

async function assertIsNode(path: string): Promise<void> {
  // `win32.basename` splits at both kinds of slash, so `/usr/bin/node` and `C:\tools\node.exe`
  // pass on any platform, while `/usr/bin/nodejs` does not.
  if (!/^node(?:\.exe)?$/i.test(win32.basename(path)) || !(await linkStatus(path))?.isFile()) {
    throw new Error('The legacy Codex MCP command is not an exact safe Node executable');
  }
}

/**
 * Builds a capture from its parts. It runs again when a launcher joins, so version, fingerprint
 * and id are derived anew from the longer lists.
 */
export function captureOf(paths: CodexHomePaths, files: CodexLegacyFile[], versions: string[]): CodexLegacyCapture {
  const legacyVersions = ascendingVersions(versions);
  const version = legacyVersions.at(-1);
  if (!version) throw new Error('Legacy Codex wiring has no exact Vextal version');
  // Sorted by role, so that the order in which files were collected does not alter the
  // fingerprint.
  const owned = files
    .map(({ role, ownedFingerprint }) => ({ role, fingerprint: ownedFingerprint }))
    .sort((a, b) => compareCodeUnits(a.role, b.role));
  const semanticFingerprint = sha256Hex(fingerprintJson(owned));
  // `paths` may itself be a whole capture. It is spread first so that the new values replace its
  // old ones.
  return { ...paths, id: randomUUID(), version, legacyVersions, semanticFingerprint, files };
}

/** Null when the file is missing. */
export async function snapshotCodexLegacyFile(absolutePath: string, label: string): Promise<FileSnapshot | null> {
  // The folder's identity is read before and after the file, so a folder exchanged in between
  // cannot pair its content with the wrong parent.
  const parentIdentity = await readDirectoryIdentity(dirname(absolutePath), `${label} parent`);
  const seen = await linkStatus(absolutePath);
  if (!seen) return null;
  // The size is checked before reading, which keeps an oversized file out of memory.
  if (!seen.isFile() || seen.size > MAX_METADATA_BYTES) throw new Error(`${label} is not a safe regular file`);
  const original = await readSeenFile(absolutePath, seen);
  const parentNow = await readDirectoryIdentity(dirname(absolutePath), `${label} parent`);
  if (!original || !isSameIdentity(parentNow, parentIdentity)) {
    throw new Error(`${label} changed while it was being inspected`);
  }
  return { absolutePath, identity: identityOf(seen), parentIdentity, mode: permissionsOf(seen), original };
}

export async function assertCodexPreviewUnchanged(capture: CodexLegacyCapture): Promise<void> {
  // Resolves the captured folder again, not the current environment, and so notices when the same
  // path has come to lead elsewhere.
  if (!isSameCodexHome(await resolveCodexHome(capture.realHome, { CODEX_HOME: capture.codexHome }), capture)) {
    throw new Error('CODEX_HOME changed after the migration preview');
  }
  for (const file of capture.files) await assertCodexLegacyFileUnchanged(capture.realHome, file);
}

export function isSameCodexHome(a: CodexHomePaths | null, b: CodexHomePaths): boolean {
  // A null `a` gives undefined on the left, which equals no path, so the second comparison is
  // never reached.
  return a?.realHome === b.realHome && a.codexHome === b.codexHome;
}

/**
 * Run again right before the file is moved aside. The cheap checks of folder and status come
 * first, then the bytes, then the folder once more.
 */
export async function assertCodexLegacyFileUnchanged(realHome: string, file: CodexLegacyFile): Promise<void> {
  const { absolutePath: path, identity, mode, original } = file;
  const assertSameParent = () =>
    assertDirectoryIdentity(dirname(path), file.parentIdentity, 'Codex legacy file parent');
  await assertSameParent();
  const seen = await resolveStoredPath(realHome, file.relativeHomePath, 'Codex');
  const looksTheSame =
    seen?.isFile() &&
    isSameIdentity(identityOf(seen), identity) &&
    Number(seen.size) === original.length &&
    permissionsOf(seen) === mode;
  if (!seen || !looksTheSame) throw new PathFailure('Codex legacy file changed after preview', path);
  // An edit from 0.9.1 to 0.9.2 keeps size and mode, so the bytes themselves have to be compared.
  if (!(await readSeenFile(path, seen))?.equals(original)) {
    throw new PathFailure('Codex legacy file contents changed after preview', path);
  }
  await assertSameParent();
}
