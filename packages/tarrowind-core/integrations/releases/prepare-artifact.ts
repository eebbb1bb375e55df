/** From a signed catalog to a plugin's verified files. The caller owns them until it calls `cleanup`. */
import { randomBytes } from 'node:crypto';
import { readFile, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { makeFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { describeBytes } from '../files/file-contents.ts';
import type { ManifestFileEntry } from '../files/file-trees.ts';
import { type PluginFiles, RUNTIME_CONTRACT_PATH } from '../runtime/launcher-contract.ts';
import { ARTIFACT_ALLOWLIST, type IdeHostId } from './artifact-allowlist.ts';
import { readAntigravityBundle } from './bundles/antigravity-bundle.ts';
import { parseUtf8Json } from './bundles/bundle-content.ts';
import { readCursorBundle } from './bundles/cursor-bundle.ts';
import { type MarketplaceFile, readNativeBundle } from './bundles/native-bundle.ts';
import { preparationError } from './bundles/preparation-errors.ts';
import {
  downloadCatalogArtifact,
  type FetchOptions,
  fetchIntegrationCatalog,
  fetchNativeCatalog,
} from './catalog-download.ts';
import type { MarketplaceHostId } from './release-folders.ts';
import type { CatalogArtifact } from './signed-catalog.ts';

export interface PreparedFile extends ManifestFileEntry {
  absolutePath: string;
}

/** A plugin for Cursor or Antigravity, laid out in a private temporary folder. */
export interface PreparedArtifact {
  readonly host: IdeHostId;
  readonly version: string;
  readonly sourceUrl: string;
  readonly sha256: string;
  /**
   * Optional in a catalog but required here: `prepareIdeArtifact` refuses an entry without it.
   */
  readonly size: number;
  readonly restart: CatalogArtifact['restart'];
  readonly directory: string;
  /**
   * The `plugin` folder inside `directory`, which keeps the downloaded bundle apart from the
   * plugin's own files.
   */
  readonly pluginDirectory: string;
  readonly files: readonly Readonly<PreparedFile>[];
  /** Antigravity alone: the command that installs it. */
  readonly executable?: string;
  readonly args?: readonly string[];
  /**
   * May be called repeatedly. Afterwards the paths in `files` lead nowhere.
   */
  cleanup(): Promise<void>;
}

/** A marketplace for Claude Code or Codex, in memory. */
export interface PreparedNativeArtifact {
  host: MarketplaceHostId;
  version: string;
  sha256: string;
  files: readonly MarketplaceFile[];
  /**
   * Removes only the folder with the downloaded bundle; `files` carry their bytes with them and
   * stay usable.
   */
  cleanup(): Promise<void>;
}

export interface PrepareOptions {
  catalogUrl?: string | undefined;
  /** Where the temporary folder is made; the system's own unless given. */
  tmpRoot?: string | undefined;
  maxCatalogBytes?: number;
  maxArtifactBytes?: number;
  signal?: AbortSignal | undefined;
}

/**
 * Holds for the marketplace download whatever `maxBytes` the caller gives, since that one applies
 * to the catalog alone.
 */
const MAX_MARKETPLACE_BYTES = 180 * 1024 * 1024;
const NO_RUNTIME_CONTRACT = 'This plugin release does not support Tarrowind’s included runtime.';

/**
 * What differs between the two hosts: the reader of the bundle, and the wording for the error
 * messages.
 */
const IDE_HOSTS = {
  cursor: { read: readCursorBundle, named: 'a Cursor', versioned: 'Cursor plugin' },
  antigravity: { read: readAntigravityBundle, named: 'an Antigravity', versioned: 'Antigravity package' },
};

export const prepareCursorArtifact = (options: PrepareOptions = {}) => prepareIdeArtifact('cursor', options);
export const prepareAntigravityArtifact = (options: PrepareOptions = {}) => prepareIdeArtifact('antigravity', options);

/**
 * Fetches the catalog, picks the host's entry, downloads its bundle into a private folder and
 * writes the plugin from it. What the catalog alone can rule out is refused before a folder is
 * made.
 */
async function prepareIdeArtifact(host: IdeHostId, options: PrepareOptions): Promise<PreparedArtifact> {
  const { catalogUrl, tmpRoot = tmpdir(), maxCatalogBytes, signal } = options;
  if (!isAbsolute(tmpRoot)) throw new RangeError('tmpRoot must be an absolute path');
  const { read, named, versioned } = IDE_HOSTS[host];
  const catalog = await fetchIntegrationCatalog(catalogUrl, { maxBytes: maxCatalogBytes, signal });
  const artifact = catalog.artifacts.find((one) => one.host === host);
  if (!artifact) throw preparationError(host, 'missing', `integration catalog does not contain ${named} artifact`);
  const { version, url: sourceUrl, sha256, size, restart } = artifact;
  // Zero is refused like a missing size.
  if (!size)
    throw preparationError(host, 'sizeRequired', `${codingAgentNames[host]} artifact must declare its exact byte size`);

  return inPrivateFolder(tmpRoot, `vextal-${host}-`, async (directory, cleanup) => {
    // An explicit limit from the caller wins over the host's own; with neither the code would fall
    // back on the far wider default of the download.
    const maxBytes = options.maxArtifactBytes ?? ARTIFACT_ALLOWLIST[host].maxTotalBytes;
    const document = await downloadBundle(artifact, directory, { maxBytes, signal });
    if (document === undefined) {
      throw preparationError(host, 'invalid', `${codingAgentNames[host]} artifact is not valid UTF-8 JSON`);
    }
    const bundle = read(document);
    // The catalog's version is what the caller is told, so a bundle that calls itself something
    // else must not be laid out under it.
    if (bundle.version !== version) {
      throw preparationError(host, 'invalid', `${versioned} version does not match the integration catalog`);
    }
    const pluginDirectory = join(directory, 'plugin');
    const files = await writePreparedFiles(pluginDirectory, bundle.files);
    // For Cursor this is `false`, which spreads to nothing, so `executable` and `args` are absent
    // there and not merely undefined.
    const install = host === 'antigravity' && {
      executable: 'agy',
      args: Object.freeze(['plugin', 'install', pluginDirectory]),
    };
    const release = { host, version, sourceUrl, sha256, size, restart };
    return Object.freeze({ ...release, directory, pluginDirectory, files, ...install, cleanup });
  });
}

export async function prepareNativeArtifact(
  host: MarketplaceHostId,
  { catalogUrl, ...options }: FetchOptions & { catalogUrl?: string | undefined } = {},
): Promise<PreparedNativeArtifact> {
  const artifact = (await fetchNativeCatalog(catalogUrl, options)).artifacts.find((one) => one.host === host);
  // Covers a missing entry, a missing size and a size of zero with one refusal.
  if (!artifact?.size)
    throw new Failure(pluginFailures.releaseMissing, 'This signed release does not contain the requested agent.');
  const { version, sha256 } = artifact;
  return inPrivateFolder(tmpdir(), 'vextal-native-', async (directory, cleanup) => {
    // `maxBytes` comes last so that it overrides the caller's. A given `timeoutMs` counts anew for
    // this download, apart from the time the catalog took.
    const bundle = await downloadBundle(artifact, directory, { ...options, maxBytes: MAX_MARKETPLACE_BYTES });
    return { host, version, sha256, files: readNativeBundle(bundle, host, version), cleanup };
  });
}

/** Lets `work` fill a fresh folder that is open to its owner alone, and removes the folder if it fails. */
async function inPrivateFolder<T>(
  root: string,
  prefix: string,
  work: (directory: string, cleanup: () => Promise<void>) => Promise<T>,
): Promise<T> {
  await ensureFolder(root);
  // The root's links are resolved first, so the paths handed out do not run through a link there.
  // Eight random bytes give 16 hex digits, which keep parallel runs apart.
  const directory = join(await realpath(root), prefix + randomBytes(8).toString('hex'));
  await makeFolder(directory);
  let removal: Promise<void> | undefined;
  // The first call stores its promise and later ones get the same, so the tree is removed once. A
  // removal that failed is remembered too and is not tried again.
  const cleanup = () => (removal ??= removeTree(directory));
  try {
    return await work(directory, cleanup);
  } catch (error) {
    // A failed removal is ignored here, so that the caller learns why the work itself failed.
    await cleanup().catch(() => {});
    throw error;
  }
}

/**
 * Gives undefined for a file that is not valid UTF-8 JSON. `bundle.json` stays in the folder until
 * the cleanup.
 */
async function downloadBundle(artifact: CatalogArtifact, directory: string, options: FetchOptions): Promise<unknown> {
  const { path } = await downloadCatalogArtifact(artifact, join(directory, 'bundle.json'), options);
  return parseUtf8Json(await readFile(path));
}

/** Writes files that must not exist yet, open to their owner alone. */
export async function writePreparedFiles(folder: string, files: PluginFiles): Promise<readonly PreparedFile[]> {
  const written: PreparedFile[] = [];
  for (const [relativePath, bytes] of files) {
    const absolutePath = join(folder, relativePath);
    await ensureFolder(dirname(absolutePath));
    await writeFlushedFile(absolutePath, bytes);
    // Size and digest are worked out from the bytes in memory, not read back from the disk.
    written.push(Object.freeze({ relativePath, absolutePath, ...describeBytes(bytes) }));
  }
  return Object.freeze(written);
}

/** Where the included runtime is in use: fails unless the release was built for it, on this platform. */
export async function requireManagedArtifact({ files }: PreparedArtifact, platform: string): Promise<void> {
  const contract = files.find(({ relativePath }) => relativePath === RUNTIME_CONTRACT_PATH);
  if (!contract) throw new Failure(pluginFailures.releaseMissing, NO_RUNTIME_CONTRACT);
  // Read from the disk at the time of the call, so it must come before `cleanup`.
  if (!isContractFor(platform, await readFile(contract.absolutePath))) {
    throw new Failure(pluginFailures.releaseMissing, 'The plugin runtime does not match this computer.');
  }
}

/** The same for Claude Code and Codex. */
export function requireManagedMarketplace({ files }: PreparedNativeArtifact, platform: string): void {
  // Marketplace paths have the plugin under `vextal/`, while those of an IDE plugin start at its
  // root. The bytes are in memory, so this check needs no disk and is synchronous.
  const contract = files.find(({ relativePath }) => relativePath === `vextal/${RUNTIME_CONTRACT_PATH}`);
  if (!contract) throw new Failure(pluginFailures.releaseMissing, NO_RUNTIME_CONTRACT);
  if (!isContractFor(platform, contract.bytes)) {
    throw new Failure(pluginFailures.releaseMissing, 'The plugin runtime contract does not match this computer.');
  }
}

/**
 * Anything but a matching record gives false. The comparisons are strict: a `nodeMajor` of `"24"`,
 * as a string, does not pass.
 */
function isContractFor(platform: string, bytes: Buffer): boolean {
  const contract = parseJson(bytes.toString());
  if (!isRecord(contract) || contract.schemaVersion !== 1) return false;
  return contract.platform === platform && contract.provider === 'tarrowind' && contract.nodeMajor === 24;
}
