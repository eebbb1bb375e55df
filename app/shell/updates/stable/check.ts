/*
 * Fetches the signed manifest, compares its version with the running one and returns the state to
 * show, with a downloadable file where there is one. Equal and older releases end the check early,
 * and Linux stops at pointing to a manual installer. On macOS and Windows the platform updater's
 * feed must name the same version and file before the release is offered. Problems are thrown, and
 * the controller turns them into a failure phase.
 */
import { selectUpdateArtifact } from '@tarrowind/core/engine/release/artifacts.ts';
import { fetchUpdateManifest } from '@tarrowind/core/engine/release/fetch-manifest.ts';
import type { UpdateManifest } from '@tarrowind/core/engine/release/manifest.ts';
import { compareAppVersions } from '@tarrowind/core/engine/release/versions.ts';
import { trustedKeys } from '@tarrowind/core/integrations/releases/trusted-keys.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { AppUpdateVerificationError } from '../failures.ts';
import type { UpdateFinding, UpdateTarget } from '../state.ts';
import { checkUpdaterFeed } from './feed-check.ts';
import type { PlatformUpdater } from './platform-updater.ts';

/** The signed manifest says whether there is an update and which file it is. The feed only has to agree. */
export async function checkStableChannel(
  target: UpdateTarget,
  backend: PlatformUpdater | undefined,
  signal: AbortSignal,
): Promise<UpdateFinding> {
  const manifest = await fetchUpdateManifest(trustedKeys(), signal);
  const { version, publishedAt: releaseDate } = manifest;
  // Negative when the release is newer: running 1.4.0 against a signed 1.5.0 passes both tests
  // below and goes on to the platform step.
  const order = compareAppVersions(target.currentVersion, version);
  if (order === 0) {
    const detail = `Version ${target.currentVersion} is the latest stable release.`;
    return { shown: { phase: 'current', releaseDate, detail } };
  }
  const release = { availableVersion: version, releaseDate };
  if (order > 0) {
    const detail = `This build is newer than stable ${version}. Tarrowind will not downgrade.`;
    return { shown: { ...release, phase: 'ahead', detail } };
  }
  if (target.platform !== 'linux') return findInFeed(manifest, target, backend);
  // Linux needs an installer for this processor to exist, but no update is returned with the
  // finding, so the controller has nothing to download by itself.
  if (!selectUpdateArtifact(manifest, 'linux', target.arch, 'download', ['AppImage', 'deb'])) {
    throw unsupported(`The signed release has no Linux ${target.arch} installer`);
  }
  const detail = `Tarrowind ${version} is available. Installation remains manual on Linux.`;
  return { shown: { ...release, phase: 'available', detail } };
}

async function findInFeed(
  manifest: UpdateManifest,
  { platform, arch }: UpdateTarget,
  backend: PlatformUpdater | undefined,
): Promise<UpdateFinding> {
  const { version } = manifest;
  const release = { availableVersion: version, releaseDate: manifest.publishedAt };
  // Selected from the signed manifest before the feed is asked, so the feed cannot choose the
  // file.
  const artifact = selectUpdateArtifact(manifest, platform, arch, 'update');
  if (!artifact) throw unsupported(`The signed release has no ${platform} ${arch} update`);
  if (!backend) throw new AppUpdateVerificationError('The platform updater is unavailable');

  const feed = await backend.checkForUpdates();
  // No feed means that the newer version is already on disk. The phase is 'ready' without an
  // update, so the install step finds no path and just relaunches.
  if (!feed) {
    const detail = `Tarrowind ${version} is already installed on disk. Quit and reopen Tarrowind to finish the update.`;
    return { shown: { ...release, phase: 'ready', installMode: 'relaunch', detail } };
  }
  // A feed that is ahead of or behind the manifest is refused, even if its version is newer than
  // the running one.
  if (feed.version !== version) {
    throw new AppUpdateVerificationError('The updater feed version did not match the signed release manifest');
  }
  return {
    shown: { ...release, phase: 'available', detail: `Tarrowind ${version} is verified and available.` },
    update: { artifact, source: checkUpdaterFeed(feed, artifact) },
  };
}

/**
 * Carries its own sentence for the user, in place of the default one about an unverified feed.
 */
function unsupported(message: string): AppUpdateVerificationError {
  return new AppUpdateVerificationError(message, undefined, updateFailures.notForThisComputer);
}
