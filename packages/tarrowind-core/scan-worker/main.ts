/** The scan worker: `node main.ts <job file>` analyses one folder, writes the two files that the job names, and ends. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { close, openExisting, write } from '@tarrowind/shared/files/disk.ts';
import { realFolder } from '@tarrowind/shared/workspace/chosen-folder.ts';
import { offeredDocuments } from './documents/offered-documents.ts';
import { FolderTree } from './folders/folder-tree.ts';
import type { ScanJob, ScanProgress } from './records.ts';
import { runScan } from './scan.ts';
import { writePayload, writeResult } from './write-results.ts';

async function runScanWorker(jobFile: string | undefined): Promise<void> {
  process.env.VEXTAL_WASM_DIR ||= join(import.meta.dirname, 'wasm');
  // Other systems have nothing of the kind, and a container may refuse it.
  await giveWay().catch(() => {});
  if (!jobFile) throw new Error('missing scan job file');
  const job: ScanJob = JSON.parse(await readFile(jobFile, 'utf8'));
  // The app looks again at the end, and says so itself if the folder is still gone.
  await realFolder(job.root, { gone: projectFailures.movedInScan });

  await emitScanProgress('discovering', 'Discovering components and documentation');
  const start = performance.now();
  const elapsed = () => Math.round(performance.now() - start);
  await emitScanProgress('analyzing', 'Analyzing code locally');
  const tree = new FolderTree(job.root);
  const scan = await runScan(tree, job.displayName, process.env.POLYGLOT_GRAPH_ENABLED === 'true');
  const documents = offeredDocuments(tree, scan.manifest.markdownDocs);
  if (tree.wasAway) throw new Failure(projectFailures.movedInScan);

  await emitScanProgress('preparing', 'Removing source excerpts and unapproved documents');
  await writePayload(job, scan, tree.root, elapsed());
  await writeResult(job, scan, documents, elapsed());
  await emitScanProgress('uploading', 'Safe structural payload is ready to upload');
}

/** Has Linux, when memory runs out, end this or the compiler that it starts, and no tab of the person's browser. */
async function giveWay(): Promise<void> {
  const score = await openExisting('/proc/self/oom_score_adj');
  await write(score, '1000').finally(() => close(score));
}

/** Fails when the app has gone, so that a worker which outlives it leaves no files behind. */
function emitScanProgress(phase: ScanProgress['phase'], message: string): Promise<void> {
  const line = `${JSON.stringify({ type: 'progress', phase, message } satisfies ScanProgress)}\n`;
  return new Promise((resolve, reject) => process.stdout.write(line, (error) => (error ? reject(error) : resolve())));
}

try {
  await runScanWorker(process.argv[2]);
} catch (error) {
  console.error(error instanceof Error ? (error.stack ?? error.message) : String(error));
  // The app shows it in place of its own words for a scan that failed.
  const message = sentenceOf(error);
  if (message) process.stdout.write(`${JSON.stringify({ message } satisfies Partial<ScanProgress>)}\n`);
  // Not `process.exit`, which may cut off what is still on its way out.
  process.exitCode = 1;
}
