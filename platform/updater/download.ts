import { join, posix } from 'node:path';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { close, createExclusive } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { saveBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';

/** A slow line may take as long as it needs; only one that has fallen silent is given up. */
const SILENCE_MS = 60_000;
const REPORT_EVERY_MS = 250;

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

/**
 * Makes the file at this address the only one in the cache folder, and resolves to its path. A failure leaves nothing.
 * Only its size is checked: the digests that count are the signed ones, which the caller has.
 */
export async function downloadToCache(
  address: URL,
  size: number,
  cache: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<string> {
  await removeTree(cache);
  await ensureFolder(cache, 0o700);
  const file = await createExclusive(join(cache, posix.basename(address.pathname)));
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(brokenOff('The update download stalled')), SILENCE_MS);
  const report = progressReporter(size, onProgress);
  try {
    const response = await serviceFetch(address, { redirect: 'error', signal: silence.signal });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Failure(UNEXPLAINED, `The update download answered HTTP ${response.status}`);
    }
    const received = await saveBodyUpTo(response, file, size, (_, transferred) => {
      timer.refresh();
      report(transferred);
    });
    if (received !== size) {
      const message = `The update download did not have the ${size} bytes that the feed names`;
      throw new Failure(updateFailures.downloadUnverified, message);
    }
    await close(file);
    return file.path;
  } catch (error) {
    await close(file).catch(() => {});
    await removeTree(cache).catch(() => {});
    // The disk's failures have a code of the system, and those of the connection have none.
    throw error instanceof Failure || errorCode(error) ? error : brokenOff(errorMessage(error), { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

function brokenOff(message: string, options?: ErrorOptions): Failure {
  return new Failure(appFailures.outage, message, options);
}

function progressReporter(total: number, onProgress: (progress: DownloadProgress) => void) {
  const began = performance.now();
  let reportedAt = began;
  return (transferred: number) => {
    const now = performance.now();
    if (now - reportedAt < REPORT_EVERY_MS && transferred < total) return;
    reportedAt = now;
    const bytesPerSecond = Math.round((1000 * transferred) / (now - began));
    onProgress({ percent: (100 * transferred) / total, transferred, total, bytesPerSecond });
  };
}
