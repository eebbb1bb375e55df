/** Which release of our old extension Cursor has, if any. An answer that is unclear is a failure, never "none". */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { commandFailureText, failureOf } from '../../../failures.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../../../files/bounded-reads.ts';
import { identityOf, isSameIdentity, readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { snapshotTree } from '../../../files/file-trees.ts';
import { realPathOrNull, resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import { succeeded } from '../../../runtime/command-runner.ts';
import { isStrictVersion } from '../../../versions.ts';
import { type LegacyDirectoryEntry, listCursorFolder } from './legacy-entries.ts';

export const LEGACY_EXTENSION_ID = 'vextal.vextal-cursor';
export const CURSOR_EXTENSIONS = '.cursor/extensions';

const FOLDER_PREFIX = `${LEGACY_EXTENSION_ID}-`;
const IDENTITY_PREFIX = `${LEGACY_EXTENSION_ID}@`;
const MAX_REGISTRY_ENTRIES = 4096;

const isVersionAfter = (prefix: string, text: string) =>
  text.startsWith(prefix) && isStrictVersion(text.slice(prefix.length));

export function isLegacyVsixIdentity(value: unknown): value is string {
  return typeof value === 'string' && isVersionAfter(IDENTITY_PREFIX, value);
}

export function isLegacyExtensionName(folderName: string): boolean {
  return isVersionAfter(FOLDER_PREFIX, folderName);
}

interface QueryOptions {
  /** Once Cursor was told to uninstall it: then a folder without registration only waits for Cursor's next start. */
  afterRemoval?: boolean;
}

/** Such as "vextal.vextal-cursor@1.4.0". Asked anew every time, since Cursor may change its extensions at any moment. */
export async function queryCursorLegacyVsixIdentity(
  session: IntegrationSession,
  options?: QueryOptions,
): Promise<string | null> {
  if (session.cursorLegacyInventoryMode === 'filesystem') {
    const folder = join(session.home, CURSOR_EXTENSIONS);
    return readCursorExtensionRegistry(session.home, options).catch(namePath(folder));
  }
  if (!session.programs.has('cursor')) throw new Error('Cursor executable is unavailable for migration recovery');
  const result = await session.runHostExecutable('cursor', ['--list-extensions', '--show-versions']);
  if (!succeeded(result))
    throw failureOf('cursor', result, `Cursor extension inventory failed: ${commandFailureText(result)}`);
  return parseCursorExtensionList(result.stdout);
}

export async function assertCursorLegacyVsixIdentity(
  session: IntegrationSession,
  expected: string | null,
): Promise<void> {
  const found = await queryCursorLegacyVsixIdentity(session);
  if (found === expected) return;
  throw new Error(
    `Cursor exact legacy VSIX identity changed at the native activation boundary (expected ${expected ?? 'none'}, found ${found ?? 'none'}); Tarrowind did not publish the native activation manifest`,
  );
}

export function parseCursorExtensionList(output: string): string | null {
  const lines = output.split('\n').map((line) => line.trim());
  const [line, second] = lines.filter((text) => text.toLowerCase().includes(LEGACY_EXTENSION_ID));
  if (!line) return null;
  if (second) {
    throw new Error(`Cursor reported multiple ${LEGACY_EXTENSION_ID} extension candidates; ownership is ambiguous`);
  }
  const identity = line.slice(0, IDENTITY_PREFIX.length).toLowerCase() + line.slice(IDENTITY_PREFIX.length);
  if (isLegacyVsixIdentity(identity)) return identity;
  throw new Error(`Cursor reported ${LEGACY_EXTENSION_ID} without one safe semantic version`);
}

/** The registry and the folders must tell the same story. */
export async function readCursorExtensionRegistry(
  home: string,
  { afterRemoval = false }: QueryOptions = {},
): Promise<string | null> {
  const realHome = await realpath(home);
  const present = await listLegacyCursorExtensions(realHome);
  // It is only read, so the folder may be a link: people share it with another editor, or keep it on another disk.
  const registry = await realPathOrNull(join(realHome, CURSOR_EXTENSIONS, 'extensions.json'));
  const entries = registry ? await ourRegistryEntries(registry) : [];
  const isRegistered = (folder: LegacyDirectoryEntry) => entries.some(({ version }) => version === folder.version);
  const folders = registry && afterRemoval ? present.filter(isRegistered) : present;
  const [[entry], [folder]] = [entries, folders];
  if (!entry && !folder) return null;
  if (!registry) throw new Error('legacy Vextal extension directories exist without Cursor registry ownership');
  if (!entry) throw new Error('legacy Vextal extension directories are present but not registered by Cursor');
  if (!folder || entries.length > 1 || folders.length > 1) {
    throw new Error('Cursor legacy Vextal extension ownership is ambiguous');
  }
  const { version, relativeLocation, location } = entry;
  if (!isStrictVersion(version)) throw new Error('Cursor legacy Vextal extension has no safe semantic version');
  if (version !== folder.version) throw new Error('Cursor legacy Vextal extension registry and directory disagree');
  if (relativeLocation !== FOLDER_PREFIX + version || (await realLocation(location)) !== folder.absolutePath) {
    throw new Error('Cursor legacy Vextal extension registry path is unsafe');
  }
  return IDENTITY_PREFIX + version;
}

async function ourRegistryEntries(path: string): Promise<Record<string, unknown>[]> {
  const registry = parseJson(await readSafeTextFile(path, MAX_METADATA_BYTES, 'Cursor extension registry'));
  if (registry === undefined) throw new Error('Cursor extension registry is not valid JSON');
  if (!Array.isArray(registry) || registry.length > MAX_REGISTRY_ENTRIES) {
    throw new Error('Cursor extension registry has an unsafe shape');
  }
  return registry.filter(isRecord).filter(({ identifier }) => {
    const id = isRecord(identifier) && identifier.id;
    return typeof id === 'string' && id.toLowerCase() === LEGACY_EXTENSION_ID;
  });
}

async function realLocation(location: unknown): Promise<string | undefined> {
  const path = isRecord(location) && (typeof location.fsPath === 'string' ? location.fsPath : location.path);
  return typeof path === 'string' ? realpath(path).catch(() => undefined) : undefined;
}

/** Fails on a folder that has our extension's name without being it. */
export async function listLegacyCursorExtensions(realHome: string): Promise<LegacyDirectoryEntry[]> {
  const extensions: LegacyDirectoryEntry[] = [];
  for (const entry of await listCursorFolder(realHome, 'extensions')) {
    if (!entry.name.startsWith(FOLDER_PREFIX)) continue;
    if (!isLegacyExtensionName(entry.name) || !entry.isDirectory()) {
      const path = join(realHome, CURSOR_EXTENSIONS, entry.name);
      throw new PathFailure('Legacy Cursor extension candidate is unsafe', path);
    }
    extensions.push(await snapshotExtension(realHome, entry.name));
  }
  return extensions;
}

async function snapshotExtension(realHome: string, name: string): Promise<LegacyDirectoryEntry> {
  const relativeHomePath = `${CURSOR_EXTENSIONS}/${name}`;
  const absolutePath = join(realHome, relativeHomePath);
  const version = name.slice(FOLDER_PREFIX.length);
  // It has to move one day, which it never does through a link.
  await resolveCursorLegacyPath(realHome, relativeHomePath);
  const identity = await readDirectoryIdentity(absolutePath, 'legacy Cursor extension');
  const files = await snapshotTree(absolutePath, 'legacy Cursor extension', installedTreeLimits.cursor).catch(
    namePath(absolutePath),
  );
  const packageFile = files.find(({ relativePath }) => relativePath === 'package.json');
  const about = packageFile && parseJson(packageFile.original.toString('utf8'));
  if (!isRecord(about) || about.name !== 'vextal-cursor' || about.publisher !== 'vextal' || about.version !== version) {
    throw new PathFailure('Legacy Cursor extension ownership is unrecognized', absolutePath);
  }
  const now = await linkStatus(absolutePath);
  if (!now?.isDirectory() || !isSameIdentity(identityOf(now), identity)) {
    throw new PathFailure('Legacy Cursor extension changed while being inspected', absolutePath);
  }
  return { absolutePath, relativeHomePath, identity, files, version };
}
