/*
 * Turns the untrusted artifact list of a release manifest into typed records, and later picks the
 * one that suits a computer. Each entry is checked by itself, then the whole list for duplicates,
 * and only then is it sorted. The constant lists at the top serve both as the permitted values and
 * as the sort order, so reordering one changes the output that a signature is compared with. Any
 * breach of the rules throws, so no partly valid list is returned.
 */
import { exactMembers, isBase64Of64Bytes, shown } from './field-checks.ts';
import { invalidManifest } from './manifest-error.ts';

// The order of each list is the canonical order, which the signature covers.
const PLATFORMS = ['darwin', 'win32', 'linux'] as const;
const ARCHITECTURES = ['arm64', 'x64'] as const;
const FORMATS = ['zip', 'dmg', 'exe', 'AppImage', 'deb'] as const;
const PURPOSES = ['update', 'download'] as const;

const MEMBERS = ['platform', 'arch', 'format', 'purpose', 'file', 'sha256', 'sha512', 'size'];
/**
 * Platform, format and purpose have to fit together, not just be known words one by one. Linux has
 * no update role here, so asking for a Linux update from a checked manifest finds nothing.
 */
const ROLES = [
  'darwin/zip/update',
  'darwin/dmg/download',
  'win32/exe/update',
  'linux/AppImage/download',
  'linux/deb/download',
];
/**
 * The platform's word in file names, which differs from Node's name for macOS and Windows.
 */
const PLATFORM_WORDS = { darwin: 'mac', win32: 'win', linux: 'linux' };

/** One file of a release. */
export interface UpdateArtifact {
  platform: (typeof PLATFORMS)[number];
  arch: (typeof ARCHITECTURES)[number];
  format: (typeof FORMATS)[number];
  /** An update is installed by the platform's updater, a download by the user. */
  purpose: (typeof PURPOSES)[number];
  file: string;
  sha256: string;
  sha512: string;
  size: number;
}

type Target = Pick<UpdateArtifact, 'platform' | 'arch' | 'format'>;

/** The artifacts of a release, checked, with list and members in canonical order. */
export function checkArtifacts(value: unknown, version: string): UpdateArtifact[] {
  if (!Array.isArray(value) || value.length === 0) {
    throw invalidManifest('Tarrowind update artifacts must be a non-empty array');
  }
  const artifacts = value.map((artifact) => checkArtifact(artifact, version));
  // Purpose can be left out of the key because ROLES gives each pair of platform and format just
  // one purpose.
  const targets = new Set(artifacts.map(({ platform, arch, format }) => `${platform}/${arch}/${format}`));
  if (targets.size < artifacts.length) throw invalidManifest('Tarrowind update manifest contains duplicate artifacts');
  // Sorts the new array that map made, so the caller's value keeps its order.
  return artifacts.sort(inCanonicalOrder);
}

/** The artifact of a verified manifest for one computer; with preferred formats, only one of those, the earliest. */
export function selectUpdateArtifact(
  manifest: { artifacts: readonly UpdateArtifact[] },
  platform: string,
  arch: string,
  purpose: UpdateArtifact['purpose'],
  preferredFormats?: readonly UpdateArtifact['format'][],
): UpdateArtifact | undefined {
  const fitting = manifest.artifacts.filter(
    (artifact) => artifact.platform === platform && artifact.arch === arch && artifact.purpose === purpose,
  );
  // An empty preference list counts as none, and then the manifest's own order decides.
  if (!preferredFormats?.length) return fitting[0];
  // The caller's order outranks the manifest's. For Linux downloads, a preference of deb, then
  // AppImage gives the deb, although AppImage comes first in canonical order. If no preferred
  // format fits, the result is undefined.
  return preferredFormats.flatMap((format) => fitting.filter((artifact) => artifact.format === format))[0];
}

function checkArtifact(value: unknown, version: string): UpdateArtifact {
  const fields = exactMembers(value, MEMBERS, 'Tarrowind update artifact');
  const platform = oneOf(PLATFORMS, fields.platform, 'platform');
  const arch = oneOf(ARCHITECTURES, fields.arch, 'architecture');
  const format = oneOf(FORMATS, fields.format, 'format');
  const purpose = oneOf(PURPOSES, fields.purpose, 'purpose');
  const role = `${platform}/${format}/${purpose}`;
  if (!ROLES.includes(role)) throw invalidManifest(`Invalid Tarrowind update artifact role: ${role}`);

  const file = fileName(version, { platform, arch, format });
  const { sha256, sha512, size } = fields;
  // The name is worked out from the other fields and must match exactly, so a manifest cannot
  // bring in a path or another version's file.
  if (fields.file !== file) throw invalidManifest(`Tarrowind update artifact must use the immutable filename ${file}`);
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256)) {
    throw invalidManifest('Tarrowind update SHA-256 must be 64 lowercase hexadecimal characters');
  }
  if (!isBase64Of64Bytes(sha512)) throw invalidManifest('Tarrowind update SHA-512 must be canonical base64');
  // Beyond the safe integers a number may have been rounded, and the size is later compared
  // exactly with the file's.
  if (typeof size !== 'number' || !Number.isSafeInteger(size) || size <= 0) {
    throw invalidManifest('Tarrowind update artifact size must be a positive safe integer');
  }
  // Written out anew in the order of MEMBERS, whatever order the input had.
  return { platform, arch, format, purpose, file, sha256, sha512, size };
}

/**
 * Gives back the list's own element, which carries the narrow type without a cast.
 */
function oneOf<T>(allowed: readonly T[], value: unknown, what: string): T {
  const found = allowed.find((candidate) => candidate === value);
  if (found === undefined) throw invalidManifest(`Unsupported Tarrowind update ${what}: ${shown(value)}`);
  return found;
}

/**
 * Version 1.4.0 for Linux, x64 and deb gives vextal-tarrowind-1.4.0-linux-amd64.deb; for darwin,
 * arm64 and zip it gives vextal-tarrowind-1.4.0-mac-arm64.zip.
 */
function fileName(version: string, target: Target): string {
  return `vextal-tarrowind-${version}-${PLATFORM_WORDS[target.platform]}-${architectureWord(target)}.${target.format}`;
}

/** Each Linux package format has its own word for x64. */
function architectureWord({ arch, format }: Target): string {
  if (arch === 'x64' && format === 'AppImage') return 'x86_64';
  if (arch === 'x64' && format === 'deb') return 'amd64';
  return arch;
}

/**
 * A difference of 0 falls through to the next list. An arm64 dmg for darwin sorts before an x64
 * zip, since the architecture gives -1 before the formats are compared.
 */
function inCanonicalOrder(a: Target, b: Target): number {
  return (
    PLATFORMS.indexOf(a.platform) - PLATFORMS.indexOf(b.platform) ||
    ARCHITECTURES.indexOf(a.arch) - ARCHITECTURES.indexOf(b.arch) ||
    FORMATS.indexOf(a.format) - FORMATS.indexOf(b.format)
  );
}
