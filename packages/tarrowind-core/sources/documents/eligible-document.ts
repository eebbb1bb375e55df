import { lstat, realpath } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { stripManagedSections } from '@tarrowind/shared/memory-section/managed-section.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';

const MAX_LOCAL_DOCUMENT_BYTES = 51_200;

/** That file has a sync of its own. */
export function isWorkspaceContract(path: string): boolean {
  return path.toLowerCase() === 'contract.md';
}

/**
 * The text of a document as it may leave this computer: without its keys, and without shared memories, each of which the
 * service has already, or is not to have. Undefined for a file with nothing else in it: the memory sync makes one where
 * the person has none. A missing file fails with the system's "ENOENT".
 */
export async function readEligibleDocument(root: string, path: string): Promise<string | undefined> {
  if (!path || isAbsolute(path) || path.split(/[\\/]/).includes('..') || isWorkspaceContract(path)) {
    throw new Failure(UNEXPLAINED, 'Document path is not eligible for local-source sync.');
  }
  const realRoot = await realpath(root);
  const file = join(realRoot, path);
  const status = await lstat(file);
  if (!status.isFile() || status.size > MAX_LOCAL_DOCUMENT_BYTES) {
    throw new Failure(UNEXPLAINED, 'Document must be a regular, non-symlink file within the size limit.');
  }
  if (!isSameOrInside(await realpath(file), realRoot))
    throw new Failure(UNEXPLAINED, 'Document resolves outside the local source.');

  await using handle = await openNoFollow(file);
  const bytes = await handle.readFile();
  if (bytes.length > MAX_LOCAL_DOCUMENT_BYTES || bytes.includes(0)) {
    throw new Failure(UNEXPLAINED, 'Document is not a supported UTF-8 text file.');
  }
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  const theirs = stripManagedSections(text);
  return theirs === text || theirs.trim() ? redactSecrets(theirs).redacted : undefined;
}
