/** Where the verified releases for Claude Code and Codex lie: each a marketplace folder that the agent registers. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';

/** An agent with a plugin manager of its own. */
export type MarketplaceHostId = 'claude-code' | 'codex';

const RELEASE_VERSION = /^[0-9]+\.[0-9]+\.[0-9]+(?:[-+][a-zA-Z0-9.+-]+)?$/;

export function isMarketplaceHost(hostId: IntegrationHostId): hostId is MarketplaceHostId {
  return hostId === 'claude-code' || hostId === 'codex';
}

export function marketplaceSegments(host: MarketplaceHostId): string[] {
  return ['.config', 'vextal', 'native-marketplaces', host];
}

export async function nativeMarketplaceRoot(home: string, host: MarketplaceHostId): Promise<string> {
  return join(await realpath(home).catch(() => home), ...marketplaceSegments(host));
}

export async function nativeReleaseDirectory(
  home: string,
  { host, version, sha256 }: { host: MarketplaceHostId; version: string; sha256: string },
): Promise<string> {
  if (!RELEASE_VERSION.test(version) || !isSha256Hex(sha256))
    throw new Failure(UNEXPLAINED, 'Invalid native release identity.');
  return join(await nativeMarketplaceRoot(home, host), `${version}-${sha256}`);
}

export function isReleaseName(name: string): boolean {
  return RELEASE_VERSION.test(name.slice(0, -65)) && /-[0-9a-f]{64}$/.test(name);
}

/** Whether the path has the form of a release folder of ours, in whichever home and system. */
export function isReleaseOfAnyHome(path: string, host: MarketplaceHostId): boolean {
  const names = path.split(/[\\/]/);
  return names.slice(-5, -1).join() === marketplaceSegments(host).join() && isReleaseName(names.at(-1) ?? '');
}
