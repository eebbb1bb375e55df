/** The files that hold nothing but the index, or keep that from others. Paths are below the workspace's root, with "/". */
import { join, posix } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { linesOf, splitMark } from '@tarrowind/shared/memory-section/byte-text.ts';
import { withoutIndex } from '@tarrowind/shared/memory-section/index-body.ts';
import { FORMER_INDEX_FILE } from '@tarrowind/shared/memory-section/managed-section.ts';
import { conflictMarker } from '@tarrowind/shared/memory-section/merge-conflicts.ts';
import { OWNED_FILE_LINES, OWNED_MARKER } from '../shared-index/targets.ts';
import { statusOf } from './file-text.ts';

/** The project's own. It holds the index only in a section. */
export const AGENTS_FILE = 'AGENTS.md';

/** Where an agent has two, the second is the older place. Codex has none. */
const RULE_FILES: Record<SyncedHost, readonly string[]> = {
  claude: ['.claude/rules/vextal-shared-memory.md'],
  codex: [],
  cursor: ['.cursor/rules/vextal-shared-memory.mdc'],
  windsurf: ['.devin/rules/vextal-shared-memory.md', '.windsurf/rules/vextal-shared-memory.md'],
  antigravity: ['.agents/rules/vextal-shared-memory.md', '.agent/rules/vextal-shared-memory.md'],
};

/** In the order in which their delivery is planned. */
export const DELIVERY_HOSTS = Object.keys(RULE_FILES) as SyncedHost[];

/** Who reads shared memory there, by the first part of a path. */
const READERS: Record<string, string> = {
  'CLAUDE.md': codingAgentNames['claude-code'],
  '.vextal': codingAgentNames['claude-code'],
  '.claude': codingAgentNames['claude-code'],
  '.cursor': codingAgentNames.cursor,
  '.devin': 'Devin Desktop',
  '.windsurf': 'Windsurf',
  '.agents': codingAgentNames.antigravity,
  '.agent': codingAgentNames.antigravity,
};

const RULE_PATHS = Object.values(RULE_FILES).flat();
export const OWNED_PATHS = [...RULE_PATHS, FORMER_INDEX_FILE];
/** Earlier versions gave Cursor's rule the last one. */
export const IGNORE_FILES = [...RULE_PATHS.map(ignoreFileOf), '.cursor/rules/.npmignore'];

const MARKER_WITHIN = 1024;
/** Cursor adds this to a rule that was only looked at. */
const EMPTY_GLOBS = 'globs:';

/** The older place serves only where the workspace has no other. */
export async function ruleFileOf(root: string, host: SyncedHost): Promise<string | undefined> {
  const [usual, older] = RULE_FILES[host];
  const hasFolder = async (path: string) => (await statusOf(join(root, posix.dirname(path))))?.isDirectory();
  return usual && older && !(await hasFolder(usual)) && (await hasFolder(older)) ? older : usual;
}

/**
 * What keeps a rule file out of npm's packages, since npm heeds no exclude file of Git's. Only Claude Code and Cursor read a
 * rule that a `.gitignore` names.
 */
export function ignoreFileOf(ruleFile: string): string {
  return posix.join(posix.dirname(ruleFile), /^\.(claude|cursor)\//.test(ruleFile) ? '.gitignore' : '.npmignore');
}

export function readerOf(path: string): string {
  return READERS[path.split('/', 1)[0] ?? ''] ?? 'your agents';
}

export function bearsOwnedMarker(byteText: string): boolean {
  return byteText.slice(0, MARKER_WITHIN).includes(OWNED_MARKER);
}

/** A file into which someone wrote a line of their own is theirs from then on. */
export function isOwnedIndexFile(byteText: string): boolean {
  const isOurs = (line: string) =>
    ['', EMPTY_GLOBS].includes(line) || OWNED_FILE_LINES.has(line) || conflictMarker(line) !== undefined;
  const rest = withoutIndex(splitMark(byteText)[1]);
  return bearsOwnedMarker(byteText) && linesOf(rest).every((line) => isOurs(line.trimEnd()));
}

/** Whether the way from the root to a path leads through a link, or through something that is no folder. */
export async function hasUnsafeParent(root: string, path: string): Promise<boolean> {
  let folder = root;
  for (const name of path.split('/').slice(0, -1)) {
    folder = join(folder, name);
    const status = await statusOf(folder);
    if (!status) return false;
    if (!status.isDirectory()) return true;
  }
  return false;
}
