/** What the bundles of Cursor and Antigravity have in common: the list of files, `package.json` and the server. */
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { shown } from '../../../engine/release/field-checks.ts';
import { isSafeRelativePath } from '../../files/home-paths.ts';
import type { PluginFiles } from '../../runtime/launcher-contract.ts';
import { ARTIFACT_ALLOWLIST, type IdeHostId } from '../artifact-allowlist.ts';
import { decodeBundleContent, jsonObjectIn, type Members, objectOr, withExactKeys } from './bundle-content.ts';

/** A bundle that passed every check. Its files are sorted by path. */
export interface IdeBundle {
  version: string;
  files: PluginFiles;
}

/** The files that the allow-list admits, sorted by path. The others are not even decoded. */
export function allowedFiles(host: IdeHostId, bundle: unknown): PluginFiles {
  const { requiredFiles, allowedPathPatterns, maxFiles, maxFileBytes, maxTotalBytes } = ARTIFACT_ALLOWLIST[host];
  const subject = `${codingAgentNames[host]} bundle`;
  const members = (value: unknown, keys: string[], what: string) =>
    withExactKeys(objectOr(value, `${what} must be an object`), keys, what);

  const { schemaVersion, files } = members(bundle, ['schemaVersion', 'files'], subject);
  if (schemaVersion !== 1 || !Array.isArray(files))
    throw new Failure(pluginFailures.releaseUntrusted, `${subject} has an unsupported schema`);
  if (files.length === 0 || files.length > maxFiles)
    throw new Failure(pluginFailures.releaseUntrusted, `${subject} has an invalid file count`);

  const seen = new Set<string>();
  const kept: [string, Buffer][] = [];
  let total = 0;
  for (const file of files) {
    const { path, content } = members(file, ['path', 'content'], `${subject} file`);
    if (!isSafeRelativePath(path) || seen.has(path)) {
      throw new Failure(pluginFailures.releaseUntrusted, `${subject} contains an unsafe path: ${shown(path)}`);
    }
    seen.add(path);
    if (!requiredFiles.includes(path) && !allowedPathPatterns.some((pattern) => pattern.test(path))) continue;
    const bytes = decodeBundleContent(content, path, maxFileBytes);
    total += bytes.length;
    if (total > maxTotalBytes)
      throw new Failure(pluginFailures.releaseUntrusted, `${subject} expands beyond its limit`);
    kept.push([path, bytes]);
  }
  const missing = requiredFiles.find((path) => !seen.has(path));
  if (missing) throw new Failure(pluginFailures.releaseUntrusted, `${subject} is missing ${missing}`);
  return new Map(kept.sort(([a], [b]) => compareTexts(a, b)));
}

/** The version in `package.json`, or undefined when that is not the file of a private module of this name. */
export function packageVersion(files: PluginFiles, name: string): string | undefined {
  const found = withExactKeys(
    jsonObjectIn(files, 'package.json'),
    ['name', 'version', 'type', 'private'],
    'package.json',
  );
  const isOurs = found.name === name && found.type === 'module' && found.private === true;
  return isOurs && typeof found.version === 'string' ? found.version : undefined;
}

/** The one server of a file of MCP servers. Which variables it may have is the caller's to check. */
export function onlyServer(files: PluginFiles, path: string): { command: unknown; args: unknown; env: Members } {
  const { mcpServers } = withExactKeys(jsonObjectIn(files, path), ['mcpServers'], path);
  const servers = objectOr(mcpServers, `${path} must contain an MCP server map`);
  const { vextal } = withExactKeys(servers, ['vextal'], `${path} server map`);
  const server = objectOr(vextal, `${path} Vextal server must be an object`);
  const { command, args, env } = withExactKeys(server, ['command', 'args', 'env'], `${path} Vextal server`);
  return { command, args, env: objectOr(env, `${path} Vextal environment must be an object`) };
}
