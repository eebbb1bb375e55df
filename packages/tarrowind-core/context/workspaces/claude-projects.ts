import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isUnsafeWorkspaceRoot } from './allowed-roots.ts';

const MAX_PROJECTS = 200;

/** The folders in Claude Code's own list of projects that are new here, still exist and may be workspaces. Never fails. */
export async function newClaudeProjectRoots(known: ReadonlyMap<string, unknown>): Promise<string[]> {
  const settings = await readJsonFile(join(homedir(), '.claude.json'));
  if (!isRecord(settings) || !isRecord(settings.projects)) return [];
  const roots = new Set<string>();
  for (const folder of Object.keys(settings.projects).slice(0, MAX_PROJECTS)) {
    // The next start finds those on a silent drive.
    if (known.has(folder) || !(await driveAnswers(folder))) continue;
    const root = await realpathOrResolved(folder);
    if (known.has(root)) continue;
    const status = await stat(root).catch(() => undefined);
    if (status?.isDirectory() && !(await isUnsafeWorkspaceRoot(root))) roots.add(root);
  }
  return [...roots];
}
