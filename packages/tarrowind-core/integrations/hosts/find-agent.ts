/** The search for an agent: the user's saved location first, then the usual places. */
import { stat } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { commandFailureText, failureOf } from '../failures.ts';
import { type CommandResult, succeeded } from '../runtime/command-runner.ts';
import { extractSemver } from '../versions.ts';
import { findDesktopApp, isAppBundleName, readBundleProperty } from './desktop-apps.ts';
import type { IntegrationHostDefinition } from './host-table.ts';
import type { AgentProgram, IntegrationSession } from './integration-session.ts';
import { nodeManagerBinDirs } from './node-managers.ts';
import { resolvePosixNodeLauncher } from './node-runtime.ts';
import { samePath, uniquePaths } from './program-paths.ts';
import { isWindowsElectronGuiHost, resolveWindowsElectronCli, resolveWindowsNpmShim } from './windows-programs.ts';

export interface FoundCommandLine {
  /** The path to show: the script or batch file, not what runs it. */
  executable: string;
  hostVersion: string | null;
  versionFailure: Failure | undefined;
}

export interface FoundAgent {
  host: IntegrationHostDefinition;
  /** The agent's desktop application, on macOS or where the user chose it. */
  applicationPath: string | undefined;
  commandLine: FoundCommandLine | undefined;
}

interface Answer {
  shownPath: string;
  program: AgentProgram;
  version: CommandResult;
}

/** Leaves in the session how the agent's commands are run from now on, and why a saved location was passed over. */
export async function findAgent(session: IntegrationSession, hostId: IntegrationHostId): Promise<FoundAgent> {
  const { platform, discoveryHome, applicationCandidates } = session;
  const host = session.hosts[hostId];
  const saved = session.executableOverrides.get(hostId);
  session.forgetProgram(hostId);
  const chosenApplication = saved && (await isAntigravityApplication(hostId, saved)) ? saved : undefined;
  const found =
    platform === 'darwin'
      ? await findDesktopApp(hostId, discoveryHome, saved, applicationCandidates[hostId])
      : undefined;
  const applicationPath = chosenApplication ?? found;

  const ofSaved = chosenApplication ? undefined : await trySavedLocation(session, host, saved);
  const answer = ofSaved ?? (await tryUsualPlaces(session, host, saved));
  if (!answer) return { host, applicationPath, commandLine: undefined };
  const { shownPath, program, version } = answer;
  session.programs.set(hostId, program);
  const commandLine = {
    executable: shownPath,
    hostVersion: extractSemver(`${version.stdout}\n${version.stderr}`),
    versionFailure: succeeded(version)
      ? undefined
      : failureOf(hostId, version, `${host.displayName} version check failed: ${commandFailureText(version)}`),
  };
  return { host, applicationPath, commandLine };
}

/** It and its IDE go by their names, since they open a window whatever they are asked. `agy` is another program. */
async function isAntigravityApplication(hostId: IntegrationHostId, path: string): Promise<boolean> {
  if (hostId !== 'antigravity' || !/^antigravity([ -]ide)?$/i.test(win32.parse(path).name)) return false;
  return stat(path).then(
    () => true,
    () => false,
  );
}

async function trySavedLocation(
  session: IntegrationSession,
  host: IntegrationHostDefinition,
  saved: string | undefined,
): Promise<Answer | undefined> {
  if (!saved || (session.platform === 'darwin' && isAppBundleName(saved))) return undefined;
  const isShim = /\.cmd$/i.test(saved);
  const answer = await (isShim ? askShim(session, host, saved) : askProgram(session, host, saved));
  if (answer && succeeded(answer.version)) return answer;

  let reason: string;
  if (answer?.version.errorCode === 'ENOENT' && !isShim) reason = 'the selected file no longer exists';
  else if (answer) reason = commandFailureText(answer.version);
  else if (isShim) reason = 'the selected command launcher is missing or unsupported';
  else reason = 'its bundled command-line entry was not found next to it';
  session.executableOverrideFailures.set(
    host.hostId,
    `Saved location could not be used (${reason}); Tarrowind continued with automatic discovery.`,
  );
  return undefined;
}

async function tryUsualPlaces(
  session: IntegrationSession,
  host: IntegrationHostDefinition,
  saved: string | undefined,
): Promise<Answer | undefined> {
  for await (const candidate of usualPlaces(session, host)) {
    if (saved && samePath(candidate, saved, session.platform)) continue;
    const answer = await askProgram(session, host, candidate);
    if (answer && succeeded(answer.version)) return answer;
  }
  // A batch file of npm's proves that the agent is installed, whatever it answers.
  return askShim(session, host);
}

/** Last come the folders of Node managers, which are only listed for an agent that is nowhere else. */
async function* usualPlaces(
  { platform, discoveryHome }: IntegrationSession,
  { executableCandidates }: IntegrationHostDefinition,
): AsyncGenerator<string, void> {
  const places = uniquePaths(executableCandidates, platform);
  yield* places;
  const [command = ''] = places;
  // In a trial's home, the managers' variables would lead to the person's own agents. At login they are seldom there.
  const folders = await nodeManagerBinDirs(discoveryHome, {}, platform);
  yield* folders.map((folder) => join(folder, command)).filter((path) => !places.includes(path));
}

async function askProgram(
  session: IntegrationSession,
  host: IntegrationHostDefinition,
  path: string,
): Promise<Answer | undefined> {
  const program: AgentProgram | null = isWindowsElectronGuiHost(session, host)
    ? await resolveWindowsElectronCli(host, path)
    : ((await resolvePosixNodeLauncher(session, path)) ?? { executable: path, commandPrefix: [] });
  if (!program) return undefined;
  // As an AppImage, too, it would open its window, whatever it is asked.
  if (host.hostId === 'cursor') program.env = { ...session.env, ELECTRON_RUN_AS_NODE: '1' };
  return { shownPath: path, program, version: await session.askProgram(program, host.versionArgs) };
}

async function askShim(
  session: IntegrationSession,
  host: IntegrationHostDefinition,
  path?: string,
): Promise<Answer | undefined> {
  const shim = await resolveWindowsNpmShim(session, host, path);
  if (!shim) return undefined;
  const { shimPath, program } = shim;
  return { shownPath: shimPath, program, version: await session.askProgram(program, host.versionArgs) };
}

/** Antigravity can take the plugin without its command line, so its application alone counts as the agent. */
export async function findAntigravityApplication(
  session: IntegrationSession,
  { host, applicationPath }: FoundAgent,
): Promise<{ path: string; version: string | null } | undefined> {
  const saved = session.executableOverrides.get(host.hostId);
  for (const path of uniquePaths([saved, applicationPath, ...(host.applicationCandidates ?? [])], session.platform)) {
    const status = await stat(path).catch(() => undefined);
    if (!status?.isFile() && !status?.isDirectory()) continue;
    if (path === saved) session.executableOverrideFailures.delete(host.hostId);
    const version = session.platform === 'darwin' && (await readBundleProperty(path, 'CFBundleShortVersionString'));
    return { path, version: extractSemver(version || '') };
  }
  return undefined;
}
