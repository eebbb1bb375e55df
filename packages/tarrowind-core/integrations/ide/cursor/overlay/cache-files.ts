/**
 * Writes an overlay into Cursor's copies of a retired import. No journal covers this. Instead a marker without a real
 * version goes first, by which a half-written copy is still known for ours, and the marker with the version goes last.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { flushFolder, rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { describeBytes, fileMatchesDescriptor } from '../../../files/file-contents.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { assertLegacyDirectoryUnchanged, type CursorLegacySnapshot } from '../legacy/snapshot.ts';
import { readLegacyCursorCompatibilityPlugin } from '../owners/exact-import.ts';
import type { LegacyDirectoryEntry } from '../owners/legacy-entries.ts';
import { OVERLAY_MARKER } from '../owners/overlay-marker.ts';
import { isRetiredImportPath } from '../owners/retired-import-paths.ts';
import { OVERLAID_PATHS, type Overlay } from './contents.ts';

interface Replacement {
  target: string;
  /** Undefined for a file that was not there. */
  before: Buffer | undefined;
  after: Buffer;
}

export function overlayTargets({ directories }: CursorLegacySnapshot): LegacyDirectoryEntry[] {
  return directories.filter(({ relativeHomePath }) => isRetiredImportPath(relativeHomePath));
}

export function assertOverlayFits(directory: LegacyDirectoryEntry): void {
  const missing = OVERLAID_PATHS.find((path) => !capturedBytes(directory, path));
  if (missing) throw new Error(`Cursor backend cache is missing ${missing}`);
}

/** A copy in which something fails is put back; those before it keep their overlay. */
export async function applyCursorBackendCacheOverlay(snapshot: CursorLegacySnapshot, overlay: Overlay): Promise<void> {
  for (const directory of overlayTargets(snapshot)) {
    await assertLegacyDirectoryUnchanged(snapshot.realHome, directory);
    const begun: Replacement[] = [];
    try {
      for (const replacement of replacementsIn(directory, overlay)) {
        begun.push(replacement);
        await replaceOverlayFile(replacement);
      }
    } catch (error) {
      // The undoing ends at its own first failure, so that the marker stays for as long as any of our files does.
      await undo(begun).catch(() => {});
      throw error;
    }
  }
}

/** Whether every copy is an import still, and holds exactly this overlay. */
export async function cursorBackendCacheOverlayMatches(snapshot: CursorLegacySnapshot, overlay: Overlay) {
  for (const { absolutePath } of overlayTargets(snapshot)) {
    if (!(await readLegacyCursorCompatibilityPlugin(absolutePath).catch(() => false))) return false;
    for (const [path, bytes] of [...overlay.files, [OVERLAY_MARKER, overlay.marker] as const]) {
      if (!(await holds(join(absolutePath, path), bytes))) return false;
    }
  }
  return true;
}

function replacementsIn(directory: LegacyDirectoryEntry, { files, unfinishedMarker, marker }: Overlay): Replacement[] {
  const replacing = (path: string, after: Buffer, before = capturedBytes(directory, path)) => ({
    target: join(directory.absolutePath, path),
    before,
    after,
  });
  const differing = [...files].filter(([path, bytes]) => !capturedBytes(directory, path)?.equals(bytes));
  return [
    replacing(OVERLAY_MARKER, unfinishedMarker),
    ...differing.map(([path, bytes]) => replacing(path, bytes)),
    replacing(OVERLAY_MARKER, marker, unfinishedMarker),
  ];
}

/** A file that does not hold our bytes was never replaced, or is Cursor's again, and stays. */
async function undo(begun: Replacement[]): Promise<void> {
  for (const { target, before, after } of begun.toReversed()) {
    if (!(await holds(target, after))) continue;
    await (before ? replaceOverlayFile({ target, before: after, after: before }) : unlink(target));
  }
}

async function replaceOverlayFile({ target, before, after }: Replacement): Promise<void> {
  const temporary = join(dirname(target), `.${basename(target)}.${randomUUID()}.overlay`);
  try {
    await writeFlushedFile(temporary, after, 0o600);
    const status = await linkStatus(target);
    if (status && !status.isFile()) throw new PathFailure('Cursor backend overlay target is unsafe', target);
    if (before && !(await holds(target, before)))
      throw new PathFailure('Cursor backend overlay target changed', target);
    await rename(temporary, target);
  } catch (error) {
    await unlink(temporary).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(target));
  if (!(await holds(target, after))) throw new PathFailure('Cursor backend overlay verification failed', target);
}

const holds = (path: string, bytes: Buffer) => fileMatchesDescriptor(path, describeBytes(bytes));

function capturedBytes({ files }: LegacyDirectoryEntry, path: string): Buffer | undefined {
  return files.find(({ relativePath }) => relativePath === path)?.original;
}
