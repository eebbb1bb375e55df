/** Finds a Node for the plugins, and for those agents that are themselves a script. */
import { constants } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { delimiter, isAbsolute, join, posix, win32 } from 'node:path';
import { succeeded } from '../runtime/command-runner.ts';
import { extractSemver } from '../versions.ts';
import type { AgentProgram, IntegrationSession } from './integration-session.ts';
import { uniquePaths } from './program-paths.ts';

const NODE_INTERPRETER_LINE = /^#!\s*(?:\/usr\/bin\/env[ \t]+node|\/(?:[^ \t]+\/)*node)[ \t]*\r?$/;

export function nodeRuntimeCandidates({ platform, home, env }: IntegrationSession): string[] {
  const paths = platform === 'win32' ? win32 : posix;
  const below = (folder: string | undefined, ...names: string[]) => folder && paths.join(folder, ...names);
  const absolute = (folder = '') => (paths.isAbsolute(folder.trim()) ? folder.trim() : undefined);
  const local = below(home, '.local', 'bin', 'node');
  const places: Partial<Record<NodeJS.Platform, (string | undefined)[]>> = {
    darwin: [local, '/opt/homebrew/bin/node', '/usr/local/bin/node', '/usr/bin/node'],
    linux: [
      local,
      below(home, '.volta', 'bin', 'node'),
      below(absolute(env.VOLTA_HOME), 'bin', 'node'),
      below(absolute(env.NVM_BIN), 'node'),
      '/usr/local/bin/node',
      '/usr/bin/node',
      '/snap/bin/node',
    ],
    win32: [
      below(env.NVM_SYMLINK, 'node.exe'),
      below(env.ProgramFiles || 'C:\\Program Files', 'nodejs', 'node.exe'),
      below(env['ProgramFiles(x86)'], 'nodejs', 'node.exe'),
      below(env.LOCALAPPDATA || below(home, 'AppData', 'Local'), 'Programs', 'nodejs', 'node.exe'),
      below(absolute(env.VOLTA_HOME), 'bin', 'node.exe'),
    ],
  };
  return uniquePaths([bareNodeCommand(platform), ...(places[platform] ?? [])], platform);
}

export const bareNodeCommand = (platform: NodeJS.Platform) => (platform === 'win32' ? 'node.exe' : 'node');

/** The first candidate that answers and is new enough. Where there is an included runtime, no other counts. */
export async function resolveNodeRuntime(
  session: IntegrationSession,
  minimumMajor = 0,
  candidates: readonly string[] = nodeRuntimeCandidates(session),
): Promise<{ executable: string; version: string } | null> {
  const { includedRuntime } = session;
  for (const executable of includedRuntime ? [await includedRuntime.executable()] : candidates) {
    if (!executable) continue;
    const result = await session.askProgram({ executable, commandPrefix: [] }, ['--version']);
    const version = succeeded(result) && extractSemver(`${result.stdout}\n${result.stderr}`);
    if (version && Number.parseInt(version, 10) >= minimumMajor) return { executable, version };
  }
  return null;
}

/**
 * How to run an agent's command that is a Node script by the included runtime, since a desktop application often has
 * no Node on its PATH. Null for a command that is to be run as it is.
 */
export async function resolvePosixNodeLauncher(
  session: IntegrationSession,
  candidate: string,
): Promise<AgentProgram | null> {
  if (session.platform === 'win32' || !session.includedRuntime) return null;
  const folders = (session.env.PATH ?? '').split(delimiter).filter(isAbsolute);
  for (const path of isAbsolute(candidate) ? [candidate] : folders.map((folder) => join(folder, candidate))) {
    const file = await readFirstLine(path).catch(() => undefined);
    if (!file) continue;
    const executable = NODE_INTERPRETER_LINE.test(file.line) && (await session.includedRuntime.executable());
    return executable ? { executable, commandPrefix: [file.realPath] } : null;
  }
  return null;
}

async function readFirstLine(path: string): Promise<{ realPath: string; line: string } | undefined> {
  const realPath = await realpath(path);
  // Without O_NONBLOCK, a pipe of that name would hold the open for ever.
  await using file = await open(realPath, constants.O_RDONLY | constants.O_NONBLOCK);
  if (!(await file.stat()).isFile()) return undefined;
  const { buffer, bytesRead } = await file.read(Buffer.alloc(160), 0, 160, 0);
  return { realPath, line: buffer.toString('utf8', 0, bytesRead).replace(/\n.*/s, '') };
}
