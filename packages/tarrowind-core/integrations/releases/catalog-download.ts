/** Fetches the catalogs and what they name: over HTTPS, without redirects, bounded in size and time. */
import { createHash, randomUUID, timingSafeEqual } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { flush, type OpenFile, unlink, write } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { isOutageStatus, isTransientFetchError } from '../../engine/api/errors.ts';
import { parseUtf8Json } from './bundles/bundle-content.ts';
import type { MarketplaceHostId } from './release-folders.ts';
import {
  type CatalogArtifact,
  type CatalogProfile,
  checkAddress,
  checkArtifact,
  INTEGRATION_CATALOG,
  type IntegrationCatalog,
  IntegrationCatalogError,
  isPositiveInteger,
  NATIVE_CATALOG,
  verifyIntegrationCatalog,
} from './signed-catalog.ts';

export interface FetchOptions {
  /**
   * Left undefined, it is 1 MiB for a catalog and 512 MiB for an artifact, because each function
   * sets its own default.
   */
  maxBytes?: number | undefined;
  /** For the whole of it, all attempts included. */
  timeoutMs?: number | undefined;
  /**
   * Joined with the deadline, so whichever fires first stops the work. The caller's own abort
   * keeps its error, while a passed deadline becomes `TIMEOUT`.
   */
  signal?: AbortSignal | undefined;
}

export interface DownloadResult {
  path: string;
  /**
   * Counted from the pieces that were written, not taken from a header.
   */
  bytes: number;
  sha256: string;
}

const MIB = 1024 * 1024;
/**
 * The first try counts, so there are at most two repeats.
 */
const ATTEMPTS = 3;
const FIRST_RETRY_MS = 400;

/** The folder of the releases that are built for the included runtime on such a computer. */
export function managedCatalogBase(platform: string = process.platform, arch: string = process.arch): string {
  // For `darwin` and `arm64` the folder ends in `/dist/managed-runtime-v1/darwin-arm64`;
  // `catalogAddresses` then appends the file names.
  return `${buildSettings.siteUrl}/dist/managed-runtime-v1/${platform}-${arch}`;
}

/** The two catalogs of a folder; unless one is given, of the releases that need a Node of the user's. */
export function catalogAddresses(base = `${buildSettings.siteUrl}/dist`): { integration: string; native: string } {
  return { integration: `${base}/integration-catalog.json`, native: `${base}/native-integration-catalog-v2.json` };
}

/** The verified catalog for Cursor and Antigravity. */
export function fetchIntegrationCatalog(address = catalogAddresses().integration, options: FetchOptions = {}) {
  return fetchCatalog(address, INTEGRATION_CATALOG, options);
}

/** The verified catalog for Claude Code and Codex. */
export function fetchNativeCatalog(address = catalogAddresses().native, options: FetchOptions = {}) {
  return fetchCatalog(address, NATIVE_CATALOG, options);
}

export async function readPublishedNativeVersion(
  host: MarketplaceHostId,
  { catalogUrl }: { catalogUrl?: string | undefined } = {},
): Promise<string> {
  // An undefined `catalogUrl` makes the default address apply. Only the catalog is fetched here,
  // under the default limits.
  const artifact = (await fetchNativeCatalog(catalogUrl)).artifacts.find((one) => one.host === host);
  if (!artifact) throw new Failure(pluginFailures.releaseMissing, 'The signed catalog does not include this agent.');
  return artifact.version;
}

/**
 * The address and the limits are checked before anything is sent, and nothing from the document is
 * returned until `verifyIntegrationCatalog` has passed it for the given profile.
 */
