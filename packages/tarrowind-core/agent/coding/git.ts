import { askGit, type GitAnswer } from '@tarrowind/shared/workspace/ask-git.ts';

export const SYSTEM_GIT = '/usr/bin/git';
const QUESTION_TIMEOUT_MS = 10_000;
const WITHOUT_HOME = { PATH: '/usr/bin:/bin', LANG: 'C.UTF-8' };

export function isCommitId(text: string): boolean {
  return /^[0-9a-f]{40,64}$/.test(text);
}

/** Git's answer to a question that changes nothing, asked with the user's own settings. Fails when git does. */
export async function readGitOutput(folder: string, args: readonly string[]): Promise<string> {
  const { code, stdout } = await askGit(folder, args, { program: SYSTEM_GIT, timeoutMs: QUESTION_TIMEOUT_MS });
  if (code !== 0) throw new Error('Git did not answer.');
  return stdout.trim();
}

/** The same without the user's home, and so without their own settings: as the git sees it that makes a coding folder. */
export function askBareGit(folder: string, args: readonly string[], program = SYSTEM_GIT): Promise<GitAnswer> {
  return askGit(folder, args, { program, timeoutMs: QUESTION_TIMEOUT_MS, env: WITHOUT_HOME });
}
