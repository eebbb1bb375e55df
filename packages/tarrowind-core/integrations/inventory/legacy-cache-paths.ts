/** Early installers wired Codex straight to files in its plugin cache. These tests recognise such paths. */
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { isStrictVersion } from '../versions.ts';
import { CODEX_CACHE_SEGMENTS } from './codex-home.ts';
import { searchJson } from './lenient-json.ts';

export function normalizeSlashes(path: string): string {
  return path.replace(/[\\/]+/g, '/');
}

const cachePrefix = (codexHome: string) => normalizeSlashes([codexHome, ...CODEX_CACHE_SEGMENTS, ''].join('/'));

export function mentionsLegacyCodexCache(text: string, codexHome: string): boolean {
  return normalizeSlashes(text).toLowerCase().includes(cachePrefix(codexHome).toLowerCase());
}

/** Looks into the strings of a JSON text, where escapes could hide a path. False for what is not JSON. */
export function jsonMentionsLegacyCodexCache(json: string, codexHome: string): boolean {
  const mentions = searchJson(parseJson(json), (value) =>
    typeof value === 'string' && mentionsLegacyCodexCache(value, codexHome) ? value : undefined,
  );
  return !mentions.next().done;
}

/** The version in a path that is exactly `<cache>/<version>/<suffix>`, else null. */
export function legacyCacheVersion(path: string, codexHome: string, suffix: readonly string[]): string | null {
  const prefix = cachePrefix(codexHome);
  const normal = normalizeSlashes(path);
  if (!isAbsoluteAnywhere(path) || normal.slice(0, prefix.length).toLowerCase() !== prefix.toLowerCase()) return null;
  const [version, ...rest] = normal.slice(prefix.length).split('/');
  return isStrictVersion(version) && rest.join('/') === suffix.join('/') ? version : null;
}
