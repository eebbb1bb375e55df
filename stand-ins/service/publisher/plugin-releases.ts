/** Serves the plugins: one release for each agent, named in a signed catalog. */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { Store } from '../data/store.ts';
import { type Row, tables } from '../data/tables.ts';
import { json, type Reply } from '../http/route.ts';
import type { Service } from '../service.ts';
import { RUNTIMES, type Runtime } from './plugin-commands.ts';
import { makeReleaseKey, ReleaseKey } from './release-key.ts';

type Release = Row<'pluginReleases'> & { id: IntegrationHostId };

const CATALOGS: Record<string, { schemaVersion: number; hosts: IntegrationHostId[] }> = {
  'integration-catalog.json': { schemaVersion: 1, hosts: ['cursor', 'antigravity'] },
  'native-integration-catalog-v2.json': { schemaVersion: 2, hosts: ['claude-code', 'codex'] },
};
const CATALOG_PATH = /^\/dist\/(?:managed-runtime-v1\/(darwin|linux|win32)-(?:x64|arm64)\/)?([\w-]+\.json)$/;
const BUNDLE_PATH = /^\/dist\/plugins\/([\w-]+)\/([^/]+)\/([\w-]+)\/bundle\.json$/;
const DAY_MS = 24 * 60 * 60 * 1000;

/** The catalog or the bundle at a path, if there is one. */
export async function pluginDownload(service: Service, path: string): Promise<Reply | undefined> {
  const [, platform, name = ''] = CATALOG_PATH.exec(path) ?? [];
  const catalog = CATALOGS[name];
  if (catalog) return json(await signedCatalog(service, catalog, runtimeNamed(platform)));

  const [, host, version, runtime] = BUNDLE_PATH.exec(path) ?? [];
  const id = codingAgentIds.find((known) => known === host);
  const release = id && releaseFor(service.store, id);
  if (!release || release.version !== version) return undefined;
  const body = await bundleOf(release, runtimeNamed(runtime));
  if (release.fault === 'wrong-byte') body.writeUInt8(body.readUInt8(body.length >> 1) ^ 1, body.length >> 1);
  return { status: 200, headers: { 'content-type': 'application/octet-stream' }, body };
}

function runtimeNamed(name: string | undefined): Runtime {
  return RUNTIMES.find((runtime) => runtime === name) ?? 'system-node';
}

function releaseFor(store: Store, id: IntegrationHostId): Release {
  return { ...(store.get('pluginReleases', id) ?? tables.pluginReleases.parse({})), id };
}

async function signedCatalog(
  { store, releaseKey }: Service,
  { schemaVersion, hosts }: (typeof CATALOGS)[string],
  runtime: Runtime,
) {
  const releases = hosts.map((host) => releaseFor(store, host)).filter(({ fault }) => fault !== 'unlisted');
  const has = (fault: Release['fault']) => releases.some((release) => release.fault === fault);
  const signed = {
    schemaVersion,
    expiresAt: new Date(Date.now() + (has('expired') ? -DAY_MS : DAY_MS)).toISOString(),
    keyId: releaseKey.id,
    artifacts: await Promise.all(releases.map((release) => artifactOf(release, runtime))),
  };
  const key = has('other-key') ? new ReleaseKey(makeReleaseKey()) : releaseKey;
  return { ...signed, signature: key.sign(JSON.stringify(signed)) };
}

/** Its members are in the order in which they are signed. */
async function artifactOf(release: Release, runtime: Runtime) {
  const { id: host, version } = release;
  const bundle = await bundleOf(release, runtime);
  const url = new URL(`/dist/plugins/${host}/${version}/${runtime}/bundle.json`, buildSettings.siteUrl).href;
  const restart = host === 'cursor' ? 'reload' : 'restart';
  return { host, version, url, sha256: sha256Hex(bundle), size: bundle.length, restart };
}

async function bundleOf({ id: host, version, files: changes }: Release, runtime: Runtime): Promise<Buffer> {
  const { pluginFiles } = await import('./plugin-files.ts');
  const isMarketplace = host === 'claude-code' || host === 'codex';
  const files = Object.entries({ ...(await pluginFiles(host, version, runtime)), ...changes }).flatMap(
    ([path, text]) =>
      text === null
        ? []
        : { path, [isMarketplace ? 'contentBase64' : 'content']: Buffer.from(text).toString('base64') },
  );
  return Buffer.from(JSON.stringify({ schemaVersion: 1, ...(isMarketplace && { host, version }), files }));
}
