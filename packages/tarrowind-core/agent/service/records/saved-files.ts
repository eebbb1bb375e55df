import { describeSavedFile, mergeSavedFiles } from '../../project-files/saved-files.ts';
import type { NativeRun } from '../run/run.ts';
import type { RunRecords } from './run-records.ts';

const MAX_DESCRIBED = 64;
const MAX_OMITTED = 1_000_000;

/** Lists in the run the files that an edit or a command changed. Never fails: the change is made, whatever its list says. */
export async function recordSavedFiles(
  records: Pick<RunRecords, 'save'>,
  run: NativeRun,
  paths: readonly string[],
  operation: 'edit' | 'command',
  expectedSha256?: string,
): Promise<void> {
  const { snapshot } = run;
  const root = snapshot.codingWorkspace?.root;
  if (!root) return;
  const described = [];
  for (const path of paths.toSorted().slice(0, MAX_DESCRIBED)) {
    const file = await describeSavedFile(root, path, operation);
    // A withheld file has no digest to compare.
    if (file && (expectedSha256 === undefined || file.withheld || file.sha256 === expectedSha256)) described.push(file);
  }
  const unlisted = Math.max(0, paths.length - MAX_DESCRIBED);
  if (described.length === 0 && unlisted === 0) return;

  const { files, omitted } = mergeSavedFiles(snapshot.savedFiles, described);
  const omittedInAll = (snapshot.savedFilesOmitted ?? 0) + omitted + unlisted;
  snapshot.savedFiles = files;
  if (omittedInAll > 0) snapshot.savedFilesOmitted = Math.min(omittedInAll, MAX_OMITTED);
  await records.save(run).catch(() => {});
}
