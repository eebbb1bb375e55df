/*
 * Downloads a Beta installer, checks it against the size and SHA-256 in the manifest, and opens
 * it. The bytes go to a hidden partial file in the downloads folder and are hashed on the way.
 * Only a file that matches is renamed to its final name, and only then is it opened. Failures
 * become a result with a sentence for the person, while the details go to the log.
 */
import { createHash, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { errorCode, errorMessage, failureText } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { betaServerRefused, updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { close, createExclusive, flush, type OpenFile, setModeOfOpenFile } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { saveBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { BetaUpgradeProgress, BetaUpgradeResult } from '../../../windows/bridge/records/app-updates.ts';
import { betaFolder } from './fetch-manifest.ts';
import type { BetaArtifact, BetaReleaseManifest } from './manifest.ts';

/**
 * The signal covers the reading of the body as well as the request, so this bounds the whole
 * download.
 */
const TIMEOUT_MS = 10 * 60_000;
const REPORT_EVERY_MS = 250;
/**
 * Has to match the names that saveVerified makes, such as
 * .vextal-tarrowind-beta-2.0.1-win-x64.exe.71.(UUID).partial. The prefix keeps partial files of
 * other programs out of the cleanup.
 */
const PARTIAL_FILE = /^\.vextal-tarrowind-beta-.+\.\d+\.[0-9a-f-]{36}\.partial$/;

export interface InstallerSurroundings {
  downloads: string;
  /** Resolves to "" when the file was opened, else to what went wrong. */
  openFile(path: string): Promise<string>;
  onProgress(progress: BetaUpgradeProgress): void;
  log: Logger;
}

/** Saves the installer in Downloads and opens it, provided that it is the published one. Never rejects. */
export async function downloadBetaInstaller(
  { version, commitSha, runId }: BetaReleaseManifest,
  artifact: BetaArtifact,
  surroundings: InstallerSurroundings,
): Promise<BetaUpgradeResult> {
  const { downloads, openFile, log } = surroundings;
  // Each part is encoded by itself, so a slash or plus sign within one can't change the path.
  const address = betaFolder + [version, commitSha, runId, artifact.file].map(encodeURIComponent).join('/');
  const response = await serviceFetch(address, {
    headers: { accept: 'application/octet-stream' },
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch((error) => void log.error(`Tarrowind Beta installer download failed: ${errorMessage(error)}`));
  // The catch above logs the error and yields undefined, which is how a failed request arrives
  // here.
  if (!response) return failed(updateFailures.betaUnreachable);

  try {
    if (!response.ok) return failed(betaServerRefused.of(response));
    if (!response.body) return failed(updateFailures.betaReplyEmpty);
    const file = join(downloads, artifact.file);
    if (!(await saveVerified(response, artifact, file, surroundings))) return { status: 'hash-mismatch' };
    // By now the file bears its final name. If opening fails it stays there, and the person is
    // told to open it by hand.
    const problem = await openFile(file);
    if (problem) {
      log.error(`The verified installer was saved to ${file}, but it could not be opened: ${problem}`);
      return failed(updateFailures.betaNotOpened);
    }
    log.info(`Tarrowind Beta ${version} installer verified and opened: ${file}`);
    return { status: 'opened', file, version };
  } catch (error) {
    log.error(`Tarrowind Beta upgrade failed: ${failureText(error)}`);
    // The disk's failures have a code of the system, and those of the connection have none.
    return failed(sentenceOf(error) ?? (errorCode(error) ? UNEXPLAINED : updateFailures.betaUnreachable));
  } finally {
    // Runs on each way out of the block, so the body of an answer refused by its status isn't left
    // open.
    await response.body?.cancel();
  }
}

async function saveVerified(
  response: ServiceResponse,
  artifact: BetaArtifact,
  destination: string,
  surroundings: InstallerSurroundings,
): Promise<boolean> {
  const { downloads } = surroundings;
  await ensureFolder(downloads);
  // A quit in the middle of a download leaves its hidden file behind.
  await removeLeftovers(downloads, (name) => PARTIAL_FILE.test(name)).catch(() => {});
  // The partial file lies in the same folder as the destination, so the rename doesn't cross file
  // systems. The random part keeps two downloads of one artifact apart.
  const partial = await createExclusive(join(downloads, `.${artifact.file}.${process.pid}.${randomUUID()}.partial`));
  try {
    if (!(await receive(response, artifact, partial, surroundings))) return false;
    // An AppImage is opened by running it.
    if (artifact.format === 'AppImage') await setModeOfOpenFile(partial, 0o700);
    // Flushing and closing come before the rename, so the final name doesn't appear while content
    // is still being written.
    await flush(partial);
    await close(partial);
    await renameAtomically(partial.path, destination);
    return true;
  } finally {
    // After a success the file is already closed and renamed, so a second close may fail without
    // harm and the removal finds nothing. After a failure these two lines do the real cleanup.
    await close(partial).catch(() => {});
    await removeFile(partial.path);
  }
}

/** Whether what arrived is the published file. */
async function receive(
  response: ServiceResponse,
  { size: total, sha256 }: BetaArtifact,
  partial: OpenFile,
  { onProgress, log }: InstallerSurroundings,
): Promise<boolean> {
  const hash = createHash('sha256');
  // Minus infinity makes the first piece count as overdue, so progress is reported at once and
  // then at most every 250 ms.
  let reportedAt = Number.NEGATIVE_INFINITY;
  const count = await saveBodyUpTo(response, partial, total, (piece, received) => {
    hash.update(piece);
    if (performance.now() - reportedAt < REPORT_EVERY_MS) return;
    reportedAt = performance.now();
    onProgress({ received, total });
  });
  // With a total of 300,000, a count of 300,001 ends here. A count of 299,999 goes on and fails at
  // the comparison below.
  if (count > total) {
    log.error(`Tarrowind Beta installer exceeded its published size of ${total} bytes`);
    return false;
  }
  // Not throttled, so the last figure is shown even when the final piece came within 250 ms of the
  // previous report.
  onProgress({ received: count, total });
  const digest = hash.digest('hex');
  if (count === total && digest === sha256) return true;
  log.error(
    `Tarrowind Beta installer failed verification: expected ${sha256} (${total} bytes), received ${digest} (${count} bytes)`,
  );
  return false;
}

function failed(reason: Sentence): BetaUpgradeResult {
  return { status: 'failed', reason };
}
