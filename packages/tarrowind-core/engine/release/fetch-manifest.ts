/*
 * Downloads the update manifest from one fixed address and returns it only after verification. The
 * request comes first, then a check of status and declared length, then a bounded read of the
 * body, then parsing, and finally `verifyUpdateManifest`. Each stage turns its own failure into an
 * `AppUpdateManifestError`, so callers can tell an unpublished release from a network fault or a
 * bad manifest.
 */
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { readBodyUpTo } from '@tarrowind/shared/network/bounded-body.ts';
import { type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { type TrustedKeys, type UpdateManifest, verifyUpdateManifest } from './manifest.ts';
import { AppUpdateManifestError, invalidManifest } from './manifest-error.ts';

const MANIFEST_PATH = '/downloads/tarrowind/updates/tarrowind-update.json';
const MAX_BYTES = 128 * 1024;

/** The files of a release lie in the same folder. */
export const updateManifestUrl = `https://${serviceHosts.updateFeed}${MANIFEST_PATH}`;

/** The manifest of the latest stable release, verified. Every failure is an `AppUpdateManifestError`. */
export async function fetchUpdateManifest(trustedKeys: TrustedKeys, signal?: AbortSignal): Promise<UpdateManifest> {
  const response = await requestManifest(signal);
  const refusal = refusalByHead(response);
  // The unread body is cancelled so that the connection is not held open. A failing cancel is
  // swallowed, or it would hide the refusal.
  if (refusal) {
    await response.body?.cancel().catch(() => {});
    throw refusal;
  }
  const body = await readBodyUpTo(response, MAX_BYTES).catch((cause) => {
    throw new AppUpdateManifestError('NETWORK_ERROR', 'Could not read the Tarrowind update manifest response', {
      cause,
    });
  });
  // The declared length may be absent or wrong, so the bytes actually read are counted too.
  // Exactly 131072 bytes pass and 131073 do not.
  if (body.length > MAX_BYTES) throw tooLarge();
  // An empty body shares the code MANIFEST_TOO_LARGE and differs only in its message.
  if (body.length === 0) throw tooLarge('Tarrowind update manifest is empty or exceeds the size limit');
  const manifest = parseJson(new TextDecoder().decode(body));
  if (manifest === undefined) throw invalidManifest('Tarrowind update manifest is not JSON');
  return verifyUpdateManifest(manifest, trustedKeys);
}

async function requestManifest(signal: AbortSignal | undefined): Promise<ServiceResponse> {
  // A build whose host setting smuggles in a user name, a path, a query or a fragment.
  const url = URL.parse(updateManifestUrl);
  if (url?.host !== serviceHosts.updateFeed) {
    throw new AppUpdateManifestError(
      'UNSAFE_URL',
      'Tarrowind update manifest URL must be the fixed Vextal HTTPS endpoint',
    );
  }
  try {
    // The `await` is needed here: without it a rejection would leave the function without passing
    // through the catch.
    return await serviceFetch(url, {
      headers: { accept: 'application/json', 'cache-control': 'no-cache, no-store, max-age=0', pragma: 'no-cache' },
      redirect: 'error',
      signal: signal ?? null,
    });
  } catch (cause) {
    throw new AppUpdateManifestError('NETWORK_ERROR', 'Could not fetch Tarrowind updates', { cause });
  }
}

function refusalByHead({ ok, status, headers }: ServiceResponse): AppUpdateManifestError | undefined {
  if (status === 404) {
    return new AppUpdateManifestError('RELEASE_NOT_PUBLISHED', 'No signed Tarrowind release is published yet');
  }
  if (!ok) return new AppUpdateManifestError('NETWORK_ERROR', `Tarrowind update server returned HTTP ${status}`);
  // A missing header gives null, which becomes 0, and an unreadable one gives NaN. Neither is
  // greater than the limit, so both are left to the count of the body.
  return Number(headers.get('content-length')) > MAX_BYTES ? tooLarge() : undefined;
}

function tooLarge(message = 'Tarrowind update manifest exceeds the size limit'): AppUpdateManifestError {
  return new AppUpdateManifestError('MANIFEST_TOO_LARGE', message);
}
