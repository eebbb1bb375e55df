import { join, resolve } from 'node:path';
import { isRecord, parseAgentSettings } from '@tarrowind/shared/json.ts';
import { isItselfTrustedInClaudeCode } from '@tarrowind/shared/workspace/agent-trust.ts';
import { HostReader, hostReadLimits, ownSettingsFile } from '../../host-files/host-reader.ts';

/** The first that has a value decides. */
export const SETTINGS_ORDER = ['local', 'project', 'user'] as const;

export type SettingsSource = (typeof SETTINGS_ORDER)[number];

export interface ClaudeSettingsFile {
  autoMemoryDirectory: string | null;
  autoMemoryEnabled: boolean | null;
  plansDirectory: string | null;
}

export interface ClaudeSettings extends Partial<Record<SettingsSource, ClaudeSettingsFile | undefined>> {
  /** The project's settings name a memory folder, and the user has told Claude Code to trust the project. */
  projectTrusted?: boolean;
}

export function projectSettingsPath(root: string, source: 'project' | 'local'): string {
  return join(root, '.claude', source === 'local' ? 'settings.local.json' : 'settings.json');
}

/** A file that can't be read counts as absent, but fails while its drive is silent: it may turn memories off. */
export async function readClaudeSettings(home: string, workspaceRoot: string): Promise<ClaudeSettings> {
  const root = resolve(workspaceRoot);
  const reader = new HostReader('claude', 'memory', home, root);
  const read = (path: string) =>
    reader
      .readText(path, hostReadLimits.settingsFileBytes, { countTowardBudget: false })
      .then((file) => toSettingsFile(parseAgentSettings(file?.text ?? '')))
      .catch(() => undefined);

  const user = await read(await ownSettingsFile(join(home, '.claude', 'settings.json')));
  const project = await read(projectSettingsPath(root, 'project'));
  const local = await read(projectSettingsPath(root, 'local'));
  const projectTrusted = Boolean(project?.autoMemoryDirectory) && (await isItselfTrustedInClaudeCode(root, home));
  return { user, project, local, projectTrusted };
}

function toSettingsFile(json: unknown): ClaudeSettingsFile | undefined {
  if (!isRecord(json)) return undefined;
  const { autoMemoryDirectory, autoMemoryEnabled, plansDirectory } = json;
  return {
    autoMemoryDirectory: typeof autoMemoryDirectory === 'string' ? autoMemoryDirectory : null,
    autoMemoryEnabled: typeof autoMemoryEnabled === 'boolean' ? autoMemoryEnabled : null,
    plansDirectory: typeof plansDirectory === 'string' ? plansDirectory : null,
  };
}
