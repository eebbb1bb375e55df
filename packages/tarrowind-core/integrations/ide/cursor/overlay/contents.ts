/** The few files that make Cursor's copy of a retired import run the managed plugin, and no hooks of its own. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { bytesMatchDescriptor } from '../../../files/file-contents.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { RUNTIME_CONTRACT_PATH, validateManagedRuntimeContract } from '../../../runtime/launcher-contract.ts';
import { overlayMarker, UNFINISHED_OVERLAY_VERSION } from '../owners/overlay-marker.ts';

const COMMANDS = ['commands/vextal-doctor.md', 'commands/vextal-status.md'];
const RUNTIME_FILES = [RUNTIME_CONTRACT_PATH, 'runtime/launch.sh', 'runtime/launch.ps1'];
const MISSING_COMPONENTS = 'The signed Cursor artifact is missing handoff components';
const INVALID_SERVER = 'The signed Cursor MCP metadata is invalid';
const NO_HOOKS = { description: 'Disabled by Vextal Tarrowind: native Cursor hooks are canonical.', hooks: {} };

/** The files of an import that an overlay replaces. */
export const OVERLAID_PATHS = [...COMMANDS, '.mcp.json', 'hooks/hooks.json'];

export interface Overlay {
  /** By their path in an import. */
  files: ReadonlyMap<string, Buffer>;
  unfinishedMarker: Buffer;
  marker: Buffer;
}

const jsonFile = (value: unknown) => Buffer.from(`${JSON.stringify(value, null, 2)}\n`);

export async function buildOverlay(artifact: PreparedArtifact, pluginPath: string): Promise<Overlay> {
  const files = await readPrepared(artifact, COMMANDS, MISSING_COMPONENTS);
  files.set('.mcp.json', jsonFile(await serversOf(artifact, pluginPath)));
  files.set('hooks/hooks.json', jsonFile(NO_HOOKS));
  return {
    files,
    unfinishedMarker: jsonFile(overlayMarker(UNFINISHED_OVERLAY_VERSION)),
    marker: jsonFile(overlayMarker(artifact.version)),
  };
}

/** The plugin's own `mcp.json`, made to start the server from the managed folder wherever the file itself lies. */
async function serversOf(artifact: PreparedArtifact, pluginPath: string) {
  const source = await readPrepared(artifact, ['mcp.json'], MISSING_COMPONENTS);
  const manifest = parseJson(String(source.get('mcp.json')));
  const server = isRecord(manifest) && isRecord(manifest.mcpServers) && manifest.mcpServers.vextal;
  if (!isRecord(server) || !Array.isArray(server.args)) throw new Error(INVALID_SERVER);
  if (artifact.files.some(({ relativePath }) => relativePath === RUNTIME_CONTRACT_PATH)) {
    const runtime = await readPrepared(artifact, RUNTIME_FILES, 'The signed Cursor runtime surface is incomplete');
    validateManagedRuntimeContract(new Map([...source, ...runtime]));
    server.args = server.args.map((argument) => {
      if (typeof argument !== 'string') throw new Error('Invalid Cursor MCP argument');
      // As a function, since a "$" in the path would otherwise be read as a pattern.
      return argument.replaceAll(`\${CURSOR_PLUGIN_ROOT}`, () => pluginPath);
    });
  } else {
    if (server.command !== 'node') throw new Error(INVALID_SERVER);
    server.args = [join(pluginPath, 'dist', 'mcp-server.js')];
  }
  const env = fieldsOf(server.env);
  server.env = { ...env, VEXTAL_HOST: 'cursor', VEXTAL_AGENT_VERSION: artifact.version };
  return manifest;
}

async function readPrepared(artifact: PreparedArtifact, paths: string[], whenMissing: string) {
  const files = new Map<string, Buffer>();
  for (const path of paths) {
    const file = artifact.files.find(({ relativePath }) => relativePath === path);
    if (!file) throw new Error(whenMissing);
    const bytes = await readFile(file.absolutePath);
    if (!bytesMatchDescriptor(bytes, file)) throw new Error('Prepared Cursor plugin tree changed before install');
    files.set(path, bytes);
  }
  return files;
}
