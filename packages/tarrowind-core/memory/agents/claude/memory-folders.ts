import { join } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { bareCloneOf, resolveMemoryIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { mayBeTracked } from '../../delivery/git-queries.ts';
import { expandHomePath } from '../../host-files/display-paths.ts';
import { type ClaudeSettings, projectSettingsPath, SETTINGS_ORDER, type SettingsSource } from './settings.ts';

/** What Claude Code's versions turn into "-" when they name a project's folder after its path, the latest first. */
const REPLACED_IN_NAMES = [/[^a-zA-Z0-9]/g, /[:\\/.]/g, /[/.]/g, /\//g];

export interface MemoryCandidates {
  /** To be tried in this order. */
  candidates: string[];
  /** The settings that named the folder, if any did. */
  customFrom: SettingsSource | null;
  notes: string[];
}

/** The folders after which Claude Code may name its memory of a workspace. All worktrees of a repository share one. */
export async function claudeMemoryRoots(home: string, workspaceRoot: string): Promise<string[]> {
  const git = await resolveMemoryIdentity(workspaceRoot, home);
  return [(await bareCloneOf(git)) ?? git.repository_root, workspaceRoot];
}

/** Where Claude Code may keep its memory of a workspace. */
export function claudeMemoryCandidates(
  home: string,
  roots: readonly string[],
  settings: ClaudeSettings = {},
): MemoryCandidates {
  const notes: string[] = [];
  for (const source of SETTINGS_ORDER) {
    const value = settings[source]?.autoMemoryDirectory;
    if (!value) continue;
    const folder = expandHomePath(value, home);
    if (source === 'project' && !settings.projectTrusted) {
      notes.push('Ignored autoMemoryDirectory from .claude/settings.json: this folder is not trusted.');
    } else if (folder === null) {
      notes.push(`Ignored autoMemoryDirectory "${value}": it must be absolute or start with ~/.`);
    } else {
      return { candidates: [folder], customFrom: source, notes };
    }
  }
  const names = new Set(roots.flatMap((root) => REPLACED_IN_NAMES.map((replaced) => root.replace(replaced, '-'))));
  const candidates = [...names].map((name) => join(home, '.claude', 'projects', name, 'memory'));
  return { candidates, customFrom: null, notes };
}

/**
 * Where this folder really is, if it is a repository that names it and it lies neither in the workspace nor among Claude
 * Code's own. A clone could name any folder of the user's, and have all that is in it uploaded; so could a link in it to
 * another project's settings.
 */
export async function placeNamedByRepository(
  folder: string,
  source: SettingsSource | null,
  { home, root }: { home: string; root: string },
): Promise<string | undefined> {
  if (source !== 'local' && source !== 'project') return undefined;
  const place = await realpathOrResolved(folder);
  const [workspace, own] = await Promise.all([realpathOrResolved(root), realpathOrResolved(join(home, '.claude'))]);
  if (isSameOrInside(place, workspace) || isSameOrInside(place, own)) return undefined;
  return (await mayBeTracked(projectSettingsPath(root, source))) ? place : undefined;
}
