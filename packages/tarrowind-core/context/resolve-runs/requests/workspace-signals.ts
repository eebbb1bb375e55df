import { resolve } from 'node:path';
import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { normaliseGitRemote } from '../../workspaces/git-remote.ts';
import { textOf } from './fields.ts';

/** More than any real address needs. Going on until nothing changes would take a pass for each of a row of slashes. */
const SETTLING_PASSES = 4;

/** What the service is told about a folder. The order of the keys enters digests that are kept on disk. */
export interface WorkspaceSignals {
  cwd: string;
  git_remote: string | null;
  git_remotes: string[];
  git_branch: string | null;
  changed_files: string[];
}

/** The one form of whatever a caller said about its folder. Applied to its own result, it changes nothing. */
export function normaliseWorkspaceSignals(signals: unknown, folder: string): WorkspaceSignals {
  const { cwd, git_remote, git_remotes, git_branch, changed_files } = fieldsOf(signals);
  const remotes = sortedUniqueTexts([textOf(git_remote), ...textsOf(git_remotes)].map(settledRemote));
  return {
    cwd: resolve(textOf(cwd).trim() || folder),
    git_remote: remotes[0] ?? null,
    git_remotes: remotes,
    git_branch: textOf(git_branch).trim() || null,
    changed_files: sortedUniqueTexts(textsOf(changed_files)),
  };
}

export function sortedUniqueTexts(texts: readonly string[]): string[] {
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))].sort(compareTexts);
}

/** One pass leaves "host:22/app" or "host/app.git", which a caller who had normalised already would not match. */
function settledRemote(remote: string): string {
  let settled = remote;
  for (let pass = 0; pass < SETTLING_PASSES; pass++) settled = normaliseGitRemote(settled) ?? '';
  return settled;
}
