import { knownGitHosts } from '@tarrowind/shared/build-settings.ts';

const SHORT_SSH_FORM = /^(?:[^@/\s]+@)?([^:/\s]+):([^/].*)$/;
/** For the schemes that stay in the text, such as "git+https". */
const PASSWORD_AFTER_SCHEME = /^([\w+.-]+:\/\/)[^/:]*:[^/]*@/;
const MAIN_LINES = new Set(['main', 'master', 'develop', 'trunk', 'head']);

/**
 * One text for all the ways to write the address of a repository, without its user or password; null for a blank one.
 *
 * @example normaliseGitRemote('git@github.com-work:Acme/App.git') // 'github.com/Acme/App'
 */
export function normaliseGitRemote(remote: string | null | undefined): string | null {
  const text = remote?.trim() ?? '';
  const address = text.includes('://') ? text : text.replace(SHORT_SSH_FORM, 'https://$1/$2');
  const bare = address
    .replace(/^(?:ssh|git|https?):\/\//, '')
    .replace(/^[^/]+@/, '')
    .replace(PASSWORD_AFTER_SCHEME, '$1')
    .replace(/\.git$/, '')
    .replace(/\/$/, '');
  const slash = bare.indexOf('/');
  if (slash <= 0) return bare || null;
  return hostBehindAlias(bare.slice(0, slash).toLowerCase()) + bare.slice(slash);
}

function hostBehindAlias(host: string): string {
  return knownGitHosts.find((known) => host === known || host.startsWith(`${known}-`)) ?? host;
}

/**
 * The name of a feature branch without its ref or remote prefix; null for a main line, which names no feature.
 *
 * @example normaliseBranchName('refs/remotes/upstream/feature/x') // 'feature/x'
 */
export function normaliseBranchName(branch: string | null | undefined): string | null {
  const name = branch?.trim().replace(/^(?:refs\/heads\/|refs\/remotes\/[^/]+\/|origin\/)/i, '');
  return name && !MAIN_LINES.has(name.toLowerCase()) ? name : null;
}
