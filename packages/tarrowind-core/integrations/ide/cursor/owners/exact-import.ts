/** Tells our plugin for Claude Code, as Cursor imported it, from whatever else may lie in its place. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../../../files/bounded-reads.ts';
import { readOverlayVersion } from './overlay-marker.ts';

type Members = Record<string, unknown>;

const IMPORT = 'retired Cursor plugin import';
const SESSION_START = `\${CLAUDE_PLUGIN_ROOT}/dist/hooks/session-start.js`;

/** False for a missing folder and for another's plugin. Fails for links, and for one of ours that cannot be read. */
export async function readLegacyCursorCompatibilityPlugin(directory: string): Promise<boolean> {
  if (!(await hasFolder(directory, `${IMPORT} candidate is not a regular directory`))) return false;
  if (!(await hasFolder(join(directory, '.claude-plugin'), `${IMPORT} manifest directory is unsafe`))) return false;
  const manifest = await readObject(directory, '.claude-plugin/plugin.json', 'manifest');
  if (!namesUs(manifest)) return false;

  const bundle = await readObject(directory, 'package.json', 'package metadata');
  const servers = await readObject(directory, '.mcp.json', 'MCP metadata');
  const hooks = await readObject(directory, 'hooks/hooks.json', 'hooks metadata');
  if (bundle.name !== 'vextal' || bundle.private !== true || bundle.type !== 'module') return false;
  if (!(await isFile(join(directory, 'commands', 'vextal-status.md')))) return false;
  // Whatever version it names: the overlay may be half written, or the plugin that it led to rolled back.
  if (await readOverlayVersion(directory)) return true;
  if (!JSON.stringify(hooks).includes(SESSION_START)) return false;
  return usesRemoteServer(servers) || startsOwnServer(servers, directory);
}

function namesUs({ name, homepage, author }: Members): boolean {
  const isOurs = isRecord(author) && author.name === 'Vextal' && author.email === buildSettings.supportAddress;
  return isOurs && name === 'vextal' && homepage === buildSettings.siteUrl;
}

function usesRemoteServer({ vextal }: Members): boolean {
  return isRecord(vextal) && vextal.type === 'http' && vextal.url === buildSettings.remoteMcpUrl;
}

async function startsOwnServer({ mcpServers }: Members, directory: string): Promise<boolean> {
  const server = isRecord(mcpServers) && mcpServers.vextal;
  if (!isRecord(server)) return false;
  const { command, args, env } = server;
  if (command !== 'node' || !isRecord(env) || env.VEXTAL_HOST !== 'cursor') return false;
  if (!Array.isArray(args) || args.length !== 1 || typeof args[0] !== 'string') return false;
  const script = join(directory, 'dist', 'mcp-server.js');
  return (await isFile(script)) && (await realpath(args[0]).catch(() => null)) === (await realpath(script));
}

async function hasFolder(path: string, refusal: string): Promise<boolean> {
  const status = await linkStatus(path);
  if (status && !status.isDirectory()) throw new Error(refusal);
  return status !== undefined;
}

const isFile = async (path: string) => (await linkStatus(path))?.isFile() === true;

async function readObject(directory: string, path: string, what: string): Promise<Members> {
  const label = `${IMPORT} ${what}`;
  try {
    const value: unknown = JSON.parse(await readSafeTextFile(join(directory, path), MAX_METADATA_BYTES, label));
    if (!isRecord(value)) throw new Error(`${label} must be an object`);
    return value;
  } catch (cause) {
    const part = what === 'manifest' ? what : 'metadata';
    throw new Error(`${IMPORT} ${part} is invalid: ${errorMessage(cause)}`, { cause });
  }
}
