/** A bundle for Claude Code or Codex is a whole local marketplace: its manifest, and the one plugin in `vextal/`. */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { type PluginFiles, validateManagedRuntimeContract } from '../../runtime/launcher-contract.ts';
import type { MarketplaceHostId } from '../release-folders.ts';
import { decodeBundleContent, type Members, parseUtf8Json } from './bundle-content.ts';

/**
 * The path counts from the marketplace's root, so a file of the plugin keeps its `vextal/` in
 * front.
 */
export interface MarketplaceFile {
  relativePath: string;
  bytes: Buffer;
  sha256: string;
}

/**
 * The slash at the end matters: `vextal-x/a` does not count as inside the plugin, and cutting off
 * the prefix turns `vextal/.mcp.json` into `.mcp.json`.
 */
const PLUGIN = 'vextal/';
/**
 * Both limits count decoded bytes, not base64 characters.
 */
const MAX_FILE_BYTES = 32 * 1024 * 1024;
const MAX_TOTAL_BYTES = 128 * 1024 * 1024;
/** Empty, a way up or nowhere, or a device on Windows. */
const UNSAFE_NAME = /^(\.{0,2}|(con|prn|aux|nul|com\d|lpt\d)(\..*)?)$/i;

/**
 * Where each agent looks for its files, and how its marketplace writes a local source: Claude Code
 * as a plain path, Codex as an object with a kind and a path. The manifest and server paths are
 * looked up in the decoded files, so they include the plugin's folder.
 */
const LAYOUTS = {
  'claude-code': {
    marketplace: '.claude-plugin/marketplace.json',
    marketplaceName: 'vextal-ai',
    manifest: 'vextal/.claude-plugin/plugin.json',
    server: 'vextal/dist/cli/mcp-proxy.js',
    isLocal: (source: unknown) => source === './vextal',
  },
  codex: {
    marketplace: '.agents/plugins/marketplace.json',
    marketplaceName: 'vextal',
    manifest: 'vextal/.codex-plugin/plugin.json',
    server: 'vextal/dist/mcp-server.js',
    isLocal: (source: unknown) => isRecord(source) && source.source === 'local' && source.path === './vextal',
  },
};

/** The bundle's files in its own order, provided that it is that release of our plugin for that agent. */
export function readNativeBundle(bundle: unknown, host: MarketplaceHostId, version: string): MarketplaceFile[] {
  const isAskedFor =
    isRecord(bundle) && bundle.schemaVersion === 1 && bundle.host === host && bundle.version === version;
  // A bundle for another agent or version counts as one without files, so it fails the count check
  // below with the same message as a malformed one.
  const entries = isAskedFor && Array.isArray(bundle.files) ? bundle.files : [];
  if (entries.length < 3 || entries.length > 512)
    throw new Failure(pluginFailures.releaseUntrusted, 'Invalid native plugin bundle.');

  const files = decodeFiles(entries, LAYOUTS[host].marketplace);
  checkIdentity(files, host, version);
  const required = ['vextal/.mcp.json', 'vextal/hooks/hooks.json', 'vextal/dist/cli/main.js', LAYOUTS[host].server];
  const missing = required.find((path) => !files.has(path));
  if (missing) throw new Failure(pluginFailures.releaseUntrusted, `Native plugin is missing ${missing}.`);

  // The contract is checked on paths relative to the plugin, so the marketplace's manifest, which
  // lies outside it, is left out. It is still part of the result, since the return goes over all
  // the files.
  const inPlugin = [...files].filter(([path]) => path.startsWith(PLUGIN));
  validateManagedRuntimeContract(new Map(inPlugin.map(([path, bytes]) => [path.slice(PLUGIN.length), bytes])));
  return [...files].map(([relativePath, bytes]) => ({ relativePath, bytes, sha256: sha256Hex(bytes) }));
}

function decodeFiles(entries: unknown[], marketplace: string): PluginFiles {
  const files = new Map<string, Buffer>();
  // Two paths that differ in case alone are one file on most disks.
  const taken = new Set<string>();
  let total = 0;
  for (const entry of entries) {
    const { path, contentBase64 }: Members = fieldsOf(entry);
    // The order matters: `isSafePath` proves that the path is a string before `toLowerCase` is
    // called on it. Outside the plugin's folder only the marketplace's manifest is admitted.
    if (!isSafePath(path) || taken.has(path.toLowerCase()) || !(path === marketplace || path.startsWith(PLUGIN))) {
      throw new Failure(pluginFailures.releaseUntrusted, 'Unsafe native plugin bundle path.');
    }
    const bytes = decodeBundleContent(contentBase64, path, MAX_FILE_BYTES);
    total += bytes.length;
    // Checking after each file stops the loop early: at most one file of up to 32 MiB is decoded
    // beyond the 128 MiB.
    if (total > MAX_TOTAL_BYTES)
      throw new Failure(pluginFailures.releaseUntrusted, 'Native plugin bundle is too large.');
    taken.add(path.toLowerCase());
    files.set(path, bytes);
  }
  return files;
}

/**
 * The character set leaves out backslashes, colons and spaces. Each name between slashes is then
 * tested, so `/a` and `a//b` fail on an empty name and `vextal/aux.js` on a device name, while
 * `auxiliary.js` passes.
 */
function isSafePath(path: unknown): path is string {
  return (
    typeof path === 'string' && /^[\w./-]{1,240}$/.test(path) && !path.split('/').some((name) => UNSAFE_NAME.test(name))
  );
}

function checkIdentity(files: PluginFiles, host: MarketplaceHostId, version: string): void {
  const layout = LAYOUTS[host];
  const manifest = manifestIn(files, layout.manifest);
  const { name, plugins } = manifestIn(files, layout.marketplace);
  // A list of no plugins or of several gives an empty object, whose missing name then fails the
  // identity check.
  const listed: Members = Array.isArray(plugins) && plugins.length === 1 && isRecord(plugins[0]) ? plugins[0] : {};
  const isOurs = manifest.name === 'vextal' && name === layout.marketplaceName && listed.name === 'vextal';
  if (!isOurs || manifest.version !== version)
    throw new Failure(pluginFailures.releaseUntrusted, 'Native plugin identity does not match its release.');
  if (!layout.isLocal(listed.source))
    throw new Failure(pluginFailures.releaseUntrusted, 'Native plugin must use a Git-free local source.');
}

function manifestIn(files: PluginFiles, path: string): Members {
  const bytes = files.get(path);
  if (!bytes) throw new Failure(pluginFailures.releaseUntrusted, `Plugin bundle is missing ${path}.`);
  // JSON has no undefined, so that result can only mean that the bytes could not be read.
  const manifest = parseUtf8Json(bytes);
  if (manifest === undefined) throw new Failure(pluginFailures.releaseUntrusted, `${path} is not valid UTF-8 JSON`);
  return fieldsOf(manifest);
}
