/** Serves the app's own releases: for each channel a manifest and its files, and for the stable one the feeds. */
import { hash } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { isKeyOf } from '@tarrowind/shared/json.ts';
import { stringify } from 'yaml';
import type { Row } from '../data/tables.ts';
import { json, type Reply } from '../http/route.ts';
import type { Service } from '../service.ts';

type Release = Row<'appReleases'>;

const STABLE_FOLDER = '/downloads/tarrowind/updates/';
const BETA_FOLDER = '/downloads/tarrowind/test/';
const BETA_BUILD = { commitSha: 'c0ffee'.padEnd(40, '0'), runId: '1207' };
const DAY_MS = 24 * 60 * 60 * 1000;

/** In the order in which they are signed. */
const STABLE_FILES = [
  { platform: 'darwin', arch: 'arm64', format: 'zip', purpose: 'update', ending: 'mac-arm64.zip' },
  { platform: 'darwin', arch: 'x64', format: 'zip', purpose: 'update', ending: 'mac-x64.zip' },
  { platform: 'win32', arch: 'x64', format: 'exe', purpose: 'update', ending: 'win-x64.exe' },
  { platform: 'linux', arch: 'x64', format: 'AppImage', purpose: 'download', ending: 'linux-x86_64.AppImage' },
];
/** The platform that each feed is for. */
const FEEDS = { 'latest-mac.yml': 'darwin', 'latest.yml': 'win32' };
const BETA_FILES = [
  { platform: 'darwin', arch: 'arm64', format: 'dmg', ending: 'mac-arm64.dmg' },
  { platform: 'darwin', arch: 'x64', format: 'dmg', ending: 'mac-x64.dmg' },
  { platform: 'win32', arch: 'x64', format: 'exe', ending: 'win-x64.exe' },
  { platform: 'linux', arch: 'x64', format: 'deb', ending: 'linux-amd64.deb' },
  { platform: 'linux', arch: 'x64', format: 'AppImage', ending: 'linux-x86_64.AppImage' },
];

/** The manifest, feed or file at a path, if there is one. */
export function appDownload(service: Service, path: string): Reply | undefined {
  const stable = path.startsWith(STABLE_FOLDER) && service.store.get('appReleases', 'stable');
  if (stable) return stableDownload(service, stable, path.slice(STABLE_FOLDER.length));
  const beta = path.startsWith(BETA_FOLDER) && service.store.get('appReleases', 'beta-test');
  return beta ? betaDownload(beta, path.slice(BETA_FOLDER.length)) : undefined;
}

function stableDownload({ releaseKey }: Service, release: Release, name: string): Reply | undefined {
  const { version, size, publishedAt, fault } = release;
  const { sha256, sha512 } = contentsOf(release);
  const artifacts = STABLE_FILES.map(({ ending, ...role }) => {
    return { ...role, file: `vextal-tarrowind-${version}-${ending}`, sha256, sha512, size };
  });
  if (name === 'tarrowind-update.json') {
    const expiresAt = new Date(Date.parse(publishedAt) + 30 * DAY_MS).toISOString();
    const about = { schemaVersion: 1, product: buildSettings.productId, channel: 'stable', version };
    const signed = { ...about, publishedAt, expiresAt, keyId: releaseKey.id, artifacts };
    return json({ ...signed, signature: releaseKey.sign(`vextal-tarrowind-update-v1\n${JSON.stringify(signed)}`) });
  }
  if (isKeyOf(FEEDS, name)) {
    const updates = artifacts.filter(({ platform }) => platform === FEEDS[name]);
    const files = updates.map(({ file }) => ({ url: file, sha512, size }));
    // A packager repeats the first file for apps of earlier years.
    const feed = { version, files, path: files[0]?.url, sha512, releaseDate: publishedAt };
    return { status: 200, headers: { 'content-type': 'text/yaml' }, body: stringify(feed) };
  }
  return artifacts.some(({ file }) => file === name) ? fileReply(contentsOf(release).bytes, fault) : undefined;
}

function betaDownload(release: Release, name: string): Reply | undefined {
  const { version, size, publishedAt, fault } = release;
  const { sha256, bytes } = contentsOf(release);
  const artifacts = BETA_FILES.map(({ ending, ...target }) => {
    return { ...target, file: `vextal-tarrowind-beta-${version}-${ending}`, sha256, size };
  });
  if (name === 'current.json') {
    const about = { schemaVersion: 1, product: buildSettings.betaProductId, channel: 'beta-test', version };
    return json({ ...about, publishedAt, ...BETA_BUILD, artifacts });
  }
  const pathOf = (file: string) => [version, BETA_BUILD.commitSha, BETA_BUILD.runId, file].map(encodeURIComponent);
  return artifacts.some(({ file }) => pathOf(file).join('/') === name) ? fileReply(bytes, fault) : undefined;
}

let latest: { text: string; bytes: Buffer; sha256: string; sha512: string } | undefined;

/** All files of a release hold the same bytes. They may be hundreds of megabytes, so the latest are kept. */
function contentsOf({ version, size }: Release) {
  const text = `Tarrowind ${version} in ${size} bytes\n`;
  if (latest?.text !== text) {
    const bytes = Buffer.alloc(size, text);
    latest = { text, bytes, sha256: hash('sha256', bytes), sha512: hash('sha512', bytes, 'base64') };
  }
  return latest;
}

function fileReply(bytes: Buffer, fault: Release['fault']): Reply {
  const reply = { status: 200, headers: { 'content-type': 'application/octet-stream' } };
  const stray = Buffer.from('!');
  if (fault === 'wrong-byte') return { ...reply, body: Buffer.concat([bytes.subarray(0, -1), stray]) };
  if (fault === 'extra-byte') return { ...reply, body: Buffer.concat([bytes, stray]) };
  if (fault === 'missing-byte') return { ...reply, body: bytes.subarray(0, -1) };
  return { ...reply, body: bytes };
}
