/*
 * Compares the running version with the published Beta and words the outcome for the screen. A
 * failure to fetch or validate the manifest isn't caught here and reaches the caller as a
 * rejection.
 */
import { compareAppVersions } from '@tarrowind/core/engine/release/versions.ts';
import type { UpdateFinding, UpdateTarget } from '../state.ts';
import { fetchBetaManifest } from './fetch-manifest.ts';

export async function performBetaCheck({ currentVersion }: UpdateTarget, signal: AbortSignal): Promise<UpdateFinding> {
  const manifest = await fetchBetaManifest(signal);
  const { version, publishedAt: releaseDate } = manifest;
  // Zero means the same version and a positive number a newer running one, so what is left below
  // is an older one.
  const order = compareAppVersions(currentVersion, version);
  if (order === 0) {
    const detail = `Version ${currentVersion} is the latest published Beta.`;
    return { shown: { phase: 'current', releaseDate, detail } };
  }
  const release = { availableVersion: version, releaseDate };
  if (order > 0) {
    const detail = `This build is newer than published Beta ${version}. Tarrowind will not downgrade.`;
    return { shown: { ...release, phase: 'ahead', detail } };
  }
  const detail = `Tarrowind Beta ${version} is available. Download and replace this test build manually.`;
  // This is the one branch that hands on the manifest, which the installer download needs later.
  return { shown: { ...release, phase: 'available', detail }, betaCandidate: manifest };
}
