/** The skills that the agents' plugins bring. They are named, never read. */
import { join } from 'node:path';
import { FERYL_HOST_ORDER, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { HostReader } from '../host-files/host-reader.ts';

/**
 * Applies to each folder in which a wildcard is looked up, not to the whole pattern.
 */
const FOLDERS_PER_WILDCARD = 200;
/**
 * Counts the skills of all hosts together, so the hosts that come first in the order have
 * precedence.
 */
const MOST_SKILLS = 2000;

/** Below the home folder. "*name" is any folder, whose own name is kept under that one. */
const pluginSkillPatterns: Record<SyncedHost, string | null> = {
  claude: '.claude/plugins/cache/*marketplace/*plugin/*version/skills',
  codex: '.codex/plugins/cache/*marketplace/*plugin/*version/skills',
  cursor: '.cursor/plugins/local/*plugin/skills',
  antigravity: '.gemini/config/plugins/*plugin/skills',
  windsurf: null,
};

export interface PluginSkill {
  host: SyncedHost;
  plugin: string;
  marketplace: string | null;
  version: string | null;
  name: string;
  displayPath: string;
}

type Captures = Record<string, string>;

/**
 * Walks each host's pattern below the home folder and takes every folder in the skills folder it
 * reaches as one skill, without checking for a skill file.
 */
export async function readPluginSkills(home: string): Promise<PluginSkill[]> {
  const reader = new HostReader('agents', 'skill', home);
  const subFolders = async (folder: string) => (await reader.list(folder)).filter(({ kind }) => kind === 'dir');

  // Consumes one step of the pattern per call and yields when none is left. For Cursor, "*plugin"
  // over a folder design-kit yields its skills folder with plugin set to "design-kit"; marketplace
  // and version, which that pattern lacks, become null.
  async function* follow(
    folder: string,
    [step, ...steps]: string[],
    captures: Captures,
  ): AsyncGenerator<[string, Captures]> {
    if (step === undefined) {
      yield [folder, captures];
    } else if (step.startsWith('*')) {
      for (const { abs, name } of (await subFolders(folder)).slice(0, FOLDERS_PER_WILDCARD)) {
        // A new object for each branch keeps the names of one folder out of its siblings.
        yield* follow(abs, steps, { ...captures, [step.slice(1)]: name });
      }
    } else if (await reader.isDir(join(folder, step), false)) {
      yield* follow(join(folder, step), steps, captures);
    }
  }

  const skills: PluginSkill[] = [];
  for (const host of FERYL_HOST_ORDER) {
    const pattern = pluginSkillPatterns[host];
    if (!pattern) continue;
    for await (const [folder, captures] of follow(home, pattern.split('/'), {})) {
      const { plugin = 'unknown', marketplace = null, version = null } = captures;
      for (const { name, abs } of await subFolders(folder)) {
        skills.push({ host, plugin, marketplace, version, name, displayPath: reader.display(abs) });
        // Returning here also ends the generator, so no further folders are listed.
        if (skills.length === MOST_SKILLS) return skills;
      }
    }
  }
  return skills;
}
