/** The record of a migration: enough to finish or undo it from the disk alone. It can name no path but our own. */
import { posix } from 'node:path';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import type { ContentDescriptor } from '../../../files/file-contents.ts';
import type { ManifestFileEntry } from '../../../files/file-trees.ts';
import { holdingSiblingPath, isSafeRelativePath } from '../../../files/home-paths.ts';
import { StoredDescriptor, TransactionId } from '../../../files/journal/stored-records.ts';
import { isStrictVersion } from '../../../versions.ts';
import { PLUGIN_RELATIVE_HOME } from '../plugin-roots.ts';
import { LEGACY_FILES } from '../wiring/config-files.ts';
import { LEGACY_DIRECTORIES } from '../wiring/owned-folders.ts';

interface MovedPaths {
  sourceRelativeHome: string;
  holdingRelativeHome: string;
}

interface FileMutation extends MovedPaths {
  kind: 'file';
  originalFile: ContentDescriptor;
  originalTree: null;
  /** Null for a file that goes. */
  replacement: ContentDescriptor | null;
}

interface DirectoryMutation extends MovedPaths {
  kind: 'directory';
  originalFile: null;
  originalTree: ManifestFileEntry[];
  replacement: null;
}

/** A legacy item that is moved to a holding name beside it. Recorded before the move. */
export type AntigravityLegacyMutation = FileMutation | DirectoryMutation;

const PHASES = ['prepared', 'legacy-mutating', 'committed'] as const;

export interface AntigravityTransactionJournal {
  schemaVersion: 1;
  id: string;
  /** Only "committed" is carried through; the others are undone. */
  phase: (typeof PHASES)[number];
  targetVersion: string;
  nativeDestinationRelativeHome: string;
  nativeBackupRelativeHome: string;
  previousNativeVersion: string | null;
  previousNativeFiles: ManifestFileEntry[] | null;
  installedNativeFiles: ManifestFileEntry[];
  mutations: AntigravityLegacyMutation[];
}

const KEYS = [
  'schemaVersion',
  'id',
  'phase',
  'targetVersion',
  'nativeDestinationRelativeHome',
  'nativeBackupRelativeHome',
  'previousNativeVersion',
  'previousNativeFiles',
  'installedNativeFiles',
  'mutations',
];
const MUTATION_KEYS = [
  'kind',
  'sourceRelativeHome',
  'holdingRelativeHome',
  'originalFile',
  'originalTree',
  'replacement',
];
const MAX_MUTATIONS = 16;
const MAX_FILES = 256;

export function pluginBackupPath(destination: string, id: string): string {
  return `${posix.dirname(destination)}/.vextal.tarrowind-native-rollback-${id}`;
}

const refusal = (what: string) => new Error(`Antigravity transaction journal has ${what}`);

export function parseAntigravityTransactionJournal(value: unknown): AntigravityTransactionJournal {
  if (!isRecord(value) || !hasExactKeys(value, KEYS)) throw refusal('an invalid schema');
  const { schemaVersion, targetVersion, nativeDestinationRelativeHome, nativeBackupRelativeHome } = value;
  const id = TransactionId.safeParse(value.id).data;
  const phase = PHASES.find((known) => known === value.phase);
  const hasPaths = typeof nativeDestinationRelativeHome === 'string' && typeof nativeBackupRelativeHome === 'string';
  if (schemaVersion !== 1 || !id || !phase || !isStrictVersion(targetVersion) || !hasPaths) {
    throw refusal('invalid metadata');
  }
  if (!Object.values(PLUGIN_RELATIVE_HOME).includes(nativeDestinationRelativeHome)) {
    throw refusal('an unsafe native destination');
  }
  if (nativeBackupRelativeHome !== pluginBackupPath(nativeDestinationRelativeHome, id)) {
    throw refusal('an unsafe native backup');
  }
  const paths = { nativeDestinationRelativeHome, nativeBackupRelativeHome };
  const installedNativeFiles = parseFiles(value.installedNativeFiles, 'installed native files');
  const previous = parsePrevious(value.previousNativeVersion, value.previousNativeFiles);
  const mutations = parseMutations(value.mutations, id);
  return { schemaVersion, id, phase, targetVersion, ...paths, ...previous, installedNativeFiles, mutations };
}

function parsePrevious(version: unknown, files: unknown) {
  if (version === null && files === null) return { previousNativeVersion: null, previousNativeFiles: null };
  if (!isStrictVersion(version)) throw refusal('an invalid previous version');
  if (files === null) throw refusal('inconsistent previous native state');
  return { previousNativeVersion: version, previousNativeFiles: parseFiles(files, 'previous native files') };
}

function parseMutations(list: unknown, id: string): AntigravityLegacyMutation[] {
  if (!Array.isArray(list) || list.length > MAX_MUTATIONS) throw refusal('an invalid mutation list');
  const unmoved = new Set([...LEGACY_FILES, ...LEGACY_DIRECTORIES]);
  return list.map((value: unknown, index) => {
    if (!isRecord(value) || !hasExactKeys(value, MUTATION_KEYS)) throw refusal('an invalid mutation');
    const { kind, sourceRelativeHome } = value;
    const isKnown = typeof sourceRelativeHome === 'string' && unmoved.delete(sourceRelativeHome);
    if ((kind !== 'file' && kind !== 'directory') || !isKnown) throw refusal('an invalid mutation');
    const paths = { sourceRelativeHome, holdingRelativeHome: holdingSiblingPath(sourceRelativeHome, id, index) };
    if (value.holdingRelativeHome !== paths.holdingRelativeHome) throw refusal('an unsafe holding path');
    const originalFile = value.originalFile === null ? null : parseDescriptor(value.originalFile, 'legacy file');
    const originalTree = value.originalTree === null ? null : parseFiles(value.originalTree, 'legacy tree');
    const replacement = value.replacement === null ? null : parseDescriptor(value.replacement, 'legacy replacement');
    if (kind === 'file' && originalFile && !originalTree) {
      return { kind, ...paths, originalFile, originalTree: null, replacement };
    }
    if (kind === 'directory' && originalTree && !originalFile && !replacement) {
      return { kind, ...paths, originalFile: null, originalTree, replacement: null };
    }
    throw refusal('inconsistent mutation metadata');
  });
}

function parseFiles(list: unknown, what: string): ManifestFileEntry[] {
  if (!Array.isArray(list) || list.length === 0 || list.length > MAX_FILES) throw refusal(`invalid ${what}`);
  const seen = new Set<string>();
  return list.map((entry: unknown) => {
    if (!isRecord(entry) || !hasExactKeys(entry, ['relativePath', 'size', 'sha256'])) throw refusal(`unsafe ${what}`);
    const { relativePath, ...descriptor } = entry;
    if (!isSafeRelativePath(relativePath) || seen.has(relativePath)) throw refusal(`unsafe ${what}`);
    seen.add(relativePath);
    return { relativePath, ...parseDescriptor(descriptor, what) };
  });
}

function parseDescriptor(value: unknown, what: string): ContentDescriptor {
  const descriptor = StoredDescriptor.safeParse(value).data;
  if (!descriptor) throw refusal(`an invalid ${what} descriptor`);
  return descriptor;
}
