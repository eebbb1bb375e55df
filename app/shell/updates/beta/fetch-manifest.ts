/*
 * Fetches the manifest of the latest Beta and turns each kind of failure into an error with its
 * own code. The address is checked first, then the answer's status and declared length, then the
 * bytes that came, and last the JSON and its fields. The installer download builds its address on
 * the same folder.
 */
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { type BetaReleaseManifest, validateBetaManifest } from './manifest.ts';
import { BetaUpdateManifestError } from './manifest-error.ts';

const MAX_BYTES = 64 * 1024;

export const betaFolder = `https://${serviceHosts.updateFeed}/downloads/tarrowind/test/`;

/** The manifest of the latest Beta. Every failure is a `BetaUpdateManifestError`. */
export async function fetchBetaManifest(signal: AbortSignal): Promise<BetaReleaseManifest> {
  // A build whose host setting smuggles in a user name, a path, a query or a fragment.
  const url = URL.parse(`${betaFolder}current.json`);
  // An address that can't be parsed gives null and is refused too. With a setting such as
  // user@host, the parsed host is host, which differs from the whole setting.
  if (url?.host !== serviceHosts.updateFeed) {
    const message = 'Tarrowind beta manifest URL must be the fixed Vextal HTTPS endpoint';
    throw new BetaUpdateManifestError('UNSAFE_URL', message);
  }
  const request = { headers: { accept: 'application/json' }, redirect: 'error', signal } as const;
  const response = await serviceFetch(url, request).catch(unreachable);
  const refusal = refusalByHead(response);
  if (refusal) {
    // The body of a refused answer is not read, so it is cancelled to let go of the connection.
    await response.body?.cancel();
    throw refusal;
  }
  const body = await readBodyUpTo(response, MAX_BYTES).catch(unreachable);
  // The length is counted again because the header may be absent or wrong. An empty body gets the
  // same error.
  if (body.length === 0 || body.length > MAX_BYTES) throw tooLarge();
  const manifest = parseJson(new TextDecoder().decode(body));
  if (manifest === undefined) {
    throw new BetaUpdateManifestError('INVALID_MANIFEST', 'Tarrowind beta manifest is not JSON');
  }
  return validateBetaManifest(manifest, new Date());
}

function refusalByHead({ ok, status, headers }: ServiceResponse): BetaUpdateManifestError | undefined {
  if (status === 404) {
    return new BetaUpdateManifestError('RELEASE_NOT_PUBLISHED', 'No Tarrowind beta release is published yet');
  }
  if (!ok) return new BetaUpdateManifestError('NETWORK_ERROR', `Tarrowind beta update server returned HTTP ${status}`);
  // A missing header becomes 0 and an unreadable one NaN. Neither exceeds the limit, so the count
  // of received bytes decides.
  return Number(headers.get('content-length')) > MAX_BYTES ? tooLarge() : undefined;
}

/**
 * Serves both the request and the reading of the body. The return type never lets the awaited
 * values keep their own types after the catch.
 */
function unreachable(cause: unknown): never {
  throw new BetaUpdateManifestError('NETWORK_ERROR', 'Could not fetch Tarrowind beta updates', { cause });
}

function tooLarge(): BetaUpdateManifestError {
  return new BetaUpdateManifestError('MANIFEST_TOO_LARGE', 'Tarrowind beta manifest exceeds the size limit');
}
