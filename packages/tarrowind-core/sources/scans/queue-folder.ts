/** The folder in which the app and its scan workers hand each other files. */
import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { PendingScanJob } from '../source-store.ts';

function queueFolder(): string {
  return process.env.VEXTAL_LOCAL_SCAN_QUEUE_DIR || userConfigPath('scan-queue');
}

export function newJob(sourceId: string): PendingScanJob {
  const id = randomUUID();
  const file = (ending: string) => join(queueFolder(), `${id}.${ending}`);
  return {
    id,
    sourceId,
    jobFile: file('job.json'),
    payloadFile: file('payload.json.gz'),
    resultFile: file('result.json'),
    createdAt: new Date().toISOString(),
  };
}

/** Makes the folder, and removes what killed scans left in it: a result holds previews of the person's documents. */
export async function prepareQueueFolder(waitingPayloads: readonly string[]): Promise<void> {
  await ensureFolder(queueFolder());
  await setMode(queueFolder(), 0o700).catch(() => {});
  const ours = (await readdir(queueFolder())).filter((name) => /^[0-9a-f-]{36}\.(job|payload|result)\.json/.test(name));
  await removeQuietly(
    ...ours.map((name) => join(queueFolder(), name)).filter((file) => !waitingPayloads.includes(file)),
  );
}

export function removeJobFiles({ jobFile, payloadFile, resultFile }: PendingScanJob): Promise<void> {
  return removeQuietly(jobFile, payloadFile, resultFile);
}

/** What cannot be removed now goes at the next start. */
export async function removeQuietly(...files: string[]): Promise<void> {
  for (const file of files) await removeFile(file).catch(() => {});
}
