import { join, posix, resolve } from 'node:path';
import { isSameOrInside, posixRelative } from '@tarrowind/shared/files/paths.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { HostReader } from '../../host-files/host-reader.ts';
import { firstFilled, isMarkdownName } from '../../host-files/markdown-text.ts';
import { parseMarkdownPlan } from '../markdown-plan.ts';
import { readPlanFolders } from '../plan-files.ts';
import { type ClaudeSettings, SETTINGS_ORDER } from './settings.ts';

export function readClaudePlans(
  home: string,
  workspaceRoot: string,
  settings: ClaudeSettings = {},
): Promise<HostReadResult> {
  const root = resolve(workspaceRoot);
  const reader = new HostReader('claude', 'plan', home, root);
  const folders = claudePlanFolders(home, root, settings).map((folder, index) => {
    const inWorkspace = isSameOrInside(folder, root);
    // The same in every checkout, or a plan that was left out in one would be uploaded from the next.
    const place = inWorkspace ? posix.join('workspace', posixRelative(root, folder)) : reader.display(folder);
    return { folder, keyPrefix: index === 0 ? 'claude:plan:' : `claude:plan:${place}/`, inWorkspace };
  });
  return readPlanFolders(reader, root, folders, { accept: isMarkdownName, parse: parseMarkdownPlan });
}

/** The usual folder first. Claude Code has read a "~/" in the setting both as the home folder and as a plain name. */
function claudePlanFolders(home: string, root: string, settings: ClaudeSettings): string[] {
  const folders = new Set([join(home, '.claude', 'plans')]);
  const named = firstFilled(...SETTINGS_ORDER.map((source) => settings[source]?.plansDirectory));
  if (named?.startsWith('~/')) folders.add(resolve(join(home, named.slice(2))));
  if (named) folders.add(resolve(root, named));
  return [...folders];
}
