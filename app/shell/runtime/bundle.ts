/** The runtime bundle: the Node program that the app carries, and the manifest that vouches for it. */
import { join } from 'node:path';
import type { Application } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

export const MANIFEST_NAME = 'manifest.json';

const SYSTEM_WORDS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

export interface Computer {
  platform: string;
  arch: string;
}

/** A manifest may hold further keys; they are copied along. */
export interface RuntimeBundleManifest extends Computer {
  schemaVersion: 1;
  owner: 'vextal';
  version: string;
  sha256: string;
  size: number;
}

/** Where this app's bundle lies. */
export function runtimeBundleFolder(application: Pick<Application, 'packaged' | 'resources'>): string {
  return application.packaged ? join(application.resources, 'managed-runtime') : checkoutBundleFolder();
}

/** Where a checkout packs the bundle for this computer. */
export function checkoutBundleFolder(): string {
  const system = SYSTEM_WORDS[process.platform] ?? process.platform;
  return join(import.meta.dirname, '..', '..', '..', 'build', 'runtime', `${system}-${process.arch}`);
}

export function executableName(platform: unknown): string {
  return platform === 'win32' ? 'node.exe' : 'node';
}

/** The manifest in a folder, unless it is missing, breaks a rule or is for another kind of computer. */
export async function readBundleManifest(
  folder: string,
  computer: Computer,
): Promise<RuntimeBundleManifest | undefined> {
  const manifest = await readJsonFile(join(folder, MANIFEST_NAME));
  return isManifestFor(computer, manifest) ? manifest : undefined;
}

/** Fails unless the program is the one that the manifest names. `onPiece` is given the very bytes that are checked. */
export async function checkProgram(
  path: string,
  manifest: RuntimeBundleManifest,
  onPiece?: (piece: Uint8Array) => Promise<void>,
): Promise<void> {
  const { size, sha256 } = await digestFile(path, onPiece);
  if (size !== manifest.size || sha256 !== manifest.sha256) throw new Error('The runtime differs from its manifest.');
}

export function isOurManifest(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && value.schemaVersion === 1 && value.owner === 'vextal';
}

function isManifestFor(computer: Computer, value: unknown): value is RuntimeBundleManifest {
  return (
    isOurManifest(value) &&
    value.platform === computer.platform &&
    value.arch === computer.arch &&
    matches(value.version, /^24\.\d+\.\d+$/) &&
    matches(value.sha256, /^[0-9a-f]{64}$/) &&
    Number.isSafeInteger(value.size) &&
    Number(value.size) > 0
  );
}

function matches(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value);
}
