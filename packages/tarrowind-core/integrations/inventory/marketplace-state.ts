/** Whose marketplace stands under our name in Claude Code or Codex. */
import { basename, dirname, isAbsolute } from 'node:path';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { withoutLongForm } from '@tarrowind/shared/files/paths.ts';
import { isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { isMarketplaceHost, isReleaseName, nativeMarketplaceRoot } from '../releases/release-folders.ts';
import { parseJsonLenient, searchJson } from './lenient-json.ts';

export interface MarketplaceState {
  state: 'missing' | 'canonical' | 'legacy-known' | 'conflict' | 'unknown';
  /** As the agent spelled it, but for the long form of Windows. */
  source: string | null;
}

/** What the host table says of our marketplace in an agent. */
export interface MarketplaceDefinition {
  hostId: IntegrationHostId;
  marketplaceName?: string;
  canonicalMarketplaceSource?: string;
  legacyMarketplaceSources?: readonly string[];
}

/** These name a kind of source, not a source. */
const KINDS = ['github', 'git', 'local', 'directory'];

export async function readMarketplaceState(
  host: MarketplaceDefinition,
  output: string,
  home: string,
): Promise<MarketplaceState> {
  const { hostId, marketplaceName, canonicalMarketplaceSource: canonical, legacyMarketplaceSources: legacy } = host;
  const list = parseJsonLenient(output);
  if (list === undefined || !marketplaceName || !canonical) return { state: 'unknown', source: null };
  const [entry] = searchJson(list, (value) => (isRecord(value) && value.name === marketplaceName ? value : undefined));
  if (!entry) return { state: 'missing', source: null };
  const source = marketplaceEntrySource(entry);
  if (!source) return { state: 'unknown', source: null };

  const isSource = (other: string) => normalizeGitSource(other) === normalizeGitSource(source);
  if (isSource(canonical) || (await isOurRelease(source, hostId, home))) return { state: 'canonical', source };
  return { state: legacy?.some(isSource) ? 'legacy-known' : 'conflict', source };
}

async function isOurRelease(source: string, hostId: IntegrationHostId, home: string): Promise<boolean> {
  if (!isMarketplaceHost(hostId) || !isAbsolute(source)) return false;
  return isReleaseName(basename(source)) && dirname(source) === (await nativeMarketplaceRoot(home, hostId));
}

/** The source on which all fields of an entry agree, if they do. */
function marketplaceEntrySource(entry: Record<string, unknown>): string | undefined {
  const nested = [entry.marketplaceSource, entry.source]
    .filter(isRecord)
    .flatMap(({ source, repo, url, path }) => [source, repo, url, path]);
  const sources = [entry.repo, entry.url, entry.path, ...nested, entry.source]
    .filter(isFilled)
    .filter((text) => !KINDS.includes(text))
    .map(withoutLongForm);
  return new Set(sources.map(normalizeGitSource)).size === 1 ? sources[0] : undefined;
}

/**
 * One spelling for all addresses of a repository.
 *
 * @example normalizeGitSource('git@github.com:Owner/Repo.git') // 'owner/repo'
 */
export function normalizeGitSource(source: string): string {
  return source
    .trim()
    .toLowerCase()
    .replaceAll('\\', '/')
    .replace(/^git\+/, '')
    .replace(/^(?:https?:\/\/github\.com\/|ssh:\/\/git@github\.com\/|git@github\.com:)/, '')
    .replace(/\.git\/?$/, '')
    .replace(/\/$/, '');
}
