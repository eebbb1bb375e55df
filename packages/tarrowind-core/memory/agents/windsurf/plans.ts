/*
 * Reads the plans in `.devin/plans` and `.windsurf/plans` under the home folder as those of one
 * agent, leaving the walk to `readPlanFolders`.
 */
import { join, resolve } from 'node:path';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader } from '../../host-files/host-reader.ts';
import { isMarkdownName } from '../../host-files/markdown-text.ts';
import { parseMarkdownPlan } from '../markdown-plan.ts';
import { readPlanFolders } from '../plan-files.ts';

export function readWindsurfPlans(home: string, workspaceRoot: string): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  // The folder's name is part of the key, so files of one name in both folders stay apart:
  // `windsurf:plan:devin/` and `windsurf:plan:windsurf/`.
  const folders = ['devin', 'windsurf'].map((name) => ({
    folder: join(home, `.${name}`, 'plans'),
    keyPrefix: `windsurf:plan:${name}/`,
    inWorkspace: false,
  }));
  const format = { accept: isMarkdownName, parse: parseMarkdownPlan, maxDepth: 3 };
  return readPlanFolders(new HostReader('windsurf', 'plan', home, root), root, folders, format);
}
