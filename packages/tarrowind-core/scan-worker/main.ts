/** The scan worker: `node main.ts <job file>` analyses one folder, writes the two files that the job names, and ends. */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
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
  // Not every Linux has systemd, and without it there is nothing to leave.
  await leaveUnit().catch(() => {});
  await write(score, '1000').finally(() => close(score));
}

/**
 * Where memory ran out for one process, systemd stops all others in its unit: here the app. So this moves to a unit of its
 * own, which is "delegated" because such a one is left to go on, and the scan with it when only the compiler was ended.
 */
async function leaveUnit(): Promise<void> {
  const systemd = 'org.freedesktop.systemd1 /org/freedesktop/systemd1 org.freedesktop.systemd1.Manager';
  const unit = `tarrowind-scan-${process.pid}.scope fail`;
  const properties = `3 PIDs au 1 ${process.pid} Delegate b true CollectMode s inactive-or-failed`;
  const call = `--user call ${systemd} StartTransientUnit ssa(sv)a(sa(sv)) ${unit} ${properties} 0`;
  await promisify(execFile)('busctl', call.split(' '), { timeout: 5_000 });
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
