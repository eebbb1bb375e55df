/*
 * Finds the feed entry for the signed file and refuses it unless address, hash and size agree with
 * the manifest.
 */
import type { UpdateArtifact } from '@tarrowind/core/engine/release/artifacts.ts';
import { updateManifestUrl } from '@tarrowind/core/engine/release/fetch-manifest.ts';
import type { FeedFile, UpdaterFeed } from '@tarrowind/platform/updater/feed.ts';
import { AppUpdateVerificationError } from '../failures.ts';

/**
 * Resolving '.' drops the file name: a manifest at /a/b/latest.json gives /a/b/.
 */
export const updatesFolder = new URL('.', updateManifestUrl);

/** The feed's one entry for the signed artifact, provided that it says the same of it. */
export function checkUpdaterFeed(feed: UpdaterFeed, artifact: UpdateArtifact): FeedFile {
  const signedAddress = updatesFolder.href + artifact.file;
  // Relative and absolute entries are resolved to full addresses before comparing. One that cannot
  // be parsed does not match, and a duplicate is refused because it would be unclear which entry
  // counts.
  const [entry, ...others] = feed.files.filter(({ url }) => URL.parse(url, updatesFolder.href)?.href === signedAddress);
  if (!entry || others.length > 0) {
    throw new AppUpdateVerificationError(`Updater metadata did not contain exactly one signed ${artifact.file}`);
  }
  if (entry.sha512 !== artifact.sha512 || entry.size !== artifact.size) {
    throw new AppUpdateVerificationError('Updater metadata did not match the independently signed update manifest');
  }
  return entry;
}
