/*
 * Writes what a scan leaves behind: a compressed payload with the facts themselves, and a line of
 * JSON with counts and documents. Both go through one helper that creates the file and then
 * narrows its rights to the owner.
 */
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import type { Scan, ScanDocument, ScanJob, ScanPayload, ScanResult } from './records.ts';
import { safePayloadText, stripSource } from './strip-source.ts';

export async function writePayload(job: ScanJob, scan: Scan, realRoot: string, durationMs: number): Promise<void> {
  const payload: ScanPayload = {
    projectId: job.projectId,
    source_id: job.sourceId,
    manifest: stripSource(scan.manifest),
    componentFacts: scan.componentFacts,
    sqlSchema: scan.sqlSchema,
    scan_meta: {
      commit_sha: job.git.sha,
      branch: job.git.branch,
      tool: 'vextal-tarrowind',
      trigger: job.trigger,
      duration_ms: durationMs,
      tarrowind_version: job.tarrowindVersion,
    },
  };
  // Both forms of the root are handed over, since the path in the job and the real one can differ
  // where a link leads to the folder.
  const text = safePayloadText(payload, [job.root, realRoot]);
  // Compressed in memory first, so a failure there leaves no half-written file.
  await writePrivateFile(job.payloadFile, await pipeline(text, createGzip(), buffer));
}

export function writeResult(job: ScanJob, scan: Scan, documents: ScanDocument[], durationMs: number): Promise<void> {
  const result: ScanResult = {
    duration_ms: durationMs,
    components: scan.manifest.components.length,
    functions: scan.manifest.functions.length,
    nodes: scan.sqlSchema.nodes.length,
    documents,
  };
  return writePrivateFile(job.resultFile, `${JSON.stringify(result)}\n`);
}

/**
 * A failed write rejects, but a failed change of mode does not: the contents are in place by then.
 */
async function writePrivateFile(path: string, contents: string | Uint8Array): Promise<void> {
  await writeNewFile(path, contents);
  // A umask may have cut the owner's own rights; some file systems have no modes.
  await setMode(path, 0o600).catch(() => {});
}