async function fetchCatalog(
  address: string,
  profile: CatalogProfile,
  options: FetchOptions,
): Promise<IntegrationCatalog> {
  const url = checkAddress(address);
  const { maxBytes = MIB, timeoutMs = 15_000, signal } = options;
  checkLimits({ maxBytes, timeoutMs });
  const label = 'integration catalog';
  // The body is read inside the retried step, so a connection that breaks halfway drops its pieces
  // and the next attempt starts again from the first byte.
  const pieces = await withinDeadline(label, timeoutMs, signal, (stop) =>
    withRetries(label, stop, async () => {
      const response = await request(url, 'application/json', label, stop);
      return Array.fromAsync(await boundedBody(response, maxBytes, 'response'));
    }),
  );
  // The pieces are joined before they are decoded, since a character of several bytes may be split
  // between two of them.
  const document = parseUtf8Json(Buffer.concat(pieces));
  if (document === undefined) {
    throw new IntegrationCatalogError('INVALID_CATALOG', 'integration catalog is not valid UTF-8 JSON');
  }
  return verifyIntegrationCatalog(document, profile);
}

/** Puts the artifact at `destination` if it has the catalog's size and digest, and else leaves nothing behind. */
export async function downloadCatalogArtifact(
  record: CatalogArtifact,
  destination: string,
  { maxBytes = 512 * MIB, timeoutMs = 120_000, signal }: FetchOptions = {},
): Promise<DownloadResult> {
  // The record is checked again, as a caller may hand in any object. The hosts of both catalogs
  // are accepted, because this one function serves both.
  const artifact = checkArtifact(record, [...INTEGRATION_CATALOG.hosts, ...NATIVE_CATALOG.hosts]);
  checkLimits({ maxBytes, timeoutMs });
  // A declared size over the limit is refused before any request. A missing size counts as 0 and
  // passes here, so that the count in `boundedBody` has to hold the limit.
  if ((artifact.size ?? 0) > maxBytes) throw tooLarge('artifact', maxBytes);
  const label = `${artifact.host} artifact`;
  // The temporary file lies beside the destination, because a rename is atomic only within one
  // file system. The random part keeps parallel downloads to the same destination apart.
  const temporary = join(dirname(destination), `.${basename(destination)}.${process.pid}.${randomUUID()}.tmp`);

  return withinDeadline(label, timeoutMs, signal, async (stop) => {
    // Unlike for a catalog, only the request is retried. Once the body is being written to the
    // file, a broken connection fails the whole download.
    const response = await withRetries(label, stop, () =>
      request(artifact.url, 'application/octet-stream', label, stop),
    );
    const body = await boundedBody(response, maxBytes, 'artifact');
    try {
      let bytes = 0;
      await ensureFolder(dirname(destination));
      await fillNewFile(temporary, 0o600, async (file) => {
        bytes = await writeVerified(file, body, artifact);
      });
      // Reached only after `writeVerified` has accepted size and digest and flushed the file, so
      // the destination's name never stands for unverified bytes.
      await renameAtomically(temporary, destination);
      return { path: destination, bytes, sha256: artifact.sha256 };
    } catch (error) {
      await response.body?.cancel();
      await unlink(temporary).catch(() => {});
      throw error;
    }
  });
}

/**
 * Hashes and counts each piece on its way to the disk, so the artifact is never held whole in
 * memory. The bytes are therefore written before they are verified; throwing here is what keeps
 * the caller from renaming the file.
 */
async function writeVerified(file: OpenFile, body: AsyncIterable<Uint8Array>, { size, sha256 }: CatalogArtifact) {
  const hash = createHash('sha256');
  let total = 0;
  for await (const piece of body) {
    total += piece.length;
    hash.update(piece);
    await write(file, piece);
  }
  // Compared before the digest, so that a truncated download is reported as a wrong size. Without
  // a declared size the digest alone decides.
  if (size !== undefined && total !== size) {
    throw new IntegrationCatalogError('SIZE_MISMATCH', `artifact size mismatch: expected ${size}, received ${total}`);
  }
  const digest = hash.digest();
  // `timingSafeEqual` throws on buffers of unequal length, so `sha256` must be 64 hex digits,
  // which give the same 32 bytes as the digest.
  if (!timingSafeEqual(digest, Buffer.from(sha256, 'hex'))) {
    const message = `artifact sha256 mismatch: expected ${sha256}, received ${digest.toString('hex')}`;
    throw new IntegrationCatalogError('DIGEST_MISMATCH', message);
  }
  // Flushed before the caller renames it: otherwise a power cut could leave the final name on a
  // file whose contents never reached the disk.
  await flush(file);
  return total;
}

