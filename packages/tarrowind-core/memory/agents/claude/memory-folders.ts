import { join } from 'node:path';
import { expandHomePath } from '../../host-files/display-paths.ts';
import { type ClaudeSettings, SETTINGS_ORDER, type SettingsSource } from './settings.ts';

/** What Claude Code's versions turn into "-" when they name a project's folder after its path, the latest first. */
const REPLACED_IN_NAMES = [/[^a-zA-Z0-9]/g, /[:\\/.]/g, /[/.]/g, /\//g];

export interface MemoryCandidates {
  /** To be tried in this order. */
  candidates: string[];
  /** The settings that named the folder, if any did. */
  customFrom: SettingsSource | null;
  notes: string[];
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
