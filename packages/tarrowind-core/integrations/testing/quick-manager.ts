/** The real manager, quick enough to be run thousands of times: no download, and no process for an agent's command. */
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { ANTIGRAVITY_PATHS } from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import { agyCommands } from '@tarrowind/stand-ins/agents/programs/agy.ts';
import { claudeCommands } from '@tarrowind/stand-ins/agents/programs/claude.ts';
import { codexCommands } from '@tarrowind/stand-ins/agents/programs/codex.ts';
import { cursorCommands } from '@tarrowind/stand-ins/agents/programs/cursor.ts';
import { type Commands, findCommand } from '@tarrowind/stand-ins/agents/run-command.ts';
import { manifestEntries, snapshotTree } from '../files/file-trees.ts';
import type { IntegrationManager } from '../integration-manager.ts';
import type { IdeHostId } from '../releases/artifact-allowlist.ts';
import type { PreparedArtifact } from '../releases/prepare-artifact.ts';
import { type CommandRunner, failureResult, successResult } from '../runtime/command-runner.ts';
import { inspect, preview, testManager } from './test-manager.ts';

const PROGRAMS: Record<string, () => Commands> = {
  claude: claudeCommands,
  codex: codexCommands,
  cursor: cursorCommands,
  agy: agyCommands,
};

/** Plain data, so that a process of its own can be given it. */
export interface QuickScene {
  hostId: IdeHostId;
  /** The agent's program, unless only its application is there. */
  program: 'cursor' | 'agy' | undefined;
  /** What is published. Its files lie in `pluginDirectory`, outside the home, and stay there. */
  release: { version: string; pluginDirectory: string };
}

export function quickManager({ program, release }: QuickScene): IntegrationManager {
  return testManager({
    runner: runnerOf(program),
    // Nothing is started by its name, so no folder need be searched for it.
    env: { PATH: '' },
    managedRuntime: async () => ({ state: 'ready', executable: process.execPath, version: process.versions.node }),
    ideArtifactPreparer: (host) => laidOutArtifact(host, release),
    antigravityApplicationCandidates: [join(homedir(), ANTIGRAVITY_PATHS.application)],
    executableOverrides: {},
  });
}

/** Inspects, previews and applies with a new manager. Fails unless the plan succeeds. */
export async function carryOutQuickly(scene: QuickScene, action: IntegrationAction): Promise<void> {
  const manager = quickManager(scene);
  // For the other actions `preview` does.
  if (action === 'install' || action === 'update') await manager.inspectAll();
  const { error } = await manager.applyPlan(await preview(manager, action, scene.hostId));
  if (error) throw new Error(error);
}

/** What the next start does. Fails with what the agent's card would say. */
export async function settleQuickly(scene: QuickScene): Promise<void> {
  const { inspectionError } = await inspect(quickManager(scene), scene.hostId);
  if (inspectionError) throw new Error(inspectionError);
}

/** Only these programs are there. */
export function runnerOf(...programs: (string | undefined)[]): CommandRunner {
  return async (executable, args, { home }) => {
    const found = programs.includes(executable) && findCommand(PROGRAMS[executable]!(), args);
    if (!found) return failureResult('', 'ENOENT');
    // An effect that changes nothing: here a death falls just before the command, and the dead start none.
    if (found.name.includes('install')) await removeFile(join(home, 'nothing'));
    return successResult(await found.run());
  };
}

export async function laidOutArtifact(host: IdeHostId, release: QuickScene['release']): Promise<PreparedArtifact> {
  const { version, pluginDirectory } = release;
  const files = manifestEntries(await snapshotTree(pluginDirectory, 'The release'));
  const bundle = JSON.stringify(files);
  return {
    ...release,
    host,
    sourceUrl: `https://downloads.example/${host}-${version}.json`,
    sha256: sha256Hex(bundle),
    size: bundle.length,
    restart: 'none',
    directory: dirname(pluginDirectory),
    files: files.map((file) => ({ ...file, absolutePath: join(pluginDirectory, file.relativePath) })),
    ...(host === 'antigravity' && { executable: 'agy', args: ['plugin', 'install', pluginDirectory] }),
    cleanup: async () => {},
  };
}

if (import.meta.main) {
  const { scene, action } = JSON.parse(process.argv[2]!);
  await carryOutQuickly(scene, action);
}