/**
 * The keys of `limits` go into the message, so callers pass the options under their own names.
 */
function checkLimits(limits: Record<string, number>): void {
  for (const [name, limit] of Object.entries(limits)) {
    if (!isPositiveInteger(limit)) throw new RangeError(`${name} must be a positive safe integer`);
  }
}

/**
 * It does not race the work against the clock but aborts `stop` and still awaits the work.
 * Whatever runs in here must therefore hand `stop` on to its requests.
 */
async function withinDeadline<T>(
  label: string,
  timeoutMs: number,
  signal: AbortSignal | undefined,
  work: (stop: AbortSignal) => Promise<T>,
): Promise<T> {
  const deadline = new AbortController();
  // Node fires a timer at once when its delay is too large, hence the cap. `unref` keeps a waiting
  // deadline from holding the process open.
  const timer = setTimeout(() => deadline.abort(), Math.min(timeoutMs, LONGEST_TIMER_MS)).unref();
  try {
    return await work(signal ? AbortSignal.any([signal, deadline.signal]) : deadline.signal);
  } catch (error) {
    // After the deadline any error counts as the timeout, since the abort surfaces in different
    // shapes depending on what it interrupted.
    throw deadline.signal.aborted ? new IntegrationCatalogError('TIMEOUT', `${label} request timed out`) : error;
  } finally {
    clearTimeout(timer);
  }
}

/** Only a connection that failed is tried again: an answer, whatever it says, is the service's word. */
async function withRetries<T>(label: string, stop: AbortSignal, attempt: () => Promise<T>): Promise<T> {
  for (let number = 1; ; number++) {
    try {
      return await attempt();
    } catch (cause) {
      // `stop` is asked first: an aborted request must not be repeated, even if its error looks
      // like a failed connection.
      if (stop.aborted || !isTransientFetchError(cause)) throw cause;
      if (number === ATTEMPTS) {
        const message = `${label} download failed after retries — check your internet connection and try again`;
        throw new IntegrationCatalogError('HTTP_ERROR', message, { cause });
      }
      // Waits 400 ms after the first failure and 800 ms after the second; the third one throws
      // above. The pauses count towards the caller's deadline.
      await sleep(FIRST_RETRY_MS * number);
    }
  }
}

async function request(url: string, accept: string, label: string, signal: AbortSignal): Promise<ServiceResponse> {
  const response = await serviceFetch(url, { headers: { accept }, redirect: 'error', signal });
  if (response.ok) return response;
  // The unread body is cancelled so that its connection is not held open for an answer nobody
  // reads.
  await response.body?.cancel();
  throw new IntegrationCatalogError('HTTP_ERROR', `${label} request failed with HTTP ${response.status}`, {
    sentence: isOutageStatus(response.status) ? appFailures.outage : pluginFailures.releaseMissing,
  });
}

/** Refuses at once what announces too much; the rest is counted as it comes, whatever was announced. */
async function boundedBody({ headers, body }: ServiceResponse, limit: number, what: 'response' | 'artifact') {
  // A missing header becomes an empty string, which fails the pattern below, and so leaves the
  // limit to the count.
  const announced = headers.get('content-length') ?? '';
  if (/^\d+$/.test(announced) && Number(announced) > limit) {
    await body?.cancel();
    throw tooLarge(what, limit);
  }
  if (!body) {
    const subject = what === 'artifact' ? 'artifact response' : what;
    throw new IntegrationCatalogError('HTTP_ERROR', `${subject} did not contain a body`);
  }
  // Nothing is read until the caller iterates. Exactly `limit` bytes pass; the piece that goes
  // beyond is not yielded. With a limit of 10 and pieces of 6 and 5 bytes, the first comes through
  // and the second throws at 11.
  return (async function* () {
    let total = 0;
    for await (const piece of body) {
      total += piece.length;
      if (total > limit) throw tooLarge(what, limit);
      yield piece;
    }
  })();
}

function tooLarge(what: string, limit: number): IntegrationCatalogError {
  return new IntegrationCatalogError('TOO_LARGE', `${what} exceeds ${limit} bytes`);
}
