import type { BigIntStats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { isSameFolder } from '@tarrowind/shared/files/link-status.ts';
import { type Head, readHead, UNKNOWN_HEAD } from '../identity/git-metadata.ts';

/** A folder and what is checked out there, as they were when a scan began. */
export interface ScannedFolder {
  root: string;
  folder: BigIntStats | undefined;
  head: Head | undefined;
}

export async function noteFolder(root: string): Promise<ScannedFolder> {
  const folder = await stat(root, { bigint: true }).catch(() => undefined);
  return { root, folder, head: await readHead(root) };
}

/** Why what was read of a folder since then may be the half of it, or a mixture. */
export async function whatSpoiled(before: ScannedFolder): Promise<Sentence | undefined> {
  const { folder, head } = await noteFolder(before.root);
  if (!folder?.isDirectory()) return projectFailures.sourceGone;
  if (!before.folder || !isSameFolder(folder, before.folder)) return projectFailures.movedInScan;
  return before.head && isElsewhere(before.head, head) ? projectFailures.switchedInScan : undefined;
}

/** A new commit on the branch leaves the files as they were read. Without a branch, HEAD names the commit itself. */
function isElsewhere(before: Head, now: Head | undefined): boolean {
  if (before === UNKNOWN_HEAD || now === UNKNOWN_HEAD) return false;
  return now?.text !== before.text && (!now?.commit || now.commit !== before.commit);
}
