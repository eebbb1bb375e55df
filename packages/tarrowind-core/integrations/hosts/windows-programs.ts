/** On Windows an agent's command is often not a program that can be started: a batch file, or a whole application. */
import { open } from 'node:fs/promises';
import { dirname, join, win32 } from 'node:path';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';
import { readTextWithIdentity } from '../files/bounded-reads.ts';
import { succeeded } from '../runtime/command-runner.ts';
import { type IntegrationHostDefinition, minimumNodeMajor } from './host-table.ts';
import type { AgentProgram, IntegrationSession } from './integration-session.ts';
import { resolveNodeRuntime } from './node-runtime.ts';
import { uniquePaths } from './program-paths.ts';

const MAX_SHIM_BYTES = 64 * 1024;
const PACKAGES_KEY = String.raw`HKCU\Software\Classes\Local Settings\Software\Microsoft\Windows\CurrentVersion\AppModel\Repository\Packages`;

/**
 * The folders of `PATH` come first, in their order, and npm's usual folder for global commands
 * last, in case it is missing from `PATH`.
 */
export function windowsNpmSearchDirectories({ platform, env, home }: IntegrationSession): string[] {
  if (platform !== 'win32') return [];
  // An entry may stand in quotes, so `"C:\Tools"` is taken as `C:\Tools`; the quotes would
  // otherwise make it look relative.
  const onPath = (env[searchPathName(env)] ?? '').split(';').map((entry) => entry.trim().replace(/^"(.*)"$/, '$1'));
  const roaming = env.APPDATA || join(home, 'AppData', 'Roaming');
  return uniquePaths([...onPath.filter(win32.isAbsolute), join(roaming, 'npm')], platform);
}

/** The program that npm's batch file for an agent stands for, so that no shell is needed to run it. */
export async function resolveWindowsNpmShim(
  session: IntegrationSession,
  { hostId, windowsNpmShim: shim }: IntegrationHostDefinition,
  chosen?: string,
): Promise<{ shimPath: string; program: AgentProgram } | null> {
  if (session.platform !== 'win32' || !shim) return null;
  // The user's choice counts only if it is this agent's batch file. Just the chosen name is put
  // into lower case, so `shimName` has to be in lower case already.
  if (chosen && !(win32.isAbsolute(chosen) && win32.basename(chosen).toLowerCase() === shim.shimName)) return null;
  const shimPaths = chosen
    ? [chosen]
    : windowsNpmSearchDirectories(session).map((folder) => join(folder, shim.shimName));
  for (const shimPath of shimPaths) {
    // Where no text comes back, the empty string matches no entry and the search goes on to the
    // next folder.
    const text = (await readTextWithIdentity(shimPath, MAX_SHIM_BYTES))?.text ?? '';
    for (const { segments, native } of shim.entries) {
      const target = join(dirname(shimPath), ...segments);
      // Both must hold: the batch file names the entry, and the entry is there. A leftover of only
      // one of them is passed over.
      if (!shimReferencesEntry(text, segments) || !(await isStableRegularFile(target))) continue;
      if (native) return { shimPath, program: { executable: target, commandPrefix: [] } };
      // A Node new enough for the agent is preferred, but any that answers will do. With none at
      // all the result is null, and later folders are not tried.
      const node = (await resolveNodeRuntime(session, minimumNodeMajor[hostId])) ?? (await resolveNodeRuntime(session));
      return node && { shimPath, program: { executable: node.executable, commandPrefix: [target] } };
    }
  }
  return null;
}

/**
 * Looks for the entry's path behind either way of writing the batch file's own folder. Case and
 * the kind of slash do not matter: segments `a` and `b.js` are found in `"%~dp0/A/b.js"`.
 */
function shimReferencesEntry(text: string, segments: readonly string[]): boolean {
  const normal = text.toLowerCase().replaceAll('/', '\\');
  return ['%dp0%', '%~dp0'].some((folder) => normal.includes([folder, ...segments].join('\\').toLowerCase()));
}

/**
 * Tells only the kind of host. Whether its script is really there is checked by
 * `resolveWindowsElectronCli`.
 */
export function isWindowsElectronGuiHost({ platform }: IntegrationSession, host: IntegrationHostDefinition): boolean {
  return platform === 'win32' && host.windowsElectronCliSegments !== undefined;
}

/** How to make such an application run its command-line script; null if it has none and would only open a window. */
export async function resolveWindowsElectronCli(
  { windowsElectronCliSegments: segments = [] }: IntegrationHostDefinition,
  executable: string,
): Promise<AgentProgram | null> {
  // Without segments this is the program's folder itself, which is no regular file, so the answer
  // is null.
  const script = join(dirname(executable), ...segments);
  if (!win32.isAbsolute(executable) || !(await isStableRegularFile(script))) return null;
  return { executable, commandPrefix: [script] };
}

/**
 * Compares what the path named before the open with what was opened, so a file that is exchanged
 * or changes its size in between does not count. Any error counts as no.
 */
async function isStableRegularFile(path: string): Promise<boolean> {
  try {
    const seen = await linkStatus(path);
    if (!seen?.isFile()) return false;
    await using file = await open(path);
    // As bigint, since file numbers on Windows can exceed what a plain number holds exactly.
    const opened = await file.stat({ bigint: true });
    return isSameFile(opened, seen) && opened.size === seen.size;
  } catch {
    return false;
  }
}

export async function windowsCodexStoreAppInstalled(session: IntegrationSession): Promise<boolean> {
  if (session.platform !== 'win32') return false;
  // Named by its full path, so that `PATH` has no say in which `reg.exe` runs.
  const executable = win32.join(session.env.SystemRoot || 'C:\\Windows', 'System32', 'reg.exe');
  // `/k` limits the search to the names of keys.
  const query = ['query', PACKAGES_KEY, '/f', 'OpenAI.Codex*', '/k'];
  const result = await session.askProgram({ executable, commandPrefix: [] }, query);
  return succeeded(result) && result.stdout.includes('OpenAI.Codex');
}
