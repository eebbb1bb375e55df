/** Finds the coding CLIs without help from the user. Nothing here fails: what cannot be looked at is not found. */
import { access, constants, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { isSearchableFolder } from '../../../integrations/hosts/node-managers.ts';

/** On a login shell's `PATH`, but not on that of an app started from the desktop. */
export const LOGIN_DIRECTORIES = ['/opt/homebrew/bin', '/usr/local/bin'];

const CODEX_IN_DESKTOP_APPS = [
  '/Applications/Codex.app/Contents/Resources/codex',
  '/Applications/ChatGPT.app/Contents/Resources/codex-cli/bin/codex',
  '/Applications/ChatGPT.app/Contents/Resources/codex',
];

export interface SearchOptions {
  home?: string;
  pathEnv?: string;
  loginDirectories?: readonly string[];
  platform?: NodeJS.Platform;
}

export const isInsideAppBundle = (path: string) => /\.app([/\\]|$)/i.test(path);

export function claudeCandidates(options: SearchOptions = {}): string[] {
  return candidatesNamed('claude', options);
}

export function cursorAgentCandidates(options: SearchOptions = {}): string[] {
  const { home = homedir(), platform = process.platform } = options;
  return platform === 'win32' ? [] : [...candidatesNamed('cursor-agent', options), join(home, '.local/bin/agent')];
}

export function findClaude(options: SearchOptions = {}): Promise<string | null> {
  return firstProgram(claudeCandidates(options), isOutsideAppBundles);
}

export async function findCursorAgent(options: SearchOptions = {}): Promise<string | null> {
  const installation = await realpathOrResolved(join(options.home ?? homedir(), '.local/share/cursor-agent'));
  // Anybody's program may be called `agent`.
  const isCursors = (path: string, real: string) => basename(path) !== 'agent' || isSameOrInside(real, installation);
  return firstProgram(
    cursorAgentCandidates(options),
    (path, real) => isOutsideAppBundles(path, real) && isCursors(path, real),
  );
}

/** Unlike the other two, Codex may be the copy that its desktop app carries. */
export async function findCodex(options: SearchOptions = {}): Promise<string | null> {
  if ((options.platform ?? process.platform) === 'win32') return null;
  return firstProgram([...CODEX_IN_DESKTOP_APPS, ...candidatesNamed('codex', options)]);
}

function candidatesNamed(name: string, options: SearchOptions): string[] {
  const { home = homedir(), pathEnv = process.env.PATH ?? '', loginDirectories = LOGIN_DIRECTORIES } = options;
  if ((options.platform ?? process.platform) === 'win32') return [];
  const folders = [join(home, '.local/bin'), ...pathEnv.split(delimiter), ...loginDirectories];
  return [...new Set(folders.filter(isSearchableFolder).map((folder) => join(folder, name)))];
}

const isOutsideAppBundles = (path: string, real: string) => !isInsideAppBundle(path) && !isInsideAppBundle(real);

/** The first of the paths that leads to a file which the user may run. */
export async function firstProgram(
  paths: string[],
  accepts: (path: string, real: string) => boolean = () => true,
): Promise<string | null> {
  for (const path of paths) {
    try {
      const real = await realpath(path);
      if (!accepts(path, real) || !(await stat(real)).isFile()) continue;
      await access(real, constants.X_OK);
      return path;
    } catch {
      // Most candidates do not exist.
    }
  }
  return null;
}
